#pragma once

namespace quarvel::platform {

// What a program for Windows would be told of the system. This one has none of the faults of old ones, so it counts as
// a current one.
struct WindowsVersion {
    int major = 10, minor = 0;

    constexpr bool isWin7OrEarlier() const { return major < 6 || (major == 6 && minor < 2); }
};

}  // namespace quarvel::platform
