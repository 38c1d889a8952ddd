#pragma once

#include <string_view>
#include <vector>

#include "core/Ascii.h"

namespace quarvel {

class LogBase;

// Reading markup where it stands, for what must know a document's own bytes: canonical forms and signatures.
//
// What is found comes as views of the text, nothing decoded. Each routine begins at a position in the text and gives
// the one behind what it has read, or notFound.
inline constexpr size_t notFound = std::string_view::npos;

// A namespace declaration. The default namespace has an empty prefix.
struct _qvXmlNamespace {
    std::string_view prefix;
    std::string_view uri;
};

// The declarations on one start tag.
struct _qvXmlContext {
    std::vector<_qvXmlNamespace> declarations;

    const _qvXmlNamespace* findPrefix(std::string_view prefix) const;
    bool hasUriContaining(std::string_view text) const;
};

struct XmlTagAttribute {
    std::string_view name;
    std::string_view value;
};

// A start tag, or an empty element's tag.
struct XmlTag {
    std::string_view qname;
    bool isEmptyElement = false;
    _qvXmlContext context;
    std::vector<XmlTagAttribute> attributes;  // without the declarations
};

size_t captureElementTag(std::string_view text, size_t at, XmlTag& tag, LogBase& log);
// A comment with its marks.
size_t captureComment(std::string_view text, size_t at, std::string_view& comment);
// A processing instruction with its marks.
size_t capturePi(std::string_view text, size_t at, std::string_view& instruction);
size_t skipPi(std::string_view text, size_t at);

size_t skipXmlSpace(std::string_view text, size_t at);
// The part of a qualified name behind its first ":", or all of it.
std::string_view localName(std::string_view qname);
// The part before the first ":", or nothing.
std::string_view namePrefix(std::string_view qname);

}  // namespace quarvel
