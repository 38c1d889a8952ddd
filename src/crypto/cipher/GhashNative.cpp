// GHASH with carry-less multiplication. Many blocks, each times its own power of the key, share one reduction.

#include <iterator>

#include "crypto/cipher/Ghash.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

// The attribute admits these instructions in the marked functions alone, so the build as a whole
// need not demand them. Such code may run only after nativeGhash has asked the processor.
#define CLMUL_TARGET __attribute__((target("pclmul,sse4.1")))
#define WIDE_TARGET __attribute__((target("avx512f,avx512bw,vpclmulqdq,pclmul,sse4.1")))

namespace quarvel {

namespace {

// Sixteen. The entry at index i holds the key to the power 16 - i, so powers[15] is the key and
// powers[0] its sixteenth power.
constexpr size_t powers = std::size(GhashKey().powers);

CLMUL_TARGET inline __m128i load(const void* at) { return _mm_loadu_si128(static_cast<const __m128i*>(at)); }
CLMUL_TARGET inline void store(void* at, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(at), value); }

CLMUL_TARGET inline __m128i reverseBytes(__m128i x) {
    return _mm_shuffle_epi8(x, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
}

// A sum of products, 256 bits before its reduction, with the middle part apart.
struct Product {
    // The middle part weighs x^64: its lower half belongs to the top of low, its upper half to the
    // bottom of high.
    __m128i low, middle, high;
};

CLMUL_TARGET inline void addProduct(Product& sum, __m128i a, __m128i b) {
    sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x01));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x10));
}

// Each of the two rounds clears the lowest 64 bits by adding a multiple of the polynomial.
// Swapping the halves stands for its terms 1 and x^128 and for the move down by 64 bits; the
// multiplication brings in the terms between.
CLMUL_TARGET inline __m128i reduce(const Product& p) {
    const __m128i polynomial = _mm_set_epi64x(int64_t(0xC200000000000000), 1);
    __m128i low = _mm_xor_si128(p.low, _mm_slli_si128(p.middle, 8));
    __m128i high = _mm_xor_si128(p.high, _mm_srli_si128(p.middle, 8));
    for (int i = 0; i < 2; ++i)
        low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), _mm_clmulepi64_si128(low, polynomial, 0x10));
    return _mm_xor_si128(low, high);
}

// Fills the table from its end: powers[14] is powers[15] times h, and so on down to powers[0].
// Each step reads the entry stored just before.
CLMUL_TARGET void expandKey(GhashKey& key, const uint8_t* hashKey) {
    loadGhashKey(hashKey, key.powers[powers - 1]);
    const __m128i h = load(key.powers[powers - 1]);
    for (size_t i = powers - 1; i > 0; --i) {
        Product product = {};
        addProduct(product, load(key.powers[i]), h);
        store(key.powers[i - 1], reduce(product));
    }
}

template <size_t count>
CLMUL_TARGET inline __m128i absorbSome(const GhashKey& key, __m128i sum, const uint8_t* blocks) {
    // For eight blocks this is powers[8], the key's eighth power; the last block then meets
    // powers[15], the key itself.
    auto power = key.powers + powers - count;
    Product product = {};
    // The sum so far joins the first block alone. Multiplying out ((s + b0)h + b1)h gives (s +
    // b0)h^2 + b1 h, so one reduction at the end is enough.
    addProduct(product, _mm_xor_si128(sum, reverseBytes(load(blocks))), load(power[0]));
#pragma GCC unroll 8
    for (size_t i = 1; i < count; ++i) addProduct(product, reverseBytes(load(blocks + 16 * i)), load(power[i]));
    return reduce(product);
}

// Twenty blocks take two rounds of eight and four of one. With no blocks the sum is written back
// unchanged.
CLMUL_TARGET void absorb(const GhashKey& key, uint8_t* sum, const uint8_t* blocks, size_t count) {
    __m128i s = reverseBytes(load(sum));
    for (; count >= 8; count -= 8, blocks += 128) s = absorbSome<8>(key, s, blocks);
    for (; count; --count, blocks += 16) s = absorbSome<1>(key, s, blocks);
    store(sum, reverseBytes(s));
}

// (Forms with a mask of ones stand where the compiler warns about the plain ones.)

// The four parts of a wide vector, added up.
WIDE_TARGET inline __m128i addParts(__m512i x) {
    const __m256i halves =
        _mm256_xor_si256(_mm512_maskz_extracti64x4_epi64(0xFF, x, 0), _mm512_maskz_extracti64x4_epi64(0xFF, x, 1));
    return _mm_xor_si128(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
}

// Sixteen blocks at a time, in four vectors.
WIDE_TARGET void absorbWide(const GhashKey& key, uint8_t* sum, const uint8_t* blocks, size_t count) {
    // The wide shuffle works within each 16-byte lane, so the pattern is repeated in all four.
    const __m512i reversed =
        _mm512_maskz_broadcast_i32x4(0xFFFF, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
    __m128i s = reverseBytes(load(sum));
    for (; count >= powers; count -= powers, blocks += 16 * powers) {
        // The sum sits in the lowest lane with zeros above it, and so reaches the first block
        // only. It is cleared after the first vector for the same reason.
        __m512i low = {}, middle = {}, high = {}, carried = _mm512_zextsi128_si512(s);
#pragma GCC unroll 4
        for (size_t i = 0; i < powers; i += 4) {
            const __m512i a =
                _mm512_xor_si512(_mm512_shuffle_epi8(_mm512_loadu_si512(blocks + 16 * i), reversed), carried);
            const __m512i b = _mm512_loadu_si512(key.powers[i]);
            carried = _mm512_setzero_si512();
            low = _mm512_xor_si512(low, _mm512_clmulepi64_epi128(a, b, 0x00));
            high = _mm512_xor_si512(high, _mm512_clmulepi64_epi128(a, b, 0x11));
            // 0x96 is the truth table of a three-way xor.
            middle = _mm512_ternarylogic_epi64(middle, _mm512_clmulepi64_epi128(a, b, 0x01),
                                               _mm512_clmulepi64_epi128(a, b, 0x10), 0x96);
        }
        s = reduce({addParts(low), addParts(middle), addParts(high)});
    }
    store(sum, reverseBytes(s));
    // Fewer than sixteen blocks are left. The sum has to be stored first, because absorb reads it
    // from memory: of 40 blocks, 32 are done above and 8 here.
    absorb(key, sum, blocks, count);
}

constexpr GhashCode code = {expandKey, absorb};
constexpr GhashCode wideCode = {expandKey, absorbWide};

}  // namespace

// The wide form is asked for first, since a processor with both flags would otherwise get the
// narrow one.
const GhashCode* nativeGhash() { return platform::cpu().vaes ? &wideCode : platform::cpu().aes ? &code : nullptr; }

}  // namespace quarvel

#else

namespace quarvel {

// Null makes the default constructor of Ghash fall back on portableGhash.
const GhashCode* nativeGhash() { return nullptr; }

}  // namespace quarvel

#endif
