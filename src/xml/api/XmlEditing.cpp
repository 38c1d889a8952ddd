// Xml: changing the tree.

#include <climits>

#include "xml/api/XmlWork.h"

namespace quarvel {

// Creating children

static StringBuffer cleanNewTag(TextView text) {
    StringBuffer tag(trimmed(text));
    tag.replaceChar(' ', '_');
    return tag;
}

TreeNode* ClsXml::makeChild(TreeNode& node, TextView tagPath, TextView content, LogBase& log) const {
    StringBuffer path = cleanNewTag(tagPath);
    size_t bar = path.view().rfind('|');
    if (bar == std::string_view::npos) return TreeNode::newChild(node, path, content);
    TreeNode* parent = XmlPath(m_indexes, log).findOrMake(node, path.view().substr(0, bar));
    return parent ? TreeNode::newChild(*parent, path.view().substr(bar + 1), content) : nullptr;
}

Ref<ClsXml> ClsXml::newChildUtf8(TextView tagPath, TextView content) {
    return onElement([&](TreeNode& node) { return handleOn(makeChild(node, tagPath, content, log())); });
}
bool ClsXml::newChild2Utf8(TextView tagPath, TextView content) {
    return onElement([&](TreeNode& node) { return makeChild(node, tagPath, content, log()) != nullptr; });
}
Ref<ClsXml> ClsXml::NewChild(const XString& tagPath, const XString& content) {
    MethodFrame frame(*this, "NewChild", MethodFrame::brief);
    return newChildUtf8(tagPath, content);
}
bool ClsXml::NewChild2(const XString& tagPath, const XString& content) {
    MethodFrame frame(*this, "NewChild2", MethodFrame::brief);
    return newChild2Utf8(tagPath, content);
}
bool ClsXml::NewChildInt2(const XString& tagPath, int64_t value) {
    MethodFrame frame(*this, "NewChildInt2", MethodFrame::brief);
    return newChild2Utf8(tagPath, std::to_string(value));
}
bool ClsXml::newChildBase64Utf8(TextView tagPath, const DataBuffer& bytes) {
    StringBuffer text;
    return bytes.encodeDB("base64", text) && newChild2Utf8(tagPath, text);
}
bool ClsXml::newChildQpUtf8(TextView tagPath, const DataBuffer& bytes) {
    StringBuffer text;
    return bytes.encodeDB("qp", text) && newChild2Utf8(tagPath, text);
}
Ref<ClsXml> ClsXml::newChildAtUtf8(int index, TextView tag, TextView content) {
    return onElement([&](TreeNode& node) {
        return handleOn(TreeNode::newChildAt(node, std::max(index, 0), cleanNewTag(tag), content));
    });
}
Ref<ClsXml> ClsXml::NewChildAfter(int index, const XString& tag, const XString& content) {
    MethodFrame frame(*this, "NewChildAfter", MethodFrame::brief);
    return index < get_NumChildren() - 1 ? newChildAtUtf8(std::max(index, 0) + 1, tag, content)
                                         : newChildUtf8(tag, content);
}
Ref<ClsXml> ClsXml::NewChildBefore(int index, const XString& tag, const XString& content) {
    MethodFrame frame(*this, "NewChildBefore", MethodFrame::brief);
    return index <= get_NumChildren() ? newChildAtUtf8(index, tag, content) : newChildUtf8(tag, content);
}
Ref<ClsXml> ClsXml::FindOrAddNewChild(const XString& tagPath) {
    return handleFrom("FindOrAddNewChild", [&](TreeNode& node) {
        TreeNode* found = findChildQuietly(node, tagPath);
        if (!found) found = findChildQuietly(node, cleanNewTag(tagPath));  // as one that was made before is called
        return found ? found : makeChild(node, tagPath, "", log());
    });
}

// Changing what a path leads to

bool ClsXml::updateChildContentUtf8(TextView tagPath, TextView content) {
    LogNull none;
    return onElement([&](TreeNode& node) {
        TreeNode* found = XmlPath(m_indexes, none).findOrMake(node, tagPath);
        if (found) found->setContent(content);
        return found != nullptr;
    });
}
bool ClsXml::updateChildContentIntUtf8(TextView tagPath, int64_t value) {
    return updateChildContentUtf8(tagPath, std::to_string(value));
}
bool ClsXml::updateChildContentUInt(TextView tagPath, uint32_t value) {
    return updateChildContentUtf8(tagPath, std::to_string(value));
}
bool ClsXml::updateChildContentBoolUtf8(TextView tagPath, bool value) {
    return updateChildContentUtf8(tagPath, value ? "1" : "0");
}
void ClsXml::UpdateChildContent(const XString& tagPath, const XString& content) {
    MethodFrame frame(*this, "UpdateChildContent", MethodFrame::brief);
    updateChildContentUtf8(tagPath, content);
}
void ClsXml::UpdateChildContentInt(const XString& tagPath, int64_t value) {
    MethodFrame frame(*this, "UpdateChildContentInt", MethodFrame::brief);
    updateChildContentIntUtf8(tagPath, value);
}

TreeNode* ClsXml::findToUpdate(TreeNode& node, TextView tagPath, bool create, LogBase& log) const {
    XmlPath path(m_indexes, log);
    TreeNode* found = create ? path.findOrMake(node, tagPath) : path.find(node, tagPath);
    if (!found) log.LogError("Failed.");
    return found;
}
bool ClsXml::UpdateAt(const XString& tagPath, bool create, const XString& content) {
    return inMethod("UpdateAt", [&](TreeNode& node) {
        TreeNode* found = findToUpdate(node, tagPath, create, log());
        if (found) found->setContent(content);
        return found != nullptr;
    });
}
bool ClsXml::updateAttrAtUtf8(TextView tagPath, bool create, TextView name, TextView value, LogBase& log) {
    return onElement([&](TreeNode& node) {
        TreeNode* found = findToUpdate(node, tagPath, create, log);
        if (found) found->updateAttribute(trimmed(name), value);
        return found != nullptr;
    });
}
bool ClsXml::updateAttrAtQuiet(TextView tagPath, bool create, TextView name, TextView value) {
    LogNull none;
    return updateAttrAtUtf8(tagPath, create, name, value, none);
}
bool ClsXml::UpdateAttrAt(const XString& tagPath, bool create, const XString& name, const XString& value) {
    MethodFrame frame(*this, "UpdateAttrAt", MethodFrame::brief);
    return updateAttrAtUtf8(tagPath, create, name, value, frame.log());
}

// Removing. An element with a handle on it, or inside it, goes on as a document of its own.

void ClsXml::RemoveChild(const XString& tagPath) {
    inMethod("RemoveChild", [&](TreeNode& node) {
        TagPlace place = splitTagPath(node, tagPath);
        if (place.hasTag())
            place.node->removeChildrenWithTag(place.tag);
        else if (place.node)
            place.node->removeFromParent();
        else
            log().LogDataX("tagPath", tagPath), log().LogError("No element found at tagPath");
    });
}
void ClsXml::removeChildrenWithTagUtf8(TextView tag) {
    onElement([&](TreeNode& node) { node.removeChildrenWithTag(tag); });
}
void ClsXml::RemoveChildByIndex(int index) {
    inMethod("RemoveChildByIndex", [&](TreeNode& node) { node.removeChildAt(index); });
}
void ClsXml::RemoveChildWithContent(const XString& content) {
    inMethod("RemoveChildWithContent", [&](TreeNode& node) { node.removeChildrenWithContent(content); });
}
void ClsXml::removeAllChildrenQuiet() {
    onElement([](TreeNode& node) { node.removeAllChildren(); });
}
void ClsXml::RemoveAllChildren() {
    MethodFrame frame(*this, "RemoveAllChildren", MethodFrame::brief);
    removeAllChildrenQuiet();
}
void ClsXml::RemoveFromTree() {
    inMethod("RemoveFromTree", [](TreeNode& node) { node.removeFromParent(); });
}
int ClsXml::PruneTag(const XString& tag) {
    return inMethod("PruneTag", [&](TreeNode& node) { return node.removeSubtreesWithTag(tag); });
}

Ref<ClsXml> ClsXml::extract(TreeNode* node) {
    Ref<ClsXml> extracted = handleOn(node);
    if (node) node->removeFromParent();
    return extracted;
}
Ref<ClsXml> ClsXml::ExtractChildByIndex(int index) {
    return inMethod("ExtractChildByIndex", [&](TreeNode& node) { return extract(node.getChild(index)); });
}
Ref<ClsXml> ClsXml::ExtractChildByName(const XString& tagPath, const XString& name, const XString& value) {
    return inMethod("ExtractChildByName", [&](TreeNode& node) -> Ref<ClsXml> {
        TagPlace place = splitTagPath(node, tagPath);
        std::string_view attribute = trimmed(name);
        if (!place.hasTag())
            return place.node && !attribute.empty() && !place.node->hasAttribute(attribute) ? nullptr
                                                                                            : extract(place.node);
        return extract(attribute.empty() ? place.node->getChildWithTag(place.tag)
                                         : place.node->searchAttribute(nullptr, place.tag, attribute, true, value));
    });
}

// Between two handles

bool ClsXml::insertTreeFrom(int index, ClsXml& other, LogBase&) {
    if (this == &other) return false;
    return onElements(
        other, [&](TreeNode& node, TreeNode& moved) { return node.insertTreeAt(index < 0 ? INT_MAX : index, moved); },
        true);
}
bool ClsXml::AddChildTree(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "AddChildTree", MethodFrame::brief);
    return insertTreeFrom(-1, other, frame.log());
}
bool ClsXml::InsertChildTreeAfter(int index, ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "InsertChildTreeAfter", MethodFrame::brief);
    return insertTreeFrom(index < INT_MAX ? std::max(index, -1) + 1 : index, other, frame.log());
}
bool ClsXml::InsertChildTreeBefore(int index, ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "InsertChildTreeBefore", MethodFrame::brief);
    return insertTreeFrom(std::max(index, 0), other, frame.log());
}
bool ClsXml::SwapNode(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SwapNode", MethodFrame::brief);
    return this == &other || onElements(other, [](TreeNode& a, TreeNode& b) { return (a.swapNodeData(b), true); });
}
bool ClsXml::SwapTree(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SwapTree", MethodFrame::brief);
    return this == &other || onElements(
                                 other, [](TreeNode& a, TreeNode& b) { return a.swapTrees(b); }, true);
}
void ClsXml::Copy(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "Copy", MethodFrame::brief);
    onElements(other, [](TreeNode& node, TreeNode& from) {
        if (&node != &from) node.setTag(from.getTag());
        node.copyContentFrom(from);
        node.copyAttributesFrom(from);
    });
}
void ClsXml::CopyRef(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "CopyRef", MethodFrame::brief);
    m_element = other.m_element;
}
void ClsXml::Scrub(const XString& directives) {
    inMethod("Scrub", [&](TreeNode& node) { node.scrubTree(directives); });
}

}  // namespace quarvel
