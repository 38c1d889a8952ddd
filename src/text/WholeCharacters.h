#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quarvel {

// Text may come in pieces that are cut within a character. Gives how many bytes of a piece, which begins with a whole
// character, make up whole ones. Charsets that switch by escape sequences are taken as they come.
size_t wholeCharacters(int codePage, std::span<const uint8_t> bytes);

}  // namespace quarvel
