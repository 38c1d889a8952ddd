// AES with the processor's own instructions, on one block a vector or on four. Eight vectors are in flight at once,
// so that none waits for another.

#include "crypto/cipher/Aes.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

#define AES_TARGET __attribute__((target("aes,sse4.1")))
#define WIDE_TARGET __attribute__((target("avx512f,vaes,aes,sse4.1")))

namespace quarvel {

namespace {

AES_TARGET inline __m128i load(const void* at) { return _mm_loadu_si128(static_cast<const __m128i*>(at)); }
AES_TARGET inline void store(void* at, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(at), value); }

AES_TARGET uint32_t subWord(uint32_t word) {
    return uint32_t(_mm_cvtsi128_si32(_mm_aeskeygenassist_si128(_mm_set1_epi32(int(word)), 0)));
}

AES_TARGET void expandKey(AesKey& key, std::span<const uint8_t> bytes) {
    auto& [encrypt, decrypt] = key.rows;
    const int last = key.rounds = expandAesKey(bytes, encrypt, subWord);
    store(decrypt[0], load(encrypt[last]));
    for (int i = 1; i < last; ++i) store(decrypt[i], _mm_aesimc_si128(load(encrypt[last - i])));
    store(decrypt[last], load(encrypt[0]));
}

template <bool encrypting, int width>
AES_TARGET inline void cryptSome(const uint8_t (*keys)[16], int rounds, const uint8_t* in, uint8_t* out) {
    __m128i block[width], key = load(keys[0]);
#pragma GCC unroll 8
    for (int i = 0; i < width; ++i) block[i] = _mm_xor_si128(load(in + 16 * i), key);
    for (int round = 1; round < rounds; ++round) {
        key = load(keys[round]);
#pragma GCC unroll 8
        for (int i = 0; i < width; ++i)
            block[i] = encrypting ? _mm_aesenc_si128(block[i], key) : _mm_aesdec_si128(block[i], key);
    }
    key = load(keys[rounds]);
#pragma GCC unroll 8
    for (int i = 0; i < width; ++i)
        store(out + 16 * i, encrypting ? _mm_aesenclast_si128(block[i], key) : _mm_aesdeclast_si128(block[i], key));
}

template <bool encrypting>
AES_TARGET void cryptBlocks(const AesKey& key, const uint8_t* in, uint8_t* out, size_t count) {
    auto keys = encrypting ? key.rows.encrypt : key.rows.decrypt;
    for (; count >= 8; count -= 8, in += 128, out += 128) cryptSome<encrypting, 8>(keys, key.rounds, in, out);
    for (; count; --count, in += 16, out += 16) cryptSome<encrypting, 1>(keys, key.rounds, in, out);
}

// With a mask of ones, because the compiler warns about the plain form.
WIDE_TARGET inline __m512i fourTimes(const uint8_t* roundKey) {
    return _mm512_maskz_broadcast_i32x4(0xFFFF, load(roundKey));
}

template <bool encrypting, int width>
WIDE_TARGET inline void cryptSomeWide(const uint8_t (*keys)[16], int rounds, const uint8_t* in, uint8_t* out) {
    __m512i block[width], key = fourTimes(keys[0]);
#pragma GCC unroll 8
    for (int i = 0; i < width; ++i) block[i] = _mm512_xor_si512(_mm512_loadu_si512(in + 64 * i), key);
    for (int round = 1; round < rounds; ++round) {
        key = fourTimes(keys[round]);
#pragma GCC unroll 8
        for (int i = 0; i < width; ++i)
            block[i] = encrypting ? _mm512_aesenc_epi128(block[i], key) : _mm512_aesdec_epi128(block[i], key);
    }
    key = fourTimes(keys[rounds]);
#pragma GCC unroll 8
    for (int i = 0; i < width; ++i)
        _mm512_storeu_si512(out + 64 * i, encrypting ? _mm512_aesenclast_epi128(block[i], key)
                                                     : _mm512_aesdeclast_epi128(block[i], key));
}

template <bool encrypting>
WIDE_TARGET void cryptBlocksWide(const AesKey& key, const uint8_t* in, uint8_t* out, size_t count) {
    auto keys = encrypting ? key.rows.encrypt : key.rows.decrypt;
    for (; count >= 32; count -= 32, in += 512, out += 512) cryptSomeWide<encrypting, 8>(keys, key.rounds, in, out);
    for (; count >= 4; count -= 4, in += 64, out += 64) cryptSomeWide<encrypting, 1>(keys, key.rounds, in, out);
    cryptBlocks<encrypting>(key, in, out, count);
}

// Each block waits for the one before.
AES_TARGET void encryptCbc(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count) {
    const auto keys = key.rows.encrypt;
    __m128i block = load(chain);
    for (; count; --count, in += 16, out += 16) {
        block = _mm_xor_si128(block, _mm_xor_si128(load(in), load(keys[0])));
        for (int round = 1; round < key.rounds; ++round) block = _mm_aesenc_si128(block, load(keys[round]));
        block = _mm_aesenclast_si128(block, load(keys[key.rounds]));
        store(out, block);
    }
    store(chain, block);
}

constexpr AesCode code = {expandKey, cryptBlocks<true>, cryptBlocks<false>, encryptCbc};
constexpr AesCode wideCode = {expandKey, cryptBlocksWide<true>, cryptBlocksWide<false>, encryptCbc};

}  // namespace

const AesCode* nativeAes() { return platform::cpu().vaes ? &wideCode : platform::cpu().aes ? &code : nullptr; }

}  // namespace quarvel

#else

namespace quarvel {

const AesCode* nativeAes() { return nullptr; }

}  // namespace quarvel

#endif
