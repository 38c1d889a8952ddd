#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

// What a Python program prints for an input.
inline std::string askPython(const std::string& program, const std::string& input) {
    char path[] = "/tmp/python-judge-XXXXXX";
    const int file = mkstemp(path);
    std::FILE* in = file < 0 ? nullptr : fdopen(file, "wb");
    if (!in) return "no file";
    std::fwrite(input.data(), 1, input.size(), in);
    std::fclose(in);
    setenv("JUDGE", program.c_str(), 1);
    std::string output;
    std::FILE* run =
        popen((std::string("env -u LD_PRELOAD PYTHONIOENCODING=utf-8 python3 -c \"$JUDGE\" < ") + path).c_str(), "r");
    for (int c; run && (c = std::fgetc(run)) != EOF;) output += char(c);
    if (run) pclose(run);
    std::remove(path);
    return output;
}
