#pragma once

#include <span>

#include "core/DataBuffer.h"
#include "text/CharsetNames.h"

namespace quarvel {

// A text whose bytes come in pieces, cut anywhere. It gives out what can be converted by itself; what a cut leaves
// unfinished waits for the next piece.
class TextPieces {
public:
    explicit TextPieces(int codePage = codepage::utf8) : m_chosen(codePage), m_codePage(codePage) {}

    // Replaces what ready holds. The last piece may be empty.
    void add(std::span<const uint8_t> piece, bool last, DataBuffer& ready);
    // For what is given out: as chosen, but for the byte order that a mark at the start tells.
    int codePage() const { return m_codePage; }
    // The same, once this piece will have been added.
    int codePageWith(std::span<const uint8_t> piece) const;
    // Takes the bytes from here on as another charset's.
    void changeCodePage(int codePage) {
        if (codePage != m_chosen) m_chosen = m_codePage = codePage;
    }

    // How much of a text, which begins with a character, has no unfinished one. Nothing before searched is looked at
    // where the charset has modes.
    static size_t finishedBytes(int codePage, std::span<const uint8_t> text, size_t searched = 0);

private:
    void keepModes(std::span<const uint8_t> finished);

    int m_chosen, m_codePage;
    DataBuffer m_text;
    bool m_started = false;
    size_t m_searched = 0;  // no place to cut before this
};

}  // namespace quarvel
