#include "text/Base64.h"

#include <immintrin.h>

#include <array>
#include <cstring>

#include "platform/Cpu.h"

#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // the compiler's own headers

namespace quarvel::base64 {

const char standardAlphabet[65] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const char urlAlphabet[65] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

namespace {

constexpr uint8_t skipped = 0xFF, ended = 0xFE;

constexpr std::array<uint8_t, 256> values = [] {
    std::array<uint8_t, 256> table{};
    table.fill(skipped);
    const char* alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    for (uint8_t i = 0; i < 64; ++i) table[uint8_t(alphabet[i])] = i;
    table['='] = table[0] = ended;
    return table;
}();

// 24 bytes become 32 characters at a time: the bits are moved to bytes of their own by multiplication, and a small
// table gives the distance of each range of values to its characters.
[[gnu::target("avx2")]] size_t encodeWide(const uint8_t* bytes, size_t count, char*& to, const char (&alphabet)[65]) {
    const __m256i spread = _mm256_setr_epi8(5, 4, 6, 5, 8, 7, 9, 8, 11, 10, 12, 11, 14, 13, 15, 14, 1, 0, 2, 1, 4, 3, 5,
                                            4, 7, 6, 8, 7, 10, 9, 11, 10);
    const char plus = char(alphabet[62] - 62), slash = char(alphabet[63] - 63);
    const __m256i distances = _mm256_setr_epi8(65, 71, -4, -4, -4, -4, -4, -4, -4, -4, -4, -4, plus, slash, 0, 0, 65,
                                               71, -4, -4, -4, -4, -4, -4, -4, -4, -4, -4, plus, slash, 0, 0);
    size_t done = 0;
    if (count < 32) return 0;
    // The first load begins four bytes early, so that each half has its 12 bytes in the same places.
    for (; done + 28 <= count; done += 24) {
        __m256i in;
        if (done == 0) {
            __m128i low = _mm_slli_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes)), 4);
            in = _mm256_set_m128i(_mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + 12)), low);
        } else {
            in = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes + done - 4));
        }
        in = _mm256_shuffle_epi8(in, spread);
        __m256i high =
            _mm256_mulhi_epu16(_mm256_and_si256(in, _mm256_set1_epi32(0x0FC0FC00)), _mm256_set1_epi32(0x04000040));
        __m256i low =
            _mm256_mullo_epi16(_mm256_and_si256(in, _mm256_set1_epi32(0x003F03F0)), _mm256_set1_epi32(0x01000010));
        __m256i six = _mm256_or_si256(high, low);
        __m256i range = _mm256_subs_epu8(six, _mm256_set1_epi8(51));
        range = _mm256_sub_epi8(range, _mm256_cmpgt_epi8(six, _mm256_set1_epi8(25)));
        __m256i text = _mm256_add_epi8(six, _mm256_shuffle_epi8(distances, range));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), text);
        to += 32;
    }
    return done;
}

// 48 bytes become 64 characters at a time: this processor looks the characters up by itself.
[[gnu::target("avx512f,avx512bw,avx512vbmi")]] size_t encodeWidest(const uint8_t* bytes, size_t count, char*& to,
                                                                   const char (&alphabet)[65]) {
    alignas(64) uint8_t order[64];
    for (uint8_t i = 0; i < 16; ++i) {
        const uint8_t group[] = {uint8_t(3 * i + 1), uint8_t(3 * i), uint8_t(3 * i + 2), uint8_t(3 * i + 1)};
        std::memcpy(order + 4 * i, group, 4);
    }
    const __m512i spread = _mm512_load_si512(order), characters = _mm512_loadu_si512(alphabet);
    const __m512i shifts = _mm512_set1_epi64(0x3036242A1016040A);
    size_t done = 0;
    for (; done + 64 <= count; done += 48, to += 64) {
        __m512i in = _mm512_permutexvar_epi8(spread, _mm512_loadu_si512(bytes + done));
        _mm512_storeu_si512(to, _mm512_permutexvar_epi8(_mm512_multishift_epi64_epi8(shifts, in), characters));
    }
    return done;
}

