/*
 * Writes the canonical form of an XML document, or of one element in it, in a single walk over the
 * text without building a tree. Run::document takes the top level; startTag and content go through
 * the elements, and content is entered again by way of reference() for an entity's text.
 * Namespaces and inherited attributes are followed outside the selected part too, since its output
 * depends on them. Each start tag needs its closeElement, which puts the shared stacks back.
 * xmlCanonicalize hands over the result only after the whole walk succeeded.
 */
#include "xml/Canon.h"

#include <algorithm>
#include <array>
#include <deque>
#include <tuple>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "xml/BaseUri.h"
#include "xml/CanonNamespaces.h"
#include "xml/Dtd.h"
#include "xml/ElementIndex.h"

namespace quarvel {
namespace {

using Marks = std::array<bool, 256>;

constexpr Marks marks(std::string_view characters) {
    Marks marked{};
    for (char c : characters) marked[uint8_t(c)] = true;
    return marked;
}
// In text a quotation mark, a tab and a line feed stand as they are; in values ">" does. A
// character added to either table needs its case in escaped(), whose default is the carriage
// return.
constexpr Marks contentMarks = marks("&<>\r");
constexpr Marks valueMarks = marks("&<\"\t\n\r");

size_t findMark(std::string_view text, size_t at, const Marks& marked) {
    while (at < text.size() && !marked[uint8_t(text[at])]) ++at;
    return at;
}

std::string_view escaped(char c) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '"':
            return "&quot;";
        case '\t':
            return "&#x9;";
        case '\n':
            return "&#xA;";
        default:
            return "&#xD;";
    }
}

// "a&b" goes out as "a", "&amp;" and "b". A mark at the very end leaves an empty last piece, which
// ends the loop.
void appendEscaped(std::string_view text, const Marks& marked, std::string& out) {
    for (size_t at = 0;; ++at) {
        size_t mark = findMark(text, at, marked);
        out += text.substr(at, mark - at);
        if (mark == text.size()) return;
        out += escaped(text[at = mark]);
    }
}

// Line ends are single line feeds, as a parser reports them.
void appendLines(std::string_view text, std::string& out) {
    // Of "\r\n" the first character is dropped and the second is copied with the next piece; a
    // "\r" alone becomes a line feed. So "a\r\nb\rc" gives "a\nb\nc".
    for (size_t at = 0;; ++at) {
        size_t end = std::min(text.find('\r', at), text.size());
        out += text.substr(at, end - at);
        if (end == text.size()) return;
        at = end;
        if (at + 1 >= text.size() || text[at + 1] != '\n') out += '\n';
    }
}

// Text that is being walked: the document's, or an entity's.
struct Input {
    std::string_view text;
    size_t at;
    size_t origin;  // of an entity: where in the document it is used
    bool isEntity;
};

// What is left of a start tag once m_tag holds another: the name for the end tag, and the size to
// which closeElement cuts m_xmlAttributes back.
struct OpenElement {
    std::string_view qname;
    size_t xmlAttributes;  // how many of them its ancestors have
};

// Views only. What they point into must stay until emitOpenTag has written the tag, be it the
// text, an inherited value or the joined base.
struct OutputAttribute {
    std::string_view name, local, uri;
    std::string_view value;
    bool isWritten;  // the value still stands as in the tag
};

struct InheritedAttribute {
    std::string_view name;
    std::string value;
};

}  // namespace

// One walk over one document. The counters and stacks start empty and are not reset, so each call
// needs a new Run.
class XmlCanon::Run {
public:
    Run(XmlCanon& canon, std::string_view fragmentId, size_t startOffset, std::string& out, LogBase& log)
        : m_canon(canon),
          m_fragmentId(fragmentId),
          m_startOffset(startOffset),
          m_isWhole(fragmentId.empty() && !startOffset && !canon.authenticateMode),
          m_out(out),
          m_log(log),
          m_index(canon.index) {
        if (m_index) m_index->clear();
    }

