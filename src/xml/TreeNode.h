#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/HeapTally.h"
#include "core/PtrArray.h"
#include "core/TextHash.h"
#include "xml/AttributeSet.h"
#include "xml/ChildList.h"

namespace quarvel {

class LevelWalk;
class TreeNode;

// An XML document: its elements, and what stands before the first one. Whoever has it owns all elements.
//
//     auto document = TreeNode::createRoot("order");
//     TreeNode::newChild(document->root(), "buyer", "Ann");
//     document->root().emitXml(true, out);
//
// Documents that several may use are reached by handles (XmlHandle.h), which count the references here.
class TreeInfo {
public:
    ~TreeInfo();

    TreeNode& root() { return *m_root; }

    bool emitBom = false;
    bool emitCompact = false;
    bool isWhole = false;                  // its root element was closed when it was read: nothing is cut off
    AttributeSet declaration;              // version, encoding, standalone
    std::vector<std::string> styleSheets;  // whole processing instructions
    StringBuffer processingInstructions;   // the others, each with a line end
    StringBuffer doctype;                  // with a line end
    const uint32_t serial;
    SharedHeapSize heapSize;

private:
    friend class TreeNode;
    explicit TreeInfo(TreeNode& root);
    void giveUpReferences(int count);

    TreeNode* m_root;
    int m_refCount = 0;  // the sum of those of its elements

    // Where the last looks ended, so that a loop goes on from there. What changes the tree forgets them, unless it only
    // adds a last child.
    void forgetPlaces();
    void forgetTags() {
        m_lastNth.parent = m_lastCount.parent = m_firstTags.parent = m_lastAttribute.node = nullptr;
        m_firstTags.children.clear();
    }
    std::unique_ptr<LevelWalk> m_lastSearch;
    struct {
        const TreeNode* parent = nullptr;
        std::string tag;
        int n = 0;
        TreeNode* child = nullptr;
    } m_lastNth;
    struct {
        const TreeNode* parent = nullptr;
        std::string tag;
        int count = 0;
    } m_lastCount;
    struct LastAttribute {
        const TreeNode* node = nullptr;
        int count = 0;  // 0 before it was asked for
        int index = 0;
        size_t position = 0;
    } m_lastAttribute;
    // The first child of each tag, once looks among many children have cost more than that.
    struct {
        const TreeNode* parent = nullptr;
        size_t numCompared = 0;
        std::unordered_map<std::string_view, TreeNode*, TextHash> children;
    } m_firstTags;
};

// An element.
//
// Its content is stored as markup writes it ("&amp;"), or as it is when it is written as a CDATA section. What comes in
// is escaped, and "decoded" is what goes out as text. Attributes are kept as they are.
//
// A tag that is searched may begin with "*:": then it is found with any prefix or none.
class TreeNode {
public:
    TreeNode(const TreeNode&) = delete;
    TreeNode& operator=(const TreeNode&) = delete;

    // New documents. The parser takes whatever it is given and makes the best of it; only what is empty, or a file
    // that can't be read, gives none. Text that isn't trimmed keeps the white space around it.
    static std::unique_ptr<TreeInfo> createRoot(TextView tag);
    static std::unique_ptr<TreeInfo> createRootWithContent(TextView tag, TextView content);
    struct ParseOptions {
        bool trimContent = true;
        bool uniqueAttrNames = false;
        bool lowercaseAttrNames = false;
    };
    static std::unique_ptr<TreeInfo> parseXml(TextView utf8, const ParseOptions& options);
    static std::unique_ptr<TreeInfo> parseXmlSb(const StringBuffer& text, const ParseOptions& options) {
        return parseXml(text, options);
    }
    static std::unique_ptr<TreeInfo> parseXmlDb(const DataBuffer& utf8, const ParseOptions& options) {
        return parseXml(utf8.text(), options);
    }
    static std::unique_ptr<TreeInfo> parseXmlFile(TextView path, const ParseOptions& options, LogBase& log);

    // New children. A tag "a,b" puts a new b behind the first a, and "*,b" before all others.
    static TreeNode* newElement(TreeNode& parent, TextView tag);
    static TreeNode* newChild(TreeNode& parent, TextView tag, TextView content);
    static TreeNode* newChildAt(TreeNode& parent, int index, TextView tag, TextView content);
    // Sorted in by tag and content.
    TreeNode* insertChildOrdered(TextView tag, TextView content);
    TreeNode* getOrCreateChildWithAttr(TextView tag, TextView name, TextView value);

    // Writes the element and all in it, after the declaration when it is the document's root.
    void emitXml(bool compact, StringBuffer& out, bool noDeclaration = false) const;

