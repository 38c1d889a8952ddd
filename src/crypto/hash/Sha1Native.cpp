// SHA-1 with the processor's instructions, which take four rounds at once.

#include "crypto/hash/BlockFunctions.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

#define SHA_TARGET __attribute__((target("sha,sse4.1")))
#endif

namespace quarvel {

#ifdef __x86_64__

namespace {

// Rounds 20 * part to 20 * part + 19.
template <int part>
SHA_TARGET inline void twentyRounds(__m128i& abcd, __m128i& e, __m128i (&w)[4]) {
#pragma GCC unroll 5
    for (int i = 5 * part; i < 5 * part + 5; ++i) {
        __m128i &now = w[i & 3], next = w[(i + 1) & 3], last = w[(i + 3) & 3];
        const __m128i before = abcd;
        abcd = _mm_sha1rnds4_epu32(abcd, i ? _mm_sha1nexte_epu32(e, now) : _mm_add_epi32(e, now), part);
        e = before;
        if (i < 16) now = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(now, next), w[(i + 2) & 3]), last);
    }
}

SHA_TARGET void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    const __m128i turned = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
    const auto words = reinterpret_cast<__m128i*>(state);
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(words), 0x1B), e = _mm_set_epi32(int(state[4]), 0, 0, 0), w[4];
    for (; count; --count, blocks += 64) {
        const __m128i abcdBefore = abcd, eBefore = e;
        for (int i = 0; i < 4; ++i)
            w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(blocks) + i), turned);
        twentyRounds<0>(abcd, e, w);
        twentyRounds<1>(abcd, e, w);
        twentyRounds<2>(abcd, e, w);
        twentyRounds<3>(abcd, e, w);
        e = _mm_sha1nexte_epu32(e, eBefore);
        abcd = _mm_add_epi32(abcd, abcdBefore);
    }
    _mm_storeu_si128(words, _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = uint32_t(_mm_extract_epi32(e, 3));
}

}  // namespace

Compress32 sha1Native() { return platform::cpu().sha ? compress : nullptr; }

#else

Compress32 sha1Native() { return nullptr; }

#endif

}  // namespace quarvel