    // Top-level instructions and comments are checked in any case, but written only when the whole
    // document is asked for. After a failure m_out holds the part written so far, which
    // xmlCanonicalize drops.
    bool document(std::string_view text) {
        // Readers that leave it out would find other markup.
        if (text.find('\0') < text.size() && text.find('\0') < text.rfind('>')) return fail("The XML has a NUL.");
        size_t at = text.starts_with("\xEF\xBB\xBF") ? 3 : 0;
        while ((at = text.find('<', at)) != notFound) {
            std::string_view rest = text.substr(at), markup;
            if (rest.starts_with("<?")) {
                at = capturePi(text, at, markup);
                if (at == notFound)
                    return fail(isDeclaration(rest) ? "XML declaration was not terminated."
                                                    : "Unclosed processing instruction.");
                if (!isReadable(markup)) return false;
                if (m_isWhole && m_canon.keepTopLevelPis && !isDeclaration(markup)) {
                    beginTopLevelItem();
                    processingInstruction(markup);
                }
            } else if (rest.starts_with("<!DOCTYPE")) {
                m_index = nullptr;  // elements can stand in entities, and get attributes
                at = m_dtd.loadDtd(text, at, m_log);
                if (at == notFound) return false;
            } else if (rest.starts_with("<!")) {
                if (!rest.starts_with("<!--")) return fail("Expected an XML comment.");
                at = captureComment(text, at, markup);
                if (at == notFound) return fail("Unterminated XML comment.");
                if (m_isWhole && m_canon.withComments) {
                    beginTopLevelItem();
                    appendLines(markup, m_out);
                }
            } else {
                if (m_isWhole) beginTopLevelItem();
                Input input{text, at, 0, false};
                if (!canonicalizeDocTree(input)) return false;
                at = input.at;
            }
        }
        if (m_index) m_index->complete();
        return true;
    }

    int fragments() const { return m_fragments; }

private:
    bool fail(TextView message) {
        m_log.LogError(message);
        return false;
    }

    static bool isDeclaration(std::string_view instruction) {
        return instruction.starts_with("<?xml") && instruction.size() > 5 && isBlank(instruction[5]);
    }

    // Takes the instruction with its "<?" and "?>", so index 5 exists once "xml" has matched. The
    // search for "<" starts at 1 to pass over the instruction's own.
    bool isReadable(std::string_view instruction) {
        const auto first = uint8_t(instruction[2]), letter = asciiLower(first);
        if (!((letter >= 'a' && letter <= 'z') || first == '_' || first == ':' || first >= 0x80))
            return fail("A processing instruction has no name.");
        // Many readers end such a declaration at the first ">".
        if (equalIgnoringCase(instruction.substr(2, 3), "xml") && isBlank(instruction[5]) &&
            instruction.find('<', 1) != notFound)
            return fail("XML declaration was not terminated.");
        return true;
    }

    void beginTopLevelItem() {
        if (m_hasItem) m_out += '\n';
        m_hasItem = true;
    }

    // Just one space parts name and data: "<?a   b ?>" becomes "<?a b ?>", and "<?a ?>", which has
    // no data, becomes "<?a?>".
    void processingInstruction(std::string_view markup) {
        std::string_view inside = markup.substr(2, markup.size() - 4);
        size_t end = 0;
        while (end < inside.size() && !isBlank(inside[end])) ++end;
        (m_out += "<?") += inside.substr(0, end);
        size_t data = skipXmlSpace(inside, end);
        if (data < inside.size()) {
            m_out += ' ';
            appendLines(inside.substr(data), m_out);
        }
        m_out += "?>";
    }

    // An empty document element is closed by startTag already. Then m_open is empty, and content,
    // which would look for an end tag, must not run.
    bool canonicalizeDocTree(Input& input) {
        LogContextExitor context(m_log, "canonicalizeDocTree");
        if (!startTag(input)) return fail("Failed to capture initial doc node..");
        return m_open.empty() || content(input);
    }

    // Up to the end of the document element, or of the entity.
    bool content(Input& input) {
        const std::string_view text = input.text;
        // The depth that an entity must not go below and must be back at when its text ends.
        // "</a><a>" in an entity within "a" fails at its first tag. The document's own text
        // instead ends the loop when m_open is empty.
        const size_t floor = input.isEntity ? m_open.size() : 0;
        for (;;) {
            if (!emitTextNode(input)) return fail("Error emitting text node.");
            if (input.at >= text.size())
                return (input.isEntity && m_open.size() == floor) || fail("The text ends inside an element.");
            std::string_view rest = text.substr(input.at), markup;
            if (rest.starts_with("</")) {
                if (m_open.size() == floor) return fail("An entity ends an element that it does not start.");
                if (!endTag(input)) return false;
                if (m_open.empty()) return true;
            } else if (rest.starts_with("<?")) {
                input.at = capturePi(text, input.at, markup);
                if (input.at == notFound) return fail("Unclosed processing instruction.");
                if (!isReadable(markup)) return false;
                if (m_on && !isDeclaration(markup)) processingInstruction(markup);
            } else if (rest.starts_with("<!")) {
                if (!rest.starts_with("<!--")) return fail("Expected an XML comment..");
                input.at = captureComment(text, input.at, markup);
                if (input.at == notFound) return fail("Unterminated XML comment.");
                if (m_on && m_canon.withComments) appendLines(markup, m_out);
            } else if (!startTag(input))
                return fail("Failed to capture inner element node.");
        }
    }

