// Numbers and hexadecimal: how a StringBuffer writes and reads them.

#include <emmintrin.h>

#include <array>
#include <charconv>
#include <cstdlib>
#include <cstring>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"

namespace quarvel {

namespace {

constexpr char upperDigits[] = "0123456789ABCDEF";
constexpr char lowerDigits[] = "0123456789abcdef";

template <class T>
bool appendDecimal(StringBuffer& out, T value) {
    char text[24];
    auto end = std::to_chars(text, text + sizeof text, value).ptr;
    return out.append({text, size_t(end - text)});
}

constexpr int hexDigit(uint8_t c) {
    if (c >= '0' && c <= '9') return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

}  // namespace

bool StringBuffer::appendInt64(int64_t value) { return appendDecimal(*this, value); }
bool StringBuffer::appendUInt64(uint64_t value) { return appendDecimal(*this, value); }

bool StringBuffer::appendNameEqualsInt(TextView name, int value) { return append2(name, "=") && appendInt(value); }

bool StringBuffer::appendHex(uint32_t value, bool lowercase, int width) {
    const char* digits = lowercase ? lowerDigits : upperDigits;
    int count = width == 8 || width == 4 || width == 2 ? width : 1;
    if (count == 1)
        while (count < 8 && value >> (4 * count)) ++count;
    while (count--) appendChar(digits[value >> (4 * count) & 15]);
    return true;
}

namespace {

// Both digits of every byte, and every digit's value.
constexpr auto digitPairs = [] {
    std::array<std::array<char, 2>, 256> pairs{};
    for (size_t i = 0; i < 256; ++i) pairs[i] = {upperDigits[i >> 4], upperDigits[i & 15]};
    return pairs;
}();
constexpr auto digitValues = [] {
    std::array<int8_t, 256> values{};
    for (int i = 0; i < 256; ++i) values[size_t(i)] = int8_t(hexDigit(uint8_t(i)));
    return values;
}();

// 16 bytes become 32 digits at a time; gives how many it did.
size_t encodeHexWide(const uint8_t* bytes, size_t count, uint8_t* to) {
    const __m128i low = _mm_set1_epi8(15), nine = _mm_set1_epi8(9), zero = _mm_set1_epi8('0');
    auto digits = [&](__m128i values) {
        __m128i letters = _mm_and_si128(_mm_cmpgt_epi8(values, nine), _mm_set1_epi8('A' - '9' - 1));
        return _mm_add_epi8(_mm_add_epi8(values, zero), letters);
    };
    size_t done = 0;
    for (; done + 16 <= count; done += 16, to += 32) {
        __m128i in = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + done));
        __m128i first = digits(_mm_and_si128(_mm_srli_epi16(in, 4), low)), second = digits(_mm_and_si128(in, low));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_unpacklo_epi8(first, second));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 16), _mm_unpackhi_epi8(first, second));
    }
    return done;
}

// Pairs of digits without anything between them; false at anything else.
bool decodeHexPairs(std::string_view hex, uint8_t* to) {
    if (hex.size() % 2) return false;
    auto from = reinterpret_cast<const uint8_t*>(hex.data());
    for (size_t i = 0; i < hex.size() / 2; ++i) {
        int value = digitValues[from[2 * i]] * 16 | digitValues[from[2 * i + 1]];
        if (value < 0) return false;
        to[i] = uint8_t(value);
    }
    return true;
}

}  // namespace

bool StringBuffer::appendHexBytes(const void* bytes, size_t count, bool spaceBefore) {
    if (!bytes) return true;
    auto from = static_cast<const uint8_t*>(bytes);
    size_t each = spaceBefore ? 3 : 2;
    uint8_t* to = m_store.makeRoom(count * each);
    size_t done = spaceBefore ? 0 : encodeHexWide(from, count, to);
    to += 2 * done;
    for (size_t i = done; i < count; ++i) {
        if (spaceBefore) *to++ = ' ';
        std::memcpy(to, digitPairs[from[i]].data(), 2);
        to += 2;
    }
    m_store.setSize(getSize() + count * each);
    return true;
}

// Lines of 16 bytes in groups of two; a last line that is not full has no line end.
bool StringBuffer::appendHexDump(const void* bytes, size_t count) {
    if (!bytes) return true;
    auto from = static_cast<const uint8_t*>(bytes);
    for (size_t i = 0; i < count; ++i) {
        appendHexBytes(from + i, 1, false);
        if (i % 16 == 15)
            appendChar('\n');
        else if (i % 2 == 1)
            appendChar(' ');
    }
    return true;
}

int StringBuffer::intValue() const { return int(int64Value()); }
uint32_t StringBuffer::uintValue() const { return lastChar() && view().find('-') == 0 ? 0 : uint32_t(int64Value()); }

int64_t StringBuffer::int64Value() const {
    std::string_view text = view();
    size_t i = 0;
    while (i < text.size() && (text[i] == ' ' || text[i] == '\t' || text[i] == '\r' || text[i] == '\n')) ++i;
    bool negative = i < text.size() && text[i] == '-';
    if (i < text.size() && (text[i] == '-' || text[i] == '+')) ++i;
    uint64_t value = 0;
    for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i) value = value * 10 + uint64_t(text[i] - '0');
    return int64_t(negative ? 0 - value : value);
}

double StringBuffer::doubleValue() const {
    std::string_view text = view();
    size_t start = text.find_first_not_of(" \t\r\n\v\f");
    if (start == std::string_view::npos) return 0;
    if (text[start] == '+') ++start;
    double value = 0;
    std::from_chars(text.data() + start, text.data() + text.size(), value);
    return value;
}

// The digits at the start; a number beyond 32 bits stops at 4294967295.
uint32_t StringBuffer::parseHexUInt32(TextView text) {
    uint64_t value = 0;
    for (char c : text.view()) {
        int digit = hexDigit(uint8_t(c));
        if (digit < 0) break;
        value = value * 16 + uint64_t(digit);
        if (value > UINT32_MAX) return UINT32_MAX;
    }
    return uint32_t(value);
}

// Blanks and ":" between digits are passed over, as is "0x" in front; with an odd number of digits the first
// one stands alone. Any other byte is refused.
bool StringBuffer::hexDecodeToDb(TextView text, DataBuffer& out) {
    std::string_view hex = text;
    hex.remove_prefix(std::min(hex.find_first_not_of(" \t\r\n"), hex.size()));
    if (hex.starts_with("0x") || hex.starts_with("0X")) hex.remove_prefix(2);
    if (decodeHexPairs(hex, out.getAppendPtr(hex.size() / 2))) {
        out.addToSize(hex.size() / 2);
        return true;
    }
    size_t digits = 0;
    for (char c : hex) {
        if (hexDigit(uint8_t(c)) >= 0)
            ++digits;
        else if (c != ':' && c != ' ' && c != '\t' && c != '\r' && c != '\n')
            return false;
    }
    uint8_t* to = out.getAppendPtr((digits + 1) / 2);
    size_t count = 0;
    int high = digits % 2 ? 0 : -1;
    for (char c : hex) {
        int digit = hexDigit(uint8_t(c));
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            to[count++] = uint8_t(high << 4 | digit);
            high = -1;
        }
    }
    out.addToSize(count);
    return true;
}

}  // namespace quarvel
