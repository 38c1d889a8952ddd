// Xml: what an element is and has.

#include "api/StringBuilder.h"
#include "text/ContentCoding.h"
#include "xml/api/XmlWork.h"

namespace quarvel {

// Tags. A prefix ends at the first ":".

static std::string_view prefixOf(std::string_view tag) {
    size_t colon = tag.find(':');
    return colon == std::string_view::npos ? std::string_view() : tag.substr(0, colon);
}
static std::string_view unprefixed(std::string_view tag) { return tag.substr(tag.find(':') + 1); }

std::string_view ClsXml::getTagPtr() {
    return onElement([](TreeNode& node) { return node.getTag(); });
}
void ClsXml::getTagSb(StringBuffer& out) {
    onElement([&](TreeNode& node) { out.setString(node.getTag()); });
}
bool ClsXml::tagEqualsUtf8(TextView tag) {
    return onElement([&](TreeNode& node) { return node.getTag() == tag.view(); });
}
bool ClsXml::tagMatchesUtf8(TextView tag, bool caseSensitive) {
    return onElement([&](TreeNode& node) { return node.tagMatches(tag, caseSensitive); });
}
void ClsXml::get_Tag(XString& out) {
    onElement([&](TreeNode& node) { out.setFromUtf8(node.getTag()); });
}
void ClsXml::get_TagNsPrefix(XString& out) {
    onElement([&](TreeNode& node) { out.setFromUtf8(prefixOf(node.getTag())); });
}
void ClsXml::get_TagUnprefixed(XString& out) {
    onElement([&](TreeNode& node) { out.setFromUtf8(unprefixed(node.getTag())); });
}
void ClsXml::setTagUtf8(TextView tag) {
    onElement([&](TreeNode& node) { node.setTag(tag); });
}
void ClsXml::put_TagNsPrefix(const XString& prefix) {
    onElement([&](TreeNode& node) {
        StringBuffer tag;
        if (!prefix.isEmpty()) tag.append2(prefix, ":");
        tag.append(unprefixed(node.getTag()));
        node.setTag(tag);
    });
}
void ClsXml::put_TagUnprefixed(const XString& name) {
    onElement([&](TreeNode& node) {
        StringBuffer tag(node.getTag());
        tag.truncateTo(tag.view().find(':') + 1);
        tag.append(name);
        node.setTag(tag);
    });
}

bool ClsXml::TagEquals(const XString& tag) {
    return inMethod("TagEquals", [&](TreeNode& node) { return node.getTag() == tag.view(); });
}
bool ClsXml::TagNsEquals(const XString& prefix) {
    return inMethod("TagNsEquals", [&](TreeNode& node) { return prefixOf(node.getTag()) == prefix.view(); });
}
bool ClsXml::TagUnpEquals(const XString& name) {
    return inMethod("TagUnpEquals", [&](TreeNode& node) { return unprefixed(node.getTag()) == name.view(); });
}

// The path that leads here from the root: a number stands only where the tag alone would not do.
void ClsXml::get_TagPath(XString& out) {
    std::vector<std::string> steps;
    onElement([&](TreeNode& element) {
        for (TreeNode *node = &element, *parent; (parent = node->getParent()); node = parent) {
            std::string_view tag = node->getTag();
            int before = 0;
            bool alone = true;
            for (TreeNode* other = node->getPrevSibling(); other; other = other->getPrevSibling())
                before += other->getTag() == tag;
            for (TreeNode* other = node->getNextSibling(); other && alone && !before; other = other->getNextSibling())
                alone = other->getTag() != tag;
            std::string& step = steps.emplace_back(tag);
            if (before || !alone) step += '[' + std::to_string(before) + ']';
        }
    });
    StringBuffer path;
    for (size_t i = steps.size(); i-- > 0;) path.append2(steps[i], i ? "|" : "");
    out.takeUtf8Sb(path);
}

int ClsXml::TagIndex(const XString& tagPath) {
    return inMethod("TagIndex", [&](TreeNode& node) {
        TreeNode* found = findChildQuietly(node, tagPath);
        return found ? found->indexInParent() : -1;
    });
}

// Children

int ClsXml::get_NumChildren() {
    return onElement([](TreeNode& node) { return node.getNumChildren(); });
}
int ClsXml::NumChildrenAt(const XString& tagPath) {
    MethodFrame frame(*this, "NumChildrenAt", MethodFrame::brief);
    return onElement([&](TreeNode& node) {
        TreeNode* found = XmlPath(m_indexes, frame.log()).find(node, tagPath);
        return found ? found->getNumChildren() : -1;
    });
}
int ClsXml::numChildrenHavingTagUtf8(TextView tagPath) {
    return onElement([&](TreeNode& node) {
        TagPlace place = splitTagPath(node, tagPath);
        return place.hasTag() ? place.node->numChildrenHavingTag(place.tag) : place.node != nullptr;
    });
}
int ClsXml::NumChildrenHavingTag(const XString& tagPath) {
    MethodFrame frame(*this, "NumChildrenHavingTag", MethodFrame::brief);
    return numChildrenHavingTagUtf8(tagPath);
}
bool ClsXml::hasChildWithTagUtf8(TextView tag) {
    return onElement([&](TreeNode& node) { return node.hasChildWithTag(tag); });
}
bool ClsXml::HasChildWithTag(const XString& tagPath) {
    return inMethod("HasChildWithTag", [&](TreeNode& node) {
        TagPlace place = splitTagPath(node, tagPath);
        return place.hasTag() ? place.node->hasChildWithTag(place.tag) : place.node != nullptr;
    });
}
bool ClsXml::HasChildWithTagAndContent(const XString& tagPath, const XString& content) {
    return inMethod("HasChildWithTagAndContent", [&](TreeNode& node) {
        TagPlace place = splitTagPath(node, tagPath);
        if (place.hasTag()) return place.node->getNthChildWithTagAndContent(place.tag, content, 0) != nullptr;
        return place.node && place.node->contentEquals(content, true);
    });
}
bool ClsXml::HasChildWithContent(const XString& content) {
    return inMethod("HasChildWithContent",
                    [&](TreeNode& node) { return node.getNthChildWithContent(content, 0) != nullptr; });
}
std::string_view ClsXml::getChildTagPtr(int index) {
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChild(index);
        return child ? child->getTag() : std::string_view();
    });
}
bool ClsXml::GetChildTag(int index, XString& out) {
    return inMethod("GetChildTag", [&](TreeNode& node) {
        TreeNode* child = node.getChild(index);
        put_LastMethodSuccess(child);
        return !child || out.setFromUtf8(child->getTag());
    });
}
bool ClsXml::GetChildTagByIndex(int index, XString& out) { return GetChildTag(index, out); }

