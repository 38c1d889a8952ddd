// Reads XML text of any quality into a tree: nothing is refused, and what was read before a fault is kept.

#include <algorithm>
#include <cstring>
#include <memory>

#include "core/Ascii.h"
#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "xml/Dtd.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
constexpr std::string_view sectionStart = "<![CDATA[", sectionEnd = "]]>";

std::string_view trimRight(std::string_view text) {
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

// The character that a reference stands for, as UTF-8; nothing for one that stands for none.
std::string_view referenced(std::string_view name, char* buffer) {
    static constexpr std::pair<std::string_view, std::string_view> entities[] = {
        {"amp", "&"}, {"lt", "<"}, {"gt", ">"}, {"quot", "\""}, {"apos", "'"}};
    for (auto& [entity, text] : entities)
        if (name == entity) return text;
    if (name.size() < 2 || name[0] != '#') return {};
    const bool hex = name[1] == 'x' || name[1] == 'X';
    name.remove_prefix(hex ? 2 : 1);
    char32_t code = 0;
    for (char c : name) {
        uint8_t lower = asciiLower(uint8_t(c));
        bool digit = c >= '0' && c <= '9';
        if (!digit && !(hex && lower >= 'a' && lower <= 'f')) return {};
        code = code * (hex ? 16 : 10) + char32_t(digit ? c - '0' : lower - 'a' + 10);
        if (code > 0x10FFFF) return {};
    }
    if (name.empty() || code == 0 || (code >= 0xD800 && code < 0xE000)) return {};
    return {buffer, encodeUtf8(code, buffer)};
}

// The text with its references resolved. The buffer is for one that has such.
std::string_view decodeReferences(std::string_view text, std::string& buffer) {
    size_t at = text.find('&');
    if (at == npos) return text;
    buffer.clear();
    size_t done = 0;
    for (; at != npos; at = text.find('&', at + 1)) {
        char bytes[4];
        size_t end = text.find_first_of(";&", at + 1);
        std::string_view character =
            end == npos || text[end] == '&' ? "" : referenced(text.substr(at + 1, end - at - 1), bytes);
        if (character.empty()) continue;
        buffer.append(text, done, at - done).append(character);
        done = end + 1;
        at = done - 1;
    }
    return buffer.append(text, done);
}

}  // namespace

class XmlParser {
public:
    XmlParser(std::string_view text, const TreeNode::ParseOptions& options, TreeInfo& document)
        : m_text(text), m_options(options), m_document(document) {}

    void parse() {
        while (readText() && readMarkup()) {
        }
    }

private:
    bool atEnd() const { return m_at >= m_text.size(); }
    char peek() const { return atEnd() ? 0 : m_text[m_at]; }
    std::string_view rest() const { return m_text.substr(m_at); }
    bool nextIs(std::string_view text) const { return rest().starts_with(text); }
    bool nextIsNoCase(std::string_view text) const { return equalIgnoringCase(rest().substr(0, text.size()), text); }
    std::string_view take(size_t count) {
        std::string_view taken = rest().substr(0, count);
        m_at += taken.size();
        return taken;
    }
    std::string_view takeTo(char c) { return take(rest().find(c)); }
    template <class Stop>
    std::string_view takeUntil(Stop stop) {
        size_t start = m_at;
        while (!atEnd() && !stop(m_text[m_at])) ++m_at;
        return m_text.substr(start, m_at - start);
    }
    std::string_view takeSpace() {
        return takeUntil([](char c) { return !isBlank(c); });
    }
    bool skip(char c) {
        if (atEnd() || m_text[m_at] != c) return false;
        ++m_at;
        return true;
    }

    // Reads up to the next markup and past its "<"; false when there is none. Text before the root means nothing.
    bool readText() {
        for (bool afterSection = false; m_current;) {
            std::string_view space = takeSpace();
            if (nextIs(sectionStart)) {
                if (m_gap == Gap::blank || (m_gap == Gap::none && !afterSection && !space.empty())) addBlank();
                readSection();
                m_gap = Gap::none;
                afterSection = true;
                continue;
            }
            std::string_view run = takeTo('<'), text = m_options.trimContent ? trimRight(run) : run;
            if (!text.empty()) {
                addText(space, text);
                m_gap = text.size() < run.size() ? Gap::blank : Gap::none;
            } else if (!m_options.trimContent && !afterSection && !m_current->m_children) {
                m_current->m_content.append(space);
                m_gap = Gap::none;
            } else if (!space.empty() && m_gap == Gap::none) {
                m_gap = Gap::blank;
            }
            if (!nextIs(sectionStart)) break;
        }
        takeTo('<');
        return skip('<');
    }

