#pragma once

#include "core/DataBuffer.h"

namespace quarvel {

// ISO-2022-JP, to and from Shift_JIS, by arithmetic.
class Japanese {
public:
    using Bytes = std::span<const uint8_t>;
    static void iso2022ToShiftJis(Bytes bytes, DataBuffer& out);
    static void shiftJisToIso2022(Bytes bytes, DataBuffer& out);
    // The Shift_JIS code of a half-width katakana's full-width form. A sound mark after it may be absorbed.
    static uint16_t halfWidthKanaToFullWidth(uint8_t kana, uint8_t next, bool& absorbed);
};

// ISO-2022-KR, to and from EUC-KR.
class Korean {
public:
    using Bytes = std::span<const uint8_t>;
    static void iso2022KrToEucKr(Bytes bytes, DataBuffer& out);
    // What goes on with a text has no designator, and says at once whether it is shifted.
    static void eucKrToIso2022Kr(Bytes bytes, bool continues, DataBuffer& out);
};

// The first of two delimiters that stands outside of quotes and of runs in another character set, or null.
const char* findIso2022Delimiter(char a, char b, TextView text);

}  // namespace quarvel
