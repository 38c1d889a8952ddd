#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "core/Utf16Blocks.h"
#include "text/Characters.h"

// Long runs of ordinary text, many characters at a time. take() moves on as far as it can before the end, and may
// stop at any character: the next one is then read and written by itself.

namespace quarvel::charset {

// ASCII is the same bytes on both sides. Zeros are left for the writer.
inline void copyAscii(Cursor& in, const uint8_t* end, uint8_t*& to) {
    const __m128i zero = _mm_setzero_si128();
    for (; end - in.at >= 16; in.at += 16, to += 16) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in.at));
        if (_mm_movemask_epi8(_mm_or_si128(bytes, _mm_cmpeq_epi8(bytes, zero)))) return;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
    }
}

template <class Reader, class Writer>
struct Runs {
    Runs(const Reader&, const Writer& writer) : writer(writer) {}
    void take(Reader& in, const uint8_t* end, uint8_t*& to) const {
        if (in.asciiBytes && writer.asciiBytes) copyAscii(in, end, to);
    }
    const Writer& writer;
};

template <std::endian order>
struct Runs<Utf8Reader, Utf16Writer<order>> {
    Runs(const Utf8Reader&, const Utf16Writer<order>&) {}
    void take(Utf8Reader& in, const uint8_t* end, uint8_t*& to) const {
        utf8ToUtf16Blocks(in.at, end, to, order == std::endian::big);
    }
};

template <std::endian order>
struct Runs<Utf16Reader<order>, Utf8Writer> {
    Runs(const Utf16Reader<order>&, const Utf8Writer&) {}
    void take(Utf16Reader<order>& in, const uint8_t* end, uint8_t*& to) const {
        utf16ToUtf8Blocks(in.at, end, to, order == std::endian::big);
    }
};

// Writes UTF-16 in a code page. The codes of all characters below U+0800 lie in one table then.
class UnitsToPage {
public:
    UnitsToPage(size_t size, const PageWriter& writer) : m_page(*writer.page), m_ready(size >= 1024) {
        if (!m_ready) return;
        for (uint16_t c = 0; c < lowCount; c += 64) std::memcpy(m_low + c, m_page.encodeBlock(c), 128);
        for (char16_t c = 0x660; writer.latinDigits && c < 0x700; ++c)
            m_low[c] = m_page.encode(uint16_t(PageWriter::latinDigit(c)));
    }
    bool ready() const { return m_ready; }
    // Up to the first unit that is zero or lacks a code; returns how many were written.
    size_t put(const uint8_t* units, size_t count, uint8_t*& to) const {
        return m_page.hasPairs ? put<true>(units, count, to) : put<false>(units, count, to);
    }

private:
    template <bool pairs>
    size_t put(const uint8_t* units, size_t count, uint8_t*& to) const {
        uint8_t* at = to;  // bytes that are written could be those of "to" itself
        size_t i = 0;
        for (; i < count; ++i) {
            uint16_t c;
            std::memcpy(&c, units + 2 * i, 2);
            uint16_t code = c < lowCount ? m_low[c] : m_page.encode(c);
            if (code == 0) break;
            // Always two bytes are written for a page of pairs, and one of them counts or both.
            bool two = pairs && code >= 0x100;
            *at = uint8_t(two ? code >> 8 : code);
            if (pairs) at[1] = uint8_t(code);
            at += 1 + two;
        }
        to = at;
        return i;
    }

    static constexpr uint16_t lowCount = 0x800;
    const CodePage& m_page;
    bool m_ready;
    uint16_t m_low[lowCount];
};

template <>
struct Runs<Utf16Reader<std::endian::little>, PageWriter> {
    Runs(const Utf16Reader<std::endian::little>& in, const PageWriter& writer) : toPage(in.left(), writer) {}
    void take(Utf16Reader<std::endian::little>& in, const uint8_t* end, uint8_t*& to) const {
        if (toPage.ready()) in.at += 2 * toPage.put(in.at, size_t(end - in.at) / 2, to);
    }
    UnitsToPage toPage;
};

// By way of a little UTF-16.
template <>
struct Runs<Utf8Reader, PageWriter> {
    Runs(const Utf8Reader& in, const PageWriter& writer) : toPage(in.left(), writer), asciiBytes(writer.asciiBytes) {}
    void take(Utf8Reader& in, const uint8_t* end, uint8_t*& to) const {
        constexpr ptrdiff_t piece = 512;
        uint8_t units[2 * piece + 128];
        while (true) {
            if (asciiBytes) copyAscii(in, end, to);
            if (!toPage.ready()) return;
            const uint8_t* from = in.at;
            uint8_t* unitsEnd = units;
            utf8ToUtf16Blocks(in.at, in.at + std::min(piece, end - in.at), unitsEnd);
            auto count = size_t(unitsEnd - units) / 2, written = toPage.put(units, count, to);
            if (count == 0) return;
            if (written == count) continue;
            char32_t c;
            for (in.at = from; written; --written) in.next(c);
            return;
        }
    }
    UnitsToPage toPage;
    bool asciiBytes;
};

// From a page of single bytes each has what to write for it in a table, made once for a long text.
template <class Writer>
struct Runs<PageReader, Writer> {
    Runs(const PageReader& in, const Writer& writer) : writer(writer) {
        if (in.page->hasPairs || in.left() < 2048) return;
        table = std::make_unique<uint32_t[]>(256);
        for (unsigned byte = 0; byte < 256; ++byte) {
            uint8_t bytes[8] = {}, *to = bytes;
            char32_t c = in.page->decode(uint16_t(byte));
            bool known = (c || byte == 0) && writer.put(c, to) && to - bytes < 4;
            table[byte] = known ? uint32_t(bytes[0] | bytes[1] << 8 | bytes[2] << 16) | uint32_t(to - bytes) << 24
                                : unknown << 24;
        }
    }
    void take(PageReader& in, const uint8_t* end, uint8_t*& to) const {
        if (!table) {
            if (in.asciiBytes && writer.asciiBytes) copyAscii(in, end, to);
            return;
        }
        while (in.at < end) {
            if (in.asciiBytes && writer.asciiBytes) copyAscii(in, end, to);
            for (const uint8_t* stop = in.at + std::min<ptrdiff_t>(64, end - in.at); in.at < stop; ++in.at) {
                uint32_t entry = table[*in.at];
                if (entry >> 24 == unknown) return;
                std::memcpy(to, &entry, 4);
                to += entry >> 24;
            }
        }
    }
    static constexpr uint32_t unknown = 255;
    const Writer& writer;
    std::unique_ptr<uint32_t[]> table;
};

}  // namespace quarvel::charset
