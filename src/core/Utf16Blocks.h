#pragma once

#include <cstdint>

namespace quarvel {

// UTF-8 and UTF-16 in whole blocks, for long texts. Each takes what it can and stops before the end, or before the
// first character that needs a closer look: what is not valid, surrogates, characters beyond U+FFFF and, on the way
// to UTF-8, zeros. The caller converts that one by itself and calls again.
//
// There must be room for twice as many bytes as are left.

void utf8ToUtf16Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian = false);
void utf16ToUtf8Blocks(const uint8_t*& at, const uint8_t* end, uint8_t*& to, bool bigEndian = false);
void skipValidUtf8Blocks(const uint8_t*& at, const uint8_t* end);

}  // namespace quarvel
