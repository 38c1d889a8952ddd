#include "core/Crc32.h"

#include <array>

#include "core/Memory.h"

namespace quarvel {

namespace {

// Row n is the register after a byte and n zero bytes.
constexpr auto rows = [] {
    std::array<std::array<uint32_t, 256>, 8> t{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t c = i;
        for (int bit = 0; bit < 8; ++bit) c = (c >> 1) ^ (c & 1 ? 0xEDB88320 : 0);
        t[0][i] = c;
    }
    for (size_t n = 1; n < 8; ++n)
        for (size_t i = 0; i < 256; ++i) t[n][i] = t[0][t[n - 1][i] & 0xFF] ^ (t[n - 1][i] >> 8);
    return t;
}();

}  // namespace

uint32_t crc32Portable(uint32_t crc, const void* bytes, size_t count) {
    auto at = static_cast<const uint8_t*>(bytes);
    crc = ~crc;
    for (; count >= 8; count -= 8, at += 8) {
        const uint64_t next = readUInt<uint64_t, std::endian::little>(at) ^ crc;
        crc = 0;
        for (size_t i = 0; i < 8; ++i) crc ^= rows[7 - i][(next >> (8 * i)) & 0xFF];
    }
    for (; count; --count, ++at) crc = rows[0][(crc ^ *at) & 0xFF] ^ (crc >> 8);
    return ~crc;
}

}  // namespace quarvel
