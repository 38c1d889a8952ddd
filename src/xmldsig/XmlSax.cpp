#include "xmldsig/XmlSax.h"

#include "core/LogBase.h"
#include "xml/Dtd.h"

namespace quarvel {

namespace {

// Steps over what is no element: behind it, or notFound.
size_t skipMarkup(std::string_view text, size_t at) {
    const std::string_view rest = text.substr(at);
    std::string_view markup;
    if (rest.starts_with("<?")) return skipPi(text, at);
    if (rest.starts_with("<!--")) return captureComment(text, at, markup);
    if (rest.starts_with("<![CDATA[")) {
        const size_t end = text.find("]]>", at);
        return end == notFound ? notFound : end + 3;
    }
    return notFound;
}

bool isElement(std::string_view text, size_t at) {
    return at + 1 < text.size() && text[at + 1] != '?' && text[at + 1] != '!';
}

}  // namespace

void XmlSax::saxParse(std::string_view text, LogBase& log) {
    LogContextExitor context(log, "saxParse", log.isVerbose());
    size_t at = 0;
    while ((at = text.find('<', at)) != notFound) {
        if (isElement(text, at)) {
            if (!walkTree(text, at, log)) return;
        } else if (text.substr(at).starts_with("<!DOCTYPE")) {
            _qvXmlDtd dtd;
            at = dtd.loadDtd(text, at, log);
        } else {
            at = skipMarkup(text, at);
        }
        if (at == notFound) {
            log.LogError("The XML's markup is not complete.");
            return;
        }
    }
}

bool XmlSax::walkTree(std::string_view text, size_t& at, LogBase& log) {
    CanonNamespaces namespaces;
    XmlTag tag;
    size_t depth = 0;
    do {
        // Up to here stands a "<".
        if (text.substr(at).starts_with("</")) {
            const size_t end = text.find('>', at);
            if (end == notFound || depth == 0) return false;
            if (!endElement({at, end + 1, --depth})) return false;
            namespaces.leaveElement();
            at = end + 1;
        } else {
            const size_t start = at;
            if ((at = captureElementTag(text, at, tag, log)) == notFound) return false;
            namespaces.enterElement();
            for (const _qvXmlNamespace& declaration : tag.context.declarations)
                namespaces.declare(namespaces.find(declaration.prefix), declaration.uri);
            if (!startElement({start, at, tag, namespaces.find(namePrefix(tag.qname)).uri(), namespaces, depth}))
                return false;
            if (tag.isEmptyElement)
                namespaces.leaveElement();
            else
                ++depth;
        }
        if (depth == 0) return true;
        const size_t textStart = at;
        while ((at = text.find('<', at)) != notFound && !isElement(text, at))
            if ((at = skipMarkup(text, at)) == notFound) break;
        if (at == notFound) return false;
        if (!characters(textStart, text.substr(textStart, at - textStart))) return false;
    } while (true);
}

}  // namespace quarvel
