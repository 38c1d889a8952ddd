#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quarvel {

class LogBase;

struct TextRange {
    size_t start = 0, size = 0;
    size_t end() const { return start + size; }
    bool isEmpty() const { return size == 0; }
    std::string_view in(std::string_view text) const { return text.substr(start, size); }
};

// Where a signature stands in a document's text, and the first of each of its children.
struct SignaturePlace {
    TextRange element, signedInfo, signatureValue, keyInfo, object;
    std::string id;
    bool isXmlDsig = false;  // in the namespace of XML signatures
};

// All signatures, in the order in which they begin. EBICS calls them "AuthSignature".
std::vector<SignaturePlace> locateSignatures(std::string_view text, LogBase& log);

// The innermost element around a place whose tag begins so; empty when there is none.
TextRange findAround(std::string_view text, std::string_view tagStart, size_t place, LogBase& log);

// What a transform leaves out of a document, besides single elements.
struct XmlRemoval {
    bool signatures = false;      // all in the namespace of XML signatures
    bool nextActorParts = false;  // ebXML's parts for the next receiver
    bool ublSignatures = false;   // the "UBLDocumentSignatures" around a place, or else the first
    bool ublExtensions = false;   // the first "UBLExtensions"
    size_t place = 0;

    bool isAny() const { return signatures || nextActorParts || ublSignatures || ublExtensions; }
    bool operator==(const XmlRemoval&) const = default;
};
// The elements to cut, in order. One inside another is not listed.
std::vector<TextRange> findRemoved(std::string_view text, const XmlRemoval& removal, LogBase& log);

// The text without these ranges, which are brought into order.
std::string cutOut(std::string_view text, std::vector<TextRange> ranges);

}  // namespace quarvel