    // Character data up to the next markup.
    bool emitTextNode(Input& input) {
        const std::string_view text = input.text, cdataStart = "<![CDATA[", cdataEnd = "]]>";
        while (input.at < text.size()) {
            // emitText stops at "&", at "<" or at the end. References and CDATA sections are dealt
            // with here and the loop goes on; another "<" is left for content().
            input.at = emitText(text, input.at, input.isEntity);
            if (input.at == text.size()) break;
            if (text[input.at] == '&') {
                if (!reference(input)) return false;
                continue;
            }
            if (!text.substr(input.at).starts_with(cdataStart)) break;
            size_t start = input.at + cdataStart.size(), end = text.find(cdataEnd, start);
            if (end == notFound) return fail("Unterminated CDATA section.");
            std::string_view section = text.substr(start, end - start);
            // In a section "&" and "<" are plain characters, so those at which emitText stops are
            // escaped and passed: "<![CDATA[a<b]]>" gives "a&lt;b".
            for (size_t at = 0; (at = emitText(section, at, input.isEntity)) < section.size(); ++at)
                if (m_on) m_out += escaped(section[at]);
            input.at = end + cdataEnd.size();
        }
        return true;
    }

    // Up to the next "&" or "<".
    size_t emitText(std::string_view text, size_t at, bool isEntity) {
        for (;; ++at) {
            size_t mark = findMark(text, at, contentMarks);
            if (m_on) m_out += text.substr(at, mark - at);
            at = mark;
            if (at == text.size() || text[at] == '&' || text[at] == '<') return at;
            if (!m_on) continue;
            // A carriage return in an entity's text is kept as "&#xD;". In the document's own it
            // is a line end: dropped before a line feed, otherwise turned into one.
            if (text[at] == '>' || isEntity)
                m_out += escaped(text[at]);
            else if (at + 1 >= text.size() || text[at + 1] != '\n')
                m_out += '\n';
        }
    }

    // True means stop, with the error logged. It matters only for signatures, where the signed
    // content must not depend on what a DTD adds.
    bool isForeign(bool isGiven) {
        if (!isGiven || !m_canon.forSignature) return false;
        m_log.LogError("A DTD gives attributes or text to what is signed.");
        return true;
    }

    // What an attribute means, written like this.
    bool resolve(std::string_view written, bool tokenized, std::string& out) {
        const size_t grown = m_dtd.grown();
        return m_dtd.appendValue(written, tokenized, out, m_log) && !isForeign(m_dtd.grown() != grown);
    }

    // Writes a character reference or a predefined entity as an escaped character: "&#60;" gives
    // "&lt;". Another entity is walked like a part of the document even with output off, since it
    // may hold elements, the selected one among them.
    bool reference(Input& input) {
        size_t end = input.text.find(';', input.at);
        if (end == notFound) return fail("Non-terminated entity.");
        std::string_view name = input.text.substr(input.at + 1, end - input.at - 1);
        // Within nested entities this stays the place of the outermost reference in the document,
        // which selects() compares with the start offset.
        size_t origin = input.isEntity ? input.origin : input.at;
        input.at = end + 1;
        m_scratch.clear();
        if (char known = predefinedEntity(name))
            m_scratch = known;
        else if (name.starts_with('#')) {
            if (!appendReferredCharacter(name, m_scratch)) return fail("Invalid character reference.");
        } else {
            const std::string* text = isForeign(m_on) ? nullptr : m_dtd.enterEntity(name, m_log);
            if (!text) return false;
            Input entity{*text, 0, origin, true};
            bool read = content(entity);
            m_dtd.leaveEntity();
            return read;
        }
        if (m_on) appendEscaped(m_scratch, contentMarks, m_out);
        return true;
    }