// 32 characters become 24 bytes at a time, as long as all belong to the alphabet.
[[gnu::target("avx2")]] size_t decodeWide(const char* text, size_t length, uint8_t*& to) {
    const __m256i lowBits = _mm256_setr_epi8(0x15, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x13, 0x1A,
                                             0x1B, 0x1B, 0x1B, 0x1A, 0x15, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11,
                                             0x11, 0x11, 0x13, 0x1A, 0x1B, 0x1B, 0x1B, 0x1A);
    const __m256i highBits = _mm256_setr_epi8(0x10, 0x10, 0x01, 0x02, 0x04, 0x08, 0x04, 0x08, 0x10, 0x10, 0x10, 0x10,
                                              0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x01, 0x02, 0x04, 0x08, 0x04, 0x08,
                                              0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x10);
    const __m256i distances = _mm256_setr_epi8(0, 16, 19, 4, -65, -65, -71, -71, 0, 0, 0, 0, 0, 0, 0, 0, 0, 16, 19, 4,
                                               -65, -65, -71, -71, 0, 0, 0, 0, 0, 0, 0, 0);
    const __m256i packed = _mm256_setr_epi8(2, 1, 0, 6, 5, 4, 10, 9, 8, 14, 13, 12, -1, -1, -1, -1, 2, 1, 0, 6, 5, 4,
                                            10, 9, 8, 14, 13, 12, -1, -1, -1, -1);
    size_t done = 0;
    for (; done + 32 <= length; done += 32) {
        __m256i in = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(text + done));
        __m256i high = _mm256_and_si256(_mm256_srli_epi32(in, 4), _mm256_set1_epi8(0x0F));
        __m256i low = _mm256_and_si256(in, _mm256_set1_epi8(0x0F));
        __m256i bad = _mm256_and_si256(_mm256_shuffle_epi8(lowBits, low), _mm256_shuffle_epi8(highBits, high));
        if (!_mm256_testz_si256(bad, bad)) break;
        __m256i slash = _mm256_cmpeq_epi8(in, _mm256_set1_epi8('/'));
        __m256i six = _mm256_add_epi8(in, _mm256_shuffle_epi8(distances, _mm256_add_epi8(slash, high)));
        __m256i twelve = _mm256_maddubs_epi16(six, _mm256_set1_epi32(0x01400140));
        __m256i all = _mm256_madd_epi16(twelve, _mm256_set1_epi32(0x00011000));
        all = _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(all, packed), _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 3, 7));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), all);
        to += 24;
    }
    return done;
}

// 64 characters become 48 bytes at a time, likewise.
[[gnu::target("avx512f,avx512bw,avx512vbmi")]] size_t decodeWidest(const char* text, size_t length, uint8_t*& to) {
    alignas(64) uint8_t known[128], order[64] = {};
    for (size_t i = 0; i < 128; ++i) known[i] = values[i] < 64 ? values[i] : 0x80;
    for (size_t i = 0; i < 48; ++i) order[i] = uint8_t(i / 3 * 4 + 2 - i % 3);
    const __m512i low = _mm512_load_si512(known), high = _mm512_load_si512(known + 64);
    const __m512i packed = _mm512_load_si512(order);
    size_t done = 0;
    for (; done + 64 <= length; done += 64, to += 48) {
        const __m512i in = _mm512_loadu_si512(text + done), six = _mm512_permutex2var_epi8(low, in, high);
        if (_mm512_movepi8_mask(_mm512_or_si512(in, six))) break;
        const __m512i twelve = _mm512_maddubs_epi16(six, _mm512_set1_epi32(0x01400140));
        const __m512i all = _mm512_madd_epi16(twelve, _mm512_set1_epi32(0x00011000));
        _mm512_storeu_si512(to, _mm512_permutexvar_epi8(packed, all));
    }
    return done;
}

}  // namespace

char* encode(const uint8_t* bytes, size_t count, char* to, const char (&alphabet)[65]) {
    size_t i = platform::cpu().avx512Bytes ? encodeWidest(bytes, count, to, alphabet) : 0;
    if (platform::cpu().avx2) i += encodeWide(bytes + i, count - i, to, alphabet);
    for (; i + 3 <= count; i += 3) {
        uint32_t group = uint32_t(bytes[i] << 16 | bytes[i + 1] << 8 | bytes[i + 2]);
        *to++ = alphabet[group >> 18];
        *to++ = alphabet[group >> 12 & 63];
        *to++ = alphabet[group >> 6 & 63];
        *to++ = alphabet[group & 63];
    }
    if (i < count) {
        bool two = i + 2 == count;
        uint32_t group = uint32_t(bytes[i] << 16 | (two ? bytes[i + 1] << 8 : 0));
        *to++ = alphabet[group >> 18];
        *to++ = alphabet[group >> 12 & 63];
        *to++ = two ? alphabet[group >> 6 & 63] : '=';
        *to++ = '=';
    }
    return to;
}

uint8_t* decode(const char* text, size_t length, uint8_t* to) {
    uint32_t group = 0;
    int held = 0;
    for (size_t i = 0; i < length;) {
        if (held == 0) {
            if (platform::cpu().avx512Bytes && length - i >= 512) i += decodeWidest(text + i, length - i, to);
            if (platform::cpu().avx2) i += decodeWide(text + i, length - i, to);
            // Four good characters at a time up to the next one that is none.
            for (; i + 4 <= length; i += 4) {
                uint8_t a = values[uint8_t(text[i])], b = values[uint8_t(text[i + 1])],
                        c = values[uint8_t(text[i + 2])], d = values[uint8_t(text[i + 3])];
                if ((a | b | c | d) >= 64) break;
                uint32_t all = uint32_t(a << 18 | b << 12 | c << 6 | d);
                *to++ = uint8_t(all >> 16);
                *to++ = uint8_t(all >> 8);
                *to++ = uint8_t(all);
            }
            if (i >= length) break;
        }
        uint8_t value = values[uint8_t(text[i++])];
        if (value == ended) break;
        if (value == skipped) continue;
        group = group << 6 | value;
        if (++held < 4) continue;
        *to++ = uint8_t(group >> 16);
        *to++ = uint8_t(group >> 8);
        *to++ = uint8_t(group);
        held = 0;
    }
    if (held == 2) *to++ = uint8_t(group >> 4);
    if (held == 3) {
        *to++ = uint8_t(group >> 10);
        *to++ = uint8_t(group >> 2);
    }
    return to;
}

}  // namespace quarvel::base64
