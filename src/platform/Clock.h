#pragma once

#include <cstdint>

namespace quarvel::platform {

// Milliseconds of a clock that never goes back, modulo 2^32: for measuring, not for telling the time.
uint32_t tickCount();

void sleepMs(uint32_t ms);

}  // namespace quarvel::platform
