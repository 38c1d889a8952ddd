#include "xml/html/HtmlKinds.h"

#include <algorithm>
#include <array>

namespace quarvel {

namespace {

using enum HtmlKind;

enum Match { begins, whole };

struct Rule {
    std::string_view name;
    HtmlKind kind;
    // Longer names that begin so are mostly old misspellings and relatives of that element. But those whose tags close
    // others must be themselves: a "line" in a drawing is no "li".
    Match match = begins;
};

// The first that fits counts.
constexpr Rule rules[] = {
    {"a", a, whole},
    {"area", area},
    {"address", address},
    {"applet", applet},
    {"b", b, whole},
    {"br", br},
    {"bi", big},
    {"body", body},
    {"basef", basefont},
    {"base", base},
    {"block", blockquote},
    {"bgso", bgsound},
    {"blin", blink},
    {"butt", button},
    {"cent", center},
    {"capt", caption},
    {"colg", colgroup},
    {"col", col},
    {"cite", cite},
    {"dl", dl, whole},
    {"dt", dt, whole},
    {"dd", dd, whole},
    {"div", div},
    {"dir", dir},
    {"de", del},
    {"emb", embed},
    {"em", em},
    {"fon", font},
    {"for", form},
    {"frames", frameset},
    {"fram", frame},
    {"fiel", fieldset},
    {"h1", h1},
    {"h2", h2},
    {"h3", h3},
    {"h4", h4},
    {"h5", h5},
    {"h6", h6},
    {"hr", hr},
    {"ht", html},
    {"head", head, whole},
    {"i", i, whole},
    {"im", img},
    {"input", input},
    {"if", iframe},
    {"isindex", isindex},
    {"ins", ins},
    {"ilay", ilayer},
    {"k", kbd},
    {"link", link, whole},
    {"li", li, whole},
    {"lab", label},
    {"lay", layer},
    {"leg", legend},
    {"meta", meta},
    {"mso:div", msoDiv},
    {"map", map},
    {"menu", menu},
    {"mar", marquee},
    {"mul", multicol},
    {"nos", noscript},
    {"nof", noframes},
    {"nob", nobr},
    {"noe", noembed},
    {"nol", nolayer},
    {"opti", option},
    {"obj", object},
    {"ol", ol, whole},
    {"optg", optgroup},
    {"p", p, whole},
    {"pre", pre},
    {"param", param},
    {"s", s, whole},
    {"source", emptyCustom, whole},
    {"spac", spacer},
    {"sp", span},
    {"strong", strong},
    {"script", script, whole},
    {"style", style, whole},
    {"sel", select},
    {"smal", small},
    {"strik", strike},
    {"sub", sub},
    {"sup", sup},
    {"serv", server},
    {"track", emptyCustom, whole},
    {"tr", tr, whole},
    {"td", td, whole},
    {"table", table},
    {"thead", thead},
    {"th", th, whole},
    {"title", title},
    {"tfoot", tfoot},
    {"texta", textarea},
    {"tbody", tbody},
    {"tt", tt, whole},
    {"u", u, whole},
    {"ul", ul, whole},
    {"v", var},
    {"w", wbr},
};

constexpr auto makeSet(std::initializer_list<HtmlKind> kinds) {
    std::array<bool, size_t(HtmlKind::count)> set{};
    for (HtmlKind kind : kinds) set[size_t(kind)] = true;
    return set;
}

constexpr auto empty = makeSet({emptyCustom, img,      br,       hr,      meta,   link,   input,  base,    basefont,
                                isindex,     area,     col,      param,   frame,  iframe, embed,  bgsound, blink,
                                marquee,     multicol, nobr,     noembed, server, spacer, wbr,    button,  kbd,
                                legend,      fieldset, optgroup, object,  layer,  ilayer, nolayer});
constexpr auto formatting = makeSet({center, b, big, font, i, s, small, strike, sub, sup, tt, u, br, em, strong});

}  // namespace

HtmlKind htmlKind(std::string_view name) {
    // Where the rules for each first letter begin.
    static constexpr auto starts = [] {
        std::array<uint8_t, 27> first{};
        for (size_t letter = 0, rule = 0; letter < first.size(); ++letter) {
            first[letter] = uint8_t(rule);
            while (rule < std::size(rules) && rules[rule].name[0] == char('a' + letter)) ++rule;
        }
        return first;
    }();
    if (name.empty() || name[0] < 'a' || name[0] > 'z') return custom;
    for (size_t at = starts[size_t(name[0] - 'a')]; at < starts[size_t(name[0] - 'a') + 1]; ++at)
        if (rules[at].match == whole ? name == rules[at].name : name.starts_with(rules[at].name)) return rules[at].kind;
    return custom;
}

bool isHtmlContainer(HtmlKind kind) { return !empty[size_t(kind)]; }
bool isHtmlFormatting(HtmlKind kind) { return formatting[size_t(kind)]; }

}  // namespace quarvel
