// Poly1305 on four blocks at once, for long messages. Numbers are five limbs of 26 bits, with a lane for each of the
// four blocks. In the end the lanes are multiplied by the factor's fourth, third, second and first power, and added up.

#include "core/ByteStore.h"
#include "crypto/hash/Poly1305.h"

#ifdef __x86_64__
#include <immintrin.h>

#define WIDE_TARGET __attribute__((target("avx2")))

namespace quarvel {

namespace {

using Lanes = __m256i;
constexpr uint64_t limbMask = 0x3FFFFFF;

void splitLimbs(const uint64_t* number, uint64_t* limbs) {
    limbs[0] = number[0] & limbMask;
    limbs[1] = number[0] >> 26 & limbMask;
    limbs[2] = (number[0] >> 52 | number[1] << 12) & limbMask;
    limbs[3] = number[1] >> 14 & limbMask;
    limbs[4] = number[1] >> 40 | number[2] << 24;
}

WIDE_TARGET inline Lanes all(uint64_t value) { return _mm256_set1_epi64x(int64_t(value)); }

// A factor, and five times its limbs for what passes 2^130.
struct Factor {
    Lanes limb[5], folded[5];
};

WIDE_TARGET inline void setLimb(Factor& factor, int i, Lanes value) {
    factor.limb[i] = value;
    factor.folded[i] = _mm256_add_epi64(value, _mm256_slli_epi64(value, 2));
}

// sum += h * r, without carries.
WIDE_TARGET inline void addProduct(Lanes* sum, const Lanes* h, const Factor& r) {
#pragma GCC unroll 5
    for (int i = 0; i < 5; ++i) {
#pragma GCC unroll 5
        for (int k = 0; k < 5; ++k)
            sum[i] = _mm256_add_epi64(sum[i], _mm256_mul_epu32(h[k], k <= i ? r.limb[i - k] : r.folded[5 + i - k]));
    }
}

// Moves what passes 26 bits on to the next limb, and from the last, five times, to the first.
WIDE_TARGET inline void carry(Lanes* h, int from) {
    const Lanes over = _mm256_srli_epi64(h[from], 26);
    h[from] = _mm256_and_si256(h[from], all(limbMask));
    const int to = (from + 1) % 5;
    h[to] = _mm256_add_epi64(h[to], to ? over : _mm256_add_epi64(over, _mm256_slli_epi64(over, 2)));
}

// Two chains side by side, so that neither waits long.
WIDE_TARGET inline void carryAll(Lanes* h) {
    carry(h, 0);
    carry(h, 3);
    carry(h, 1);
    carry(h, 4);
    carry(h, 2);
    carry(h, 0);
    carry(h, 3);
}

WIDE_TARGET inline void addBlocks(Lanes* h, const uint8_t* blocks) {
    const Lanes a = _mm256_loadu_si256(reinterpret_cast<const Lanes*>(blocks));
    const Lanes b = _mm256_loadu_si256(reinterpret_cast<const Lanes*>(blocks + 32));
    // The blocks' low and high halves, in the order 0, 2, 1, 3.
    const Lanes low = _mm256_unpacklo_epi64(a, b), high = _mm256_unpackhi_epi64(a, b), mask = all(limbMask);
    const Lanes middle = _mm256_or_si256(_mm256_srli_epi64(low, 52), _mm256_slli_epi64(high, 12));
    h[0] = _mm256_add_epi64(h[0], _mm256_and_si256(low, mask));
    h[1] = _mm256_add_epi64(h[1], _mm256_and_si256(_mm256_srli_epi64(low, 26), mask));
    h[2] = _mm256_add_epi64(h[2], _mm256_and_si256(middle, mask));
    h[3] = _mm256_add_epi64(h[3], _mm256_and_si256(_mm256_srli_epi64(high, 14), mask));
    h[4] = _mm256_add_epi64(h[4], _mm256_or_si256(_mm256_srli_epi64(high, 40), all(1 << 24)));
}

}  // namespace

WIDE_TARGET void poly1305AbsorbWide(uint64_t* sum, const uint64_t (*powers)[3], const uint8_t* blocks, size_t count) {
    uint64_t limbs[5], power[5][5];
    for (int i = 0; i < 5; ++i) splitLimbs(powers[i], power[i]);
    Factor eighth, fourth, last;
    for (int i = 0; i < 5; ++i) {
        setLimb(eighth, i, all(power[4][i]));
        setLimb(fourth, i, all(power[3][i]));
        setLimb(
            last, i,
            _mm256_setr_epi64x(int64_t(power[3][i]), int64_t(power[1][i]), int64_t(power[2][i]), int64_t(power[0][i])));
    }
    splitLimbs(sum, limbs);
    Lanes h[5];
    for (int i = 0; i < 5; ++i) h[i] = _mm256_setr_epi64x(int64_t(limbs[i]), 0, 0, 0);
    for (; count > 8; count -= 8, blocks += 128) {
        Lanes next[5] = {}, product[5] = {};
        addBlocks(h, blocks);
        addBlocks(next, blocks + 64);
        addProduct(product, next, fourth);
        addProduct(product, h, eighth);
        carryAll(product);
        for (int i = 0; i < 5; ++i) h[i] = product[i];
    }
    for (; count; count -= 4, blocks += 64) {
        Lanes product[5] = {};
        addBlocks(h, blocks);
        addProduct(product, h, count > 4 ? fourth : last);
        carryAll(product);
        for (int i = 0; i < 5; ++i) h[i] = product[i];
    }

    for (int i = 0; i < 5; ++i) {
        uint64_t lane[4];
        _mm256_storeu_si256(reinterpret_cast<Lanes*>(lane), h[i]);
        limbs[i] = lane[0] + lane[1] + lane[2] + lane[3];
    }
    // Back to words. What passes 2^130 comes back five times.
    for (int i = 0; i < 4; ++i) {
        limbs[i + 1] += limbs[i] >> 26;
        limbs[i] &= limbMask;
    }
    limbs[0] += (limbs[4] >> 26) * 5;
    limbs[4] &= limbMask;
    using Wide = unsigned __int128;
    const Wide low = limbs[0] + (Wide(limbs[1]) << 26) + (Wide(limbs[2]) << 52);
    const Wide high = (limbs[3] << 14) + (Wide(limbs[4]) << 40) + uint64_t(low >> 64);
    sum[0] = uint64_t(low);
    sum[1] = uint64_t(high);
    sum[2] = uint64_t(high >> 64);
    wipeMemory(power, sizeof power);
}

}  // namespace quarvel

#endif
