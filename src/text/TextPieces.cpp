#include "text/TextPieces.h"

#include <algorithm>

#include "text/Gb18030.h"

namespace quarvel {

namespace {

constexpr uint8_t escape = 0x1B, shiftOut = 0x0E, shiftIn = 0x0F;

bool isIso2022(int codePage) { return codePage >= 50220 && codePage <= 50229; }

}  // namespace

size_t TextPieces::finishedBytes(int codePage, std::span<const uint8_t> text, size_t searched) {
    const size_t size = text.size();
    switch (codePage) {
        case codepage::utf8: {
            size_t lead = size;
            while (lead > 0 && size - lead < 3 && (text[lead - 1] & 0xC0) == 0x80) --lead;
            if (lead == 0 || text[lead - 1] < 0xC0) return size;
            size_t length = text[lead - 1] < 0xE0 ? 2 : text[lead - 1] < 0xF0 ? 3 : 4;
            return size - (lead - 1) < length ? lead - 1 : size;
        }
        case codepage::utf16:
        case codepage::utf16BE: {
            size_t whole = size & ~size_t(1);
            bool highSurrogate = whole && (text[whole - (codePage == codepage::utf16 ? 1 : 2)] & 0xFC) == 0xD8;
            return highSurrogate ? whole - 2 : whole;
        }
        case codepage::utf32:
        case codepage::utf32BE:
        case 65005:
        case 65006:
            return size & ~size_t(3);
    }
    if (const CodePage* page = findCodePage(codePage)) {
        if (!page->hasPairs) return size;
        const bool hasFourBytes = codePage == charset::gb18030;
        size_t last = 0;
        for (size_t at = 0; at < size;) {
            last = at;
            const bool isFour = hasFourBytes && at + 1 < size && charset::beginsFourBytes(text[at], text[at + 1]);
            at += isFour ? 4 : text[at] < 0x80 || page->decode(text[at]) ? 1 : 2;
            if (at > size) return last;
        }
        return size;
    }
    // No character of several bytes holds one of these, unless an escape stands before it.
    for (size_t i = size; i > searched; --i)
        if (text[i - 1] <= ' ' && text[i - 1] != escape && (i < 2 || text[i - 2] != escape)) return i;
    return 0;
}

// What holds from an escape sequence on is said again at the start of what follows.
void TextPieces::keepModes(std::span<const uint8_t> finished) {
    DataBuffer modes;
    auto rend = finished.rend();
    auto sequence = std::find(finished.rbegin(), rend, escape);
    if (sequence != rend) {
        const uint8_t* start = &*sequence;
        size_t length = 3 + (finished.data() + finished.size() - start > 3 && start[1] == '$' &&
                             (start[2] == '(' || start[2] == ')'));
        modes.append(start, std::min(length, size_t(finished.data() + finished.size() - start)));
    }
    auto shift = std::find_if(finished.rbegin(), rend, [](uint8_t b) { return b == shiftOut || b == shiftIn; });
    if (shift != rend && *shift == shiftOut) modes.appendChar(shiftOut);
    m_text.insertAt(0, modes.getData(), modes.getSize());
}

// The mark at the start says the byte order of all that follows.
int TextPieces::codePageWith(std::span<const uint8_t> piece) const {
    if (m_started || (m_codePage != codepage::utf16 && m_codePage != codepage::utf16BE)) return m_codePage;
    DataBuffer start(m_text.bytes());
    start.append(piece.first(std::min<size_t>(piece.size(), 2)));
    if (start.beginsWith("\xFE\xFF", 2)) return codepage::utf16BE;
    return start.beginsWith("\xFF\xFE", 2) ? int(codepage::utf16) : m_codePage;
}

void TextPieces::add(std::span<const uint8_t> piece, bool last, DataBuffer& ready) {
    m_codePage = codePageWith(piece);
    m_text.append(piece);
    m_started |= m_text.getSize() >= 2 || last;
    const size_t finished = last ? m_text.getSize() : finishedBytes(m_codePage, m_text.bytes(), m_searched);
    m_searched = finished ? 0 : m_text.getSize();
    DataBuffer rest(m_text.bytes().subspan(finished));
    m_text.shorten(rest.getSize());
    ready.takeDb(m_text);
    m_text.takeDb(rest);
    if (finished && isIso2022(m_codePage)) keepModes(ready.bytes());
}

}  // namespace quarvel
