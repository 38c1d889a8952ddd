#include "xml/html/HtmlParse.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/Ascii.h"
#include "core/StringBuffer.h"
#include "core/Unicode.h"
#include "text/EncodingConvert.h"
#include "text/HtmlTag.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view blanks = " \t\r\n";

std::string_view trim(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

bool isNameStart(char32_t c) {
    return c == '_' || c == ':' || (c < 0x80 && isLetter(uint8_t(c))) ||
           (c >= 0xC0 && c != 0xD7 && c != 0xF7 && c != 0x37E && (c < 0x300 || c > 0x36F) &&
            (c < 0x2000 || (c >= 0x200C && c <= 0x200D) || (c >= 0x2070 && c < 0x2190) || (c >= 0x2C00 && c < 0x2FF0) ||
             (c >= 0x3001 && c < 0xD800) || (c >= 0xF900 && c < 0xFDD0) || (c >= 0xFDF0 && c < 0xFFFE) ||
             (c >= 0x10000 && c < 0xF0000)));
}
bool isNameCharacter(char32_t c) {
    return isNameStart(c) || (c < 0x80 && isDigit(uint8_t(c))) || c == '-' || c == '.' || c == 0xB7 ||
           (c >= 0x300 && c <= 0x36F) || c == 0x203F || c == 0x2040;
}

// A name as XML lets it be: without what names can't have, begun by a letter. One colon, at most, divides it.
std::string_view xmlName(std::string_view name, int codePage, std::string& buffer) {
    const bool isPlain = !name.empty() && (isLetter(uint8_t(name[0])) || name[0] == '_') &&
                         std::all_of(name.begin(), name.end(),
                                     [](char c) { return isAlnum(uint8_t(c)) || c == '-' || c == '_' || c == '.'; });
    if (isPlain) return name;
    buffer.clear();
    bool hasColon = false;
    for (const char *at = name.data(), *end = at + name.size(); at < end;) {
        const char* start = at;
        const char32_t c = nextUtf8(at, end);
        if (!isNameCharacter(c)) continue;
        if (codePage && c >= 0x80) {
            DataBuffer converted;
            if (!EncodingConvert::convertWithoutLoss(codePage, {start, size_t(at - start)}, converted)) continue;
        }
        if (c == ':') {
            const char* next = at;
            if (hasColon || buffer.empty() || at == end || !isNameStart(nextUtf8(next, end))) continue;
            hasColon = true;
        }
        if (buffer.empty() && !isNameStart(c)) buffer = 'A';
        buffer.append(start, at);
    }
    return buffer;
}

constexpr size_t mostOpen = 500;

}  // namespace

// Knows the element that new ones go to, and the kinds of it and those around it. Tags may be missing or stand in the
// wrong order: the kinds say what ends what.
class HtmlTreeBuilder {
public:
    HtmlTreeBuilder(std::string_view html, const _qvHtmlParse& options, TreeNode& root)
        : m_html(html), m_options(options), m_current(&root) {}

    void run() {
        size_t first = HtmlTag::find(m_html, 0);
        const std::string_view start = m_html.substr(0, first);
        if (first == npos || !trim(start).empty()) addText(start);
        m_at = std::min(first, m_html.size());
        while (m_at < m_html.size()) {
            while (m_open.size() > mostOpen) stepUp();
            if (!readMarkup()) return;
            const size_t textStart = m_at;
            if (!m_isInline) m_at = std::min(m_html.find_first_not_of(blanks, m_at), m_html.size());
            m_hasGap = m_at > textStart || m_isLineEnd;
            readText();
        }
    }

private:
    std::string_view rest() const { return m_html.substr(m_at); }

    // Text

    void readText() {
        if (m_raw != HtmlKind::custom) return readRaw();
        const size_t end = std::min(HtmlTag::find(m_html, m_at), m_html.size());
        if (end > m_at) addText(m_html.substr(m_at, end - m_at));
        m_at = end;
    }

