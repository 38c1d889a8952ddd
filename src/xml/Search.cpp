// What goes through an element and all in it.

#include <algorithm>

#include "core/DataBuffer.h"
#include "text/ContentCoding.h"
#include "xml/LevelWalk.h"

namespace quarvel {

// Where a search ended is remembered, so that one that goes on from there does not begin again.
template <class Matches>
TreeNode* TreeNode::search(const TreeNode* after, Matches matches) {
    std::unique_ptr<LevelWalk> walk = std::move(m_document->m_lastSearch);
    if (!after || !walk || !walk->isAt(this, after)) {
        if (after && after != this && !isAncestorOf(*after)) return nullptr;
        walk = std::make_unique<LevelWalk>(*this);
        while (after && walk->next() != after) {
        }
    }
    TreeNode* node = walk->next();
    while (node && !matches(*node)) node = walk->next();
    if (node) m_document->m_lastSearch = std::move(walk);
    return node;
}

TreeNode* TreeNode::searchTag(const TreeNode* after, TextView tag) {
    return search(after, [&](const TreeNode& node) { return node.tagMatches(tag); });
}
TreeNode* TreeNode::searchTagContent(const TreeNode* after, TextView tag, TextView pattern) {
    return search(after, [&](const TreeNode& node) { return node.tagEquals(tag) && node.contentMatches(pattern); });
}
TreeNode* TreeNode::searchContent(const TreeNode* after, TextView pattern) {
    return search(after, [&](const TreeNode& node) { return node.contentMatches(pattern); });
}
TreeNode* TreeNode::searchAttribute(const TreeNode* after, TextView tag, TextView name, bool caseSensitive,
                                    TextView pattern) {
    return search(after, [&](const TreeNode& node) {
        return (tag.empty() || node.tagMatches(tag)) && node.hasAttrMatching(name, caseSensitive, pattern);
    });
}

TreeNode* TreeNode::findSiblingWithChildContent(TextView childTag, TextView pattern) {
    for (TreeNode* node = this; node; node = node->m_next)
        for (TreeNode* child = node->getFirstChild(); child; child = child->m_next)
            if (child->tagMatches(childTag) && child->contentMatches(pattern)) return node;
    return nullptr;
}

void TreeNode::accumulateTagContent(TextView tag, TextView skipTags, StringBuffer& out) {
    StringBuffer wanted(tag);
    wanted.trim();
    const bool all = wanted.isEmpty() || wanted.equals("*");
    ExtPtrArraySb skipped;
    StringBuffer(skipTags).split(skipped, '|', false, false);
    LevelWalk walk(*this);
    bool first = true;
    while (TreeNode* node = walk.next()) {
        if ((all || node->tagEquals(wanted)) && node->hasContent()) {
            if (!first) out.appendChar(' ');
            first = false;
            node->copyDecodedContent(out);
        }
        if (skipped.containsString(node->getTag())) walk.skipChildren();
    }
}

bool TreeNode::collectBinaryContent(DataBuffer& out, const ExtPtrArray<DataBuffer>* external) {
    LevelWalk walk(*this);
    while (TreeNode* node = walk.next()) {
        if (!node->hasContent()) continue;
        if (node->getContentLength() <= 7 && node->hasAttrWithValue("src", "ext")) {
            const DataBuffer* part = external ? external->elementAt(int(node->getContentInt())) : nullptr;
            if (part) out.appendDb(*part);
        } else if (!ContentCoding::decodeBase64ToDb(node->getContentPtr(), out)) {
            return false;
        }
    }
    return true;
}

// XML signatures, with or without a prefix; those of EBICS requests are more freely built.
bool TreeNode::isSignatureElement() const {
    std::string_view tag = getTag(), name = tag.substr(tag.find(':') + 1);
    const bool lenient = name == "AuthSignature";
    if (name != "Signature" && !lenient) return false;
    const std::string prefix(tag, 0, tag.size() - name.size());
    auto has = [&](const char* child) {
        return hasChildWithTag(prefix + child) || hasChildWithTag(child) ||
               (lenient && hasChildWithTag(std::string("*:") + child));
    };
    return has("SignedInfo") && has("SignatureValue");
}

std::vector<TreeNode*> TreeNode::findSignatures() {
    std::vector<TreeNode*> found;
    LevelWalk walk(*this);
    while (TreeNode* node = walk.next())
        if (node->isSignatureElement()) found.push_back(node);
    return found;
}

void TreeNode::scrubTree(TextView options) {
    StringBuffer wanted(options);
    auto asksFor = [&](TextView word) { return wanted.containsNoCase(word); };
    const bool contentEnds = asksFor("contenttrimends"), contentInside = asksFor("contenttriminside"),
               attrEnds = asksFor("attrtrimends"), attrInside = asksFor("attrtriminside"),
               controls = asksFor("removectrl"), lowerAttrs = asksFor("lowercaseattrs"),
               lowerTags = asksFor("lowercasetags");
    auto scrub = [&](StringBuffer& text, bool ends, bool inside) {
        if (ends) text.trim();
        if (inside) text.collapseWhitespace();
        if (controls) text.removeControlChars();
    };
    for (TreeNode* node = this; node; node = node->following(*this)) {
        if (lowerTags) {
            StringBuffer tag(node->getTag());
            tag.toLowerCase();
            node->storeTag(tag.view());
        }
        if (node->hasContent() && (contentEnds || contentInside || controls)) {
            StringBuffer content(node->getContentPtr());
            scrub(content, contentEnds, contentInside);
            node->m_content.assign(content.view());
        }
        if (!node->m_attributes || !(attrEnds || attrInside || lowerAttrs)) continue;
        auto old = std::move(node->m_attributes);
        AttributeSet::Pair pair;
        for (size_t position = 0; old->next(position, pair);) {
            StringBuffer name(pair.name), value(pair.value);
            if (lowerAttrs) name.toLowerCase();
            if (attrEnds || attrInside) scrub(value, attrEnds, attrInside);
            node->addAttribute(name, value, old->uniqueNames, old->lowercaseNames);
        }
    }
}

}  // namespace quarvel
