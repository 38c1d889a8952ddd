#pragma once

#include "text/Characters.h"

namespace quarvel::charset {

// The default alphabet of mobile phones' short messages (3GPP TS 23.038), one character a byte, with its
// extension behind an escape. What it lacks is written as the nearest letter, or left out.
struct GsmReader : Cursor {
    static constexpr bool asciiBytes = false;
    bool next(char32_t& c);
};

struct GsmWriter {
    static constexpr size_t maxBytes = 2;
    static constexpr bool asciiBytes = false;
    bool put(char32_t c, uint8_t*& to) const;
};

}  // namespace quarvel::charset