    // The document
    TreeInfo& document() const { return *m_document; }
    bool getEncoding(StringBuffer& out) const { return getDeclared("encoding", out); }
    bool getStandalone(StringBuffer& out) const { return getDeclared("standalone", out); }
    void setEncoding(TextView charset) { setDeclared("encoding", charset); }
    void setEncodingIfAbsent(TextView charset);
    void setStandalone(TextView value) { setDeclared("standalone", value); }
    void ensureVersion();
    void addStyleSheet(TextView text);
    int removeStyleSheets(TextView name, TextView value);  // "*" is any; gives how many

    // References, which handles count
    void incTreeRefCount() { (++m_refCount, ++m_document->m_refCount); }
    void decTreeRefCount() { (--m_refCount, --m_document->m_refCount); }
    int getDocumentRefCount() const { return m_document->m_refCount; }

    // Other elements; null where there is none
    TreeNode* getParent() const { return m_parent; }
    TreeNode* getTreeRoot() const { return m_document->m_root; }
    TreeNode* getNextSibling() const { return m_next; }
    TreeNode* getPrevSibling() const { return m_previous; }
    TreeNode* getFirstChild() const { return m_children ? m_children->front() : nullptr; }
    TreeNode* getLastChild() const { return m_children ? m_children->back() : nullptr; }
    TreeNode* getChild(int index) const;
    int getNumChildren() const { return m_children ? int(m_children->size()) : 0; }
    int indexInParent() const;  // 0 for a root
    bool isAncestorOf(const TreeNode& other) const;
    // The next element in document order that is in the top element; null behind the last.
    TreeNode* following(const TreeNode& top) const;
    TreeNode* followingOutside(const TreeNode& top) const;  // without what is in this element

    TreeNode* getChildWithTag(TextView tag) const { return getNthChildWithTag(tag, 0); }
    TreeNode* getNthChildWithTag(TextView tag, int n) const;
    TreeNode* getChildWithTagAndAttr(TextView tag, TextView name, TextView valuePattern) const;
    TreeNode* getNthChildWithContent(TextView content, int n) const;
    TreeNode* getNthChildWithTagAndContent(TextView tag, TextView content, int n) const;  // the exact tag
    int numChildrenHavingTag(TextView tag) const;
    bool hasChildWithTag(TextView tag) const { return getChildWithTag(tag); }

    // Tag
    std::string_view getTag() const { return m_tag.view(); }
    void setTag(TextView tag);
    void fixTagStart();  // puts an "A" before what no name begins with
    bool tagEquals(TextView tag) const { return getTag() == tag.view(); }
    bool tagMatches(TextView tag, bool caseSensitive = true) const;

    // Content. Not having any and having an empty one is the same.
    std::string_view getContentPtr() const { return m_content.view(); }
    size_t getContentLength() const { return m_content.size(); }
    bool hasContent() const { return !m_content.empty(); }
    int64_t getContentInt() const;
    void copyDecodedContent(StringBuffer& out) const;  // appends it with its references resolved
    void setContent(TextView text);
    void appendContent(TextView text);
    void takeContent(StringBuffer& out);  // appends what is stored, and wipes it
    void copyContentFrom(const TreeNode& other);
    bool isCdata() const { return m_cdata; }
    void setCdata(bool cdata);
    bool contentIsBase64() const;
    bool contentEquals(TextView text, bool caseSensitive = true) const;
    bool contentMatches(TextView pattern, bool caseSensitive = true) const;

    // Attributes. Names lose what names can't have.
    const AttributeSet* attributes() const { return m_attributes.get(); }
    // A name as it is stored: without what names can't have, and begun by a letter. The buffer is for one that changes.
    static std::string_view attributeName(TextView given, StringBuffer& buffer);
    void addAttribute(TextView name, TextView value, bool uniqueNames = false, bool lowercaseNames = false);
    void updateAttribute(TextView name, TextView value);             // a replaced one comes last
    bool getAttributeValue(TextView name, StringBuffer& out) const;  // replaces
    bool getAttributeNameAt(int index, StringBuffer& out) const;
    bool getAttributeValueAt(int index, StringBuffer& out) const;
    int getNumAttributes() const;
    bool hasAttribute(TextView name) const;
    bool hasAttrWithValue(TextView name, TextView value) const;
    bool hasAttrMatching(TextView name, bool caseSensitive, TextView valuePattern) const {
        return m_attributes && m_attributes->hasAttrMatching(name, caseSensitive, valuePattern);
    }
    bool removeAttribute(TextView name);
    void removeAllAttributes() { m_attributes.reset(); }
    void copyAttributesFrom(const TreeNode& other);

