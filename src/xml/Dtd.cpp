/*
 * Reads the declarations inside a document's DOCTYPE into tables of attributes and entities, and
 * answers from them while the document is walked. loadDtd comes first: its Reader fills the tables
 * and starts a further Reader on the text of each known parameter entity it meets. Afterwards
 * getDefaultAttrs completes a tag, isTokenized tells an attribute's type and appendValue resolves
 * the references in a value. General and parameter entities are both entered through enter, which
 * keeps the stack of open ones and adds their text to a running total.
 */
#include "xml/Dtd.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>

#include "core/LogBase.h"
#include "core/TextHash.h"
#include "core/Unicode.h"

namespace quarvel {

// A few lines of declarations can stand for more text than any memory holds.
static constexpr size_t maxGrowth = 16 << 20;
// Reading an entity inside another one nests the calls of appendWritten or of Reader, so this also
// bounds the call stack.
static constexpr size_t maxDepth = 40;

bool appendReferredCharacter(std::string_view name, std::string& out) {
    if (!name.starts_with('#')) return false;
    name.remove_prefix(1);
    int base = name.starts_with('x') ? 16 : 10;
    if (base == 16) name.remove_prefix(1);
    uint32_t c = 0;
    auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), c, base);
    // from_chars stops at the first character that is no digit and reports numbers beyond 32 bits,
    // so "#65a", "#" and "#99999999999" all fail here.
    if (name.empty() || error != std::errc() || end != name.data() + name.size()) return false;
    // Surrogates, 0xFFFE, 0xFFFF and the control characters other than tab, line feed and carriage
    // return are refused: XML 1.0 does not allow them, not even by reference.
    bool valid = c >= 0x20 ? c < 0xD800 || (c >= 0xE000 && c < 0xFFFE) || (c >= 0x10000 && c <= 0x10FFFF)
                           : c == '\t' || c == '\n' || c == '\r';
    if (valid) appendUtf8(c, out);
    return valid;
}

char predefinedEntity(std::string_view name) {
    return name == "amp"    ? '&'
           : name == "lt"   ? '<'
           : name == "gt"   ? '>'
           : name == "quot" ? '"'
           : name == "apos" ? '\''
                            : 0;
}

// Walks the declarations of a document, or of a parameter entity in it.
class _qvXmlDtd::Reader {
public:
    Reader(_qvXmlDtd& dtd, std::string_view text, size_t at, LogBase& log)
        : m_dtd(dtd), m_text(text), m_at(at), m_log(log) {}

    size_t document() {
        m_at += std::string_view("<!DOCTYPE").size();
        // word stops at "[", so "<!DOCTYPE a[" gives "a" and leaves the bracket for take below.
        // The name only has to be there; it is not kept.
        if (word().empty()) return fail("Unclosed DOCTYPE");
        skipSpace();
        if (atWord("SYSTEM") || atWord("PUBLIC")) {
            bool isPublic = word() == "PUBLIC";
            std::string_view id;
            // PUBLIC is followed by two literals, SYSTEM by one. They are read only to get past
            // them.
            if ((isPublic && !literal(id)) || !literal(id)) return fail("Unclosed DOCTYPE");
            skipSpace();
        }
        if (take('[')) {
            // The reason is in the log by now, so none is added.
            if (!declarations(true)) return notFound;
            skipSpace();
            if (!take('>')) return fail("No closing ']>'");
        } else if (!take('>'))
            return fail("Unclosed DOCTYPE");
        return m_at;
    }

    // Up to the "]" that ends them, or to the end of the text.
    bool declarations(bool bracketed) {
        for (;;) {
            skipSpace();
            // The end of the text is the regular end of a parameter entity, but an error inside
            // the brackets of a DOCTYPE.
            if (m_at >= m_text.size()) return !bracketed || isTrue(fail("No closing ']>'"));
            if (bracketed && take(']')) return true;
            if (!declaration()) return false;
        }
    }

private:
    bool declaration() {
        std::string_view skipped;
        if (atWord("<!--")) {
            m_at = captureComment(m_text, m_at + 4, skipped);
            return m_at != notFound || isTrue(fail("Unterminated comment"));
        }
        if (atWord("<?")) {
            m_at = skipPi(m_text, m_at);
            return m_at != notFound || isTrue(fail("Unclosed processing instruction."));
        }
        if (take('%')) return parameterEntity();
        bool read = takeWord("<!ATTLIST")                             ? parseAttlist()
                    : takeWord("<!ENTITY")                            ? parseEntity()
                    : takeWord("<!ELEMENT") || takeWord("<!NOTATION") ? skipDeclaration()
                                                                      : false;
        if (!read) m_log.LogError("Invalid declaration in the DOCTYPE");
        return read;
    }

