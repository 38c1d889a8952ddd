#pragma once

#include <cstdint>
#include <string>

namespace quarvel::platform {

// Milliseconds of a clock that never goes back, modulo 2^32: for measuring, not for telling the time.
uint32_t tickCount();
// The same, whole: never 0.
uint64_t tickCount64();

void sleepMs(uint32_t ms);

// Since 1970 in UTC.
int64_t unixTimeMs();

// The zone's rules for one instant.
struct ZoneOffset {
    int seconds = 0;  // local time minus UTC
    bool daylightSaving = false;
};
ZoneOffset zoneOffsetAt(int64_t unixSeconds);

// The local time with its offset: 2026-03-05T06:07:08+0100.
std::string localTimestamp();

}  // namespace quarvel::platform
