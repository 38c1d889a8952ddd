// UTF-8 and UTF-16 for processors that can gather chosen bytes out of 8.

#include <immintrin.h>

#include <cstring>

#include "core/Utf16BlocksNative.h"

#define WIDE_TARGET __attribute__((target("avx2,bmi,bmi2,lzcnt,popcnt")))

namespace quarvel {

namespace {

WIDE_TARGET inline __m128i all16(int value) { return _mm_set1_epi16(int16_t(value)); }
WIDE_TARGET inline __m256i all32(int value) { return _mm256_set1_epi32(value); }
WIDE_TARGET inline __m256i both(__m256i a, __m256i b) { return _mm256_or_si256(a, b); }
inline uint64_t load8(const uint8_t* at) {
    uint64_t bytes;
    std::memcpy(&bytes, at, 8);
    return bytes;
}
WIDE_TARGET inline __m128i load16(const uint8_t* at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at)); }
inline void store16(uint8_t* to, __m128i bytes) { _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes); }
WIDE_TARGET inline __m128i swapped(__m128i units) {
    return _mm_or_si128(_mm_slli_epi16(units, 8), _mm_srli_epi16(units, 8));
}

struct Bytes64 {
    __m256i low, high;
    WIDE_TARGET explicit Bytes64(const uint8_t* at)
        : low(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(at))),
          high(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(at + 32))) {}
    WIDE_TARGET static uint64_t mask(__m256i a, __m256i b) {
        return uint32_t(_mm256_movemask_epi8(a)) | uint64_t(uint32_t(_mm256_movemask_epi8(b))) << 32;
    }
    WIDE_TARGET uint64_t notAscii() const { return mask(low, high); }
    WIDE_TARGET uint64_t below(int value) const {
        __m256i last = _mm256_set1_epi8(char(value - 1));
        return mask(_mm256_cmpeq_epi8(_mm256_min_epu8(low, last), low),
                    _mm256_cmpeq_epi8(_mm256_min_epu8(high, last), high));
    }
    WIDE_TARGET uint64_t equal(int value) const {
        __m256i wanted = _mm256_set1_epi8(char(value));
        return mask(_mm256_cmpeq_epi8(low, wanted), _mm256_cmpeq_epi8(high, wanted));
    }
};

WIDE_TARGET inline Utf8Block examine(const uint8_t* at, const Bytes64& bytes) {
    uint64_t notAscii = bytes.notAscii();
    if (!notAscii) return {};
    return Utf8Block({notAscii, bytes.below(0xC0), bytes.below(0xC2), bytes.below(0xE0), bytes.below(0xF0),
                      bytes.equal(0xE0), bytes.equal(0xED), Bytes64(at + 1).below(0xA0)});
}

// Eight characters whose first, second and third bytes are given.
WIDE_TARGET inline __m128i toUnits(uint64_t first, uint64_t second, uint64_t third) {
    auto widened = [](uint64_t bytes) WIDE_TARGET { return _mm_cvtepu8_epi16(_mm_cvtsi64_si128(int64_t(bytes))); };
    __m128i lead = widened(first), middle = _mm_and_si128(widened(second), all16(0x3F)),
            low = _mm_and_si128(widened(third), all16(0x3F));
    __m128i two = _mm_or_si128(_mm_and_si128(_mm_slli_epi16(lead, 6), all16(0x7C0)), middle);
    __m128i three = _mm_or_si128(_mm_or_si128(_mm_slli_epi16(lead, 12), _mm_slli_epi16(middle, 6)), low);
    __m128i units = _mm_blendv_epi8(lead, two, _mm_cmpgt_epi16(lead, all16(0x7F)));
    return _mm_blendv_epi8(units, three, _mm_cmpgt_epi16(lead, all16(0xDF)));
}

