// Xml: the handle itself.

#include "xml/api/XmlWork.h"

namespace quarvel {

ClsXml::ClsXml() : m_element(TreeNode::createRoot("unnamed")) {}

ClsXml::ClsXml(TreeNode& node, const ClsXml& like)
    : m_element(like.m_element, node),
      m_emitXmlDecl(like.m_emitXmlDecl),
      m_sortCaseInsensitive(like.m_sortCaseInsensitive) {}

ClsXml::~ClsXml() = default;

Ref<ClsXml> ClsXml::handleOn(TreeNode* node) const {
    return node ? Ref<ClsXml>::adopt(new ClsXml(*node, *this)) : nullptr;
}

bool ClsXml::moveTo(TreeNode* node) {
    if (node) m_element = XmlHandle(m_element, *node);
    return node;
}

void ClsXml::takeTreeFrom(ClsXml& other) {
    CritSecPairExitor locks(*this, other);
    if (this == &other) return;
    m_element = std::move(other.m_element);
    other.m_element = XmlHandle(TreeNode::createRoot("unnamed"));
    m_emitXmlDecl = other.m_emitXmlDecl;
    m_sortCaseInsensitive = other.m_sortCaseInsensitive;
}

void ClsXml::findSignatures(ExtPtrArrayRc<ClsXml>& out, LogBase& log) {
    onElement([&](TreeNode& node) {
        std::vector<TreeNode*> found = node.findSignatures();
        for (TreeNode* signature : found) out.appendRefCounted(handleOn(signature));
        log.LogDataLong("numSignaturesFound", int64_t(found.size()));
    });
}

}  // namespace quarvel
