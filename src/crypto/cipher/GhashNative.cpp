// GHASH with carry-less multiplication: eight blocks, each times its own power of the key, share one reduction.

#include "crypto/cipher/Ghash.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

#define CLMUL_TARGET __attribute__((target("pclmul,sse4.1")))

namespace quarvel {

namespace {

constexpr size_t batch = 8;

CLMUL_TARGET inline __m128i load(const void* at) { return _mm_loadu_si128(static_cast<const __m128i*>(at)); }
CLMUL_TARGET inline void store(void* at, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(at), value); }

CLMUL_TARGET inline __m128i reverseBytes(__m128i x) {
    return _mm_shuffle_epi8(x, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
}

// A product of 256 bits before its reduction, its middle part apart.
struct Product {
    __m128i low, middle, high;
};

CLMUL_TARGET inline void addProduct(Product& sum, __m128i a, __m128i b) {
    sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
    sum.middle =
        _mm_xor_si128(sum.middle, _mm_xor_si128(_mm_clmulepi64_si128(a, b, 0x01), _mm_clmulepi64_si128(a, b, 0x10)));
}

CLMUL_TARGET inline __m128i reduce(const Product& p) {
    const __m128i polynomial = _mm_set_epi64x(int64_t(0xC200000000000000), 1);
    __m128i low = _mm_xor_si128(p.low, _mm_slli_si128(p.middle, 8));
    __m128i high = _mm_xor_si128(p.high, _mm_srli_si128(p.middle, 8));
    for (int i = 0; i < 2; ++i)
        low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), _mm_clmulepi64_si128(low, polynomial, 0x10));
    return _mm_xor_si128(low, high);
}

CLMUL_TARGET void expandKey(GhashKey& key, const uint8_t* hashKey) {
    loadGhashKey(hashKey, key.powers[0]);
    const __m128i h = load(key.powers[0]);
    for (size_t i = 1; i < batch; ++i) {
        Product product = {};
        addProduct(product, load(key.powers[i - 1]), h);
        store(key.powers[i], reduce(product));
    }
}

CLMUL_TARGET void absorb(const GhashKey& key, uint8_t* sum, const uint8_t* blocks, size_t count) {
    __m128i s = reverseBytes(load(sum));
    while (count) {
        const size_t now = count < batch ? count : batch;
        Product product = {};
        addProduct(product, _mm_xor_si128(s, reverseBytes(load(blocks))), load(key.powers[now - 1]));
        for (size_t i = 1; i < now; ++i)
            addProduct(product, reverseBytes(load(blocks + 16 * i)), load(key.powers[now - 1 - i]));
        s = reduce(product);
        blocks += 16 * now;
        count -= now;
    }
    store(sum, reverseBytes(s));
}

constexpr GhashCode code = {expandKey, absorb};

}  // namespace

const GhashCode* nativeGhash() { return platform::cpu().aes ? &code : nullptr; }

}  // namespace quarvel

#else

namespace quarvel {

const GhashCode* nativeGhash() { return nullptr; }

}  // namespace quarvel

#endif
