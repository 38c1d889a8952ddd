#include "core/Unicode.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "core/Utf16Blocks.h"

namespace quarvel {

namespace {

constexpr char32_t replacement = 0xFFFD;

// Characters from first to last, each step apart, whose other case is at this distance.
struct CaseRun {
    uint32_t first, last;
    uint8_t step;
    int32_t distance;
};
#include "core/CaseMapping.inc"

template <size_t size>
char32_t mapped(const CaseRun (&runs)[size], char32_t c) {
    auto run = std::lower_bound(std::begin(runs), std::end(runs), c,
                                [](const CaseRun& one, char32_t value) { return one.last < value; });
    bool inside = run != std::end(runs) && run->first <= c && (c - run->first) % run->step == 0;
    return inside ? char32_t(int32_t(c) + run->distance) : c;
}

// The length of the valid character at a place, with its value, or 0.
size_t validCharacter(const char* at, const char* end, char32_t& value) {
    auto byte = [&](size_t i) { return uint8_t(at[i]); };
    auto continues = [&](size_t i) { return at + i < end && (byte(i) & 0xC0) == 0x80; };
    uint8_t lead = byte(0);
    if (lead < 0x80) return (value = lead, 1);
    if (lead >= 0xC2 && lead < 0xE0 && continues(1)) return (value = (lead & 0x1F) << 6 | (byte(1) & 0x3F), 2);
    if (lead >= 0xE0 && lead < 0xF0 && continues(1) && continues(2)) {
        value = char32_t(lead & 0x0F) << 12 | char32_t(byte(1) & 0x3F) << 6 | (byte(2) & 0x3F);
        return value >= 0x800 && (value < 0xD800 || value > 0xDFFF) ? 3 : 0;
    }
    if (lead >= 0xF0 && lead < 0xF5 && continues(1) && continues(2) && continues(3)) {
        value = char32_t(lead & 0x07) << 18 | char32_t(byte(1) & 0x3F) << 12 | char32_t(byte(2) & 0x3F) << 6 |
                (byte(3) & 0x3F);
        return value >= 0x10000 && value <= 0x10FFFF ? 4 : 0;
    }
    return 0;
}

}  // namespace

char32_t nextUtf8(const char*& at, const char* end) {
    char32_t value;
    size_t length = validCharacter(at, end, value);
    at += length ? length : 1;
    return length ? value : replacement;
}

size_t encodeUtf8(char32_t c, char* out) {
    if (c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) c = replacement;
    if (c < 0x80) return (out[0] = char(c), 1);
    if (c < 0x800) return (out[0] = char(0xC0 | c >> 6), out[1] = char(0x80 | (c & 0x3F)), 2);
    if (c < 0x10000) {
        out[0] = char(0xE0 | c >> 12);
        out[1] = char(0x80 | (c >> 6 & 0x3F));
        out[2] = char(0x80 | (c & 0x3F));
        return 3;
    }
    out[0] = char(0xF0 | c >> 18);
    out[1] = char(0x80 | (c >> 12 & 0x3F));
    out[2] = char(0x80 | (c >> 6 & 0x3F));
    out[3] = char(0x80 | (c & 0x3F));
    return 4;
}

void appendUtf8(char32_t c, std::string& out) {
    char bytes[4];
    out.append(bytes, encodeUtf8(c, bytes));
}

size_t asciiRun(std::string_view text) {
    constexpr size_t block = 64;
    size_t at = 0;
    for (; text.size() - at >= block; at += block) {
        auto bytes = reinterpret_cast<const __m128i*>(text.data() + at);
        const __m128i first = _mm_or_si128(_mm_loadu_si128(bytes), _mm_loadu_si128(bytes + 1));
        const __m128i second = _mm_or_si128(_mm_loadu_si128(bytes + 2), _mm_loadu_si128(bytes + 3));
        if (_mm_movemask_epi8(_mm_or_si128(first, second))) break;
    }
    for (uint64_t word; text.size() - at >= sizeof word; at += sizeof word) {
        std::memcpy(&word, text.data() + at, sizeof word);
        if (word & 0x8080808080808080) break;
    }
    while (at < text.size() && uint8_t(text[at]) < 0x80) ++at;
    return at;
}

// Where whole blocks stop, so many characters are taken one by one before the next try.
constexpr int singly = 16;

std::u16string utf8ToUtf16(std::string_view text) {
    std::u16string out(text.size(), u'\0');
    auto at = reinterpret_cast<const uint8_t*>(text.data()), end = at + text.size();
    char16_t* to = out.data();
    while (at < end) {
        auto bytes = reinterpret_cast<uint8_t*>(to);
        utf8ToUtf16Blocks(at, end, bytes);
        to = reinterpret_cast<char16_t*>(bytes);
        auto one = reinterpret_cast<const char*>(at), last = reinterpret_cast<const char*>(end);
        for (int i = 0; i < singly && one < last; ++i) {
            char32_t c = nextUtf8(one, last);
            if (c >= 0x10000) {
                *to++ = char16_t(0xD7C0 + (c >> 10));
                c = 0xDC00 | (c & 0x3FF);
            }
            *to++ = char16_t(c);
        }
        at = reinterpret_cast<const uint8_t*>(one);
    }
    out.resize(size_t(to - out.data()));
    return out;
}

std::string utf16ToUtf8(std::u16string_view text) {
    constexpr size_t piece = 2048;
    uint8_t block[4 * piece];
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
        auto from = reinterpret_cast<const uint8_t*>(text.data() + i), at = from;
        uint8_t* to = block;
        utf16ToUtf8Blocks(at, at + 2 * std::min(piece, text.size() - i), to);
        out.append(block, to);
        i += size_t(at - from) / 2;
        for (int k = 0; k < singly && i < text.size(); ++k, ++i) {
            char32_t c = text[i];
            bool pair = (c & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
            if (pair) c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
            appendUtf8(c, out);
        }
    }
    return out;
}

size_t countUtf16Units(std::string_view utf8) {
    size_t units = 0;
    for (const char *at = utf8.data(), *end = at + utf8.size(); at < end;) {
        if (uint8_t(*at) < 0x80) {
            size_t run = asciiRun({at, size_t(end - at)});
            units += run;
            at += run;
        } else {
            units += nextUtf8(at, end) >= 0x10000 ? 2 : 1;
        }
    }
    return units;
}

size_t utf8OffsetOfUnit(std::string_view utf8, size_t unit) {
    const char *at = utf8.data(), *end = at + utf8.size();
    for (size_t units = 0; at < end && units < unit;) units += nextUtf8(at, end) >= 0x10000 ? 2 : 1;
    return size_t(at - utf8.data());
}

bool isValidUtf8Text(std::string_view text) {
    auto at = reinterpret_cast<const uint8_t*>(text.data()), end = at + text.size();
    while (at < end) {
        skipValidUtf8Blocks(at, end);
        for (int i = 0; i < singly && at < end; ++i) {
            char32_t value;
            size_t length =
                validCharacter(reinterpret_cast<const char*>(at), reinterpret_cast<const char*>(end), value);
            if (!length) return false;
            at += length;
        }
    }
    return true;
}

char32_t toLowerCharacter(char32_t c) {
    if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
    return mapped(toLowerRuns, c);
}

char32_t toUpperCharacter(char32_t c) {
    if (c < 0x80) return c >= 'a' && c <= 'z' ? c - 32 : c;
    return mapped(toUpperRuns, c);
}

bool equalIgnoringUnicodeCase(std::string_view a, std::string_view b) {
    const char *x = a.data(), *xEnd = x + a.size(), *y = b.data(), *yEnd = y + b.size();
    while (x < xEnd && y < yEnd) {
        const char *fromX = x, *fromY = y;
        char32_t c = nextUtf8(x, xEnd), d = nextUtf8(y, yEnd);
        bool invalid = (c == replacement || d == replacement) && *fromX != *fromY;
        if (invalid || (c != d && toLowerCharacter(c) != toLowerCharacter(d))) return false;
    }
    return x == xEnd && y == yEnd;
}

}  // namespace quarvel
