#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace quarvel {

// Letter case for A to Z alone; every other byte stands for itself.
constexpr uint8_t asciiLower(uint8_t c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
constexpr uint8_t asciiUpper(uint8_t c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }
std::string inSmallLetters(std::string_view text);

constexpr bool isBlank(uint8_t c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }  // XML and JSON agree
constexpr bool isDigit(uint8_t c) { return c >= '0' && c <= '9'; }
constexpr bool isLetter(uint8_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool isAlnum(uint8_t c) { return isDigit(c) || isLetter(c); }
// Of a hexadecimal digit; -1 for every other character.
constexpr int hexValue(uint8_t c) {
    if (isDigit(c)) return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}
constexpr char upperHexDigits[] = "0123456789ABCDEF";

int compareIgnoringCase(std::string_view a, std::string_view b);
inline bool equalIgnoringCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && compareIgnoringCase(a, b) == 0;
}
// The offset of the first place where the needle stands, or npos.
size_t findText(std::string_view hay, std::string_view needle, size_t start = 0);
size_t findIgnoringCase(std::string_view hay, std::string_view needle, size_t start = 0);

}  // namespace quarvel
