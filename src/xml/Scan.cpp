#include "xml/Scan.h"

#include "core/LogBase.h"
#include "core/StringBuffer.h"
#include "xml/AttributeSet.h"

namespace quarvel {

const _qvXmlNamespace* _qvXmlContext::findPrefix(std::string_view prefix) const {
    for (const _qvXmlNamespace& declaration : declarations)
        if (declaration.prefix == prefix) return &declaration;
    return nullptr;
}

bool _qvXmlContext::hasUriContaining(std::string_view text) const {
    for (const _qvXmlNamespace& declaration : declarations)
        if (declaration.uri.find(text) != notFound) return true;
    return false;
}

size_t skipXmlSpace(std::string_view text, size_t at) {
    while (at < text.size() && isBlank(text[at])) ++at;
    return at;
}

std::string_view localName(std::string_view qname) { return qname.substr(qname.find(':') + 1); }

std::string_view namePrefix(std::string_view qname) {
    size_t colon = qname.find(':');
    return colon == notFound ? std::string_view() : qname.substr(0, colon);
}

// The end mark shares no character with the start mark.
static size_t through(std::string_view text, size_t at, size_t startSize, std::string_view end,
                      std::string_view& found) {
    size_t last = text.find(end, at + startSize);
    if (last == notFound) return notFound;
    found = text.substr(at, last + end.size() - at);
    return last + end.size();
}

size_t captureComment(std::string_view text, size_t at, std::string_view& comment) {
    return through(text, at, 4, "-->", comment);
}

size_t capturePi(std::string_view text, size_t at, std::string_view& instruction) {
    return through(text, at, 2, "?>", instruction);
}

size_t skipPi(std::string_view text, size_t at) {
    std::string_view instruction;
    return capturePi(text, at, instruction);
}

static size_t nothingFound(LogBase& log, TextView message) {
    log.LogError(message);
    return notFound;
}

size_t captureElementTag(std::string_view text, size_t at, XmlTag& tag, LogBase& log) {
    LogContextExitor context(log, "captureElementTag", log.isVerbose());
    tag.isEmptyElement = false;
    tag.context.declarations.clear();
    tag.attributes.clear();
    StringBuffer cleaned;
    if (at >= text.size() || text[at] != '<') return nothingFound(log, "Unexpected start char to capture element tag.");

    size_t start = ++at;
    while (at < text.size() && !isBlank(text[at]) && text[at] != '>' && text[at] != '/') ++at;
    tag.qname = text.substr(start, at - start);
    if (tag.qname.empty()) return nothingFound(log, "Element node's qname is empty.");

    while ((at = skipXmlSpace(text, at)) < text.size()) {
        if (text[at] == '>') return at + 1;
        if (text[at] == '/' && at + 1 < text.size() && text[at + 1] == '>') {
            tag.isEmptyElement = true;
            return at + 2;
        }
        start = at;
        while (at < text.size() && text[at] != '=' && text[at] != '>' && text[at] != '<' && !isBlank(text[at])) ++at;
        std::string_view name = text.substr(start, at - start);
        at = skipXmlSpace(text, at);
        // Readers that make a name of it would see another document, such as a second element with an Id in "%ID".
        const bool isName = !name.empty() && cleanXmlName(name, cleaned) == name;
        if (!isName || at >= text.size() || text[at] != '=')
            return nothingFound(log, "Attribute or namespace node has no value.");
        at = skipXmlSpace(text, at + 1);
        if (at >= text.size() || (text[at] != '"' && text[at] != '\'')) {
            log.LogError("Attribute or namespace value missing quotes.");
            log.LogData("attributeName", name);
            return notFound;
        }
        size_t end = text.find(text[at], at + 1);
        if (end == notFound) return nothingFound(log, "Unterminated attribute or namespace value.");
        std::string_view value = text.substr(at + 1, end - at - 1);
        if (name == "xmlns")
            tag.context.declarations.push_back({{}, value});
        else if (name.starts_with("xmlns:"))
            tag.context.declarations.push_back({name.substr(6), value});
        else
            tag.attributes.push_back({name, value});
        at = end + 1;
    }
    return nothingFound(log, "Unterminated start tag.");
}

}  // namespace quarvel