    void addBlank() {
        if (!m_current->m_content.empty()) m_current->m_content.append(" ");
    }

    void addText(std::string_view space, std::string_view text) {
        NodeText& content = m_current->m_content;
        if (!m_options.trimContent && !space.empty())
            content.append(space);
        else if (m_gap != Gap::none || !space.empty())
            addBlank();
        content.append(m_current->m_cdata ? decodeReferences(text, m_buffer) : text);
    }

    // With a CDATA section in it, the whole content is kept as it is, not as markup has it.
    void readSection() {
        take(sectionStart.size());
        NodeText& content = m_current->m_content;
        if (!m_current->m_cdata) {
            content.assign(decodeReferences(content.view(), m_buffer));
            m_current->m_cdata = true;
        }
        content.append(take(rest().find(sectionEnd)));
        take(sectionEnd.size());
    }

    // Reads what follows a "<". False when the document ends with it.
    bool readMarkup() {
        char first = peek();
        takeSpace();
        if (atEnd()) return false;
        switch (first) {
            case '!':
                return readDeclaration();
            case '?':
                return (readInstruction(), true);
            case '/':
                return readEndTag();
            default:
                return readStartTag();
        }
    }

    bool readDeclaration() {
        if (nextIsNoCase("!--")) {
            size_t end = rest().find("-->", 3);
            take(end == npos ? npos : end + 3);
            return end != npos;
        }
        if (!nextIsNoCase("!DOCTYPE")) {
            takeTo('>');
            return skip('>');
        }
        std::string_view type = take(doctypeSize());
        if (skip('>')) m_document.doctype.append3("<", type, ">\n");
        return true;
    }

    // Up to the ">" that ends the declaration. What signatures are over is read by the same rules: nobody can put
    // another document into one that is sound.
    size_t doctypeSize() {
        if (!m_dtd) m_dtd = std::make_unique<_qvXmlDtd>();
        LogNull quiet;
        const size_t end = m_isStrict && nextIs("!DOCTYPE") ? m_dtd->loadDtd(m_text, m_at - 1, quiet) : npos;
        m_isStrict = end != npos;  // with one that is not sound, the whole document isn't
        return end == npos ? looseDoctypeSize(rest()) : end - 1 - m_at;
    }

    // Not to a ">" in a comment, or in a quoted value.
    static size_t looseDoctypeSize(std::string_view text) {
        bool inSubset = false;
        int depth = 1;
        for (size_t at = 0; at < text.size(); ++at) {
            const char c = text[at];
            if (c == '[') inSubset = true;
            if (c == '<' && text.substr(at).starts_with("<!--")) {
                size_t end = text.find("-->", at + 4);
                if (end == npos) return npos;
                at = end + 2;
            } else if (c == '"' || c == '\'') {
                // An address holds no markup: a quote before such is a stray one.
                size_t end = text.find(c, at + 1);
                if (end != npos && (inSubset || text.substr(at, end - at).find('<') == npos)) at = end;
            } else if ((depth += (c == '<') - (c == '>')) == 0) {
                return at;
            }
        }
        return npos;
    }

    void readInstruction() {
        skip('?');
        if (nextIsNoCase("xml") && m_at + 3 < m_text.size() && isBlank(m_text[m_at + 3])) return readXmlDeclaration();
        const size_t end = instructionSize();
        if (nextIsNoCase("xml-stylesheet")) {
            std::string entry("<?");
            m_document.styleSheets.push_back(entry.append(end == npos ? takeTo('>') : take(end + 1)) + '>');
            skip('>');
        } else if (end != npos) {
            m_document.processingInstructions.append3("<?", take(end + 2), "\n");
        }
    }

    // Up to the "?>".
    size_t instructionSize() {
        const size_t end = m_instructionsEnd ? rest().find("?>") : npos;
        m_instructionsEnd = end != npos;  // where one doesn't end, no later one does
        return end;
    }

    // It has no "<": with one, its end is missing, and what looks like it belongs to something else.
    void readXmlDeclaration() {
        const size_t end = rest().substr(0, rest().find('<')).find("?>");
        if (end == npos) return readDeclaredNames();
        const std::string_view text = std::exchange(m_text, m_text.substr(0, m_at + end));
        readDeclaredNames();
        m_at = m_text.size() + 2;
        m_text = text;
    }

