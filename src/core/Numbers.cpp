#include "core/Numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/Ascii.h"
#include "core/PtrArray.h"
#include "core/StringBuffer.h"

namespace quarvel {

namespace {

size_t skipBlanks(std::string_view text) { return std::min(text.find_first_not_of(" \t"), text.size()); }

int digitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c = char(c | 0x20);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : 99;
}

enum class Signs { none, plus, both };

uint32_t readDecimal(std::string_view text, Signs signs, size_t& consumed) {
    size_t i = skipBlanks(text);
    bool negative = false;
    if (i < text.size() && signs != Signs::none && (text[i] == '+' || (text[i] == '-' && signs == Signs::both)))
        negative = text[i++] == '-';
    uint32_t value = 0;
    for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i) value = value * 10 + uint32_t(text[i] - '0');
    consumed = i;
    return negative ? 0 - value : value;
}

// Consumes nothing when there is no digit.
uint32_t readRadix(std::string_view text, int radix, size_t& consumed) {
    size_t i = std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size());
    if (i < text.size() && text[i] == '+') ++i;
    if (radix == 16 && i + 2 < text.size() && text[i] == '0' && (text[i + 1] | 0x20) == 'x' &&
        digitValue(text[i + 2]) < 16)
        i += 2;
    size_t first = i;
    uint64_t value = 0;
    for (; i < text.size() && digitValue(text[i]) < radix; ++i)
        value = std::min<uint64_t>(value * uint64_t(radix) + uint64_t(digitValue(text[i])), UINT32_MAX);
    consumed = i > first ? i : 0;
    return uint32_t(value);
}

}  // namespace

int32_t parseDecimalInt(TextView text) {
    size_t consumed;
    return parseDecimalIntEx(text, consumed);
}
int32_t parseDecimalIntEx(TextView text, size_t& consumed) { return int32_t(readDecimal(text, Signs::both, consumed)); }
int32_t parseDecimalIntN(TextView text, size_t max, size_t& consumed) {
    return parseDecimalIntEx(text.view().substr(0, max), consumed);
}

uint32_t parseDecimalUInt(TextView text) {
    size_t consumed;
    return parseDecimalUIntEx(text, consumed);
}
uint32_t parseDecimalUIntEx(TextView text, size_t& consumed) { return readDecimal(text, Signs::plus, consumed); }
uint32_t parseDecimalUIntN(TextView text, size_t max, size_t& consumed) {
    return readDecimal(text.view().substr(0, max), Signs::none, consumed);
}

uint32_t hexToUInt32(TextView text) {
    size_t consumed;
    return hexToUInt32Ex(text, consumed);
}
uint32_t hexToUInt32Ex(TextView text, size_t& consumed) { return readRadix(text, 16, consumed); }
uint32_t hexToUInt32N(TextView text, size_t count, size_t& consumed) {
    size_t start = skipBlanks(text), ignored;
    std::string_view field = text.view().substr(start, std::min<size_t>(count, 8));
    consumed = start + field.size();
    return readRadix(field, 16, ignored);
}

uint32_t octalToUInt32(TextView text) {
    size_t consumed;
    return octalToUInt32Ex(text, consumed);
}
uint32_t octalToUInt32Ex(TextView text, size_t& consumed) { return readRadix(text, 8, consumed); }

void uint32ToOctal(uint32_t value, size_t width, StringBuffer& out) {
    char digits[11];
    size_t count = size_t(std::to_chars(digits, digits + sizeof digits, value, 8).ptr - digits);
    width = std::min(width, sizeof digits);
    if (width > count) out.appendCharN('0', width - count);
    out.append({digits, count});
}

bool isOctalField(const void* bytes, size_t count) {
    auto from = static_cast<const uint8_t*>(bytes);
    return !from ||
           std::all_of(from, from + count, [](uint8_t c) { return c == ' ' || c == 0 || (c >= '0' && c <= '7'); });
}

void doubleToFixed(double value, int decimals, StringBuffer& out) {
    char text[400];
    auto append = [&](double number) {
        out.append(
            {text, size_t(std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, 0).ptr - text)});
    };
    if (!std::isfinite(value)) return append(value);
    if (value < 0) out.appendChar('-');
    value = std::fabs(value);
    append(std::trunc(value));
    decimals = std::clamp(decimals, 0, 4);
    if (decimals == 0) return;
    out.appendChar('.');
    int scale = 1;
    for (int i = 0; i < decimals; ++i) scale *= 10;
    int fraction = int((value - std::trunc(value)) * scale);
    for (scale /= 10; scale; scale /= 10) out.appendChar(uint8_t('0' + fraction / scale % 10));
}

}  // namespace quarvel
