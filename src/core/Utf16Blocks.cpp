#include "core/Utf16Blocks.h"

#include <immintrin.h>

#include <bit>

#include "platform/Cpu.h"

namespace quarvel {

namespace {

// So many bytes are looked at together: 64, and what may belong to the last character.
constexpr int blockSize = 66;

// The portable forms

void store(uint16_t unit, uint8_t*& to, bool bigEndian) {
    to[bigEndian] = uint8_t(unit);
    to[!bigEndian] = uint8_t(unit >> 8);
    to += 2;
}

// One character of up to three bytes; 0 for any other.
int readShortCharacter(const uint8_t* at, uint16_t& unit) {
    uint8_t lead = at[0];
    auto follows = [&](int i) { return (at[i] & 0xC0) == 0x80; };
    if (lead < 0x80) return (unit = lead, 1);
    if (lead >= 0xC2 && lead < 0xE0 && follows(1)) return (unit = uint16_t((lead & 0x1F) << 6 | (at[1] & 0x3F)), 2);
    if ((lead & 0xF0) != 0xE0 || !follows(1) || !follows(2)) return 0;
    unit = uint16_t(lead << 12 | (at[1] & 0x3F) << 6 | (at[2] & 0x3F));
    return unit >= 0x800 && (unit & 0xF800) != 0xD800 ? 3 : 0;
}

void utf8ToUtf16Portable(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    const __m128i zero = _mm_setzero_si128();
    while (end - at >= blockSize) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
        if (_mm_movemask_epi8(bytes) == 0) {
            __m128i first = bigEndian ? _mm_unpacklo_epi8(zero, bytes) : _mm_unpacklo_epi8(bytes, zero);
            __m128i second = bigEndian ? _mm_unpackhi_epi8(zero, bytes) : _mm_unpackhi_epi8(bytes, zero);
            _mm_storeu_si128(reinterpret_cast<__m128i*>(to), first);
            _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 16), second);
            at += 16;
            to += 32;
            continue;
        }
        for (int i = 0; i < 16; ++i) {
            uint16_t unit;
            int length = readShortCharacter(at, unit);
            if (!length) return;
            at += length;
            store(unit, to, bigEndian);
        }
    }
}

void utf16ToUtf8Portable(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    const __m128i zero = _mm_setzero_si128(), notAscii = _mm_set1_epi16(int16_t(bigEndian ? 0x80FF : 0xFF80));
    while (end - at >= 32) {
        __m128i a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at)),
                b = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + 16));
        if (_mm_movemask_epi8(_mm_cmpeq_epi16(_mm_and_si128(_mm_or_si128(a, b), notAscii), zero)) == 0xFFFF) {
            __m128i bytes =
                bigEndian ? _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8)) : _mm_packus_epi16(a, b);
            if (_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, zero)) == 0) {
                _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
                at += 32;
                to += 16;
                continue;
            }
        }
        for (int i = 0; i < 16; ++i, at += 2) {
            auto unit = uint16_t(at[bigEndian] | at[!bigEndian] << 8);
            if (unit == 0 || (unit & 0xF800) == 0xD800) return;
            if (unit < 0x80) {
                *to++ = uint8_t(unit);
            } else if (unit < 0x800) {
                *to++ = uint8_t(0xC0 | unit >> 6);
                *to++ = uint8_t(0x80 | (unit & 0x3F));
            } else {
                *to++ = uint8_t(0xE0 | unit >> 12);
                *to++ = uint8_t(0x80 | (unit >> 6 & 0x3F));
                *to++ = uint8_t(0x80 | (unit & 0x3F));
            }
        }
    }
}

void skipValidPortable(const uint8_t*& at, const uint8_t* end) {
    while (end - at >= blockSize) {
        if (_mm_movemask_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(at))) == 0) {
            at += 16;
            continue;
        }
        for (int i = 0; i < 16; ++i) {
            uint16_t unit;
            int length = readShortCharacter(at, unit);
            if (!length) return;
            at += length;
        }
    }
}

// The forms for processors that can gather chosen bytes out of 64

#pragma GCC push_options
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // the compiler's own headers
#pragma GCC target("avx512f,avx512bw,avx512dq,avx512vl,avx512vbmi,avx512vbmi2,bmi,bmi2,lzcnt,popcnt")

inline __m512i load(const uint8_t* at) { return _mm512_loadu_si512(at); }
inline __m512i all8(int value) { return _mm512_set1_epi8(char(value)); }
inline __m512i all16(int value) { return _mm512_set1_epi16(int16_t(value)); }
inline __m512i all32(int value) { return _mm512_set1_epi32(value); }
inline __m512i both(__m512i a, __m512i b) { return _mm512_or_si512(a, b); }
inline __m512i swapped(__m512i units) { return both(_mm512_slli_epi16(units, 8), _mm512_srli_epi16(units, 8)); }
inline uint64_t below(__m512i bytes, int value) { return _mm512_cmplt_epu8_mask(bytes, all8(value)); }
inline uint64_t equal(__m512i bytes, int value) { return _mm512_cmpeq_epi8_mask(bytes, all8(value)); }

