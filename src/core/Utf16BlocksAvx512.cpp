// UTF-8 and UTF-16 for processors that can gather chosen bytes out of 64.

#include <immintrin.h>

#include "core/Utf16BlocksNative.h"

#define WIDE_TARGET \
    __attribute__((target("avx512f,avx512bw,avx512dq,avx512vl,avx512vbmi,avx512vbmi2,bmi,bmi2,lzcnt,popcnt")))
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // the compiler's own headers

namespace quarvel {

namespace {

WIDE_TARGET inline __m512i load(const uint8_t* at) { return _mm512_loadu_si512(at); }
WIDE_TARGET inline __m512i all8(int value) { return _mm512_set1_epi8(char(value)); }
WIDE_TARGET inline __m512i all16(int value) { return _mm512_set1_epi16(int16_t(value)); }
WIDE_TARGET inline __m512i all32(int value) { return _mm512_set1_epi32(value); }
WIDE_TARGET inline __m512i both(__m512i a, __m512i b) { return _mm512_or_si512(a, b); }
WIDE_TARGET inline __m512i swapped(__m512i units) {
    return both(_mm512_slli_epi16(units, 8), _mm512_srli_epi16(units, 8));
}
WIDE_TARGET inline uint64_t below(__m512i bytes, int value) { return _mm512_cmplt_epu8_mask(bytes, all8(value)); }
WIDE_TARGET inline uint64_t equal(__m512i bytes, int value) { return _mm512_cmpeq_epi8_mask(bytes, all8(value)); }

WIDE_TARGET inline Utf8Block examine(const uint8_t* at, __m512i bytes, uint64_t notAscii) {
    if (!notAscii) return {};
    return Utf8Block({notAscii, below(bytes, 0xC0), below(bytes, 0xC2), below(bytes, 0xE0), below(bytes, 0xF0),
                      equal(bytes, 0xE0), equal(bytes, 0xED), below(load(at + 1), 0xA0)});
}

// Characters whose first, second and third bytes are given.
WIDE_TARGET inline __m512i toUnits(__m256i first, __m256i second, __m256i third, bool hasThree) {
    __m512i lead = _mm512_cvtepu8_epi16(first), middle = _mm512_and_si512(_mm512_cvtepu8_epi16(second), all16(0x3F));
    __m512i two = both(_mm512_and_si512(_mm512_slli_epi16(lead, 6), all16(0x7C0)), middle);
    __m512i units = _mm512_mask_mov_epi16(lead, _mm512_cmpge_epu16_mask(lead, all16(0xC0)), two);
    if (!hasThree) return units;
    __m512i low = _mm512_and_si512(_mm512_cvtepu8_epi16(third), all16(0x3F));
    __m512i three = both(both(_mm512_slli_epi16(lead, 12), _mm512_slli_epi16(middle, 6)), low);
    return _mm512_mask_mov_epi16(units, _mm512_cmpge_epu16_mask(lead, all16(0xE0)), three);
}

WIDE_TARGET void utf8ToUtf16Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    auto put = [&](__m512i units, int place)
                   WIDE_TARGET { _mm512_storeu_si512(to + place, bigEndian ? swapped(units) : units); };
    while (end - at >= blockSize) {
        __m512i bytes = load(at);
        uint64_t notAscii = _mm512_movepi8_mask(bytes);
        if (!notAscii) {
            put(_mm512_cvtepu8_epi16(_mm512_castsi512_si256(bytes)), 0);
            put(_mm512_cvtepu8_epi16(_mm512_extracti64x4_epi64(bytes, 1)), 64);
            at += 64;
            to += 128;
            continue;
        }
        Utf8Block block = examine(at, bytes, notAscii);
        if (block.length == 0) return;
        __m512i first = _mm512_maskz_compress_epi8(block.leads, bytes),
                second = _mm512_maskz_compress_epi8(block.leads, load(at + 1)), third = second;
        if (block.hasThree) third = _mm512_maskz_compress_epi8(block.leads, load(at + 2));
        int count = std::popcount(block.leads);
        put(toUnits(_mm512_castsi512_si256(first), _mm512_castsi512_si256(second), _mm512_castsi512_si256(third),
                    block.hasThree),
            0);
        if (count > 32)
            put(toUnits(_mm512_extracti64x4_epi64(first, 1), _mm512_extracti64x4_epi64(second, 1),
                        _mm512_extracti64x4_epi64(third, 1), block.hasThree),
                64);
        at += block.length;
        to += 2 * count;
    }
}

// Writes the bytes that are not zero.
WIDE_TARGET inline void putUsed(__m512i bytes, uint8_t*& to) {
    uint64_t used = _mm512_test_epi8_mask(bytes, bytes);
    _mm512_storeu_si512(to, _mm512_maskz_compress_epi8(used, bytes));
    to += std::popcount(used);
}

WIDE_TARGET inline void putThree(__m256i units, uint8_t*& to) {
    __m512i c = _mm512_cvtepu16_epi32(units), six = all32(0x3F);
    __m512i low = _mm512_and_si512(c, six), middle = _mm512_and_si512(_mm512_srli_epi32(c, 6), six);
    __m512i two = both(both(_mm512_srli_epi32(c, 6), _mm512_slli_epi32(low, 8)), all32(0x80C0));
    __m512i three = both(both(_mm512_srli_epi32(c, 12), _mm512_slli_epi32(middle, 8)),
                         both(_mm512_slli_epi32(low, 16), all32(0x8080E0)));
    __m512i bytes = _mm512_mask_mov_epi32(c, _mm512_cmpge_epu32_mask(c, all32(0x80)), two);
    putUsed(_mm512_mask_mov_epi32(bytes, _mm512_cmpge_epu32_mask(c, all32(0x800)), three), to);
}

WIDE_TARGET void utf16ToUtf8Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    while (end - at >= 64) {
        __m512i units = load(at);
        if (bigEndian) units = swapped(units);
        uint32_t special = _mm512_testn_epi16_mask(units, units) |
                           _mm512_cmpeq_epi16_mask(_mm512_and_si512(units, all16(0xF800)), all16(0xD800));
        int count = std::countr_zero(special);  // 32 for none
        if (count == 0) return;
        // Zeros write nothing.
        if (special) units = _mm512_maskz_mov_epi16((uint32_t(1) << count) - 1, units);
        if (!_mm512_test_epi16_mask(units, all16(0xFF80))) {
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm512_cvtepi16_epi8(units));
            to += count;
        } else if (!_mm512_test_epi16_mask(units, all16(0xF800))) {
            __m512i low = _mm512_slli_epi16(_mm512_and_si512(units, all16(0x3F)), 8);
            __m512i two = both(both(_mm512_srli_epi16(units, 6), low), all16(0x80C0));
            putUsed(_mm512_mask_mov_epi16(units, _mm512_cmpge_epu16_mask(units, all16(0x80)), two), to);
        } else {
            putThree(_mm512_castsi512_si256(units), to);
            putThree(_mm512_extracti64x4_epi64(units, 1), to);
        }
        at += 2 * count;
    }
}

WIDE_TARGET void skipValidWide(const uint8_t*& at, const uint8_t* end) {
    while (end - at >= blockSize) {
        __m512i bytes = load(at);
        int length = examine(at, bytes, _mm512_movepi8_mask(bytes)).length;
        if (length == 0) return;
        at += length;
    }
}

}  // namespace

const Utf16BlockForms avx512Utf16Blocks{utf8ToUtf16Wide, utf16ToUtf8Wide, skipValidWide};

}  // namespace quarvel