    // The order matters. Default attributes come before the declarations are read, because they
    // can declare prefixes; the declarations come before emitOpenTag, which looks up the URIs; and
    // the element is on m_open before selects(), which goes by the depth.
    bool startTag(Input& input) {
        size_t position = input.isEntity ? input.origin : input.at;
        input.at = captureElementTag(input.text, input.at, m_tag, m_log);
        if (input.at == notFound) return false;
        const size_t numOwn = m_tag.attributes.size(), numDeclarations = m_tag.context.declarations.size();
        if (!m_dtd.getDefaultAttrs(m_tag, m_log)) return false;
        m_open.push_back({m_tag.qname, m_xmlAttributes.size()});
        m_namespaces.enterElement();
        for (_qvXmlNamespace& declaration : m_tag.context.declarations)
            if (declaration.prefix != "xml" && !declare(declaration)) return false;

        bool selected = selects(position);
        // The search goes on after a match, so a second element with the Id fails the run, be it
        // later in the document or inside the first.
        if (selected && m_fragments + m_on && !m_fragmentId.empty()) return fail("Fragment Id is not unique.");
        bool starts = selected && !m_on;
        if (starts) {
            m_on = true;
            m_firstDepth = m_open.size();
        }
        // What an element hands on to those in it counts outside as well.
        const bool isGiven = input.isEntity || m_tag.attributes.size() != numOwn,
                   isHandedOn = m_tag.context.declarations.size() != numDeclarations ||
                                std::any_of(m_tag.attributes.begin() + ptrdiff_t(numOwn), m_tag.attributes.end(),
                                            [](const auto&added) { return added.name.starts_with("xml:"); });
        // Inside the output any addition counts; outside, just namespaces and "xml:" attributes
        // do. For a signature, a default "type" on an element outside is let through, a default
        // "xml:lang" is not.
        if (isForeign((m_on && isGiven) || isHandedOn)) return false;
        if (m_index) addToIndex(position, input.at);
        if (m_on) {
            if (!emitOpenTag(starts)) return false;
        } else if (!rememberXmlAttributes())
            return false;
        // "<a/>" is written as "<a></a>": emitOpenTag wrote the start, closeElement adds the end.
        if (m_tag.isEmptyElement) closeElement(input.at);
        return true;
    }

    // An Id that can't be resolved is left out without an error, which is why the log is a null
    // one. There is no index after a DOCTYPE, so no types are declared here and values are read as
    // untokenized.
    void addToIndex(size_t start, size_t tagEnd) {
        m_index->begin(start, tagEnd);
        for (const XmlTagAttribute& attribute : m_tag.attributes) {
            if (!isIdName(attribute.name)) continue;
            std::string resolved;
            LogNull quiet;
            if (findMark(attribute.value, 0, valueMarks) == attribute.value.size())
                m_index->addId(attribute.value);
            else if (m_dtd.appendValue(attribute.value, false, resolved, quiet))
                m_index->addId(resolved);
        }
    }

    // A URI with references or special characters is resolved into m_uris. A deque leaves its
    // strings in place as it grows, so views of them stay good; in a vector short strings would
    // move.
    bool declare(const _qvXmlNamespace& declaration) {
        std::string_view uri = declaration.uri;
        if (findMark(uri, 0, valueMarks) != uri.size()) {
            std::string& value = m_uris.emplace_back();
            if (!resolve(uri, false, value)) return false;
            uri = value;
        }
        if (m_namespaces.declare(m_namespaces.find(declaration.prefix), uri)) return true;
        m_log.LogError("An element declares a namespace prefix twice.");
        m_log.LogData("prefix", declaration.prefix);
        return false;
    }

    // To be called just once for each start tag, because it counts. With authenticateIndex 1, the
    // first marked element raises m_authenticated to 1 and is refused, the second is taken. With
    // an Id a match gives true even after the first, for the check in startTag.
    bool selects(size_t position) {
        if (m_isWhole) return m_open.size() == 1;
        if (m_canon.authenticateMode) {
            if (m_on || m_fragments) return false;
            for (const XmlTagAttribute& attribute : m_tag.attributes)
                if (equalIgnoringCase(localName(attribute.name), "authenticate") && hasValue(attribute, "true"))
                    return m_authenticated++ == m_canon.authenticateIndex;
            return false;
        }
        if (m_fragmentId.empty()) return !m_on && !m_fragments && position >= m_startOffset;
        return std::any_of(m_tag.attributes.begin(), m_tag.attributes.end(), [&](const XmlTagAttribute& attribute) {
            return isIdName(attribute.name) && hasValue(attribute, m_fragmentId);
        });
    }

