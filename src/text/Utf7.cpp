#include "text/Utf7.h"

namespace quarvel {

namespace {

constexpr std::string_view alnum = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

struct Variant {
    char shift;
    char last;                // the alphabet's last character
    std::string_view direct;  // written as themselves, with letters, digits and white space

    char digit(uint32_t value) const { return value < 62 ? alnum[value] : value == 62 ? '+' : last; }
    int value(uint8_t c) const {
        if (c >= 'A' && c <= 'Z') return c - 'A';
        if (c >= 'a' && c <= 'z') return c - 'a' + 26;
        if (c >= '0' && c <= '9') return c - '0' + 52;
        return c == '+' ? 62 : c == uint8_t(last) ? 63 : -1;
    }
    bool writesItself(uint16_t unit) const {
        return unit < 0x80 &&
               (alnum.find(char(unit)) != std::string_view::npos || direct.find(char(unit)) != std::string_view::npos);
    }
};

constexpr Variant standard{'+', '/', "'(),-./:? \t\r\n"};
// Names of mailboxes: all that can be printed is written as itself, and no line end is.
constexpr Variant modified{'&', ',', " !\"#$%'()*+,-./:;<=>?@[\\]^_`{|}~"};

bool encode(const Variant& variant, const DataBuffer& utf16, DataBuffer& out) {
    const uint8_t* units = utf16.getData();
    size_t count = utf16.getSize() / 2;
    uint32_t bits = 0;
    int held = 0;
    bool shifted = false;
    auto leave = [&] {
        if (held) out.appendChar(uint8_t(variant.digit(bits << (6 - held) & 63)));
        if (shifted) out.appendChar('-');
        shifted = false;
        bits = 0;
        held = 0;
    };
    for (size_t i = 0; i < count; ++i) {
        auto unit = uint16_t(units[2 * i] | units[2 * i + 1] << 8);
        if (i == 0 && unit == 0xFEFF) continue;
        if (variant.writesItself(unit)) {
            leave();
            out.appendChar(uint8_t(unit));
            continue;
        }
        if (unit == uint8_t(variant.shift) && variant.shift == modified.shift) leave();  // never in base64 there
        if (!shifted) out.appendChar(uint8_t(variant.shift));
        if (!shifted && unit == uint8_t(variant.shift)) {
            out.appendChar('-');
            continue;
        }
        shifted = true;
        bits = bits << 16 | unit;
        for (held += 16; held >= 6;) {
            held -= 6;
            out.appendChar(uint8_t(variant.digit(bits >> held & 63)));
        }
        bits &= (1u << held) - 1;
    }
    leave();
    return true;
}

bool decode(const Variant& variant, const DataBuffer& utf7, DataBuffer& out) {
    bool wellFormed = true, shifted = false, empty = true, wrote = false;
    uint32_t bits = 0;
    int held = 0;
    for (uint8_t c : utf7.bytes()) {
        if (shifted) {
            int value = variant.value(c);
            if (value >= 0) {
                empty = false;
                bits = bits << 6 | uint32_t(value);
                held += 6;
                if (held >= 16) {
                    held -= 16;
                    out.appendUint16LE(uint16_t(bits >> held));
                    bits &= (1u << held) - 1;
                    wrote = true;
                }
                continue;
            }
            shifted = false;
            wellFormed &= bits == 0;
            if (c == '-' && empty)
                out.appendUint16LE(uint8_t(variant.shift));
            else
                wellFormed &= wrote;
            if (c == '-' || c == uint8_t(variant.shift)) continue;
        }
        if (c == uint8_t(variant.shift)) {
            shifted = empty = true;
            wrote = false;
            bits = 0;
            held = 0;
        } else {
            out.appendUint16LE(c);
            wellFormed &= c < 0x80;
        }
    }
    return wellFormed && (!shifted || (wrote && bits == 0));
}

}  // namespace

bool utf16ToUtf7(const DataBuffer& utf16, DataBuffer& out) { return encode(standard, utf16, out); }
bool utf7ToUtf16(const DataBuffer& utf7, DataBuffer& out) { return decode(standard, utf7, out); }
bool utf16ToModifiedUtf7(const DataBuffer& utf16, DataBuffer& out) { return encode(modified, utf16, out); }
bool modifiedUtf7ToUtf16(const DataBuffer& utf7, DataBuffer& out) { return decode(modified, utf7, out); }

}  // namespace quarvel
