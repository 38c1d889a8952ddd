/*
 * Turns codes of the short-message alphabet into characters and back, one a call, by two shared
 * tables: a character's place in the first is its code, and those in the second take an escape and
 * a code.
 */
#include "text/Gsm.h"

#include <algorithm>

namespace quarvel::charset {

namespace {

constexpr char16_t escape = 0x1B;
constexpr char16_t alphabet[129] =
    u"@£$¥èéùìòÇ\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘΞ\x1BÆæßÉ !\"#¤%&'()*+,-./0123456789:;<=>?"
    u"¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§¿abcdefghijklmnopqrstuvwxyzäöñüà";

struct Extension {
    uint8_t code;
    char16_t character;
};
constexpr Extension extensions[] = {{0x0A, 0x0C}, {0x14, '^'}, {0x28, '{'}, {0x29, '}'}, {0x2F, '\\'},
                                    {0x3C, '['},  {0x3D, '~'}, {0x3E, ']'}, {0x40, '|'}, {0x65, 0x20AC}};

// The letters that stand in for those of Latin-1 from U+00C0 on; a blank for none.
constexpr char standIns[] = "AAAA    E EEIIIID OOOO Y UUU Yc  aaa   c  ee iiio  ooo    uu y y";

}  // namespace

bool GsmReader::next(char32_t& c) {
    uint8_t code = *at++;
    c = 0;
    if (code == escape) {
        if (left() == 0) return true;
        uint8_t second = *at++;
        for (auto& extension : extensions)
            if (extension.code == second) c = extension.character;
    } else if (code < 0x80) {
        c = alphabet[code];
    }
    return true;
}

bool GsmWriter::put(char32_t c, uint8_t*& to) const {
    // The alphabet has the escape at place 1B; written alone, it would change the meaning of the
    // code after it.
    if (c == 0 || c == escape) return true;
    auto at = std::find(alphabet, alphabet + 128, c);
    if (at != alphabet + 128) {
        *to++ = uint8_t(at - alphabet);
        return true;
    }
    for (auto& extension : extensions) {
        if (extension.character != c) continue;
        *to++ = escape;
        *to++ = extension.code;
        return true;
    }
    // Letters have their ASCII codes in this alphabet, so U+00CA, at place 10, goes out as "E". A
    // character with a blank here is left out, and the result is still true.
    if (c >= 0xC0 && c < 0xC0 + sizeof standIns - 1 && standIns[c - 0xC0] != ' ') *to++ = uint8_t(standIns[c - 0xC0]);
    return true;
}

}  // namespace quarvel::charset
