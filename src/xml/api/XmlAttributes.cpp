// Xml: changing attributes.

#include "xml/api/XmlWork.h"

namespace quarvel {

bool ClsXml::addAttributeUtf8(TextView name, TextView value) {
    return onElement([&](TreeNode& node) { return (node.addAttribute(trimmed(name), value), true); });
}
// A replaced attribute comes last.
bool ClsXml::updateAttributeUtf8(TextView name, TextView value) {
    return onElement([&](TreeNode& node) { return (node.updateAttribute(trimmed(name), value), true); });
}
bool ClsXml::updateAttributeIntUtf8(TextView name, int64_t value, LogBase&) {
    return !name.isNone() && updateAttributeUtf8(name, std::to_string(value));
}
bool ClsXml::removeAttributeUtf8(TextView name) {
    return onElement([&](TreeNode& node) { return (node.removeAttribute(trimmed(name)), true); });
}

bool ClsXml::AddAttribute(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddAttribute", MethodFrame::brief);
    return addAttributeUtf8(name, value);
}
bool ClsXml::AddAttributeInt(const XString& name, int64_t value) {
    MethodFrame frame(*this, "AddAttributeInt", MethodFrame::brief);
    return addAttributeUtf8(name, std::to_string(value));
}
bool ClsXml::AddOrUpdateAttribute(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddOrUpdateAttribute", MethodFrame::brief);
    return updateAttributeUtf8(name, value);
}
bool ClsXml::AddOrUpdateAttributeI(const XString& name, int64_t value) {
    MethodFrame frame(*this, "AddOrUpdateAttributeI", MethodFrame::brief);
    return updateAttributeUtf8(name, std::to_string(value));
}
bool ClsXml::UpdateAttribute(const XString& name, const XString& value) {
    MethodFrame frame(*this, "UpdateAttribute", MethodFrame::brief);
    return updateAttributeUtf8(name, value);
}
bool ClsXml::UpdateAttributeInt(const XString& name, int64_t value) {
    MethodFrame frame(*this, "UpdateAttributeInt", MethodFrame::brief);
    return !trimmed(name).empty() && updateAttributeUtf8(name, std::to_string(value));
}
bool ClsXml::AddToAttribute(const XString& name, int64_t amount) {
    return inMethod("AddToAttribute", [&](TreeNode& node) {
        StringBuffer value, cleaned;
        std::string_view stored = TreeNode::attributeName(trimmed(name), cleaned);
        node.getAttributeValue(stored, value);
        node.updateAttribute(stored, std::to_string(value.int64Value() + amount));
        return true;
    });
}
bool ClsXml::RemoveAttribute(const XString& name) {
    MethodFrame frame(*this, "RemoveAttribute", MethodFrame::brief);
    return removeAttributeUtf8(name);
}
bool ClsXml::RemoveAllAttributes() {
    return inMethod("RemoveAllAttributes", [](TreeNode& node) { return (node.removeAllAttributes(), true); });
}
int ClsXml::PruneAttribute(const XString& name) {
    return inMethod("PruneAttribute", [&](TreeNode& node) { return node.removeAttributeInSubtree(name); });
}

}  // namespace quarvel
