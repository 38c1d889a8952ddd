#include "mail/mime/HtmlLinks.h"

#include <algorithm>

#include "core/Ascii.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

// "%41" and "&#65;" become "A". Escapes for bytes that are not ASCII stay.
void appendDecoded(std::string_view text, StringBuffer& out) {
    for (size_t at = 0; at < text.size();) {
        std::string_view rest = text.substr(at);
        if (rest[0] == '%' && rest.size() > 2 && rest[1] < '8' && hexValue(uint8_t(rest[1])) >= 0 &&
            hexValue(uint8_t(rest[2])) >= 0) {
            out.appendChar(uint8_t(hexValue(uint8_t(rest[1])) << 4 | hexValue(uint8_t(rest[2]))));
            at += 3;
        } else if (rest.starts_with("&#")) {
            uint8_t byte = 0;
            for (at += 2; at < text.size() && isDigit(uint8_t(text[at])); ++at)
                byte = uint8_t(byte * 10 + text[at] - '0');
            at += at < text.size() && text[at] == ';';
            out.appendChar(byte);
        } else {
            out.appendChar(uint8_t(rest[0]));
            ++at;
        }
    }
}

// The host of a link whose text begins behind its scheme.
std::string_view hostOf(std::string_view rest, bool isQuoted) {
    if (!isQuoted) return rest.substr(0, rest.find_first_of("\"><) \t\n\r,;/'+]"));
    std::string_view link = rest.substr(0, rest.find_first_of("\">"));
    link.remove_prefix(link.find('@') + 1);
    return link.substr(0, link.find_first_of("/+?&%)\\"));
}

}  // namespace

void _qvHtml::removeDeclarations() {
    std::string_view all = m_html.view();
    StringBuffer out;
    for (size_t at = 0; at < all.size();) {
        size_t start = all.find("<!", at), end = all.find('>', std::min(start, all.size()));
        out.append(all.substr(at, start - at));
        if (end == npos) break;
        at = end + 1;
    }
    m_html.takeSb(out);
}

void _qvHtml::decodeAnchorTags() {
    removeDeclarations();
    std::string_view all = m_html.view();
    StringBuffer out;
    for (size_t at = 0; at < all.size();) {
        size_t tag = findIgnoringCase(all, "<a ", at), end = all.find('>', std::min(tag, all.size()));
        if (tag == npos || end == npos) {
            out.append(all.substr(at));
            break;
        }
        out.append(all.substr(at, tag - at));
        appendDecoded(all.substr(tag, end + 1 - tag), out);
        at = end + 1;
    }
    m_html.takeSb(out);
}

void _qvHtml::collectLinkDomains(ExtPtrArraySb& domains) const {
    StringBuffer text(m_html);
    text.toLowerCase();
    std::string_view all = text.view();
    for (std::string_view scheme : {"http://", "https://"}) {
        for (size_t at = 0; (at = all.find(scheme, at)) != npos;) {
            bool isQuoted = at > 0 && all[at - 1] == '"';
            at += scheme.size();
            StringBuffer host(hostOf(all.substr(at), isQuoted));
            decodeUrlText(host);
            if (!host.containsChar('.')) continue;
            host.prepend(scheme);
            domains.appendString(host);
        }
    }
}

void _qvHtml::decodeUrlText(StringBuffer& text) {
    StringBuffer out;
    appendDecoded(text.view(), out);
    text.takeSb(out);
}

}  // namespace quarvel