// Content

std::string_view ClsXml::getContentPtr() {
    return onElement([](TreeNode& node) { return node.getContentPtr(); });
}
size_t ClsXml::getContentLength() { return getContentPtr().size(); }
void ClsXml::appendContentSb(StringBuffer& out) {
    onElement([&](TreeNode& node) { node.copyDecodedContent(out); });
}
void ClsXml::getContentSb(StringBuffer& out) {
    out.clear();
    appendContentSb(out);
}
void ClsXml::getHtmlContentSb(StringBuffer& out) {
    out.clear();
    onElement([&](TreeNode& node) {
        out.append(node.getContentPtr());
        if (!node.isCdata()) out.decodeHtmlEntities();
    });
}
void ClsXml::get_Content(XString& out) { getContentSb(out.getUtf8SbRw()); }
int64_t ClsXml::get_ContentInt() {
    return onElement([](TreeNode& node) { return node.getContentInt(); });
}
bool ClsXml::contentEqualsUtf8(TextView content) {
    return onElement([&](TreeNode& node) { return node.contentEquals(content, true); });
}
bool ClsXml::ContentMatches(const XString& pattern, bool caseSensitive) {
    return inMethod("ContentMatches", [&](TreeNode& node) { return node.contentMatches(pattern, caseSensitive); });
}
bool ClsXml::childContentEqualsUtf8(TextView tag, TextView content) {
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChildWithTag(tag);
        return child && child->contentEquals(content, true);
    });
}
bool ClsXml::ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive) {
    return inMethod("ChildContentMatches", [&](TreeNode& node) {
        TreeNode* found = findChildQuietly(node, tagPath);
        return found && found->contentMatches(pattern, caseSensitive);
    });
}

