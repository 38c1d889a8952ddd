#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel::hex {

// Writes two digits for each byte and returns the end.
uint8_t* encode(const uint8_t* bytes, size_t count, uint8_t* to, bool lowercase = false);

// Decodes pairs of digits up to the first that is none, and returns how many characters were taken.
size_t decode(const char* text, size_t length, uint8_t* to);

}  // namespace quarvel::hex
