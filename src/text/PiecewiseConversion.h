#pragma once

#include "text/EncodingConvert.h"

namespace quarvel {

// Converts a text that comes in pieces, cut anywhere: what a cut leaves unfinished waits for the next piece.
class PiecewiseConversion {
public:
    PiecewiseConversion(EncodingConvert& convert, int fromCodePage, int toCodePage)
        : m_convert(convert), m_from(fromCodePage), m_to(toCodePage) {}

    // Appends to the output; false where a character could not be converted. The last piece may be empty.
    bool convert(std::span<const uint8_t> piece, bool last, DataBuffer& out, LogBase& log);

private:
    size_t finishedBytes() const;
    void keepModes(std::span<const uint8_t> finished);

    EncodingConvert& m_convert;
    int m_from, m_to;
    DataBuffer m_text;
    bool m_started = false;
    size_t m_searched = 0;  // no place to cut before this
};

}  // namespace quarvel
