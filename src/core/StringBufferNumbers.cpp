// Numbers and hexadecimal: how a StringBuffer writes and reads them.

#include <charconv>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/Hex.h"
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

bool StringBuffer::appendHexBytes(const void* bytes, size_t count, bool spaceBefore) {
    if (!bytes) return true;
    auto from = static_cast<const uint8_t*>(bytes);
    size_t each = spaceBefore ? 3 : 2;
    uint8_t* to = m_store.makeRoom(count * each);
    if (!spaceBefore) hex::encode(from, count, to);
    for (size_t i = 0; spaceBefore && i < count; ++i) {
        *to++ = ' ';
        to = hex::encode(from + i, 1, to);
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
uint32_t StringBuffer::uintValue() const {
    const size_t start = view().find_first_not_of(" \t\r\n");
    return start != std::string_view::npos && view()[start] == '-' ? 0 : uint32_t(int64Value());
}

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
        int digit = hexValue(uint8_t(c));
        if (digit < 0) break;
        value = value * 16 + uint64_t(digit);
        if (value > UINT32_MAX) return UINT32_MAX;
    }
    return uint32_t(value);
}

// Blanks and ":" between digits are passed over, as is "0x" in front; with an odd number of digits the first
// one stands alone. Any other byte is refused.
bool StringBuffer::hexDecodeToDb(TextView text, DataBuffer& out) {
    std::string_view rest = text;
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n"), rest.size()));
    if (rest.starts_with("0x") || rest.starts_with("0X")) rest.remove_prefix(2);
    if (hex::decode(rest.data(), rest.size(), out.getAppendPtr(rest.size() / 2)) == rest.size()) {
        out.addToSize(rest.size() / 2);
        return true;
    }
    size_t digits = 0;
    for (char c : rest) {
        if (hexValue(uint8_t(c)) >= 0)
            ++digits;
        else if (c != ':' && c != ' ' && c != '\t' && c != '\r' && c != '\n')
            return false;
    }
    uint8_t* to = out.getAppendPtr((digits + 1) / 2);
    size_t count = 0;
    int high = digits % 2 ? 0 : -1;
    for (char c : rest) {
        int digit = hexValue(uint8_t(c));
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
