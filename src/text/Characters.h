#pragma once

#include <bit>

#include "core/Unicode.h"
#include "text/CodePages.h"

// Readers take characters out of bytes, writers put characters into bytes; any reader goes with any writer.
//
// Reader: next(c) moves on in any case, and is false for bytes that mean nothing.
// Writer: put(c, to) writes at most maxBytes, and is false when the charset lacks the character.
// Lone surrogates are characters like others, so that UTF-16 text survives the way through UTF-8.

namespace quarvel::charset {

struct Cursor {
    const uint8_t* at;
    const uint8_t* end;
    size_t left() const { return size_t(end - at); }
};

struct Utf8Reader : Cursor {
    static constexpr bool asciiBytes = true;
    bool next(char32_t& c) {
        uint8_t lead = *at++;
        if (lead < 0x80) return (c = lead, true);
        auto follows = [&](size_t count) {
            if (left() < count) return false;
            for (size_t i = 0; i < count; ++i)
                if ((at[i] & 0xC0) != 0x80) return false;
            return true;
        };
        if (lead >= 0xC2 && lead < 0xE0 && follows(1)) {
            c = char32_t(lead & 0x1F) << 6 | (at[0] & 0x3F);
            return (at += 1, true);
        }
        if (lead >= 0xE0 && lead < 0xF0 && follows(2)) {
            c = char32_t(lead & 0x0F) << 12 | char32_t(at[0] & 0x3F) << 6 | (at[1] & 0x3F);
            return c >= 0x800 && (at += 2, true);
        }
        if (lead >= 0xF0 && lead < 0xF5 && follows(3)) {
            c = char32_t(lead & 0x07) << 18 | char32_t(at[0] & 0x3F) << 12 | char32_t(at[1] & 0x3F) << 6 |
                (at[2] & 0x3F);
            return c >= 0x10000 && c <= 0x10FFFF && (at += 3, true);
        }
        return false;
    }
};

template <std::endian order>
struct Utf16Reader : Cursor {
    static constexpr bool asciiBytes = false;
    static char32_t unit(const uint8_t* p) {
        return order == std::endian::little ? p[0] | p[1] << 8 : p[1] | p[0] << 8;
    }
    bool next(char32_t& c) {
        if (left() < 2) return (at = end, false);
        c = unit(at);
        at += 2;
        if ((c & 0xFC00) == 0xD800 && left() >= 2 && (unit(at) & 0xFC00) == 0xDC00) {
            c = 0x10000 + ((c & 0x3FF) << 10) + (unit(at) & 0x3FF);
            at += 2;
        }
        return true;
    }
};

template <std::endian order>
struct Utf32Reader : Cursor {
    static constexpr bool asciiBytes = false;
    bool next(char32_t& c) {
        if (left() < 4) return (at = end, false);
        c = 0;
        for (int i = 0; i < 4; ++i) c |= char32_t(at[i]) << (order == std::endian::little ? 8 * i : 24 - 8 * i);
        at += 4;
        return c <= 0x10FFFF;
    }
};

struct PageReader : Cursor {
    const CodePage* page;
    bool asciiBytes;
    bool next(char32_t& c) {
        uint8_t lead = *at++;
        if (page->hasPairs && left() && !(asciiBytes && lead < 0x80)) {
            if ((c = page->decode(uint16_t(lead << 8 | *at)))) return (++at, true);
        }
        c = page->decode(lead);
        if (c || lead == 0) return true;
        // A pair that means nothing goes as a whole, unless its second byte is ASCII text.
        if (page->beginsPair(lead) && left() && *at >= 0x80) ++at;
        return false;
    }
};

struct Utf8Writer {
    static constexpr size_t maxBytes = 4;
    static constexpr bool asciiBytes = true;
    // Texts hold no zero characters: these come from the ends of wide texts.
    bool put(char32_t c, uint8_t*& to) const {
        if (c < 0x80) {
            if (c) *to++ = uint8_t(c);
        } else if (c < 0x800) {
            *to++ = uint8_t(0xC0 | c >> 6);
            *to++ = uint8_t(0x80 | (c & 0x3F));
        } else if (c < 0x10000) {
            *to++ = uint8_t(0xE0 | c >> 12);
            *to++ = uint8_t(0x80 | (c >> 6 & 0x3F));
            *to++ = uint8_t(0x80 | (c & 0x3F));
        } else {
            *to++ = uint8_t(0xF0 | c >> 18);
            *to++ = uint8_t(0x80 | (c >> 12 & 0x3F));
            *to++ = uint8_t(0x80 | (c >> 6 & 0x3F));
            *to++ = uint8_t(0x80 | (c & 0x3F));
        }
        return true;
    }
};

template <std::endian order>
struct Utf16Writer {
    static constexpr size_t maxBytes = 4;
    static constexpr bool asciiBytes = false;
    static void unit(char32_t u, uint8_t*& to) {
        *to++ = uint8_t(order == std::endian::little ? u : u >> 8);
        *to++ = uint8_t(order == std::endian::little ? u >> 8 : u);
    }
    bool put(char32_t c, uint8_t*& to) const {
        if (c >= 0x10000) {
            unit(0xD7C0 + (c >> 10), to);
            c = 0xDC00 | (c & 0x3FF);
        }
        unit(c, to);
        return true;
    }
};

template <std::endian order>
struct Utf32Writer {
    static constexpr size_t maxBytes = 4;
    static constexpr bool asciiBytes = false;
    bool put(char32_t c, uint8_t*& to) const {
        for (int i = 0; i < 4; ++i) *to++ = uint8_t(c >> (order == std::endian::little ? 8 * i : 24 - 8 * i));
        return true;
    }
};

struct PageWriter {
    static constexpr size_t maxBytes = 2;
    const CodePage* page;
    bool asciiBytes;
    bool latinDigits;  // Arabic pages write Arabic digits as 0 to 9
    bool put(char32_t c, uint8_t*& to) const {
        if (latinDigits) c = latinDigit(c);
        if (c == 0) return (*to++ = 0, true);
        uint16_t code = c < 0x10000 ? page->encode(uint16_t(c)) : 0;
        if (code >= 0x100) *to++ = uint8_t(code >> 8);
        if (code) *to++ = uint8_t(code);
        return code != 0;
    }
    static char32_t latinDigit(char32_t c) {
        return (c >= 0x660 && c <= 0x669) || (c >= 0x6F0 && c <= 0x6F9) ? U'0' + (c & 15) : c;
    }
};

}  // namespace quarvel::charset