WIDE_TARGET void utf8ToUtf16Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    while (end - at >= blockSize) {
        Utf8Block block = examine(at, Bytes64(at));
        if (block.length == 0) return;
        if (~block.leads == 0) {
            for (int i = 0; i < 64; i += 16, to += 32) {
                __m128i bytes = load16(at + i), zero = _mm_setzero_si128();
                store16(to, bigEndian ? _mm_unpacklo_epi8(zero, bytes) : _mm_unpacklo_epi8(bytes, zero));
                store16(to + 16, bigEndian ? _mm_unpackhi_epi8(zero, bytes) : _mm_unpackhi_epi8(bytes, zero));
            }
        } else {
            uint64_t leads = block.leads;
            for (const uint8_t* part = at; leads; part += 8, leads >>= 8) {
                uint64_t chosen = _pdep_u64(leads & 0xFF, 0x0101010101010101) * 0xFF;
                __m128i units = toUnits(_pext_u64(load8(part), chosen), _pext_u64(load8(part + 1), chosen),
                                        _pext_u64(load8(part + 2), chosen));
                store16(to, bigEndian ? swapped(units) : units);
                to += 2 * std::popcount(leads & 0xFF);
            }
        }
        at += block.length;
    }
}

// Writes the bytes that are not zero.
WIDE_TARGET inline void putUsed(__m128i bytes, uint8_t*& to) {
    __m128i unused = _mm_cmpeq_epi8(bytes, _mm_setzero_si128());
    auto put = [&](int64_t eight, int64_t none) WIDE_TARGET {
        uint64_t packed = _pext_u64(uint64_t(eight), ~uint64_t(none));
        std::memcpy(to, &packed, 8);
        to += std::popcount(~uint64_t(none)) / 8;
    };
    put(_mm_cvtsi128_si64(bytes), _mm_cvtsi128_si64(unused));
    put(_mm_extract_epi64(bytes, 1), _mm_extract_epi64(unused, 1));
}

WIDE_TARGET inline void putThree(__m128i units, uint8_t*& to) {
    __m256i c = _mm256_cvtepu16_epi32(units), six = all32(0x3F);
    __m256i low = _mm256_and_si256(c, six), middle = _mm256_and_si256(_mm256_srli_epi32(c, 6), six);
    __m256i two = both(both(_mm256_srli_epi32(c, 6), _mm256_slli_epi32(low, 8)), all32(0x80C0));
    __m256i three = both(both(_mm256_srli_epi32(c, 12), _mm256_slli_epi32(middle, 8)),
                         both(_mm256_slli_epi32(low, 16), all32(0x8080E0)));
    __m256i bytes = _mm256_blendv_epi8(c, two, _mm256_cmpgt_epi32(c, all32(0x7F)));
    bytes = _mm256_blendv_epi8(bytes, three, _mm256_cmpgt_epi32(c, all32(0x7FF)));
    putUsed(_mm256_castsi256_si128(bytes), to);
    putUsed(_mm256_extracti128_si256(bytes, 1), to);
}

WIDE_TARGET void utf16ToUtf8Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    const __m128i zero = _mm_setzero_si128();
    auto isZero = [&](__m128i units) WIDE_TARGET { return _mm_cmpeq_epi16(units, zero); };
    for (; end - at >= 32; at += 16) {
        __m128i units = load16(at);
        if (bigEndian) units = swapped(units);
        __m128i surrogates = _mm_cmpeq_epi16(_mm_and_si128(units, all16(0xF800)), all16(0xD800));
        if (_mm_movemask_epi8(_mm_or_si128(isZero(units), surrogates))) return;
        if (_mm_testz_si128(units, all16(0xFF80))) {
            _mm_storel_epi64(reinterpret_cast<__m128i*>(to), _mm_packus_epi16(units, units));
            to += 8;
        } else if (_mm_testz_si128(units, all16(0xF800))) {
            __m128i low = _mm_slli_epi16(_mm_and_si128(units, all16(0x3F)), 8);
            __m128i two = _mm_or_si128(_mm_or_si128(_mm_srli_epi16(units, 6), low), all16(0x80C0));
            putUsed(_mm_blendv_epi8(units, two, _mm_cmpgt_epi16(units, all16(0x7F))), to);
        } else {
            putThree(units, to);
        }
    }
}

WIDE_TARGET void skipValidWide(const uint8_t*& at, const uint8_t* end) {
    while (end - at >= blockSize) {
        int length = examine(at, Bytes64(at)).length;
        if (length == 0) return;
        at += length;
    }
}

}  // namespace

const Utf16BlockForms avx2Utf16Blocks{utf8ToUtf16Wide, utf16ToUtf8Wide, skipValidWide};

}  // namespace quarvel
