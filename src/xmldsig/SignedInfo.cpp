/*
 * Reads the text of a SignedInfo or of a single Reference into plain structs. A tree is parsed for
 * the length of the call, and the helpers copy strings out of it, so the results don't depend on
 * it afterwards. A missing child or attribute becomes an empty string and is no error; it is for
 * the user of the structs to judge.
 */
#include "xmldsig/SignedInfo.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/hash/HashNames.h"
#include "xml/Dtd.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

// A null element gives an empty string, so callers can pass the result of getChildWithTag
// unchecked. The value as written is passed through an empty DTD to get the one that is meant.
std::string attribute(const TreeNode* element, const char* name) {
    StringBuffer written;
    std::string value;
    LogNull quiet;
    if (element && element->getAttributeValue(name, written))
        _qvXmlDtd().appendValue(written.view(), false, value, quiet);
    return value;
}

std::string content(const TreeNode* element) {
    StringBuffer text;
    if (element) element->copyDecodedContent(text);
    return std::string(text.view());
}

ReferenceTransforms::Transform readTransform(const TreeNode& element) {
    ReferenceTransforms::Transform transform;
    transform.algorithm = attribute(&element, "Algorithm");
    transform.prefixList = attribute(element.getChildWithTag("*:InclusiveNamespaces"), "PrefixList");
    for (const TreeNode* child = element.getFirstChild(); child; child = child->getNextSibling()) {
        if (!child->tagMatches("*:XPath")) continue;
        const std::string filter = attribute(child, "Filter");
        // Keeps paths without a Filter and those that subtract; paths with another Filter are not
        // taken over.
        if (filter.empty() || filter == "subtract") transform.xpaths.push_back(content(child));
    }
    return transform;
}

SignedReference readReference(const TreeNode& element) {
    SignedReference reference;
    // Kept apart from the value, because a missing URI and an empty one differ: in XML signatures
    // an empty URI means the document itself.
    reference.hasUri = element.hasAttribute("URI");
    StringBuffer uri(attribute(&element, "URI"));
    uri.trim();
    reference.uri = uri.view();
    reference.id = attribute(&element, "Id");
    if (const TreeNode* transforms = element.getChildWithTag("*:Transforms"))
        for (const TreeNode* child = transforms->getFirstChild(); child; child = child->getNextSibling())
            if (child->tagMatches("*:Transform")) reference.transforms.push_back(readTransform(*child));
    reference.digestMethod = attribute(element.getChildWithTag("*:DigestMethod"), "Algorithm");
    reference.digestValue = content(element.getChildWithTag("*:DigestValue"));
    // Base64 may be broken into lines. Without blanks, "ab", a line end and "cd" become "abcd",
    // which can be compared as one string.
    std::erase_if(reference.digestValue, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
    return reference;
}

}  // namespace

// Searches the identifier for a hash name in any case, so one that ends in "#sha256" gives
// SHA-256. One that holds none of these names, an empty one included, gives SHA-1.
int SignedReference::hashId() const {
    const StringBuffer method(digestMethod);
    static constexpr std::pair<const char*, int> known[] = {{"sha256", HashId::sha256},
                                                            {"sha512", HashId::sha512},
                                                            {"sha384", HashId::sha384},
                                                            {"md5", HashId::md5},
                                                            {"ripemd160", HashId::ripemd160}};
    for (const auto& [name, id] : known)
        if (method.containsNoCase(name)) return id;
    return HashId::sha1;
}

SignedReference SignedReference::parse(std::string_view text) {
    const auto document = TreeNode::parseXml(text, {});
    // Text that can't be parsed gives a default reference and no error. The root's name is not
    // checked, so the caller must pass the right element.
    return document ? readReference(document->root()) : SignedReference();
}

bool SignedInfo::parse(std::string_view text, LogBase& log) {
    const auto document = TreeNode::parseXml(text, {});
    // Returns before any field is set, so a failed parse leaves the earlier contents as they were.
    if (!document || !document->root().tagMatches("*:SignedInfo")) return fail(log, "No SignedInfo child.");
    const TreeNode& root = document->root();
    const TreeNode* const method = root.getChildWithTag("*:CanonicalizationMethod");
    canonicalization = attribute(method, "Algorithm");
    prefixList = attribute(method ? method->getChildWithTag("*:InclusiveNamespaces") : nullptr, "PrefixList");
    signatureMethod = attribute(root.getChildWithTag("*:SignatureMethod"), "Algorithm");
    // Without this, a second parse into the same object would add to the references of the first.
    references.clear();
    for (const TreeNode* child = root.getFirstChild(); child; child = child->getNextSibling())
        if (child->tagMatches("*:Reference")) references.push_back(readReference(*child));
    return true;
}

}  // namespace quarvel