bool ClsXml::getChildContentUtf8(TextView tagPath, StringBuffer& out, bool append) {
    if (!append) out.clear();
    return atPath(tagPath, [&](TreeNode& node) { return (node.copyDecodedContent(out), true); });
}
bool ClsXml::GetChildContent(const XString& tagPath, XString& out) {
    MethodFrame frame(*this, "GetChildContent", MethodFrame::brief);
    return getChildContentUtf8(tagPath, out.getUtf8SbRw(), false);
}
bool ClsXml::GetChildContentSb(const XString& tagPath, ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetChildContentSb", MethodFrame::brief);
    XString text;
    return getChildContentUtf8(tagPath, text.getUtf8SbRw(), false) && out.append(text);
}
bool ClsXml::getChildContentByIndexUtf8(int index, StringBuffer& out) {
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChild(index);
        if (child) child->copyDecodedContent(out);
        return child != nullptr;
    });
}
bool ClsXml::GetChildContentByIndex(int index, XString& out) {
    MethodFrame frame(*this, "GetChildContentByIndex", MethodFrame::brief);
    return getChildContentByIndexUtf8(index, out.getUtf8SbRw());
}
std::string_view ClsXml::getChildContentPtrByIndex(int index) {
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChild(index);
        return child ? child->getContentPtr() : std::string_view();
    });
}
int64_t ClsXml::getChildIntValueUtf8(TextView tagPath) {
    return atPath(tagPath, [](TreeNode& node) { return node.getContentInt(); });
}
int64_t ClsXml::GetChildIntValue(const XString& tagPath) {
    MethodFrame frame(*this, "GetChildIntValue", MethodFrame::brief);
    return getChildIntValueUtf8(tagPath);
}
bool ClsXml::getChildBoolUtf8(TextView tagPath, bool& out) {
    out = false;
    return atPath(tagPath, [&](TreeNode& node) { return (out = node.getContentPtr() == "true", true); });
}
bool ClsXml::GetChildBoolValue(const XString& tagPath) {
    MethodFrame frame(*this, "GetChildBoolValue", MethodFrame::brief);
    return atPath(tagPath, [](TreeNode& node) {
        return node.contentEquals("true", false) || (!node.contentEquals("false", false) && node.getContentInt() != 0);
    });
}
bool ClsXml::getChildBase64Utf8(TextView tagPath, DataBuffer& out) {
    StringBuffer text;
    out.clear();
    return getChildContentUtf8(tagPath, text, false) && ContentCoding::decodeBase64ToDb(text, out);
}
bool ClsXml::getChildQpUtf8(TextView tagPath, DataBuffer& out) {
    StringBuffer text;
    out.clear();
    return getChildContentUtf8(tagPath, text, false) && ContentCoding().decodeQuotedPrintable(text, out);
}
bool ClsXml::TagContent(const XString& tag, XString& out) {
    return inMethod("TagContent", [&](TreeNode& node) {
        TreeNode* found = node.searchTag(nullptr, tag);
        if (found) found->copyDecodedContent(out.getUtf8SbRw());
        return found != nullptr;
    });
}

// Attributes

int ClsXml::get_NumAttributes() {
    return onElement([](TreeNode& node) { return node.getNumAttributes(); });
}
bool ClsXml::getAttrValueUtf8(TextView name, StringBuffer& out) {
    out.clear();
    return onElement([&](TreeNode& node) { return node.getAttributeValue(trimmed(name), out); });
}
bool ClsXml::GetAttrValue(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetAttrValue", MethodFrame::brief);
    return getAttrValueUtf8(name, out.getUtf8SbRw());
}
int ClsXml::getAttrValueIntUtf8(TextView name) {
    StringBuffer value;
    return getAttrValueUtf8(name, value) ? value.intValue() : 0;
}
int64_t ClsXml::GetAttrValueInt(const XString& name) {
    MethodFrame frame(*this, "GetAttrValueInt", MethodFrame::brief);
    StringBuffer value;
    return getAttrValueUtf8(name, value) ? value.int64Value() : 0;
}
bool ClsXml::getChildAttrValueUtf8(TextView tag, TextView name, StringBuffer& out) {
    out.clear();
    return onElement([&](TreeNode& node) {
        TreeNode* child = node.getChildWithTag(tag);
        return child && child->getAttributeValue(name, out);
    });
}
bool ClsXml::GetChildAttrValue(const XString& tagPath, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetChildAttrValue", MethodFrame::brief);
    return atPath(tagPath, [&](TreeNode& node) { return node.getAttributeValue(name, out.getUtf8SbRw()); });
}
bool ClsXml::getAttributeNameAtUtf8(int index, StringBuffer& out) {
    out.clear();
    return onElement([&](TreeNode& node) { return node.getAttributeNameAt(index, out); });
}
bool ClsXml::GetAttributeName(int index, XString& out) {
    MethodFrame frame(*this, "GetAttributeName", MethodFrame::brief);
    put_LastMethodSuccess(getAttributeNameAtUtf8(index, out.getUtf8SbRw()));
    return true;
}
bool ClsXml::getAttributeValueAtUtf8(int index, StringBuffer& out) {
    out.clear();
    return onElement([&](TreeNode& node) { return node.getAttributeValueAt(index, out); });
}
bool ClsXml::GetAttributeValue(int index, XString& out) {
    MethodFrame frame(*this, "GetAttributeValue", MethodFrame::brief);
    return getAttributeValueAtUtf8(index, out.getUtf8SbRw());
}
int64_t ClsXml::GetAttributeValueInt(int index) {
    MethodFrame frame(*this, "GetAttributeValueInt", MethodFrame::brief);
    StringBuffer value;
    return getAttributeValueAtUtf8(index, value) ? value.int64Value() : 0;
}
bool ClsXml::HasAttribute(const XString& name) {
    return inMethod("HasAttribute", [&](TreeNode& node) { return node.hasAttribute(name); });
}
bool ClsXml::hasAttrWithValueUtf8(TextView name, TextView value) {
    return onElement([&](TreeNode& node) { return node.hasAttrWithValue(name, value); });
}
bool ClsXml::HasAttrWithValue(const XString& name, const XString& value) {
    MethodFrame frame(*this, "HasAttrWithValue", MethodFrame::brief);
    return hasAttrWithValueUtf8(name, value);
}

}  // namespace quarvel