// Which of 64 bytes are valid characters of up to three bytes, from the first on.
struct Block {
    uint64_t leads = ~uint64_t(0);  // where those begin
    int length = 64;                // of all of them
    bool hasThree = false;          // whether one has three bytes

    Block(const uint8_t* at, __m512i bytes, uint64_t notAscii) {
        if (!notAscii) return;
        uint64_t following = notAscii & below(bytes, 0xC0), three = ~below(bytes, 0xE0);
        uint64_t several = notAscii & ~following, expected = several << 1 | three << 2;
        uint64_t lowNext = below(load(at + 1), 0xA0);
        uint64_t bad = (expected ^ following) | ~below(bytes, 0xF0) | (several & below(bytes, 0xC2)) |
                       (equal(bytes, 0xE0) & lowNext) | (equal(bytes, 0xED) & ~lowNext);
        hasThree = three != 0;
        leads = ~following;
        if (bad) {
            length = std::countr_zero(bad);
            // A byte that is missing spoils the character before it.
            if (expected >> length & 1) length = 63 - std::countl_zero(leads & ((uint64_t(1) << length) - 1));
        } else if (three >> 62 & 1) {
            length = 62;
        } else if (several >> 63) {
            length = 63;
        }
        if (length < 64) leads &= (uint64_t(1) << length) - 1;
    }
};

// Characters whose first, second and third bytes are given.
inline __m512i toUnits(__m256i first, __m256i second, __m256i third, bool hasThree) {
    __m512i lead = _mm512_cvtepu8_epi16(first), middle = _mm512_and_si512(_mm512_cvtepu8_epi16(second), all16(0x3F));
    __m512i two = both(_mm512_and_si512(_mm512_slli_epi16(lead, 6), all16(0x7C0)), middle);
    __m512i units = _mm512_mask_mov_epi16(lead, _mm512_cmpge_epu16_mask(lead, all16(0xC0)), two);
    if (!hasThree) return units;
    __m512i low = _mm512_and_si512(_mm512_cvtepu8_epi16(third), all16(0x3F));
    __m512i three = both(both(_mm512_slli_epi16(lead, 12), _mm512_slli_epi16(middle, 6)), low);
    return _mm512_mask_mov_epi16(units, _mm512_cmpge_epu16_mask(lead, all16(0xE0)), three);
}

void utf8ToUtf16Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    auto put = [&](__m512i units, int place) { _mm512_storeu_si512(to + place, bigEndian ? swapped(units) : units); };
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
        Block block(at, bytes, notAscii);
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
inline void putUsed(__m512i bytes, uint8_t*& to) {
    uint64_t used = _mm512_test_epi8_mask(bytes, bytes);
    _mm512_storeu_si512(to, _mm512_maskz_compress_epi8(used, bytes));
    to += std::popcount(used);
}

inline void putThree(__m256i units, uint8_t*& to) {
    __m512i c = _mm512_cvtepu16_epi32(units), six = all32(0x3F);
    __m512i low = _mm512_and_si512(c, six), middle = _mm512_and_si512(_mm512_srli_epi32(c, 6), six);
    __m512i two = both(both(_mm512_srli_epi32(c, 6), _mm512_slli_epi32(low, 8)), all32(0x80C0));
    __m512i three = both(both(_mm512_srli_epi32(c, 12), _mm512_slli_epi32(middle, 8)),
                         both(_mm512_slli_epi32(low, 16), all32(0x8080E0)));
    __m512i bytes = _mm512_mask_mov_epi32(c, _mm512_cmpge_epu32_mask(c, all32(0x80)), two);
    putUsed(_mm512_mask_mov_epi32(bytes, _mm512_cmpge_epu32_mask(c, all32(0x800)), three), to);
}

void utf16ToUtf8Wide(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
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

void skipValidWide(const uint8_t*& at, const uint8_t* end) {
    while (end - at >= blockSize) {
        __m512i bytes = load(at);
        int length = Block(at, bytes, _mm512_movepi8_mask(bytes)).length;
        if (length == 0) return;
        at += length;
    }
}

#pragma GCC pop_options

}  // namespace

void utf8ToUtf16Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    (platform::cpu().avx512Bytes ? utf8ToUtf16Wide : utf8ToUtf16Portable)(at, end, to, bigEndian);
}

void utf16ToUtf8Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    (platform::cpu().avx512Bytes ? utf16ToUtf8Wide : utf16ToUtf8Portable)(at, end, to, bigEndian);
}

void skipValidUtf8Blocks(const uint8_t*& at, const uint8_t* end) {
    (platform::cpu().avx512Bytes ? skipValidWide : skipValidPortable)(at, end);
}

}  // namespace quarvel
