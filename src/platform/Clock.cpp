#include "platform/Clock.h"

#include <cerrno>
#include <ctime>

namespace quarvel::platform {

uint64_t tickCount64() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return uint64_t(now.tv_sec) * 1000 + uint64_t(now.tv_nsec) / 1000000 + 1;
}

uint32_t tickCount() { return uint32_t(tickCount64()); }

void sleepMs(uint32_t ms) {
    timespec left{time_t(ms / 1000), long(ms % 1000) * 1000000};
    while (nanosleep(&left, &left) != 0 && errno == EINTR) {
    }
}

int64_t unixTimeMs() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return int64_t(now.tv_sec) * 1000 + now.tv_nsec / 1000000;
}

ZoneOffset zoneOffsetAt(int64_t unixSeconds) {
    time_t time = unixSeconds;
    tm local{};
    if (!::localtime_r(&time, &local)) return {};
    return {int(local.tm_gmtoff), local.tm_isdst > 0};
}

std::string localTimestamp() {
    time_t now = ::time(nullptr);
    tm local{};
    ::localtime_r(&now, &local);
    char text[40];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S%z", &local)};
}

}  // namespace quarvel::platform