    bool parameterEntity() {
        size_t end = m_text.find(';', m_at);
        if (end == notFound) return isTrue(fail("Non-terminated entity."));
        std::string_view name = m_text.substr(m_at, end - m_at);
        m_at = end + 1;
        auto known = m_dtd.m_parameterEntities.find(name);
        // An unknown name is no error. External parameter entities are not stored, so references
        // to them end up here and reading goes on behind the ";".
        if (known == m_dtd.m_parameterEntities.end()) {
            m_log.LogInfo("External declarations are not read.");
            return true;
        }
        const std::string* text = m_dtd.enter(m_dtd.m_parameterEntities, name, m_log);
        if (!text) return false;
        // The entity's declarations go into the same tables and may add parameter entities while
        // its text is being read. The text stays where it is, because an unordered_map does not
        // move its elements when it grows.
        bool read = Reader(m_dtd, *text, 0, m_log).declarations(false);
        m_dtd.leaveEntity();
        return read;
    }

    bool parseAttlist() {
        std::string elementName(word());
        if (elementName.empty()) return false;
        // Several lists for one element add up, since a later one finds the entry of the first.
        Element& element = m_dtd.m_elements[elementName];
        for (;;) {
            skipSpace();
            if (take('>')) return true;
            LogContextExitor context(m_log, "attrDef");
            std::string name(word());
            skipSpace();
            if (name.empty()) return false;
            // Every type but CDATA counts as tokenized, an enumeration like "(a|b)" included,
            // whose values are skipped unread.
            bool tokenized = true;
            if (takeWord("NOTATION")) skipSpace();
            if (take('(')) {
                m_at = m_text.find(')', m_at);
                if (m_at == notFound) return (m_at = m_text.size(), false);
                ++m_at;
            } else
                tokenized = word() != "CDATA";
            skipSpace();
            std::string_view value;
            bool hasDefault = true;
            // Such an attribute gets no default but is still entered in tokenized below, so that
            // its type is known and a later declaration of it has no effect.
            if (takeWord("#REQUIRED") || takeWord("#IMPLIED"))
                hasDefault = false;
            else {
                // A fixed value is kept like any other default; whether a tag gives a different
                // one is not checked.
                takeWord("#FIXED");
                if (!literal(value)) return false;
            }
            // The first declaration of an attribute is the one that counts.
            if (element.tokenized.emplace(name, tokenized).second && hasDefault)
                element.defaults.push_back({std::move(name), std::string(value)});
        }
    }

    bool parseEntity() {
        skipSpace();
        bool isParameter = take('%');
        std::string name(word());
        if (name.empty()) return false;
        skipSpace();
        std::string_view value;
        if (atQuote()) {
            LogContextExitor context(m_log, "internalEntity");
            std::string text;
            // The text is stored with its line ends and character references already resolved.
            // emplace leaves an existing entry alone, so the first declaration of an entity
            // counts.
            if (!literal(value) || !entityText(value, text)) return false;
            (isParameter ? m_dtd.m_parameterEntities : m_dtd.m_entities).emplace(std::move(name), std::move(text));
            skipSpace();
            return take('>');
        }
        return externalEntity();
    }

    // Told to the log, and otherwise as if it were not there.
    bool externalEntity() {
        std::string_view kind = word(), publicId, uri, type;
        if (kind != "SYSTEM" && kind != "PUBLIC") return false;
        bool isPublic = kind == "PUBLIC";
        if ((isPublic && !literal(publicId)) || !literal(uri)) return false;
        skipSpace();
        bool parsed = !takeWord("NDATA");
        if (!parsed) type = word();
        skipSpace();
        LogContextExitor context(m_log, isPublic ? parsed ? "publicParsed" : "publicNonParsed"
                                        : parsed ? "privateParsed"
                                                 : "privateNonParsed");
        if (!parsed) m_log.LogData("entityType", type);
        if (isPublic) m_log.LogData("entityPublicId", publicId);
        m_log.LogData("entityUri", uri);
        // Nothing is stored. A later "%name;" is therefore passed over with a note in the log,
        // while a later "&name;" fails in enter.
        return take('>');
    }

