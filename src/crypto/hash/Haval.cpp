#include "crypto/hash/Haval.h"

#include <utility>

#include "crypto/PiDigits.h"

namespace quarvel {

namespace {

constexpr uint8_t order[5][32] = {{0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                   16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31},
                                  {5,  14, 26, 18, 11, 28, 7,  16, 0,  23, 20, 22, 1, 10, 4,  8,
                                   30, 3,  21, 9,  17, 24, 29, 6,  19, 12, 15, 13, 2, 25, 31, 27},
                                  {19, 9,  4, 20, 28, 17, 8,  22, 29, 14, 25, 12, 24, 30, 16, 26,
                                   31, 15, 7, 3,  1,  0,  18, 27, 13, 6,  21, 10, 23, 11, 5,  2},
                                  {24, 4,  0,  14, 2, 7,  28, 23, 26, 6,  30, 20, 18, 25, 19, 3,
                                   22, 11, 31, 21, 8, 27, 12, 9,  1,  29, 5,  15, 17, 10, 16, 13},
                                  {27, 3, 21, 26, 17, 11, 20, 29, 19, 0,  12, 7,  13, 8, 31, 10,
                                   5,  9, 14, 30, 18, 6,  28, 24, 2,  23, 16, 22, 4,  1, 25, 15}};

// In which order a pass's function takes the values x6 to x0; it depends on how many passes there are.
constexpr uint8_t inputs[3][5][7] = {
    {{1, 0, 3, 5, 6, 2, 4}, {4, 2, 1, 0, 5, 3, 6}, {6, 1, 2, 3, 4, 5, 0}},
    {{2, 6, 1, 4, 5, 3, 0}, {3, 5, 2, 0, 1, 6, 4}, {1, 4, 3, 6, 0, 2, 5}, {6, 4, 0, 5, 2, 1, 3}},
    {{3, 4, 1, 0, 5, 2, 6},
     {6, 2, 1, 0, 3, 4, 5},
     {2, 6, 0, 4, 3, 1, 5},
     {1, 5, 3, 2, 0, 4, 6},
     {2, 5, 0, 6, 4, 3, 1}}};

template <int pass>
inline uint32_t mix(uint32_t x6, uint32_t x5, uint32_t x4, uint32_t x3, uint32_t x2, uint32_t x1, uint32_t x0) {
    if constexpr (pass == 0) return (x1 & (x0 ^ x4)) ^ (x2 & x5) ^ (x3 & x6) ^ x0;
    if constexpr (pass == 1) return (x2 & ((x1 & ~x3) ^ (x4 & x5) ^ x6 ^ x0)) ^ (x4 & (x1 ^ x5)) ^ (x3 & x5) ^ x0;
    if constexpr (pass == 2) return (x3 & ((x1 & x2) ^ x6 ^ x0)) ^ (x1 & x4) ^ (x2 & x5) ^ x0;
    if constexpr (pass == 3)
        return (x4 & ((x5 & ~x2) ^ (x3 & ~x6) ^ x1 ^ x6 ^ x0)) ^ (x3 & ((x1 & x2) ^ x5 ^ x6)) ^ (x2 & x6) ^ x0;
    return (x0 & ((x1 & x2 & x3) ^ ~x5)) ^ (x1 & x4) ^ (x2 & x5) ^ (x3 & x6);
}

template <int passes, int pass>
void onePass(uint32_t (&v)[8], const uint32_t (&x)[32]) {
    constexpr const uint8_t(&in)[7] = inputs[passes - 3][pass];
#pragma GCC unroll 8
    for (int i = 0; i < 32; ++i) {
        auto value = [&](int n) { return v[(n - i) & 7]; };
        uint32_t& changed = v[(7 - i) & 7];
        const uint32_t mixed =
            mix<pass>(value(in[0]), value(in[1]), value(in[2]), value(in[3]), value(in[4]), value(in[5]), value(in[6]));
        changed = std::rotr(mixed, 7) + std::rotr(changed, 11) + x[order[pass][i]];
        if constexpr (pass) changed += piDigits[8 + 32 * (pass - 1) + i];
    }
}

template <int passes>
void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    uint32_t v[8], x[32];
    for (; count; --count, blocks += 128) {
        std::copy_n(state, 8, v);
        for (int i = 0; i < 32; ++i) x[i] = readUInt<uint32_t, std::endian::little>(blocks + 4 * i);
        [&]<int... pass>(std::integer_sequence<int, pass...>) { (onePass<passes, pass>(v, x), ...); }
        (std::make_integer_sequence<int, passes>());
        for (int i = 0; i < 8; ++i) state[i] += v[i];
    }
}

// For a shorter digest the values beyond it are cut into as many fields as the digest has values, and each value of
// the digest gets one field of each of them. How the fields lie, for 4, 5, 6 and 7 values:
constexpr struct {
    uint8_t start, width;
} fields[4][7] = {{{0, 8}, {8, 8}, {16, 8}, {24, 8}},
                  {{0, 6}, {6, 6}, {12, 7}, {19, 6}, {25, 7}},
                  {{0, 5}, {5, 5}, {10, 6}, {16, 5}, {21, 5}, {26, 6}},
                  {{27, 5}, {22, 5}, {18, 4}, {13, 5}, {9, 4}, {4, 5}, {0, 4}}};

void tailor(uint32_t* state, int values) {
    const int beyond = 8 - values;
    for (int i = 0; beyond && i < values; ++i) {
        uint32_t sum = 0;
        int start = 0;
        for (int k = 0; k < beyond; ++k) {
            const auto& field = fields[values - 4][(i - k + values) % values];
            start = field.start;
            sum |= state[7 - k] & (((1U << field.width) - 1) << start);
        }
        state[i] += std::rotr(sum, start);
    }
}

}  // namespace

Haval2::Haval2(int bits, int passes)
    : BlockDigest(passes <= 3   ? compress<3>
                  : passes == 4 ? compress<4>
                                : compress<5>),
      m_bits((std::clamp(bits, 128, 256) + 16) / 32 * 32),
      m_passes(std::clamp(passes, 3, 5)) {
    initialize();
}

void Haval2::setOutputBits(int bits) { *this = Haval2(bits, m_passes); }

void Haval2::initialize() {
    State state;
    std::copy_n(piDigits, 8, state.begin());
    start(state);
}

void Haval2::finish(uint8_t* out) {
    uint8_t trailer[10] = {uint8_t((m_bits & 3) << 6 | m_passes << 3 | 1), uint8_t(m_bits >> 2)};
    writeUInt<std::endian::little>(sizeSoFar() << 3, trailer + 2);
    pad(0x01, trailer);
    tailor(m_state.data(), m_bits / 32);
    writeState<std::endian::little>(out, size_t(m_bits) / 32);
}

}  // namespace quarvel