    // The content of a script or a style, in which only its own end tag counts.
    void readRaw() {
        const std::string_view endTag = m_raw == HtmlKind::script ? "</script" : "</style";
        size_t end = m_at;
        while ((end = findIgnoringCase(m_html, endTag, end)) != npos) {
            end += endTag.size();
            if (end < m_html.size() && (isBlank(uint8_t(m_html[end])) || m_html[end] == '>' || m_html[end] == '/')) {
                end -= endTag.size();
                break;
            }
        }
        end = std::min(end, m_html.size());
        const std::string_view text = m_html.substr(m_at, end - m_at);
        if (isDropped(m_raw)) {
            // What is left out with its element isn't to be read.
        } else if (text.starts_with('<')) {
            const bool isFirst = !m_current->hasContent();
            m_current->setCdata(true);
            if (!isFirst) m_current->appendContent(" ");
            m_current->appendContent(text);
        } else if (!text.empty()) {
            addText(text);
        }
        m_at = end;
    }

    void addText(std::string_view text) {
        const bool isRaw = m_raw != HtmlKind::custom || isOpen(HtmlKind::pre);
        TreeNode* last = m_lastText && m_current->getLastChild() == m_lastText ? m_lastText : nullptr;
        if (last && m_hasGap) last->appendContent(" ");
        if (!last) {
            last = m_lastText = TreeNode::newElement(*m_current, "text");
            if (isRaw) last->setCdata(true);
        }
        if (last->isCdata() || text.find('&') == npos) return last->appendContent(text);
        m_decoded.clear();
        m_options.references.decode(text, m_decoded);
        last->appendContent(m_decoded);
    }

    // Markup

    // False when the text ends in it: the rest means nothing then.
    bool readMarkup() {
        if (rest().starts_with("<!")) return readDeclaration();
        const size_t end = m_tag.read(m_html, m_at);
        if (end == npos) return false;
        m_at = end;
        m_name.clear();
        for (char c : m_tag.name) m_name += char(asciiLower(uint8_t(c)));
        if (m_name.empty() || m_name[0] == '?') return true;
        if (m_options.bareAnchorEnds && m_name == "a" && m_tag.attributes.empty()) m_tag.isEnd = true;
        handleTag(htmlKind(m_name));
        return true;
    }

    bool readDeclaration() {
        constexpr std::string_view type = "<!DOCTYPE", begin = "<!--", finish = "-->";
        const std::string_view text = rest();
        size_t end = npos;
        if (text.starts_with(begin) && m_commentsEnd) {
            end = text.find(finish, 2);   // "<!-->" is a whole one
            m_commentsEnd = end != npos;  // where one doesn't, no later one does
            if (m_commentsEnd) end += finish.size();
        }
        if (end == npos) end = text.find('>') + 1;
        if (end == 0) return false;
        m_at += end;
        std::string_view content = text.substr(0, end);
        if (equalIgnoringCase(content.substr(0, type.size()), type)) {
            content.remove_prefix(type.size());
            content.remove_suffix(1);
            addDeclaration("doctype", content);
        } else if (!m_options.m_dropComments) {
            content.remove_suffix(content.ends_with(finish) && content.size() > begin.size() ? finish.size() : 1);
            content.remove_prefix(std::min(content.starts_with(begin) ? begin.size() : 2, content.size()));
            addDeclaration("comment", content);
        }
        return true;
    }

    void addDeclaration(std::string_view name, std::string_view text) {
        text = trim(text);
        TreeNode* node = TreeNode::newElement(*m_current, name);
        if (text.find_first_of("\n&") != npos) node->setCdata(true);
        node->setContent(text);
    }

    // Tags

    bool isDropped(HtmlKind kind) const {
        using enum HtmlKind;
        return kind == custom || kind == emptyCustom ? m_options.dropCustomTags : m_options.m_dropped[size_t(kind)];
    }