    // Goes by the local name in any case of letters, so "wsu:Id", "xml:id" and "ID" count alike.
    static bool isIdName(std::string_view qname) {
        const std::string_view name = localName(qname);
        return equalIgnoringCase(name, "id") || equalIgnoringCase(name, "AssertionID");
    }

    // As every reader of the document sees it: a second element with an Id could hide behind "&#49;" otherwise. What
    // can't be read may be it, as "&#X31;" is to some.
    bool hasValue(const XmlTagAttribute& attribute, std::string_view value) {
        const bool tokenized = m_dtd.isTokenized(m_tag.qname, attribute.name);
        // A plain value can be compared without a copy. A tokenized one can't, even if it has no
        // marks, since spaces around it don't count.
        if (!tokenized && findMark(attribute.value, 0, valueMarks) == attribute.value.size())
            return attribute.value == value;
        std::string resolved;
        return !m_dtd.appendValue(attribute.value, tokenized, resolved, m_log) || resolved == value;
    }

    // What the selected element inherits from outside.
    bool rememberXmlAttributes() {
        if (m_canon.method == exclusive) return true;
        for (const XmlTagAttribute& attribute : m_tag.attributes) {
            if (!attribute.name.starts_with("xml:")) continue;
            // Added from the outermost element inwards, on which both loops over this list in
            // inheritXmlAttributes rely.
            InheritedAttribute& inherited = m_xmlAttributes.emplace_back();
            inherited.name = attribute.name;
            if (!resolve(attribute.value, m_dtd.isTokenized(m_tag.qname, attribute.name), inherited.value))
                return false;
        }
        return true;
    }

    bool emitOpenTag(bool isFirst) {
        (m_out += '<') += m_tag.qname;
        emitNamespaceNodes(isFirst);
        m_attributes.clear();
        for (const XmlTagAttribute& attribute : m_tag.attributes) addAttribute(attribute.name, attribute.value, true);
        // Lives here because m_attributes may hold a view of it until the last value is written.
        std::string base;
        if (isFirst && !m_xmlAttributes.empty() && !inheritXmlAttributes(base)) return false;
        if (m_attributes.size() > 1 && !sortAttributes()) return false;
        for (const OutputAttribute& attribute : m_attributes) {
            ((m_out += ' ') += attribute.name) += "=\"";
            if (!emitAttrValue(attribute)) return false;
            m_out += '"';
        }
        m_out += '>';
        return true;
    }

    // An attribute without a prefix has no namespace, even where a default one is declared. Its
    // URI stays empty, which sorts it before those that have one.
    void addAttribute(std::string_view name, std::string_view value, bool isWritten) {
        std::string_view prefix = namePrefix(name);
        m_attributes.push_back({name, localName(name),
                                prefix.empty() ? std::string_view() : m_namespaces.find(prefix).uri(), value,
                                isWritten});
    }

    bool sortAttributes() {
        // By URI first, not by prefix: with b bound to "urn:1" and a to "urn:2", the order is "z",
        // "b:x", "a:x".
        std::sort(m_attributes.begin(), m_attributes.end(), [](const auto& a, const auto& b) {
            return std::tie(a.uri, a.local, a.name) < std::tie(b.uri, b.local, b.name);
        });
        // Equal names are now neighbours. "a:x" and "b:x" clash if both prefixes have one URI.
        // This has to come before the legacy sort, which goes by full names and can part the two.
        for (size_t i = 1; i < m_attributes.size(); ++i) {
            const OutputAttribute &a = m_attributes[i - 1], &b = m_attributes[i];
            if (a.name == b.name || (!a.uri.empty() && a.uri == b.uri && a.local == b.local)) {
                m_log.LogError("An element has two attributes of one name.");
                m_log.LogData("attributeName", b.name);
                return false;
            }
        }
        if (m_canon.legacyAttrSort)
            std::sort(m_attributes.begin(), m_attributes.end(),
                      [](const auto& a, const auto& b) { return a.name < b.name; });
        return true;
    }

