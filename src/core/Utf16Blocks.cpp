#include "core/Utf16Blocks.h"

#include <emmintrin.h>

#include "core/Utf16BlocksNative.h"
#include "platform/Cpu.h"

namespace quarvel {

namespace {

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

}  // namespace

const Utf16BlockForms portableUtf16Blocks{utf8ToUtf16Portable, utf16ToUtf8Portable, skipValidPortable};

namespace {

const Utf16BlockForms& forms() {
    const platform::Cpu& cpu = platform::cpu();
    return cpu.avx512Bytes ? avx512Utf16Blocks : cpu.avx2 && cpu.fastBitGather ? avx2Utf16Blocks : portableUtf16Blocks;
}

}  // namespace

void utf8ToUtf16Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    if (end - at >= blockSize) forms().utf8ToUtf16(at, end, to, bigEndian);
}

void utf16ToUtf8Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian) {
    if (end - at >= blockSize) forms().utf16ToUtf8(at, end, to, bigEndian);
}

void skipValidUtf8Blocks(const uint8_t*& at, const uint8_t* end) {
    if (end - at >= blockSize) forms().skipValidUtf8(at, end);
}

}  // namespace quarvel
