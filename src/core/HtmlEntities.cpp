#include "core/HtmlEntities.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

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

// The other entities of HTML 4, and marks within words, for texts that can hold them. Sorted by name.
constexpr std::pair<std::string_view, char16_t> symbols[] = {
    {"Alpha", 0x0391},    {"Beta", 0x0392},   {"Chi", 0x03A7},     {"Delta", 0x0394},   {"Epsilon", 0x0395},
    {"Eta", 0x0397},      {"Gamma", 0x0393},  {"Iota", 0x0399},    {"Kappa", 0x039A},   {"Lambda", 0x039B},
    {"Mu", 0x039C},       {"Nu", 0x039D},     {"Omega", 0x03A9},   {"Omicron", 0x039F}, {"Phi", 0x03A6},
    {"Pi", 0x03A0},       {"Prime", 0x2033},  {"Psi", 0x03A8},     {"Rho", 0x03A1},     {"Sigma", 0x03A3},
    {"Tau", 0x03A4},      {"Theta", 0x0398},  {"Upsilon", 0x03A5}, {"Xi", 0x039E},      {"Zeta", 0x0396},
    {"alefsym", 0x2135},  {"alpha", 0x03B1},  {"and", 0x2227},     {"ang", 0x2220},     {"asymp", 0x2248},
    {"beta", 0x03B2},     {"cap", 0x2229},    {"chi", 0x03C7},     {"clubs", 0x2663},   {"cong", 0x2245},
    {"crarr", 0x21B5},    {"cup", 0x222A},    {"dArr", 0x21D3},    {"darr", 0x2193},    {"delta", 0x03B4},
    {"diams", 0x2666},    {"empty", 0x2205},  {"epsilon", 0x03B5}, {"equiv", 0x2261},   {"eta", 0x03B7},
    {"exist", 0x2203},    {"fnof", 0x0192},   {"forall", 0x2200},  {"frasl", 0x2044},   {"gamma", 0x03B3},
    {"ge", 0x2265},       {"hArr", 0x21D4},   {"harr", 0x2194},    {"hearts", 0x2665},  {"image", 0x2111},
    {"infin", 0x221E},    {"int", 0x222B},    {"iota", 0x03B9},    {"isin", 0x2208},    {"kappa", 0x03BA},
    {"lArr", 0x21D0},     {"lambda", 0x03BB}, {"lang", 0x2329},    {"larr", 0x2190},    {"lceil", 0x2308},
    {"le", 0x2264},       {"lfloor", 0x230A}, {"lowast", 0x2217},  {"loz", 0x25CA},     {"lrm", 0x200E},
    {"minus", 0x2212},    {"mu", 0x03BC},     {"nabla", 0x2207},   {"ne", 0x2260},      {"ni", 0x220B},
    {"notin", 0x2209},    {"nsub", 0x2284},   {"nu", 0x03BD},      {"oline", 0x203E},   {"omega", 0x03C9},
    {"omicron", 0x03BF},  {"oplus", 0x2295},  {"or", 0x2228},      {"otimes", 0x2297},  {"part", 0x2202},
    {"perp", 0x22A5},     {"phi", 0x03C6},    {"pi", 0x03C0},      {"piv", 0x03D6},     {"prime", 0x2032},
    {"prod", 0x220F},     {"prop", 0x221D},   {"psi", 0x03C8},     {"rArr", 0x21D2},    {"radic", 0x221A},
    {"rang", 0x232A},     {"rarr", 0x2192},   {"rceil", 0x2309},   {"real", 0x211C},    {"rfloor", 0x230B},
    {"rho", 0x03C1},      {"rlm", 0x200F},    {"sdot", 0x22C5},    {"sigma", 0x03C3},   {"sigmaf", 0x03C2},
    {"sim", 0x223C},      {"spades", 0x2660}, {"sub", 0x2282},     {"sube", 0x2286},    {"sum", 0x2211},
    {"sup", 0x2283},      {"supe", 0x2287},   {"tau", 0x03C4},     {"there4", 0x2234},  {"theta", 0x03B8},
    {"thetasym", 0x03D1}, {"uArr", 0x21D1},   {"uarr", 0x2191},    {"upsih", 0x03D2},   {"upsilon", 0x03C5},
    {"weierp", 0x2118},   {"xi", 0x03BE},     {"zeta", 0x03B6},    {"zwj", 0x200D},     {"zwnj", 0x200C},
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

char32_t findHtmlCharacter(std::string_view name) {
    auto at =
        std::lower_bound(std::begin(symbols), std::end(symbols), name, [](auto& e, auto n) { return e.first < n; });
    if (at != std::end(symbols) && at->first == name) return at->second;
    const HtmlEntity* entity = findHtmlEntity(name);
    return entity ? cp1252ToUnicode(entity->byte) : 0;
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
