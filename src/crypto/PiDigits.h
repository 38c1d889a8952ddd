#pragma once

#include <cstdint>

namespace quarvel {

// The fraction of pi, 32 bits a word, from its start: the constants of Blowfish (18 words of subkeys, then four
// boxes of 256) and of HAVAL. The build computes them.
extern const uint32_t piDigits[1042];

}  // namespace quarvel