    // References to characters are replaced where an entity is declared, the others where it is used.
    bool entityText(std::string_view value, std::string& out) {
        for (size_t i = 0; i < value.size(); ++i) {
            // A line end becomes a single "\n": the "\r" of a "\r\n" is dropped and its "\n"
            // copied in the next round, and a lone "\r" is replaced.
            if (value[i] == '\r') {
                if (i + 1 >= value.size() || value[i + 1] != '\n') out += '\n';
            } else if (value.substr(i).starts_with("&#")) {
                // "&#38;lt;" is stored as "&lt;": "#38" gives "&", i moves to the ";" and "lt;" is
                // copied. Where the entity is used, that reads as a reference to "<". "&#60;" is
                // stored as a bare "<" instead, which appendWritten refuses in an attribute.
                size_t end = value.find(';', i);
                if (end == notFound || !appendReferredCharacter(value.substr(i + 1, end - i - 1), out)) return false;
                i = end;
            } else
                out += value[i];
        }
        return true;
    }

    bool skipDeclaration() {
        for (std::string_view skipped; m_at < m_text.size(); ++m_at) {
            if (atQuote()) {
                if (!literal(skipped)) return false;
                // literal stops behind the closing quote and the loop adds one, so a step back
                // keeps the next character from being missed. Taking literals whole keeps a ">"
                // inside them from ending the declaration.
                --m_at;
            } else if (take('>'))
                return true;
        }
        return false;
    }

    void skipSpace() { m_at = skipXmlSpace(m_text, m_at); }
    bool atQuote() const { return m_at < m_text.size() && (m_text[m_at] == '"' || m_text[m_at] == '\''); }
    // substr throws when m_at lies behind the end of the text, so m_at must not be notFound here.
    // At the very end it gives an empty view, which matches no word.
    bool atWord(std::string_view expected) const { return m_text.substr(m_at).starts_with(expected); }
    bool takeWord(std::string_view expected) {
        if (!atWord(expected)) return false;
        m_at += expected.size();
        return true;
    }
    bool take(char c) { return takeWord({&c, 1}); }
    std::string_view word() {
        skipSpace();
        size_t start = m_at;
        while (m_at < m_text.size() && !isBlank(m_text[m_at]) && m_text[m_at] != '>' && m_text[m_at] != '[') ++m_at;
        return m_text.substr(start, m_at - start);
    }
    // The value runs to the next quote of the same kind, so it may hold the other kind. Without a
    // closing quote the position stays at the opening one.
    bool literal(std::string_view& value) {
        skipSpace();
        if (!atQuote()) return false;
        size_t end = m_text.find(m_text[m_at], m_at + 1);
        if (end == notFound) return false;
        value = m_text.substr(m_at + 1, end - m_at - 1);
        m_at = end + 1;
        return true;
    }
    // Gives notFound so that document can return it directly; methods that return bool pass it
    // through isTrue, which makes it false.
    size_t fail(TextView message) {
        m_log.LogError(message);
        return notFound;
    }
    static bool isTrue(size_t position) { return position != notFound; }

    _qvXmlDtd& m_dtd;
    std::string_view m_text;
    size_t m_at;
    LogBase& m_log;
};

size_t _qvXmlDtd::loadDtd(std::string_view text, size_t at, LogBase& log) {
    LogContextExitor context(log, "loadDtd");
    at = text.find("<!DOCTYPE", at);
    if (at != notFound) return Reader(*this, text, at, log).document();
    log.LogError("Did not find <!DOCTYPE");
    return notFound;
}

bool _qvXmlDtd::grow(size_t count, LogBase& log) {
    // The total never goes down, so many small expansions reach the limit just as one large one
    // does.
    m_grown += count;
    if (m_grown <= maxGrowth) return true;
    log.LogError("The document's declarations stand for too much text.");
    return false;
}

bool _qvXmlDtd::getDefaultAttrs(XmlTag& tag, LogBase& log) {
    auto element = m_elements.find(tag.qname);
    if (element == m_elements.end() || element->second.defaults.empty()) return true;
    LogContextExitor context(log, "getDefaultAttrs");
    std::unordered_set<std::string_view, TextHash> present;
    for (const XmlTagAttribute& attribute : tag.attributes) present.insert(attribute.name);
    // An attribute stands in this list once at most, because parseAttlist keeps only its first
    // declaration. So present needs no update while defaults are added.
    for (const DefaultAttribute& attribute : element->second.defaults) {
        std::string_view name = attribute.name;
        bool declares = name == "xmlns" || name.starts_with("xmlns:");
        // "xmlns:a" gives the prefix "a" from its 7th character on. "xmlns" has only 5 characters,
        // so min cuts at its end and leaves the empty prefix of the default namespace.
        std::string_view prefix = declares ? name.substr(std::min<size_t>(6, name.size())) : std::string_view();
        if (declares ? tag.context.findPrefix(prefix) != nullptr : present.count(name) != 0) continue;
        if (!grow(name.size() + attribute.value.size(), log)) return false;
        if (declares)
            tag.context.declarations.push_back({prefix, attribute.value});
        else
            tag.attributes.push_back({name, attribute.value});
    }
    return true;
}