    void readDeclaredNames() {
        take(3);
        takeSpace();
        skip('/');
        takeSpace();
        constexpr int mostNames = 100;  // there should be three
        for (int count = 0; !atEnd() && !skip('>'); ++count) {
            std::string name(takeUntil([](char c) { return isBlank(c) || c == '=' || c == '?' || c == '>'; }));
            takeSpace();
            std::string_view value;
            if (skip('=')) {
                takeSpace();
                const bool quoted = skip('"') || skip('\'');
                value = takeUntil([&](char c) {
                    return c == '"' || c == '\'' || c == '\r' || c == '\n' || (!quoted && (c == ' ' || c == '\t'));
                });
                skip('"');
                skip('\'');
            }
            // Of a second declaration, only what is new counts: no name may be there twice.
            StringBuffer cleaned;
            std::string_view known;
            name = cleanXmlName(name, cleaned);
            if (count < mostNames && !m_document.declaration.find(name, known))
                m_document.declaration.addAttribute(name, decodeReferences(value, m_buffer));
            do takeSpace();
            while (skip('?'));
        }
    }

    // Whatever its name, it ends the element that is open.
    bool readEndTag() {
        takeUntil([](char c) { return c == '<' || c == '>'; });
        const bool isWhole = skip('>');
        if (!m_current) return true;
        NodeText& content = m_current->m_content;
        if (!m_options.trimContent && m_current->m_children && !m_current->m_cdata) {
            content.truncate(trimRight(content.view()).size());
            content.erase(
                0, size_t(std::find_if_not(content.data(), content.data() + content.size(), isBlank) - content.data()));
        }
        return closeElement(isWhole);
    }

    bool closeElement(bool isWhole) {
        m_gap = Gap::element;
        m_current = m_current->m_parent;
        m_document.isWhole = isWhole && !m_current;
        return m_current;
    }

    bool readStartTag() {
        std::string_view tag = takeUntil([](char c) { return isBlank(c) || c == '/' || c == '>'; });
        if (atEnd()) return false;
        if (m_current) {
            m_current = TreeNode::newElement(*m_current, tag);
        } else {
            m_current = &m_document.root();
            m_current->setTag(tag);
        }
        m_gap = Gap::element;
        takeSpace();
        bool empty = skip('/');
        takeSpace();
        bool isWhole = false;
        while (!atEnd() && !(isWhole = skip('>'))) {
            readAttribute();
            takeSpace();
            if (skip('/')) {
                empty = true;
                takeSpace();
            }
        }
        return !empty || closeElement(isWhole);
    }

    void readAttribute() {
        std::string_view name = takeUntil([](char c) { return isBlank(c) || c == '=' || c == '/' || c == '>'; });
        std::string_view value;
        takeSpace();
        if (skip('=')) {
            takeSpace();
            if (char quote = peek(); quote == '"' || quote == '\'') {
                ++m_at;
                value = takeTo(quote);
            } else {
                value = takeUntil([](char c) { return c == '"' || c == '\''; });
            }
            skip('"') || skip('\'');
        }
        m_current->addAttribute(name, decodeReferences(value, m_buffer), m_options.uniqueAttrNames,
                                m_options.lowercaseAttrNames);
    }

    std::string_view m_text;
    size_t m_at = 0;
    const TreeNode::ParseOptions& m_options;
    TreeInfo& m_document;
    TreeNode* m_current = nullptr;  // the element that is open
    // What stands between the text that was read last and the next one. A comment alone parts nothing.
    enum class Gap { none, blank, element } m_gap = Gap::element;
    std::string m_buffer;
    std::unique_ptr<_qvXmlDtd> m_dtd;  // one for all declarations: so what they stand for has an end
    bool m_isStrict = true;
    bool m_instructionsEnd = true;
};

std::unique_ptr<TreeInfo> TreeNode::parseXml(TextView utf8, const ParseOptions& options) {
    if (utf8.empty()) return nullptr;
    auto document = createRoot("empty");
    if (utf8.view().find('\0') == npos) {
        XmlParser(utf8, options, *document).parse();
    } else {
        std::string text(utf8.view());
        std::erase(text, '\0');
        XmlParser(text, options, *document).parse();
    }
    document->heapSize.update();
    return document;
}

std::unique_ptr<TreeInfo> TreeNode::parseXmlFile(TextView path, const ParseOptions& options, LogBase& log) {
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(path, log) || !bytes.convertXmlToUtf8(log)) return nullptr;
    return parseXmlDb(bytes, options);
}

void TreeNode::copyDecodedContent(StringBuffer& out) const {
    std::string buffer;
    out.append(isCdata() ? getContentPtr() : decodeReferences(getContentPtr(), buffer));
}

}  // namespace quarvel
