// Writes a tree as XML text, line by line or all in one.

#include <algorithm>

#include "core/Indentation.h"
#include "xml/TextWriter.h"
#include "xml/TreeNode.h"

namespace quarvel {

namespace {

constexpr std::string_view crlf = "\r\n";

class Emitter {
public:
    Emitter(StringBuffer& out, bool compact, const TreeInfo& document)
        : m_out(out), m_compact(compact), m_entities(document.doctype.view()) {}

    // What the document has before its root element.
    void putProlog(TreeInfo& document, bool withDeclaration) {
        if (withDeclaration) {
            std::string_view standalone;
            // XML wants standalone behind version and encoding, so it is taken out and added
            // again. The value is copied first, as the view may not outlast the removal.
            if (document.declaration.find("standalone", standalone)) {
                std::string last(standalone);
                document.declaration.removeAttribute("standalone");
                document.declaration.addAttribute("standalone", last);
            }
            // An empty encoding says that none is to be declared.
            std::string_view encoding;
            const bool isUndeclared = document.declaration.find("encoding", encoding) && encoding.empty();
            if (isUndeclared) document.declaration.removeAttribute("encoding");
            m_out.put("<?xml");
            document.declaration.emitAttributes(m_out);
            m_out.put("?>\r\n");
            // Put back, so that the next time the document is written it still says that no
            // encoding is to be declared.
            if (isUndeclared) document.declaration.addAttribute("encoding", "");
        }
        for (const std::string& styleSheet : document.styleSheets) {
            m_out.put(styleSheet);
            m_out.put(crlf);
        }
        for (const StringBuffer* part : {&document.doctype, &document.processingInstructions}) {
            m_out.put(part->view());
            if (!part->isEmpty()) endLine();
        }
    }

    void endLine() {
        if (!m_compact) m_out.put(crlf);
    }
    void indent(int depth) {
        // Four blanks a level, up to 50 levels: everything deeper is indented by 200.
        if (!m_compact) m_out.putBlanks(m_indentation.take(size_t(std::min(depth, 50)) * 4, m_out.size()));
    }

    // False when that is all there is to write of the element.
    bool putStart(const TreeNode& node) {
        m_out.put('<');
        putTag(node);
        if (node.attributes()) node.attributes()->emitAttributes(m_out, &m_entities);
        const bool isEmpty = !node.hasContent() && !node.getFirstChild();
        if (isEmpty)
            m_out.put("/>");
        else
            m_out.put('>');
        // The caller writes no end tag for an empty element, so the line that putEnd would finish
        // is finished here.
        if (isEmpty) endLine();
        return !isEmpty;
    }

    void putContent(const TreeNode& node) {
        std::string_view content = node.getContentPtr();
        if (!node.isCdata() || content.empty()) return m_out.put(content);
        // The end of a section can't stand in one: it is cut in two.
        m_out.put("<![CDATA[");
        // The cut falls between "]]" and ">": "a]]>b" becomes "<![CDATA[a]]]]><![CDATA[>b]]>", and
        // a reader that joins both sections gets the same text back.
        for (size_t end; (end = content.find("]]>")) != std::string_view::npos; content.remove_prefix(end + 2)) {
            m_out.put(content.substr(0, end + 2));
            m_out.put("]]><![CDATA[");
        }
        m_out.put(content);
        m_out.put("]]>");
    }

    void putEnd(const TreeNode& node) {
        m_out.put("</");
        putTag(node);
        m_out.put('>');
        endLine();
    }

private:
    // An element without a name still needs one to give well-formed output, and start and end tag
    // both get it from here.
    void putTag(const TreeNode& node) { m_out.put(node.getTag().empty() ? "nothing" : node.getTag()); }

    TextWriter m_out;
    Indentation m_indentation;
    const bool m_compact;
    EntityNames m_entities;
};

}  // namespace

// Walks the tree by its links instead of calling itself, so deep nesting uses no call stack. The
// prolog is written only when the walk starts at a node without a parent.
void TreeNode::emitXml(bool compact, StringBuffer& out, bool noDeclaration) const {
    Emitter emitter(out, compact, *m_document);
    if (!m_parent) emitter.putProlog(*m_document, !noDeclaration);
    int depth = 0;
    for (const TreeNode* node = this;;) {
        // The start tag and content of a parent leave their line open, so its first child ends
        // that line. Later children find it ended by the tag before them.
        if (node->m_parent && (node == this || !node->m_previous)) emitter.endLine();
        emitter.indent(depth);
        if (emitter.putStart(*node)) {
            emitter.putContent(*node);
            // front needs at least one child, so a list that exists must not be empty.
            if (node->m_children) {
                node = node->m_children->front();
                ++depth;
                continue;
            }
            emitter.putEnd(*node);
        }
        // Closes each parent whose last child is done, until one has a next sibling. The depth
        // goes down first, so that an end tag stands below its start tag.
        while (node != this && !node->m_next) {
            node = node->m_parent;
            emitter.indent(--depth);
            emitter.putEnd(*node);
        }
        // Checked before going on, as the starting node may have siblings of its own, which are
        // not to be written.
        if (node == this) return;
        node = node->m_next;
    }
}

}  // namespace quarvel
