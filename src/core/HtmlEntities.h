#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace quarvel {

// The entities of HTML 4 that code page 1252 can hold, without "&" and ";", and their bytes there.
struct HtmlEntity {
    std::string_view name;
    uint8_t byte;
};

// The entity of this name, or null.
const HtmlEntity* findHtmlEntity(std::string_view name);
// The character of any entity of HTML 4, also of those that code page 1252 lacks; 0 when there is none of this name.
char32_t findHtmlCharacter(std::string_view name);
// The name that a byte of code page 1252 is written by, or none.
std::string_view htmlEntityName(uint8_t byte);
// The character that a byte of code page 1252 stands for; bytes without one stand for themselves.
char32_t cp1252ToUnicode(uint8_t byte);
// A reference to a character by its number, from its "&" on, with a ";" behind it or not. Gives its length; 0 when
// there is none.
size_t readNumericReference(std::string_view text, char32_t& value);
// The byte of a character in code page 1252, or 0 when it has none.
uint8_t unicodeToCp1252(char32_t c);

}  // namespace quarvel
