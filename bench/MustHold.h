#pragma once

#include <cstdio>
#include <cstdlib>

// Ends a measurement whose work fails: the time of such work says nothing.
inline void mustHold(bool good, const char* what) {
    if (good) return;
    std::fprintf(stderr, "Failed: %s\n", what);
    std::exit(1);
}
