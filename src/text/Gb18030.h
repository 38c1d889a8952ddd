#pragma once

#include "text/Runs.h"

namespace quarvel::charset {

// The charset that has every character: those of its code page have codes of one and two bytes, all others of four,
// whose second byte is a digit.
constexpr int gb18030 = 54936;

inline bool beginsFourBytes(uint8_t first, uint8_t second) { return first >= 0x81 && second >= '0' && second <= '9'; }

struct Gb18030Reader : PageReader {
    bool next(char32_t& c) {
        if (left() < 4 || !beginsFourBytes(at[0], at[1]) || !beginsFourBytes(at[2], at[3])) return PageReader::next(c);
        c = characterOf(((at[0] - 0x81u) * 10 + (at[1] - '0')) * 1260 + (at[2] - 0x81u) * 10 + (at[3] - '0'));
        at += 4;
        return c != 0;
    }
    static char32_t characterOf(uint32_t number);  // 0: none
};

struct Gb18030Writer : PageWriter {
    static constexpr size_t maxBytes = 4;
    bool put(char32_t c, uint8_t*& to) const { return PageWriter::put(c, to) || putFourBytes(c, to); }
    static bool putFourBytes(char32_t c, uint8_t*& to);
};

template <>
struct Runs<Utf8Reader, Gb18030Writer> : Runs<Utf8Reader, PageWriter> {
    using Runs<Utf8Reader, PageWriter>::Runs;
};
template <>
struct Runs<Utf16Reader<std::endian::little>, Gb18030Writer> : Runs<Utf16Reader<std::endian::little>, PageWriter> {
    using Runs<Utf16Reader<std::endian::little>, PageWriter>::Runs;
};

}  // namespace quarvel::charset
