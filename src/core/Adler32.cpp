#include "core/Adler32.h"

#include <algorithm>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace quarvel {

namespace {

constexpr uint32_t modulus = 65521;
constexpr size_t longestRun = 5552;  // the most bytes before the second sum could overflow

#ifdef __SSE2__

uint32_t sumOf(__m128i lanes) {
    lanes = _mm_add_epi32(lanes, _mm_shuffle_epi32(lanes, 0x4E));
    return uint32_t(_mm_cvtsi128_si32(_mm_add_epi32(lanes, _mm_shuffle_epi32(lanes, 0xB1))));
}

// Adds whole groups of 16 bytes, at most a run of them.
void addGroups(uint32_t& a, uint32_t& b, const uint8_t* bytes, size_t groups) {
    const __m128i zero = _mm_setzero_si128();
    const __m128i firstWeights = _mm_set_epi16(9, 10, 11, 12, 13, 14, 15, 16);
    const __m128i lastWeights = _mm_set_epi16(1, 2, 3, 4, 5, 6, 7, 8);
    __m128i sums = zero, earlierSums = zero, weighted = zero;
    for (size_t i = 0; i < groups; ++i) {
        const __m128i group = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + 16 * i));
        earlierSums = _mm_add_epi32(earlierSums, sums);
        sums = _mm_add_epi32(sums, _mm_sad_epu8(group, zero));
        weighted = _mm_add_epi32(weighted, _mm_madd_epi16(_mm_unpacklo_epi8(group, zero), firstWeights));
        weighted = _mm_add_epi32(weighted, _mm_madd_epi16(_mm_unpackhi_epi8(group, zero), lastWeights));
    }
    b += uint32_t(16 * groups) * a + 16 * sumOf(earlierSums) + sumOf(weighted);
    a += sumOf(sums);
}

#endif

}  // namespace

uint32_t adler32(uint32_t adler, const uint8_t* bytes, size_t count) {
    uint32_t a = adler & 0xFFFF, b = adler >> 16;
    while (count) {
        const size_t run = std::min(count, longestRun);
        size_t i = 0;
#ifdef __SSE2__
        addGroups(a, b, bytes, run / 16);
        i = run / 16 * 16;
#endif
        for (; i < run; ++i) b += a += bytes[i];
        a %= modulus;
        b %= modulus;
        bytes += run;
        count -= run;
    }
    return b << 16 | a;
}

}  // namespace quarvel
