// SHA-256 with the processor's instructions, which take two rounds at once.

#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/Sha2Constants.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

#define SHA_TARGET __attribute__((target("sha,sse4.1")))
#endif

namespace quarvel {

#ifdef __x86_64__

namespace {

struct alignas(16) Constants {
    uint32_t words[64];
};
constexpr Constants constants = [] {
    Constants k{};
    for (int i = 0; i < 64; ++i) k.words[i] = uint32_t(sha512Constants[i] >> 32);
    return k;
}();

SHA_TARGET void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    const __m128i turned = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
    const auto words = reinterpret_cast<__m128i*>(state);
    const auto k = reinterpret_cast<const __m128i*>(constants.words);
    // The instructions want the words a, b, e, f together, and c, d, g, h.
    __m128i dcba = _mm_loadu_si128(words), hgfe = _mm_loadu_si128(words + 1);
    __m128i abef = _mm_shuffle_epi32(_mm_unpacklo_epi64(hgfe, dcba), 0xB1);
    __m128i cdgh = _mm_shuffle_epi32(_mm_unpackhi_epi64(hgfe, dcba), 0xB1);
    for (; count; --count, blocks += 64) {
        const __m128i abefBefore = abef, cdghBefore = cdgh;
        __m128i w[4];
        for (int i = 0; i < 4; ++i)
            w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(blocks) + i), turned);
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            __m128i &now = w[i & 3], next = w[(i + 1) & 3], last = w[(i + 3) & 3];
            const __m128i sum = _mm_add_epi32(now, _mm_load_si128(k + i));
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
            if (i < 12)
                now = _mm_sha256msg2_epu32(
                    _mm_add_epi32(_mm_sha256msg1_epu32(now, next), _mm_alignr_epi8(last, w[(i + 2) & 3], 4)), last);
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }
    _mm_storeu_si128(words, _mm_shuffle_epi32(_mm_unpackhi_epi64(abef, cdgh), 0xB1));
    _mm_storeu_si128(words + 1, _mm_shuffle_epi32(_mm_unpacklo_epi64(abef, cdgh), 0xB1));
}

}  // namespace

Compress32 sha256Native() { return platform::cpu().sha ? compress : nullptr; }

#else

Compress32 sha256Native() { return nullptr; }

#endif

}  // namespace quarvel