    void handleTag(HtmlKind kind) {
        using enum HtmlKind;
        const bool isStart = !m_tag.isEnd && !m_tag.isEmpty;
        m_isInline = kind == pre || kind == a || kind == span || isHtmlFormatting(kind);
        m_isLineEnd = kind == br;  // words stay apart where it is left out
        if (m_tag.isEnd)
            handleEnd(kind);
        else
            handleStart(kind);
        if (kind == script || kind == style) m_raw = isStart ? kind : custom;
    }

    // What a start tag closes first: the elements whose end tags may be missing.
    void closeBefore(HtmlKind kind) {
        using enum HtmlKind;
        if (!m_open.empty() && m_open.back() == head && !isInHead(kind)) leave();
        switch (kind) {
            case body:
                if (isOpen(head)) leaveThrough(head);
                break;
            case td:
                if (firstOpen({tr, table}) == table && !isDropped(tr)) enter("tr", tr);
                [[fallthrough]];
            case th:
                closeCell();
                break;
            case tr:
                closeRow();
                break;
            case thead:
            case tbody:
            case tfoot:
                closeRow();
                if (const HtmlKind open = firstOpen({thead, tbody, tfoot, table}); open != table && open != custom)
                    leaveThrough(open);
                break;
            case p:
                if (m_current->tagEquals("p")) stepUp();
                break;
            case li:
                if (firstOpen({li, ol, ul}) == li) leaveThrough(li);
                break;
            case dt:
            case dd:
                closeListEntry();
                break;
            case option:
            case optgroup:
                closeOption();
                break;
            default:
                break;
        }
    }

    void handleStart(HtmlKind kind) {
        closeBefore(kind);
        const std::string_view name = xmlName(m_name, m_options.namesCodePage, m_buffer);
        if (isDropped(kind) || name.empty()) return;
        enter(name, kind);
        addAttributes(*m_current);
        if (m_tag.isEmpty || !isHtmlContainer(kind)) leave();
    }

    void handleEnd(HtmlKind kind) {
        using enum HtmlKind;
        if (kind == form) m_formEnds = false;
        if (isDropped(kind) || !isOpen(kind)) return;
        switch (kind) {
            case li:
                if (firstOpen({li, ol, ul}) == li) leaveThrough(li);
                return;
            case ol:
            case ul:
                return leaveThrough(kind);
            case table:
                closeRow();
                return leaveThrough(table);
            case thead:
            case tbody:
            case tfoot:
                if (firstOpen({kind, table}) == kind) leaveThrough(kind);
                return;
            case dl:
                closeListEntry();
                break;
            case select:
                closeOption();
                break;
            default:
                break;
        }
        while (m_open.back() != kind && m_open.size() > 1) {
            const HtmlKind top = m_open.back();
            if (top == p || (kind == tr && (top == td || top == th))) {
                stepUp();
            } else if (top == form && m_formEnds) {
                stepUp();
                m_formEnds = false;
            } else if (kind == form) {
                m_formEnds = true;  // as soon as what is in it ends
                return;
            } else {
                break;
            }
        }
        // Of elements that are nested wrongly, the innermost one ends. These outer ones outlast such a tag.
        const bool isOuter = kind == body || kind == html || kind == tr || kind == td;
        if (!isOuter || m_current->tagEquals(m_name)) leave();
    }

    static bool isInHead(HtmlKind kind) {
        using enum HtmlKind;
        return kind == title || kind == meta || kind == link || kind == script || kind == style || kind == base ||
               kind == isindex || kind == noscript || kind == object || kind == custom;
    }

    void closeCell() {
        using enum HtmlKind;
        const HtmlKind cell = firstOpen({td, th, table, tr});
        if (cell == td || cell == th) closeThrough(cell);
    }
    void closeRow() {
        closeCell();
        using enum HtmlKind;
        if (firstOpen({td, th, table, tr}) == tr) closeThrough(tr);
    }
    void closeListEntry() {
        using enum HtmlKind;
        const HtmlKind entry = firstOpen({dt, dd, dl});
        if (entry == dt || entry == dd) closeThrough(entry);
    }
    void closeOption() {
        using enum HtmlKind;
        if (firstOpen({option, select}) == option) closeThrough(option);
    }

