#include "core/HashMap.h"
#include "core/LogBase.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

bool hasElement(std::string_view text) {
    for (size_t at = 0; (at = text.find('<', at)) != std::string_view::npos;) {
        const char next = ++at < text.size() ? text[at] : '\0';
        const char letter = next | 0x20;
        if ((letter >= 'a' && letter <= 'z') || next == '_' || next == ':' || next & 0x80) return true;
    }
    return false;
}

}  // namespace

// Each child of the root is a pair: its first child holds the key, its second the value.
bool _qvHashMap::loadFromXml(TextView xml, LogBase& log) {
    auto document = hasElement(xml) ? TreeNode::parseXml(xml, {.trimContent = false}) : nullptr;
    if (!document) {
        log.LogError("The text has no XML element.");
        return false;
    }
    for (const TreeNode* pair = document->root().getFirstChild(); pair; pair = pair->getNextSibling()) {
        const TreeNode *keyNode = pair->getChild(0), *valueNode = pair->getChild(1);
        StringBuffer key, value;
        if (keyNode) keyNode->copyDecodedContent(key);
        if (valueNode) valueNode->copyDecodedContent(value);
        if (!key.isEmpty()) insertString(key, value);
    }
    return true;
}

}  // namespace quarvel
