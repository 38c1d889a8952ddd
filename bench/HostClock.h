#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "MustHold.h"

// Times of one call, ours and the host's, in microseconds: the best of many short runs, so that other work on the
// machine counts little.

constexpr double runMicroseconds = 2000;
constexpr int runCount = 40;

template <class Work>
double microseconds(Work work) {
    using Clock = std::chrono::steady_clock;
    const auto run = [&](int times) {
        const auto start = Clock::now();
        for (int i = 0; i < times; ++i) work();
        return std::chrono::duration<double, std::micro>(Clock::now() - start).count();
    };
    run(1);
    const int times = std::max(1, int(runMicroseconds / run(1)));
    double best = 1e12;
    for (int i = 0; i < runCount; ++i) best = std::min(best, run(times) / times);
    return best;
}

// The same for an expression in Node.js, whose "crypto" is there, after a set-up.
inline double hostMicroseconds(const std::string& setup, const std::string& expression) {
    const std::string program =
        "const crypto = require('crypto'); " + setup +
        "; const run = (times) => { const start = performance.now(); for (let i = 0; i < times; i++) { " + expression +
        "; } return 1000 * (performance.now() - start); };"
        "for (let i = 0; i < 3; i++) run(10); const times = Math.max(1, Math.floor(" +
        std::to_string(runMicroseconds) + " * 10 / run(10))); let best = 1e12; for (let i = 0; i < " +
        std::to_string(runCount) + "; i++) best = Math.min(best, run(times) / times); console.log(best);";
    setenv("HOST_PROGRAM", program.c_str(), 1);
    double result = 0;
    std::FILE* host = popen("node -e \"$HOST_PROGRAM\"", "r");
    mustHold(host && std::fscanf(host, "%lf", &result) == 1, "the host's work");
    pclose(host);
    return result;
}
