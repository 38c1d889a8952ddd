// The CRC-32 by carry-less multiplication. A remainder of many bits is folded: moved behind the bytes that follow it,
// by multiplying it with the power of x that stands for the distance, and added to them. What is left after the last
// fold has the CRC of everything before it, and a narrower form takes it from there.

#include "core/Crc32.h"
#include "platform/Cpu.h"

#ifdef __x86_64__
#include <immintrin.h>

#define NARROW_TARGET __attribute__((target("pclmul,sse4.1")))
#define WIDE_TARGET __attribute__((target("avx512f,avx512bw,avx512dq,avx512vl,vpclmulqdq")))
#endif

namespace quarvel {

#ifdef __x86_64__

namespace {

// x to a power, modulo the polynomial, its bits reversed and moved by one, as a product of reversed numbers wants it.
constexpr int64_t power(int exponent) {
    uint32_t value = 0x80000000;
    while (exponent--) value = (value >> 1) ^ (value & 1 ? 0xEDB88320 : 0);
    return int64_t(value) << 1;
}

// Both halves of 128 bits move this many bits on.
template <int distance>
struct Fold {
    static constexpr int64_t low = power(distance + 32), high = power(distance - 32);
};
static_assert(Fold<512>::low == 0x154442bd4 && Fold<512>::high == 0x1c6e41596);

NARROW_TARGET inline __m128i fold(__m128i value, __m128i by, __m128i next) {
    return _mm_xor_si128(next,
                         _mm_xor_si128(_mm_clmulepi64_si128(value, by, 0x00), _mm_clmulepi64_si128(value, by, 0x11)));
}

// At least 64 bytes.
NARROW_TARGET uint32_t crcNarrow(uint32_t crc, const uint8_t* at, size_t count) {
    auto load = [&](size_t i) NARROW_TARGET { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at) + i); };
    const __m128i by = _mm_set_epi64x(Fold<512>::high, Fold<512>::low);
    __m128i a = _mm_xor_si128(load(0), _mm_cvtsi32_si128(int(~crc))), b = load(1), c = load(2), d = load(3);
    for (at += 64, count -= 64; count >= 64; at += 64, count -= 64) {
        a = fold(a, by, load(0));
        b = fold(b, by, load(1));
        c = fold(c, by, load(2));
        d = fold(d, by, load(3));
    }
    const __m128i byOne = _mm_set_epi64x(Fold<128>::high, Fold<128>::low);
    alignas(16) uint8_t rest[16];
    _mm_store_si128(reinterpret_cast<__m128i*>(rest), fold(fold(fold(a, byOne, b), byOne, c), byOne, d));
    // The register is in the rest already: ~0 starts from an empty one.
    return crc32Portable(crc32Portable(~0U, rest, sizeof rest), at, count);
}

WIDE_TARGET inline __m512i foldWide(__m512i value, __m512i by, __m512i next) {
    return _mm512_ternarylogic_epi64(next, _mm512_clmulepi64_epi128(value, by, 0x00),
                                     _mm512_clmulepi64_epi128(value, by, 0x11), 0x96);
}

// At least 256 bytes.
WIDE_TARGET uint32_t crcWide(uint32_t crc, const uint8_t* at, size_t count) {
    auto load = [&](size_t i) WIDE_TARGET { return _mm512_loadu_si512(at + 64 * i); };
    const __m512i by = _mm512_set4_epi64(Fold<2048>::high, Fold<2048>::low, Fold<2048>::high, Fold<2048>::low);
    __m512i a = _mm512_xor_si512(load(0), _mm512_zextsi128_si512(_mm_cvtsi32_si128(int(~crc))));
    __m512i b = load(1), c = load(2), d = load(3);
    for (at += 256, count -= 256; count >= 256; at += 256, count -= 256) {
        a = foldWide(a, by, load(0));
        b = foldWide(b, by, load(1));
        c = foldWide(c, by, load(2));
        d = foldWide(d, by, load(3));
    }
    alignas(64) uint8_t rest[256];
    _mm512_store_si512(rest, a);
    _mm512_store_si512(rest + 64, b);
    _mm512_store_si512(rest + 128, c);
    _mm512_store_si512(rest + 192, d);
    crc = crcNarrow(~0U, rest, sizeof rest);
    return count >= 64 ? crcNarrow(crc, at, count) : crc32Portable(crc, at, count);
}

}  // namespace

uint32_t crc32(uint32_t crc, const void* bytes, size_t count) {
    auto at = static_cast<const uint8_t*>(bytes);
    if (count >= 1024 && platform::cpu().vaes) return crcWide(crc, at, count);
    if (count >= 64 && platform::cpu().aes) return crcNarrow(crc, at, count);
    return crc32Portable(crc, at, count);
}

#else

uint32_t crc32(uint32_t crc, const void* bytes, size_t count) { return crc32Portable(crc, bytes, count); }

#endif

}  // namespace quarvel
