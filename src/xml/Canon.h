#pragma once

#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

class XmlElementIndex;

// Writes a document, or one element of it, in canonical form: what signatures are computed over.
//
//     XmlCanon canon;
//     canon.method = XmlCanon::exclusive;
//     if (!canon.xmlCanonicalize(document, "body", 0, out, log)) ...
//
// It reads the document's text, not a tree of it. External entities and declarations are never read.
class XmlCanon {
public:
    // Canonical XML 1.0, Exclusive XML Canonicalization 1.0, Canonical XML 1.1 and 2.0. The last label is that of a
    // transform that signatures apply themselves; here it is as the first.
    enum Method { inclusive = 1, exclusive, inclusive11, inclusive20, base64 };

    int method = exclusive;
    bool withComments = false;
    bool keepTopLevelPis = true;
    bool legacyAttrSort = false;     // attributes ordered by their names as written, as some signers do
    bool emitNamespaceDecls = true;  // off: only declarations that a name needs
    // Fails where a DTD gives attributes or text to what is written: most readers show neither, so that they would see
    // another document than the one that was signed.
    bool forSignature = false;
    // Prefixes that the exclusive method treats as the inclusive one does; "#default" is the default namespace.
    std::vector<std::string> inclusivePrefixes;
    // Selects the nth element with authenticate="true" in place of one by its Id.
    bool authenticateMode = false;
    int authenticateIndex = 0;
    XmlElementIndex* index = nullptr;  // to be filled on the way, for other elements of the same document

    // Appends the whole document, or the element with this Id, or the first one that begins at or behind an offset.
    // A failure appends nothing.
    bool xmlCanonicalize(TextView xml, TextView fragmentId, size_t startOffset, StringBuffer& out, LogBase& log);

private:
    class Run;
};

}  // namespace quarvel
