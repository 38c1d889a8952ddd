// Writes a tree as XML text, line by line or all in one.

#include <algorithm>

#include "xml/TreeNode.h"

namespace quarvel {

namespace {

void indent(int depth, StringBuffer& out) { out.appendCharN(' ', size_t(std::min(depth, 50)) * 4); }

// What the document has before its root element.
void emitProlog(TreeInfo& document, bool compact, bool noDeclaration, StringBuffer& out) {
    if (!noDeclaration) {
        std::string_view standalone;
        if (document.declaration.find("standalone", standalone)) {
            std::string last(standalone);
            document.declaration.removeAttribute("standalone");
            document.declaration.addAttribute("standalone", last);
        }
        out.append("<?xml");
        document.declaration.emitAttributes(out);
        out.append("?>\r\n");
    }
    for (const std::string& styleSheet : document.styleSheets) out.append2(styleSheet, "\r\n");
    for (const StringBuffer* part : {&document.doctype, &document.processingInstructions})
        if (!part->isEmpty()) out.append2(*part, compact ? "" : "\r\n");
}

std::string_view emittedTag(const TreeNode& node) { return node.getTag().empty() ? "nothing" : node.getTag(); }

void emitContent(const TreeNode& node, StringBuffer& out) {
    std::string_view content = node.getContentPtr();
    if (!node.isCdata()) {
        out.append(content);
        return;
    }
    // The end of a section can't stand in one: it is cut in two.
    out.append("<![CDATA[");
    for (size_t end; (end = content.find("]]>")) != std::string_view::npos; content.remove_prefix(end + 2))
        out.append2(content.substr(0, end + 2), "]]><![CDATA[");
    out.append2(content, "]]>");
}

}  // namespace

void TreeNode::emitXml(bool compact, StringBuffer& out, bool noDeclaration) const {
    const TextView lineEnd = compact ? "" : "\r\n";
    if (!m_parent) emitProlog(*m_document, compact, noDeclaration, out);
    int depth = 0;
    for (const TreeNode* node = this;;) {
        if (node->m_parent && (node == this || !node->m_previous)) out.append(lineEnd);
        if (!compact) indent(depth, out);
        out.append2("<", emittedTag(*node));
        if (node->m_attributes) node->m_attributes->emitAttributes(out);
        if (!node->hasContent() && !node->m_children) {
            out.append2("/>", lineEnd);
        } else {
            out.append(">");
            if (node->hasContent()) emitContent(*node, out);
            if (node->m_children) {
                node = node->m_children->front();
                ++depth;
                continue;
            }
            out.append3("</", emittedTag(*node), ">");
            out.append(lineEnd);
        }
        while (node != this && !node->m_next) {
            node = node->m_parent;
            --depth;
            if (!compact) indent(depth, out);
            out.append3("</", emittedTag(*node), ">");
            out.append(lineEnd);
        }
        if (node == this) return;
        node = node->m_next;
    }
}

}  // namespace quarvel
