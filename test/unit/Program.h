#pragma once

#include <cstdio>
#include <string>

// What a program prints, such as `openssl`: a judge that none of us wrote.
inline std::string runProgram(const std::string& command) {
    std::string output;
    std::FILE* run = popen(("env -u LD_PRELOAD " + command + " 2>/dev/null").c_str(), "r");
    for (int c; run && (c = std::fgetc(run)) != EOF;) output += char(c);
    if (run) pclose(run);
    return output;
}
