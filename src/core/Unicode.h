#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace quarvel {

// The bare minimum of Unicode that texts in memory need. Charsets are in src/text.

// Reads one character and moves on. A byte that begins no valid character gives U+FFFD for itself alone.
char32_t nextUtf8(const char*& at, const char* end);
void appendUtf8(char32_t c, std::string& out);
size_t encodeUtf8(char32_t c, char* out);  // at most 4 bytes

// How many bytes at the start are ASCII.
size_t asciiRun(std::string_view text);

std::u16string utf8ToUtf16(std::string_view text);
std::string utf16ToUtf8(std::u16string_view text);  // a lone surrogate becomes U+FFFD
size_t countUtf16Units(std::string_view utf8);
// The byte offset of a UTF-16 position; the text's size when it lies beyond.
size_t utf8OffsetOfUnit(std::string_view utf8, size_t unit);
bool isValidUtf8Text(std::string_view text);

// The simple case mappings: one character for one, and itself where there is none.
char32_t toLowerCharacter(char32_t c);
char32_t toUpperCharacter(char32_t c);
// Compares texts without regard to case, in all scripts. Bytes that are no UTF-8 stand for themselves alone.
bool equalIgnoringUnicodeCase(std::string_view a, std::string_view b);

}  // namespace quarvel