bool _qvXmlDtd::isTokenized(std::string_view element, std::string_view attribute) const {
    // Spares two look-ups for each attribute in documents that declare none.
    if (m_elements.empty()) return false;
    auto declared = m_elements.find(element);
    if (declared == m_elements.end()) return false;
    auto type = declared->second.tokenized.find(attribute);
    return type != declared->second.tokenized.end() && type->second;
}

const std::string* _qvXmlDtd::enterEntity(std::string_view name, LogBase& log) { return enter(m_entities, name, log); }

const std::string* _qvXmlDtd::enter(const Named<std::string>& entities, std::string_view name, LogBase& log) {
    auto entity = entities.find(name);
    if (entity == entities.end()) {
        log.LogError("No entity definition found");
        log.LogDataMax("entityName", name, 100);
        return nullptr;
    }
    const std::string& text = entity->second;
    // Views of the names are told apart by place: a general and a parameter entity may share a name.
    bool recursive = std::any_of(m_active.begin(), m_active.end(),
                                 [&](std::string_view active) { return active.data() == entity->first.data(); });
    if (recursive) {
        log.LogError("Recursive entity reference.");
        log.LogData("entityName", name);
        return nullptr;
    }
    if (m_active.size() >= maxDepth) {
        log.LogError("Entities are nested too deeply.");
        return nullptr;
    }
    // The name is counted too, so that references to an entity with an empty text also use up the
    // limit.
    if (!grow(text.size() + name.size(), log)) return nullptr;
    // Entered only when all checks have passed: after a null result leaveEntity must not be
    // called, or it would remove the entity around this one.
    m_active.push_back(entity->first);
    return &text;
}

bool _qvXmlDtd::appendWritten(std::string_view written, bool inEntity, std::string& out, LogBase& log) {
    for (size_t i = 0; i < written.size(); ++i) {
        char c = written[i];
        // A "\r\n" in the tag gives one blank, from its "\n". In an entity the line ends were
        // settled by entityText, so a "\r" there came from a character reference and gets a blank
        // of its own.
        if (c == '\r' && !inEntity && i + 1 < written.size() && written[i + 1] == '\n') continue;
        if (c != '&') {
            if (c == '<' && inEntity) {
                log.LogError("An entity in an attribute holds markup.");
                return false;
            }
            out += isBlank(c) ? ' ' : c;
            continue;
        }
        size_t end = written.find(';', i);
        if (end == notFound) {
            log.LogError("Non-terminated entity.");
            return false;
        }
        std::string_view name = written.substr(i + 1, end - i - 1);
        i = end;
        // The predefined names are tried first, so a declaration of "amp" or "lt" in the DTD has
        // no influence here.
        if (char known = predefinedEntity(name))
            out += known;
        else if (name.starts_with('#')) {
            // The character goes in as it is: "&#9;" stays a tab, where a tab written directly in
            // the tag becomes a blank.
            if (appendReferredCharacter(name, out)) continue;
            log.LogError("Invalid character reference.");
            return false;
        } else {
            const std::string* text = enterEntity(name, log);
            if (!text) return false;
            bool read = appendWritten(*text, true, out, log);
            // Comes before the result is looked at, so that the stack of open entities is right
            // after a failure as well.
            leaveEntity();
            if (!read) return false;
        }
    }
    return true;
}

bool _qvXmlDtd::appendValue(std::string_view written, bool tokenized, std::string& out, LogBase& log) {
    // out may already hold other text, which the steps below must not touch.
    size_t start = out.size();
    if (!appendWritten(written, false, out, log)) return false;
    if (!tokenized) return true;
    size_t kept = start;
    // Moves the kept characters forward in place. A blank stays only behind another character, so
    // "  a  b " becomes "a b ", and the next line takes off the last blank.
    for (size_t i = start; i < out.size(); ++i)
        if (out[i] != ' ' || (kept > start && out[kept - 1] != ' ')) out[kept++] = out[i];
    if (kept > start && out[kept - 1] == ' ') --kept;
    out.resize(kept);
    return true;
}

}  // namespace quarvel
