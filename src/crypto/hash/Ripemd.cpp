#include "crypto/hash/Ripemd.h"

#include <utility>

namespace quarvel {

namespace {

// Which word each step takes and how far it turns, for the left and the right line.
constexpr uint8_t words[2][80] = {
    {0,  1, 2,  3,  4, 5,  6,  7,  8, 9, 10, 11, 12, 13, 14, 15, 7, 4,  13, 1, 10, 6, 15, 3,  12, 0, 9,
     5,  2, 14, 11, 8, 3,  10, 14, 4, 9, 15, 8,  1,  2,  7,  0,  6, 13, 11, 5, 12, 1, 9,  11, 10, 0, 8,
     12, 4, 13, 3,  7, 15, 14, 5,  6, 2, 4,  0,  5,  9,  7,  12, 2, 10, 14, 1, 3,  8, 11, 6,  15, 13},
    {5,  14, 7, 0,  9, 2,  11, 4, 13, 6,  15, 8,  1,  10, 3, 12, 6, 11, 3, 7, 0,  13, 5, 10, 14, 15, 8,
     12, 4,  9, 1,  2, 15, 5,  1, 3,  7,  14, 6,  9,  11, 8, 12, 2, 10, 0, 4, 13, 8,  6, 4,  1,  3,  11,
     15, 0,  5, 12, 2, 13, 9,  7, 10, 14, 12, 15, 10, 4,  1, 5,  8, 7,  6, 2, 13, 14, 0, 3,  9,  11}};
constexpr uint8_t turns[2][80] = {
    {11, 14, 15, 12, 5,  8,  7,  9, 11, 13, 14, 15, 6,  7,  9, 8,  7,  6,  8,  13, 11, 9,  7,  15, 7,  12, 15,
     9,  11, 7,  13, 12, 11, 13, 6, 7,  14, 9,  13, 15, 14, 8, 13, 6,  5,  12, 7,  5,  11, 12, 14, 15, 14, 15,
     9,  8,  9,  14, 5,  6,  8,  6, 5,  12, 9,  15, 5,  11, 6, 8,  13, 12, 5,  12, 13, 14, 11, 8,  5,  6},
    {8, 9,  9,  11, 13, 15, 15, 5,  7,  7, 8, 11, 14, 14, 12, 6, 9,  13, 15, 7,  12, 8,  9,  11, 7,  7,  12,
     7, 6,  15, 13, 11, 9,  7,  15, 11, 8, 6, 6,  14, 12, 13, 5, 14, 13, 13, 7,  5,  15, 5,  8,  11, 14, 14,
     6, 14, 6,  9,  12, 9,  12, 5,  15, 8, 8, 5,  12, 9,  12, 5, 14, 6,  8,  13, 6,  5,  15, 13, 11, 11}};
constexpr uint32_t constants[2][5] = {{0, 0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xA953FD4E},
                                      {0x50A28BE6, 0x5C4DD124, 0x6D703EF3, 0x7A6D76E9, 0}};

template <int function>
inline uint32_t mix(uint32_t x, uint32_t y, uint32_t z) {
    if constexpr (function == 0) return x ^ y ^ z;
    if constexpr (function == 1) return z ^ (x & (y ^ z));
    if constexpr (function == 2) return (x | ~y) ^ z;
    if constexpr (function == 3) return y ^ (z & (x ^ y));
    return x ^ (y | ~z);
}

// One round of one line, over four values or five.
template <int line, int round, size_t size>
inline void sixteenSteps(uint32_t (&v)[size], const uint32_t (&x)[16]) {
    constexpr int last = size == 4 ? 3 : 4, n = int(size);
    constexpr uint32_t constant = size == 4 && line == 1 && round == last ? 0 : constants[line][round];
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        const int t = 16 * round + i;
        uint32_t &a = v[(80 - t) % n], b = v[(81 - t) % n], &c = v[(82 - t) % n], d = v[(83 - t) % n];
        a = std::rotl(a + mix < line ? last - round : round > (b, c, d) + x[words[line][t]] + constant, turns[line][t]);
        if constexpr (size == 5) {
            a += v[(84 - t) % n];
            c = std::rotl(c, 10);
        }
    }
}

template <int bits>
void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    constexpr bool keepsBoth = bits >= 256;
    constexpr size_t size = bits % 160 ? 4 : 5;
    uint32_t x[16], left[size], right[size];
    for (; count; --count, blocks += 64) {
        for (int i = 0; i < 16; ++i) x[i] = readUInt<uint32_t, std::endian::little>(blocks + 4 * i);
        std::copy_n(state, size, left);
        std::copy_n(state + (keepsBoth ? size : 0), size, right);
        [&]<size_t... rounds>(std::index_sequence<rounds...>) {
            // The lines of the large forms exchange a value after each round.
            ((sixteenSteps<0, rounds>(left, x), sixteenSteps<1, rounds>(right, x),
              keepsBoth ? std::swap(left[rounds], right[rounds]) : void()),
             ...);
        }
        (std::make_index_sequence<size>());
        if constexpr (keepsBoth) {
            for (size_t i = 0; i < size; ++i) {
                state[i] += left[i];
                state[size + i] += right[i];
            }
        } else {
            uint32_t sums[size];
            for (size_t i = 0; i < size; ++i)
                sums[i] = state[(i + 1) % size] + left[(i + 2) % size] + right[(i + 3) % size];
            std::copy_n(sums, size, state);
        }
    }
}

}  // namespace

template <int bits>
Ripemd<bits>::Ripemd() : BlockDigest<uint32_t, bits / 32, 64>(compress<bits>) {
    initialize();
}

template <int bits>
void Ripemd<bits>::initialize() {
    constexpr uint32_t initial[10] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0,
                                      0x76543210, 0xFEDCBA98, 0x89ABCDEF, 0x01234567, 0x3C2D1E0F};
    typename BlockDigest<uint32_t, bits / 32, 64>::State state;
    for (size_t i = 0; i < state.size(); ++i) state[i] = initial[bits == 256 && i >= 4 ? i + 1 : i];
    this->start(state);
}

template <int bits>
void Ripemd<bits>::finish(uint8_t* out) {
    this->template padWithLength<std::endian::little>();
    this->template writeState<std::endian::little>(out);
}

template <int bits>
const char* Ripemd<bits>::abortMessage() const {
    return bits == 128   ? "RIPEMD128 aborted by application"
           : bits == 160 ? "RIPEMD160 aborted by application"
           : bits == 256 ? "RIPEMD256 aborted by application"
                         : "RIPEMD320 aborted by application";
}

template class Ripemd<128>;
template class Ripemd<160>;
template class Ripemd<256>;
template class Ripemd<320>;

}  // namespace quarvel
