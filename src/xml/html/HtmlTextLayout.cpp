#include "xml/html/HtmlTextLayout.h"

#include <algorithm>
#include <string>

#include "core/Ascii.h"
#include "core/StringBuffer.h"
#include "xml/TreeNode.h"
#include "xml/html/HtmlParse.h"

namespace quarvel {

namespace {

constexpr std::string_view crlf = "\r\n", emptyLine = "\r\n\r\n", blanks = " \t\r\n";
constexpr char hardSpace = '\x1C';  // which no text from outside has

bool isAnyOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

enum class Break { none, line, empty };

Break breakBefore(std::string_view tag) {
    if (isAnyOf(tag, {"li", "ul", "ol", "div"})) return Break::line;
    const bool isHeading = tag.starts_with('h') && tag != "html" && tag != "hr";
    return isHeading || isAnyOf(tag, {"p", "dl", "dt", "dd", "blockquote"}) ? Break::empty : Break::none;
}
Break breakBehind(std::string_view tag) {
    if (isAnyOf(tag, {"td", "th"})) return Break::line;
    return tag == "tr" ? Break::empty : breakBefore(tag);
}

class TextLayout {
public:
    explicit TextLayout(const HtmlTextLayout& settings)
        : m_settings(settings),
          m_deepestIndent(settings.rightMargin > 0 ? std::min(settings.rightMargin / 2, 40) : 40) {}

    // The parser nests no more than some hundred elements.
    void add(const TreeNode& node, int indent, bool noSpace) {
        const std::string_view tag = node.getTag();
        // Drawings have elements of that name, too.
        if (tag == "text" && !node.getFirstChild()) return addTextOf(node, indent, noSpace);
        if (isAnyOf(tag, {"style", "head", "doctype", "comment", "script"})) return;
        if (tag == "br") {
            m_out.resize(m_out.find_last_not_of(' ') + 1);
            return endLine();
        }
        const bool isLink = tag == "a", isPre = tag == "pre";
        const size_t linkStart = m_out.size();
        m_preDepth += isPre;
        ensure(breakBefore(tag));
        const TreeNode* before = nullptr;
        for (const TreeNode* child = node.getFirstChild(); child; child = child->getNextSibling()) {
            const bool isIndented = child->tagEquals("li") || child->tagEquals("blockquote");
            add(*child, isIndented ? std::min(indent + 4, m_deepestIndent) : indent,
                before ? before->tagEquals("a") : isLink);
            before = child;
        }
        m_preDepth -= isPre;
        if (tag == "hr") addRule(indent);
        ensure(breakBehind(tag));
        if (isLink && !m_settings.suppressLinks) addTarget(node, linkStart, indent);
    }

    void finish(StringBuffer& out) {
        std::string_view text = m_out;
        if (m_startIsTrimmed) text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        out.setString(text);
    }

private:
    // Lines

    void startLine() {
        m_lineStart = m_out.size();
        m_column = m_hangingIndent = 0;
        m_gap = false;
    }
    void endLine() {
        m_out += crlf;
        startLine();
    }
    void ensure(Break wanted) {
        if (wanted == Break::none) return;
        if (!m_out.ends_with(crlf)) endLine();
        if (wanted == Break::empty && !m_out.ends_with(emptyLine)) endLine();
    }
    void indentLine(int indent) {
        if (!m_out.ends_with(crlf)) return;
        m_out.append(size_t(indent), ' ');
        m_lineStart = m_out.size();
        m_column = indent;
    }

    // Text

    void addTextOf(const TreeNode& node, int indent, bool noSpace) {
        StringBuffer text;
        node.copyDecodedContent(text);
        if (!m_preDepth) return addText(text.view(), indent, noSpace, true);
        if (m_settings.decodeHtmlEntities) {
            std::string decoded;
            HtmlReferences{.allNames = true}.decode(text.view(), decoded);
            text.setString(decoded);
        } else
            text.decodeXmlEntitiesFrom(0);
        addPreformatted(text, indent);
    }