    // The nearest ancestor's value counts. Version 1.1 leaves an element's Id to it, and joins the base URIs.
    bool inheritXmlAttributes(std::string& base) {
        bool joinsBase = m_canon.method == inclusive11 || m_canon.method == inclusive20;
        size_t own = m_attributes.size();
        auto has = [&](std::string_view name) {
            return std::any_of(m_attributes.begin(), m_attributes.end(), [&](auto& a) { return a.name == name; });
        };
        // Backwards, so that the nearest ancestor's value goes in first and has() then keeps out
        // those farther away. The element's own attributes are there already and win over both.
        for (size_t i = m_xmlAttributes.size(); i-- > 0;) {
            const InheritedAttribute& inherited = m_xmlAttributes[i];
            if (joinsBase && (inherited.name == "xml:id" || inherited.name == "xml:base")) continue;
            if (!has(inherited.name)) addAttribute(inherited.name, inherited.value, false);
        }
        if (!joinsBase) return true;
        // Each step takes as long as the URI is, which grows with the steps: no honest document has so many.
        constexpr int mostSteps = 500;
        constexpr size_t longestUri = 65536;
        int steps = 0;
        for (const InheritedAttribute& inherited : m_xmlAttributes)
            if (inherited.name == "xml:base") {
                // From the outermost inwards: "/a/" and "b/" give "/a/b/".
                base = steps++ ? joinUriReferences(base, inherited.value) : inherited.value;
                // The 501st step fails. The length counts from the second step on, as the first
                // URI is just copied.
                if (steps > mostSteps || (steps > 1 && base.size() > longestUri))
                    return fail("Too many xml:base attributes.");
            }
        const bool hasBase = steps > 0;
        if (!hasBase) return true;
        for (size_t i = 0; i < own; ++i) {
            OutputAttribute& attribute = m_attributes[i];
            if (attribute.name != "xml:base") continue;
            std::string value;
            if (!resolve(attribute.value, false, value)) return false;
            base = joinUriReferences(base, value);
            attribute.value = base;
            // The value is resolved already; reading it again would take an "&" in it for the
            // start of a reference.
            attribute.isWritten = false;
            return true;
        }
        if (!base.empty()) addAttribute("xml:base", base, false);
        return true;
    }

    // A value that is still as in the tag is resolved first and then escaped: "a&#38;b" is read as
    // "a&b" and written as "a&amp;b". Plain values skip the resolving; inherited ones had it when
    // they were remembered.
    bool emitAttrValue(const OutputAttribute& attribute) {
        std::string_view value = attribute.value;
        if (attribute.isWritten) {
            bool tokenized = m_dtd.isTokenized(m_tag.qname, attribute.name);
            if (tokenized || findMark(value, 0, valueMarks) != value.size()) {
                m_scratch.clear();
                if (!resolve(value, tokenized, m_scratch)) return false;
                value = m_scratch;
            }
        }
        appendEscaped(value, valueMarks, m_out);
        return true;
    }

    // The exclusive form writes just the prefixes that the tag uses, plus the listed ones; the
    // other methods consider them all. choose() leaves out what needs no writing.
    void emitNamespaceNodes(bool isFirst) {
        m_chosen.clear();
        bool all = m_canon.method != exclusive;
        if (!all) {
            choose(m_namespaces.find(namePrefix(m_tag.qname)));
            for (const XmlTagAttribute& attribute : m_tag.attributes)
                if (std::string_view prefix = namePrefix(attribute.name); !prefix.empty())
                    choose(m_namespaces.find(prefix));
        }
        if (m_canon.emitNamespaceDecls && (all || !m_canon.inclusivePrefixes.empty())) {
            auto chooseListed = [&](CanonNamespaces::Prefix& prefix) {
                if (all || isListed(prefix.name)) choose(prefix);
            };
            // The first element needs the prefixes in scope, since its ancestors' declarations
            // were not written. Further in, only the tag's own declarations can bring something
            // new.
            if (isFirst)
                m_namespaces.forEach(chooseListed);
            else
                for (const _qvXmlNamespace& declaration : m_tag.context.declarations)
                    chooseListed(m_namespaces.find(declaration.prefix));
        }
        std::sort(m_chosen.begin(), m_chosen.end(), [](auto* a, auto* b) { return a->name < b->name; });
        for (CanonNamespaces::Prefix* prefix : m_chosen) {
            m_out += " xmlns";
            if (!prefix->name.empty()) (m_out += ':') += prefix->name;
            m_out += "=\"";
            appendEscaped(prefix->uri(), valueMarks, m_out);
            m_out += '"';
        }
    }