    void addAttributes(TreeNode& node) {
        constexpr size_t mostAttributes = 101;
        const size_t count = std::min(m_tag.attributes.size(), mostAttributes);
        for (size_t i = 0; i < count; ++i) {
            const HtmlTag::Attribute& each = m_tag.attributes[i];
            const std::string_view name = xmlName(each.name, m_options.namesCodePage, m_buffer);
            auto isSame = [&](const HtmlTag::Attribute& other) { return equalIgnoringCase(other.name, each.name); };
            const auto begin = m_tag.attributes.begin();
            if (name.empty() || std::any_of(begin, begin + ptrdiff_t(i), isSame) || node.hasAttribute(name)) continue;
            m_decoded.clear();
            m_options.references.decode(each.value, m_decoded);
            node.addAttribute(name, m_decoded);
        }
    }

    // What is open

    void enter(std::string_view name, HtmlKind kind) {
        m_current = TreeNode::newElement(*m_current, name);
        m_open.push_back(kind);
        ++m_numOpen[size_t(kind)];
    }
    void leave() {
        m_current = m_current->getParent();
        --m_numOpen[size_t(m_open.back())];
        m_open.pop_back();
    }
    void leaveThrough(HtmlKind kind) {
        while (m_open.back() != kind) leave();
        leave();
    }
    // The outermost element isn't closed by what only suggests its end: pages lack the tags around it.
    void stepUp() {
        if (m_open.size() > 1) leave();
    }
    void closeThrough(HtmlKind kind) {
        while (m_open.back() != kind) leave();
        stepUp();
    }
    bool isOpen(HtmlKind kind) const { return m_numOpen[size_t(kind)] > 0; }
    // The innermost open one of these kinds, or custom.
    HtmlKind firstOpen(std::initializer_list<HtmlKind> kinds) const {
        for (size_t i = m_open.size(); i-- > 0;)
            if (std::find(kinds.begin(), kinds.end(), m_open[i]) != kinds.end()) return m_open[i];
        return HtmlKind::custom;
    }

    const std::string_view m_html;
    const _qvHtmlParse& m_options;
    size_t m_at = 0;
    HtmlTag m_tag;
    std::string m_name, m_buffer, m_decoded;

    TreeNode* m_current;
    TreeNode* m_lastText = nullptr;
    std::vector<HtmlKind> m_open;
    std::array<int, size_t(HtmlKind::count)> m_numOpen{};
    HtmlKind m_raw = HtmlKind::custom;
    bool m_isInline = false, m_isLineEnd = false, m_hasGap = false, m_commentsEnd = true;
    bool m_formEnds = false;  // its end tag came before those of elements in it
};

std::unique_ptr<TreeInfo> _qvHtmlParse::parseHtml(TextView utf8) const {
    std::string buffer;
    auto document = TreeNode::createRoot("root");
    HtmlTreeBuilder(textForXml(utf8, buffer), *this, document->root()).run();
    return document;
}

void _qvHtmlParse::setDropped(TextView name, bool dropped) {
    std::string lower;
    for (char c : name.view())
        if (c != ' ') lower += char(asciiLower(uint8_t(c)));
    const HtmlKind kind = htmlKind(lower);
    if (lower == "comment")
        m_dropComments = dropped;
    else if (kind != HtmlKind::custom && kind != HtmlKind::emptyCustom && kind != HtmlKind::html)
        m_dropped[size_t(kind)] = dropped;
}

void _qvHtmlParse::setFormattingDropped(bool dropped) {
    for (size_t kind = 0; kind < m_dropped.size(); ++kind)
        if (isHtmlFormatting(HtmlKind(kind))) m_dropped[kind] = dropped;
}

}  // namespace quarvel
