#include "platform/Clock.h"

#include <ctime>

namespace quarvel::platform {

uint32_t tickCount() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return uint32_t(uint64_t(now.tv_sec) * 1000 + uint64_t(now.tv_nsec) / 1000000);
}

}  // namespace quarvel::platform
