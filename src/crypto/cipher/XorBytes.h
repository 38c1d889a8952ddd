#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace quarvel {

// out = a ^ b. The output may be either input.
inline void xorBytes(uint8_t* out, const uint8_t* a, const uint8_t* b, size_t count) {
    using Lane = uint64_t __attribute__((vector_size(16)));
    for (; count >= sizeof(Lane); count -= sizeof(Lane), out += sizeof(Lane), a += sizeof(Lane), b += sizeof(Lane)) {
        Lane x, y;
        std::memcpy(&x, a, sizeof x);
        std::memcpy(&y, b, sizeof y);
        x ^= y;
        std::memcpy(out, &x, sizeof x);
    }
    for (; count; --count) *out++ = *a++ ^ *b++;
}

}  // namespace quarvel
