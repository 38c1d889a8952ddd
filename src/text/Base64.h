#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel::base64 {

extern const char standardAlphabet[65];
extern const char urlAlphabet[65];

// Writes the encoding of all bytes with its padding, (count + 2) / 3 * 4 characters, and returns the end.
char* encode(const uint8_t* bytes, size_t count, char* to, const char (&alphabet)[65] = standardAlphabet);

// Decodes up to the first "=" or zero byte and passes over what is not in the alphabet. There must be room for
// length / 4 * 3 + 32 bytes. Returns the end.
uint8_t* decode(const char* text, size_t length, uint8_t* to);

}  // namespace quarvel::base64
