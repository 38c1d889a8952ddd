#pragma once

#include "xml/CanonNamespaces.h"
#include "xml/Scan.h"

namespace quarvel {

// Walks once through a document where it stands, and tells of its elements with their places: signatures cover the
// document's own bytes, which no tree has.
//
// Markup that can't be read ends the walk. Whether that matters, the caller sees from what he has found: the canonical
// form, which the signatures are over, is only made of well-formed documents.
class XmlSax {
public:
    virtual ~XmlSax() = default;

    void saxParse(std::string_view text, LogBase& log);

protected:
    struct Element {
        size_t start, tagEnd;  // of its tag: the "<", and behind the ">"
        const XmlTag& tag;
        std::string_view uri;  // of its namespace, as written
        CanonNamespaces& namespaces;
        size_t depth;  // 0 for a root
    };
    // These end the walk by returning false. An empty element has no end tag.
    virtual bool startElement(const Element& element) = 0;
    struct End {
        size_t start, end;  // of the end tag
        size_t depth;       // as at the start
    };
    virtual bool endElement(const End&) { return true; }
    // Everything between two tags: text as written, and comments.
    virtual bool characters(size_t /*start*/, std::string_view /*text*/) { return true; }

private:
    bool walkTree(std::string_view text, size_t& at, LogBase& log);
};

}  // namespace quarvel
