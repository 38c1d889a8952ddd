#include "crypto/hash/Md5.h"

#include "core/StringBuffer.h"

namespace quarvel {

namespace {

// The sines of 1 to 64, as fractions of 32 bits.
constexpr uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int round>
inline uint32_t mix(uint32_t b, uint32_t c, uint32_t d) {
    if constexpr (round == 0) return d ^ (b & (c ^ d));
    // No bit is in both halves, and a sum can begin before b is known.
    if constexpr (round == 1) return (c & ~d) + (b & d);
    if constexpr (round == 2) return b ^ (c ^ d);
    return c ^ (b | ~d);
}

template <int round>
inline void sixteenSteps(uint32_t (&v)[4], const uint32_t (&x)[16]) {
    constexpr int step[4] = {1, 5, 3, 7}, first[4] = {0, 1, 5, 0};
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        uint32_t &a = v[-i & 3], b = v[(1 - i) & 3], c = v[(2 - i) & 3], d = v[(3 - i) & 3];
        a += x[(first[round] + i * step[round]) & 15] + sines[16 * round + i];
        a = std::rotl(a + mix<round>(b, c, d), turns[round][i & 3]) + b;
    }
}

void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    uint32_t v[4] = {state[0], state[1], state[2], state[3]};
    for (; count; --count, blocks += 64) {
        uint32_t x[16], before[4] = {v[0], v[1], v[2], v[3]};
        for (int i = 0; i < 16; ++i) x[i] = readUInt<uint32_t, std::endian::little>(blocks + 4 * i);
        sixteenSteps<0>(v, x);
        sixteenSteps<1>(v, x);
        sixteenSteps<2>(v, x);
        sixteenSteps<3>(v, x);
        for (int i = 0; i < 4; ++i) v[i] += before[i];
    }
    std::copy_n(v, 4, state);
}

}  // namespace

_qvMd5::_qvMd5() : BlockDigest(compress) { initialize(); }

void _qvMd5::initialize() { start({0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}); }

void _qvMd5::finish(uint8_t* out) {
    padWithLength<std::endian::little>();
    writeState<std::endian::little>(out);
}

void _qvMd5::toHexLower(const void* bytes, size_t count, StringBuffer& out) {
    const auto at = static_cast<const uint8_t*>(bytes);
    for (size_t i = 0; at && i < count; ++i)
        out.appendChar2("0123456789abcdef"[at[i] >> 4], "0123456789abcdef"[at[i] & 15]);
}

}  // namespace quarvel
