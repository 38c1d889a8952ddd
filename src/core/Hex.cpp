#include "core/Hex.h"

#include <immintrin.h>

#include <array>

#include "platform/Cpu.h"

namespace quarvel::hex {

namespace {

constexpr char upperDigits[] = "0123456789ABCDEF", lowerDigits[] = "0123456789abcdef";

constexpr std::array<int8_t, 256> values = [] {
    std::array<int8_t, 256> table;
    table.fill(-1);
    for (int8_t i = 0; i < 16; ++i) table[size_t(upperDigits[i])] = table[size_t(lowerDigits[i])] = i;
    return table;
}();

// 32 bytes at a time
[[gnu::target("avx2")]] size_t encodeWide(const uint8_t* bytes, size_t count, uint8_t* to, const char* digits) {
    const __m256i table = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(digits))),
                  four = _mm256_set1_epi8(15);
    size_t done = 0;
    for (; count - done >= 32; done += 32, to += 64) {
        __m256i in = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes + done));
        __m256i high = _mm256_shuffle_epi8(table, _mm256_and_si256(_mm256_srli_epi16(in, 4), four));
        __m256i low = _mm256_shuffle_epi8(table, _mm256_and_si256(in, four));
        __m256i a = _mm256_unpacklo_epi8(high, low), b = _mm256_unpackhi_epi8(high, low);
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm256_permute2x128_si256(a, b, 0x20));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + 32), _mm256_permute2x128_si256(a, b, 0x31));
    }
    return done;
}

// 32 digits at a time, as long as there is nothing else
[[gnu::target("avx2")]] size_t decodeWide(const char* text, size_t length, uint8_t* to) {
    size_t done = 0;
    for (; length - done >= 32; done += 32, to += 16) {
        __m256i in = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(text + done));
        __m256i number = _mm256_sub_epi8(in, _mm256_set1_epi8('0'));
        __m256i letter = _mm256_sub_epi8(_mm256_or_si256(in, _mm256_set1_epi8(0x20)), _mm256_set1_epi8('a'));
        // Unsigned comparison: what is not above the limit equals the smaller of both.
        __m256i isNumber = _mm256_cmpeq_epi8(_mm256_min_epu8(number, _mm256_set1_epi8(9)), number);
        __m256i isLetter = _mm256_cmpeq_epi8(_mm256_min_epu8(letter, _mm256_set1_epi8(5)), letter);
        if (_mm256_movemask_epi8(_mm256_or_si256(isNumber, isLetter)) != -1) break;
        __m256i values = _mm256_blendv_epi8(_mm256_add_epi8(letter, _mm256_set1_epi8(10)), number, isNumber);
        __m256i pairs = _mm256_maddubs_epi16(values, _mm256_set1_epi16(0x0110));
        __m256i packed = _mm256_permute4x64_epi64(_mm256_packus_epi16(pairs, pairs), 0x08);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm256_castsi256_si128(packed));
    }
    return done;
}

}  // namespace

uint8_t* encode(const uint8_t* bytes, size_t count, uint8_t* to, bool lowercase) {
    const char* digits = lowercase ? lowerDigits : upperDigits;
    size_t i = platform::cpu().avx2 ? encodeWide(bytes, count, to, digits) : 0;
    for (to += 2 * i; i < count; ++i) {
        *to++ = uint8_t(digits[bytes[i] >> 4]);
        *to++ = uint8_t(digits[bytes[i] & 15]);
    }
    return to;
}

size_t decode(const char* text, size_t length, uint8_t* to) {
    size_t i = platform::cpu().avx2 ? decodeWide(text, length, to) : 0;
    for (to += i / 2; length - i >= 2; i += 2) {
        int high = values[uint8_t(text[i])], low = values[uint8_t(text[i + 1])];
        if ((high | low) < 0) break;
        *to++ = uint8_t(high << 4 | low);
    }
    return i;
}

}  // namespace quarvel::hex
