#pragma once

#include <cstdint>
#include <string_view>

namespace quarvel {

// What the tree builder knows of a tag. Elements of one kind are treated alike.
enum class HtmlKind : uint8_t {
    custom,       // a name that isn't in the table
    emptyCustom,  // one that has no content
    html,
    // clang-format off
    head, meta, body, title, base, isindex, link, script, style, address, blockquote, center, div, hr, p, h1, h2, h3,
    h4, h5, h6, a, pre, form, input, select, option, textarea, dl, dt, dd, ol, ul, dir, menu, li, table, caption, col,
    colgroup, thead, tbody, tfoot, tr, td, th, applet, param, img, b, big, font, i, s, small, span, strike, sub, sup,
    tt, u, basefont, map, area, br, del, ins, noscript, frame, frameset, noframes, iframe, bgsound, blink, embed,
    marquee, multicol, nobr, noembed, server, spacer, wbr, button, kbd, label, fieldset, legend, optgroup, object,
    layer, ilayer, nolayer, em, strong, cite, var, msoDiv,
    // clang-format on
    count
};

// By a name in small letters.
HtmlKind htmlKind(std::string_view name);
// Whether an element takes in what follows it, up to its end tag.
bool isHtmlContainer(HtmlKind kind);
// Whether it only says how its text looks.
bool isHtmlFormatting(HtmlKind kind);

}  // namespace quarvel