    // Removing. What a handle is on, or in, becomes a document of its own; the rest is freed, so that a pointer to it
    // is no longer good. A document that no handle is left on is freed as well.
    void removeFromParent();
    void removeChildAt(int index);
    void removeChildrenWithTag(TextView tag);
    void removeChildrenWithContent(TextView content);
    void removeAllChildren();
    int removeSubtreesWithTag(TextView tag);  // the exact tag, this element included; gives how many
    int removeAttributeInSubtree(TextView name);

    // Moving. False, and nothing changes, where an element would come to be in itself.
    bool insertTreeAt(int index, TreeNode& moved);
    void appendTreeAsChild(std::unique_ptr<TreeInfo> document);
    // Takes the root's place for this element's content and children; the root's tag and attributes are dropped.
    void takeContentAndChildren(std::unique_ptr<TreeInfo> document);
    void swapNodeData(TreeNode& other);
    bool swapTrees(TreeNode& other);

    // Searching this element and all in it, level by level. After an element that an earlier search found, the search
    // goes on behind it.
    TreeNode* searchTag(const TreeNode* after, TextView tag);
    TreeNode* searchTagContent(const TreeNode* after, TextView tag, TextView pattern);  // the exact tag
    TreeNode* searchContent(const TreeNode* after, TextView pattern);
    TreeNode* searchAttribute(const TreeNode* after, TextView tag, TextView name, bool caseSensitive, TextView pattern);
    // This element or one of the siblings behind it.
    TreeNode* findSiblingWithChildContent(TextView childTag, TextView pattern);
    // The contents of a tag, or of all ("" or "*"), with blanks between. Nothing in the elements to skip, which are
    // separated by "|", is visited.
    void accumulateTagContent(TextView tag, TextView skipTags, StringBuffer& out);
    bool collectBinaryContent(DataBuffer& out, const ExtPtrArray<DataBuffer>* external);
    bool isSignatureElement() const;
    std::vector<TreeNode*> findSignatures();
    void scrubTree(TextView options);

    // Sorting the children. Equal ones keep their order.
    void sortByTag(bool ascending, bool caseInsensitive);
    void sortByContent(bool ascending, bool caseInsensitive);
    void sortByAttribute(TextView name, bool ascending, bool caseInsensitive);
    void sortByAttributeInt(TextView name, bool ascending);  // the other way round
    void sortRecordsByContent(TextView childTag, bool ascending, bool caseInsensitive);
    void sortRecordsByContentInt(TextView childTag, bool ascending);
    void sortRecordsByAttribute(TextView childTag, TextView name, bool ascending, bool caseInsensitive);

private:
    friend class TreeInfo;
    friend class XmlParser;
    static constexpr size_t heapSize = 160;  // of an element with its place in its parent, without long texts
    TreeNode() { HeapTally::take(heapSize); }
    ~TreeNode() { HeapTally::giveBack(heapSize); }

    static void freeTree(TreeNode* top);
    void storeTag(std::string_view tag);
    bool getDeclared(TextView name, StringBuffer& out) const;
    void setDeclared(TextView name, TextView value);
    TreeNode* newNodeAt(size_t index, TextView tag, TextView content);
    void link(size_t index, TreeNode& node);
    void unlink();
    void relinkSiblings();
    int giveSubtreeTo(TreeInfo& document);
    int subtreeRefCount() const;
    int release();
    template <class Remove>
    void removeChildrenIf(Remove remove);
    template <class Matches>
    TreeNode* nthChild(int n, Matches matches) const;
    TreeNode* firstChildWithTag(std::string_view tag) const;
    TreeInfo::LastAttribute& lastAttribute() const;
    bool getAttributeAt(int index, AttributeSet::Pair& out) const;
    template <class Compare>
    bool compareContent(Compare compare) const;
    template <class Matches>
    TreeNode* search(const TreeNode* after, Matches matches);
    template <class GetKey, class Before>
    void sortChildren(GetKey getKey, Before before);

    TreeInfo* m_document = nullptr;
    TreeNode* m_parent = nullptr;
    TreeNode* m_next = nullptr;
    TreeNode* m_previous = nullptr;
    std::unique_ptr<ChildList> m_children;  // none, or at least one
    std::unique_ptr<AttributeSet> m_attributes;
    NodeText m_tag;
    NodeText m_content;
    int m_refCount = 0;
    mutable uint32_t m_slot : 31 = 0;  // where it was last seen among its siblings
    uint32_t m_cdata : 1 = 0;
};

}  // namespace quarvel