    // Blanks become one space. Without a wish to the contrary, one stands between two texts.
    void addText(std::string_view text, int indent, bool noSpace, bool wrapped) {
        m_column += m_hangingIndent;
        m_hangingIndent = 0;
        m_gap |= !noSpace;
        for (size_t at = 0; at < text.size();) {
            if (isBlank(uint8_t(text[at]))) {
                m_gap = true;
                ++at;
                continue;
            }
            if (m_lineStart == m_out.size())
                indentLine(indent);
            else if (m_gap)
                addCharacter(" ", indent, wrapped);
            m_gap = false;
            // Up to the next blank
            for (; at < text.size() && !isBlank(uint8_t(text[at]));) {
                size_t size = 1;
                while (at + size < text.size() && (uint8_t(text[at + size]) & 0xC0) == 0x80) ++size;
                addCharacter(text[at] == hardSpace ? " " : text.substr(at, size), indent, wrapped);
                at += size;
            }
        }
    }

    void addCharacter(std::string_view character, int indent, bool wrapped) {
        m_out += character;
        ++m_column;
        const int margin = m_settings.rightMargin;
        if (!wrapped || margin <= 0 || m_column <= margin) return;
        const size_t end = m_out.size(),
                     first = std::max(m_lineStart + 1, end > size_t(margin) ? end - size_t(margin) : 0);
        size_t space = end;
        while (space > first && m_out[space - 1] != ' ') --space;
        const std::string moved = space > first ? m_out.substr(space) : std::string();
        if (space > first) m_out.resize(space - 1);
        endLine();
        m_out.append(size_t(indent), ' ');
        m_lineStart = m_out.size();
        m_hangingIndent = indent;
        m_out += moved;
        m_column = int(std::count_if(moved.begin(), moved.end(), [](char c) { return (uint8_t(c) & 0xC0) != 0x80; }));
    }

    void addPreformatted(StringBuffer& text, int indent) {
        text.toCRLF();
        std::string_view rest = text.view();
        if (m_out.ends_with(crlf)) {
            if (rest.starts_with(crlf)) rest.remove_prefix(crlf.size());
            m_out.append(size_t(indent), ' ');
        }
        for (size_t end; (end = rest.find(crlf)) != rest.npos; rest.remove_prefix(end + crlf.size())) {
            m_out.append(rest.substr(0, end + crlf.size()));
            startLine();
            m_out.append(size_t(indent), ' ');
        }
        m_out += rest;
        m_column = int(m_out.size() - m_lineStart);
    }

    void addRule(int indent) {
        if (!m_out.ends_with(crlf)) endLine();
        const int margin = m_settings.rightMargin;
        int width = margin < 1 ? 80 : margin;
        if (indent > 0 && (margin < 1 || indent <= margin)) {
            m_out.append(size_t(indent), ' ');
            width = std::max(width - indent, 1);
        }
        m_out.append(size_t(width), '-');
        endLine();
    }

    void addTarget(const TreeNode& node, size_t linkStart, int indent) {
        std::string_view target;
        AttributeSet::Pair pair;
        for (size_t position = 0; node.attributes() && node.attributes()->next(position, pair);)
            if (equalIgnoringCase(pair.name, "href")) target = pair.value;
        constexpr std::string_view mail = "mailto:";
        if (target.starts_with(mail)) target.remove_prefix(mail.size());
        StringBuffer text(std::string_view(m_out).substr(std::min(linkStart, m_out.size())));
        text.trim();
        if (target.empty() || text.equals(target)) return;
        if (m_settings.rightMargin != 0) {
            m_out.resize(m_out.find_last_not_of(blanks) + 1);
            m_startIsTrimmed = true;
            endLine();
        }
        addText(std::string("<").append(target).append(">"), indent, false, false);
    }

    const HtmlTextLayout& m_settings;
    const int m_deepestIndent;  // leaves room for the text, and keeps that from growing with the square of its nesting
    std::string m_out;
    size_t m_lineStart = 0;   // of its text, behind the indentation
    int m_column = 0;         // without the indentation of a line that goes on …
    int m_hangingIndent = 0;  // … which counts for the next text
    int m_preDepth = 0;
    bool m_gap = false;  // between the last text and the next
    bool m_startIsTrimmed = false;
};

}  // namespace

void HtmlTextLayout::toText(TextView html, StringBuffer& out) const {
    _qvHtmlParse parser;
    parser.undropTagType("br");
    parser.dropTagType("span");
    parser.bareAnchorEnds = true;
    parser.references.allNames = decodeHtmlEntities;
    parser.references.nbsp = {&hardSpace, 1};
    TextLayout layout(*this);
    layout.add(parser.parseHtml(html)->root(), 0, false);
    layout.finish(out);
}

}  // namespace quarvel