    // Marked at once, so that a prefix used by the element and its attributes is chosen one time.
    // m_chosen keeps addresses, so the prefixes must not move before emitNamespaceNodes has
    // written them.
    void choose(CanonNamespaces::Prefix& prefix) {
        if (!prefix.mustBeWritten()) return;
        m_namespaces.markWritten(prefix);
        m_chosen.push_back(&prefix);
    }

    bool isListed(std::string_view prefix) const {
        for (const std::string& listed : m_canon.inclusivePrefixes)
            if (prefix.empty() ? listed == "#default" : listed == prefix) return true;
        return false;
    }

    bool endTag(Input& input) {
        size_t end = input.text.find('>', input.at);
        if (end == notFound) return fail("Unterminated end tag.");
        std::string_view name = input.text.substr(input.at + 2, end - input.at - 2);
        while (!name.empty() && isBlank(name.back())) name.remove_suffix(1);
        if (name != m_open.back().qname) {
            m_log.LogError("An end tag does not match its start tag.");
            m_log.LogData("startTag", m_open.back().qname);
            m_log.LogDataMax("endTag", name, 100);
            return false;
        }
        input.at = end + 1;
        closeElement(input.at);
        return true;
    }

    // Takes back what startTag set up. The element leaves m_open last, because its name, its depth
    // and its count of attributes are read before.
    void closeElement(size_t end) {
        if (m_index) m_index->end(end);
        if (m_on) {
            ((m_out += "</") += m_open.back().qname) += '>';
            // The element at which the output began is closed. In authenticate and offset mode,
            // m_fragments now keeps selects() from starting another.
            if (m_open.size() == m_firstDepth) {
                m_on = false;
                ++m_fragments;
            }
        }
        m_xmlAttributes.resize(m_open.back().xmlAttributes);
        m_namespaces.leaveElement();
        m_open.pop_back();
    }

    XmlCanon& m_canon;
    _qvXmlDtd m_dtd;
    const std::string_view m_fragmentId;
    const size_t m_startOffset;
    const bool m_isWhole;
    std::string& m_out;
    LogBase& m_log;
    XmlElementIndex* m_index;  // null also where the document can't have one

    bool m_on = false;        // inside what is written
    size_t m_firstDepth = 0;  // of the element at which that began
    int m_fragments = 0;      // elements written with all that is in them
    int m_authenticated = 0;
    bool m_hasItem = false;

    XmlTag m_tag;
    std::vector<OpenElement> m_open;
    std::vector<InheritedAttribute> m_xmlAttributes;  // of the open elements outside what is written
    CanonNamespaces m_namespaces;
    std::deque<std::string> m_uris;  // those that are not as in the text
    std::vector<CanonNamespaces::Prefix*> m_chosen;
    std::vector<OutputAttribute> m_attributes;
    std::string m_scratch;
};

// Returns false and leaves the buffer as it was if the walk fails or nothing was selected. Blanks
// around the Id are cut, and one that is all blanks counts as none.
bool XmlCanon::xmlCanonicalize(TextView xml, TextView fragmentId, size_t startOffset, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "xmlCanonicalize");
    if (log.isVerbose()) {
        static constexpr const char* names[] = {"XML_CANON_C14N", "XML_CANON_EXCL_C14N", "XML_CANON_C14N11",
                                                "XML_CANON_C14N20", "XML_CANON_BASE64"};
        if (method >= inclusive && method <= base64) log.LogInfo(names[method - 1]);
    }
    std::string_view id = fragmentId;
    while (!id.empty() && isBlank(id.front())) id.remove_prefix(1);
    while (!id.empty() && isBlank(id.back())) id.remove_suffix(1);

    std::string text;
    text.reserve(xml.size() + xml.size() / 16);
    Run run(*this, id, startOffset, text, log);
    if (!run.document(xml)) return false;
    if (text.empty()) {
        // In authenticate mode an index above 0 that finds nothing gives false without an error
        // from here.
        if (!id.empty() && !authenticateMode) {
            log.LogError("Fragment Id was not found.");
            log.LogData("fragmentId", id);
        } else if (!authenticateMode || authenticateIndex == 0)
            log.LogError("Output was empty.");
        return false;
    }
    out.append(text);
    return true;
}

}  // namespace quarvel
