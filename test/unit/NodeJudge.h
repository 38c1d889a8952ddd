#pragma once

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

// What a program prints that runs in Node.js, whose own crypto is the judge. It finds the input's lines, each split at
// its blanks, in "lines", and has "crypto", "hex" (text to bytes) and "print" (texts and bytes, with blanks between).
// Returns the printed lines, split likewise.
inline std::vector<std::vector<std::string>> askNode(const std::string& program, const std::string& input = "") {
    char path[] = "/tmp/node-judge-XXXXXX";
    const int file = mkstemp(path);
    std::FILE* in = file < 0 ? nullptr : fdopen(file, "wb");
    if (!in) return {};
    std::fwrite(input.data(), 1, input.size(), in);
    std::fclose(in);
    static const std::string start = R"(
        const crypto = require('crypto');
        const lines = require('fs').readFileSync(0, 'latin1').split('\n').filter(Boolean).map((l) => l.split(' '));
        const hex = (text) => Buffer.from(text || '', 'hex');
        const print = (...all) => console.log(all.map((x) => Buffer.isBuffer(x) ? x.toString('hex') : x).join(' '));
    )";
    setenv("JUDGE", (start + program).c_str(), 1);
    std::string output;
    std::FILE* run = popen((std::string("env -u LD_PRELOAD node -e \"$JUDGE\" < ") + path).c_str(), "r");
    for (int c; run && (c = std::fgetc(run)) != EOF;) output += char(c);
    if (run) pclose(run);
    std::remove(path);

    std::vector<std::vector<std::string>> result;
    std::istringstream text(output);
    for (std::string line; std::getline(text, line);) {
        std::istringstream words(line);
        result.emplace_back();
        for (std::string word; words >> word;) result.back().push_back(word);
    }
    return result;
}
