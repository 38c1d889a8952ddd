// Xml: searching a subtree, and sorting children.

#include "xml/api/XmlWork.h"

namespace quarvel {

// Searches go level by level, this element first, and start behind the one that an earlier search found.

Ref<ClsXml> ClsXml::searchForTagUtf8(ClsXml* after, TextView tag) {
    return searchAfter(
        after, [&](TreeNode& node, const TreeNode* last) { return handleOn(node.searchTag(last, trimmed(tag))); });
}
Ref<ClsXml> ClsXml::SearchForTag(ClsXml* after, const XString& tag) {
    MethodFrame frame(*this, "SearchForTag", MethodFrame::brief);
    return searchForTagUtf8(after, tag);
}
bool ClsXml::SearchForTag2(ClsXml* after, const XString& tag) {
    MethodFrame frame(*this, "SearchForTag2", MethodFrame::brief);
    return searchAfter(
        after, [&](TreeNode& node, const TreeNode* last) { return moveTo(node.searchTag(last, trimmed(tag))); });
}

Ref<ClsXml> ClsXml::SearchForContent(ClsXml* after, const XString& tag, const XString& pattern) {
    MethodFrame frame(*this, "SearchForContent", MethodFrame::brief);
    return searchAfter(after, [&](TreeNode& node, const TreeNode* last) {
        return handleOn(node.searchTagContent(last, trimmed(tag), pattern));
    });
}
bool ClsXml::SearchForContent2(ClsXml* after, const XString& tag, const XString& pattern) {
    MethodFrame frame(*this, "SearchForContent2", MethodFrame::brief);
    return searchAfter(after, [&](TreeNode& node, const TreeNode* last) {
        return moveTo(node.searchTagContent(last, trimmed(tag), pattern));
    });
}

Ref<ClsXml> ClsXml::SearchAllForContent(ClsXml* after, const XString& pattern) {
    MethodFrame frame(*this, "SearchAllForContent", MethodFrame::brief);
    return searchAfter(
        after, [&](TreeNode& node, const TreeNode* last) { return handleOn(node.searchContent(last, pattern)); });
}
bool ClsXml::SearchAllForContent2(ClsXml* after, const XString& pattern) {
    MethodFrame frame(*this, "SearchAllForContent2", MethodFrame::brief);
    return searchAfter(after,
                       [&](TreeNode& node, const TreeNode* last) { return moveTo(node.searchContent(last, pattern)); });
}

static TreeNode* searchAttribute(TreeNode& node, const TreeNode* last, TextView tag, TextView name, bool caseSensitive,
                                 TextView pattern) {
    std::string_view wanted = trimmed(tag);
    if (wanted == "*") wanted = {};
    return node.searchAttribute(last, wanted, trimmed(name), caseSensitive, pattern);
}

Ref<ClsXml> ClsXml::searchForAttributeUtf8(ClsXml* after, TextView tag, TextView name, bool caseSensitive,
                                           TextView valuePattern) {
    return searchAfter(after, [&](TreeNode& node, const TreeNode* last) {
        return handleOn(searchAttribute(node, last, tag, name, caseSensitive, valuePattern));
    });
}
Ref<ClsXml> ClsXml::SearchForAttribute(ClsXml* after, const XString& tag, const XString& name, const XString& pattern) {
    MethodFrame frame(*this, "SearchForAttribute", MethodFrame::brief);
    return searchForAttributeUtf8(after, tag, name, true, pattern);
}
bool ClsXml::SearchForAttribute2(ClsXml* after, const XString& tag, const XString& name, const XString& pattern) {
    MethodFrame frame(*this, "SearchForAttribute2", MethodFrame::brief);
    return searchAfter(after, [&](TreeNode& node, const TreeNode* last) {
        return moveTo(searchAttribute(node, last, tag, name, true, pattern));
    });
}

void ClsXml::SortByTag(bool ascending) {
    inMethod("SortByTag", [&](TreeNode& node) { node.sortByTag(ascending, m_sortCaseInsensitive); });
}
void ClsXml::SortByContent(bool ascending) {
    inMethod("SortByContent", [&](TreeNode& node) { node.sortByContent(ascending, m_sortCaseInsensitive); });
}
void ClsXml::SortByAttribute(const XString& name, bool ascending) {
    inMethod("SortByAttribute", [&](TreeNode& node) { node.sortByAttribute(name, ascending, m_sortCaseInsensitive); });
}
// Programs rely on it that this one, alone among them, puts the largest first when it is told to ascend.
void ClsXml::SortByAttributeInt(const XString& name, bool ascending) {
    inMethod("SortByAttributeInt", [&](TreeNode& node) { node.sortByAttributeInt(name, ascending); });
}
void ClsXml::SortRecordsByContent(const XString& tag, bool ascending) {
    inMethod("SortRecordsByContent",
             [&](TreeNode& node) { node.sortRecordsByContent(tag, ascending, m_sortCaseInsensitive); });
}
void ClsXml::SortRecordsByContentInt(const XString& tag, bool ascending) {
    inMethod("SortRecordsByContentInt", [&](TreeNode& node) { node.sortRecordsByContentInt(tag, ascending); });
}
void ClsXml::SortRecordsByAttribute(const XString& tag, const XString& name, bool ascending) {
    inMethod("SortRecordsByAttribute",
             [&](TreeNode& node) { node.sortRecordsByAttribute(tag, name, ascending, m_sortCaseInsensitive); });
}

}  // namespace quarvel
