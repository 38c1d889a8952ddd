#include "core/HtmlEntities.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace quarvel {

namespace {

// In byte order where a byte has several names, the first is the one that is written.
constexpr HtmlEntity entities[] = {
    {"quot", 0x22},
    {"apos", 0x27},
    {"amp", 0x26},
    {"lt", 0x3C},
    {"gt", 0x3E},
    {"nbsp", 0x20},
    {"euro", 0x80},
    {"sbquo", 0x82},
    {"bdquo", 0x84},
    {"hellip", 0x85},
    {"dagger", 0x86},
    {"Dagger", 0x87},
    {"circ", 0x88},
    {"permil", 0x89},
    {"Scaron", 0x8A},
    {"lsaquo", 0x8B},
    {"OElig", 0x8C},
    {"lsquo", 0x91},
    {"rsquo", 0x92},
    {"ldquo", 0x93},
    {"rdquo", 0x94},
    {"bull", 0x95},
    {"ndash", 0x96},
    {"mdash", 0x97},
    {"tilde", 0x98},
    {"trade", 0x99},
    {"scaron", 0x9A},
    {"rsaquo", 0x9B},
    {"oelig", 0x9C},
    {"Yuml", 0x9F},
    {"iexcl", 0xA1},
    {"cent", 0xA2},
    {"pound", 0xA3},
    {"curren", 0xA4},
    {"yen", 0xA5},
    {"brvbar", 0xA6},
    {"sect", 0xA7},
    {"uml", 0xA8},
    {"copy", 0xA9},
    {"ordf", 0xAA},
    {"laquo", 0xAB},
    {"not", 0xAC},
    {"shy", 0xAD},
    {"reg", 0xAE},
    {"macr", 0xAF},
    {"deg", 0xB0},
    {"plusmn", 0xB1},
    {"sup2", 0xB2},
    {"sup3", 0xB3},
    {"acute", 0xB4},
    {"micro", 0xB5},
    {"para", 0xB6},
    {"middot", 0xB7},
    {"cedil", 0xB8},
    {"sup1", 0xB9},
    {"ordm", 0xBA},
    {"raquo", 0xBB},
    {"frac14", 0xBC},
    {"frac12", 0xBD},
    {"frac34", 0xBE},
    {"iquest", 0xBF},
    {"Agrave", 0xC0},
    {"Aacute", 0xC1},
    {"Acirc", 0xC2},
    {"Atilde", 0xC3},
    {"Auml", 0xC4},
    {"Aring", 0xC5},
    {"AElig", 0xC6},
    {"Ccedil", 0xC7},
    {"Egrave", 0xC8},
    {"Eacute", 0xC9},
    {"Ecirc", 0xCA},
    {"Euml", 0xCB},
    {"Igrave", 0xCC},
    {"Iacute", 0xCD},
    {"Icirc", 0xCE},
    {"Iuml", 0xCF},
    {"ETH", 0xD0},
    {"Ntilde", 0xD1},
    {"Ograve", 0xD2},
    {"Oacute", 0xD3},
    {"Ocirc", 0xD4},
    {"Otilde", 0xD5},
    {"Ouml", 0xD6},
    {"times", 0xD7},
    {"Oslash", 0xD8},
    {"Ugrave", 0xD9},
    {"Uacute", 0xDA},
    {"Ucirc", 0xDB},
    {"Uuml", 0xDC},
    {"Yacute", 0xDD},
    {"THORN", 0xDE},
    {"szlig", 0xDF},
    {"agrave", 0xE0},
    {"aacute", 0xE1},
    {"acirc", 0xE2},
    {"atilde", 0xE3},
    {"auml", 0xE4},
    {"aring", 0xE5},
    {"aelig", 0xE6},
    {"ccedil", 0xE7},
    {"egrave", 0xE8},
    {"eacute", 0xE9},
    {"ecirc", 0xEA},
    {"euml", 0xEB},
    {"igrave", 0xEC},
    {"iacute", 0xED},
    {"icirc", 0xEE},
    {"iuml", 0xEF},
    {"eth", 0xF0},
    {"ntilde", 0xF1},
    {"ograve", 0xF2},
    {"oacute", 0xF3},
    {"ocirc", 0xF4},
    {"otilde", 0xF5},
    {"ouml", 0xF6},
    {"divide", 0xF7},
    {"oslash", 0xF8},
    {"ugrave", 0xF9},
    {"uacute", 0xFA},
    {"ucirc", 0xFB},
    {"uuml", 0xFC},
    {"yacute", 0xFD},
    {"thorn", 0xFE},
    {"yuml", 0xFF},
    // Spaces and marks that plain text does without.
    {"ensp", 0x20},
    {"emsp", 0x20},
    {"thinsp", 0x20},
    {"zwnj", 0x20},
    {"zwj", 0x20},
    {"lrm", 0x20},
    {"rlm", 0x20},
};

constexpr std::array<char16_t, 32> high1252 = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                               0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                               0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                               0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

}  // namespace

const HtmlEntity* findHtmlEntity(std::string_view name) {
    static constexpr auto byName = [] {
        auto sorted = std::to_array(entities);
        std::sort(sorted.begin(), sorted.end(), [](auto& a, auto& b) { return a.name < b.name; });
        return sorted;
    }();
    auto at = std::lower_bound(byName.begin(), byName.end(), name, [](auto& e, auto n) { return e.name < n; });
    return at != byName.end() && at->name == name ? &*at : nullptr;
}

std::string_view htmlEntityName(uint8_t byte) {
    static constexpr auto names = [] {
        std::array<std::string_view, 256> table{};
        for (auto& entity : entities)
            if (entity.byte != 0x20 && table[entity.byte].empty()) table[entity.byte] = entity.name;
        return table;
    }();
    return names[byte];
}

char32_t cp1252ToUnicode(uint8_t byte) { return byte >= 0x80 && byte < 0xA0 ? high1252[byte - 0x80] : byte; }

size_t readNumericReference(std::string_view text, char32_t& value) {
    if (!text.starts_with("&#")) return 0;
    bool hex = text.size() > 2 && (text[2] | 0x20) == 'x';
    const char *from = text.data() + (hex ? 3 : 2), *end = text.data() + text.size();
    uint32_t number = 0;
    auto [at, error] = std::from_chars(from, end, number, hex ? 16 : 10);
    if (error != std::errc() || number == 0 || number > 0x10FFFF) return 0;
    if (at < end && *at == ';') ++at;
    value = number;
    // Older texts have two references for one character.
    char32_t low = 0;
    if ((number & ~0x3FFu) == 0xD800)
        if (const size_t second = readNumericReference({at, size_t(end - at)}, low);
            second && (low & ~0x3FFu) == 0xDC00) {
            value = 0x10000 + ((number & 0x3FF) << 10) + (low & 0x3FF);
            at += second;
        }
    return size_t(at - text.data());
}

uint8_t unicodeToCp1252(char32_t c) {
    if (c < 0x80 || (c >= 0xA0 && c < 0x100)) return uint8_t(c);
    auto at = std::find(high1252.begin(), high1252.end(), c);
    return at == high1252.end() ? 0 : uint8_t(0x80 + (at - high1252.begin()));
}

}  // namespace quarvel
