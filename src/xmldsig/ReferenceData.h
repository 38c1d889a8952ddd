#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/StringBuffer.h"
#include "xml/ElementIndex.h"
#include "xmldsig/SignaturePlaces.h"

namespace quarvel {

class DataBuffer;
class LogBase;
class TreeNode;
class XmlCanon;

// A "Reference" of a signature, as far as it tells which bytes are to be digested.
struct ReferenceTransforms {
    bool hasUri = false;
    std::string uri;
    struct Transform {
        std::string algorithm, prefixList;
        std::vector<std::string> xpaths;  // of the filters that subtract, or the expression itself
    };
    std::vector<Transform> transforms;

    bool isExternal() const { return !uri.empty() && uri[0] != '#'; }
};

// Gives the bytes that a reference into a signature's own document covers, for checking and for signing: so a digest
// always follows the transforms that are written.
class ReferenceData {
public:
    // Of a text in which elements are looked for; made for the second one, since most signatures want one alone.
    struct Index : XmlElementIndex {
        bool isWanted = false;
    };
    // The document stays the caller's; all its signatures may share an index. One that is still to come has a place
    // without a size.
    ReferenceData(std::string_view document, const SignaturePlace& signature,
                  std::shared_ptr<Index> index = std::make_shared<Index>())
        : m_document(document), m_signature(signature), m_index(std::move(index)) {}

    // What some signers do, and the standards don't say
    struct Variant {
        bool sortsAttributes = false;     // by their names as written
        bool keepsComments = false;       // where the canonicalization names them
        bool leavesOutFollowing = false;  // signatures right behind this one: they came later
    };
    enum class Failure { none = 0, noSignature = 4, notCanonicalized = 5 };
    // Replaces the output.
    Failure get(const ReferenceTransforms& reference, const Variant& variant, DataBuffer& out, LogBase& log);
    // Whether the document has one element with this Id, and no second one that a reader could take for what was
    // signed.
    bool hasOneElement(std::string_view id, LogBase& log);
    // Whether references wanted more than those of most signatures do. That takes about a second.
    bool hasReadMuch() const;
    static constexpr const char* tooMany = "The signature has too many references for a document of this size.";

private:
    std::string_view without(const XmlRemoval& removal, std::vector<TextRange> signatures, LogBase& log);
    bool canonicalizeMarked(XmlCanon& canon, std::string_view text, StringBuffer& out, LogBase& log);
    bool canonicalizeWhole(XmlCanon& canon, std::string_view text, StringBuffer& out, LogBase& log);
    bool canonicalizeElement(XmlCanon& canon, std::string_view text, std::string_view id, StringBuffer& out,
                             LogBase& log);
    bool mayRead(size_t size, LogBase& log);

    const std::string_view m_document;
    const SignaturePlace m_signature;
    // The text that was cut last, which mostly serves the next reference too.
    struct {
        XmlRemoval removal;
        size_t numSignatures = 0;
        std::string text;
        Index index;
    } m_cut;
    const std::shared_ptr<Index> m_index;  // of the document
    uint64_t m_numRead = 0;                // bytes, for all references
};

// How a canonicalization is chosen by its identifier.
struct CanonicalMethod {
    explicit CanonicalMethod(std::string_view algorithm);
    int method;  // of XmlCanon; 0 for none
    bool withComments;
};

// A list of prefixes, as an attribute has it.
std::vector<std::string> splitAtBlanks(std::string_view text);

// Cuts the "LAU" of interbank messages, which is computed after the signature.
void removeLau(StringBuffer& canonical, LogBase& log);

}  // namespace quarvel
