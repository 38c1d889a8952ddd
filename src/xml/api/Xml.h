#pragma once

#include "core/MethodFrame.h"
#include "core/PtrArray.h"
#include "xml/XmlHandle.h"
#include "xml/XmlPath.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;
class ClsXml;
class DataBuffer;
class TreeNode;

// A handle on one element of an XML document, and the way in which the rest of the library reads and builds XML.
//
//     auto order = ClsXml::createNewCls();
//     order->setTagUtf8("order");
//     order->newChild2Utf8("buyer|name", "Ann");              // makes what is missing on the way
//     StringBuffer name;
//     order->getChildContentUtf8("buyer|name", name, false);
//
// Handles on elements of one document share it: what one changes, the others see. A document lives as long as a
// handle is on any of its elements. An element that is removed while a handle is on it, or inside it, becomes the
// root of a document of its own; no handle ever points at nothing.
//
// Paths are explained in xml/XmlPath.h. Where an argument is called tagPath, it is one; a tag is just a tag, and
// "*:name" finds it with or without any prefix.
//
// The first half of the class, in small letters, is for other classes: UTF-8 in and out, no log cleared, no context
// opened, silence about what is not found. They may be called from any thread.
class ClsXml final : public ClsBase {
public:
    // Stands on the root of a new document, which is called "unnamed".
    ClsXml();
    ~ClsXml() override;
    static Ref<ClsXml> createNewCls() { return makeRef<ClsXml>(); }

    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_element.documentSize(); }

    // Documents. Text is always parsed, never taken for a file's name; a failure leaves the handle where it was.
    bool loadXmlSb(const StringBuffer& text, bool autoTrim, LogBase& log);
    bool loadXmlDb(const DataBuffer& bytes, bool autoTrim, LogBase& log);  // in the charset that they name
    bool loadXmlFileUtf8(TextView path, bool autoTrim, LogBase& log);
    bool emitXmlSb(bool compact, StringBuffer& out, LogBase& log);  // appends
    bool saveXmlUtf8(TextView path, LogBase& log);
    bool emitBytes(DataBuffer& out, LogBase& log);  // what a file holds; appends
    void setEncodingUtf8(TextView charset);
    // Takes the other's place in its document. The other one is then on a new document.
    void takeTreeFrom(ClsXml& other);
    // Moves the other handle's element, with all that is in it, to this place among the children; a negative index
    // is the end. The other handle goes with it.
    bool insertTreeFrom(int index, ClsXml& other, LogBase& log);
    // Handles on the elements that hold XML signatures.
    void findSignatures(ExtPtrArrayRc<ClsXml>& out, LogBase& log);
    // The binary content of all elements in here, one after the other. Parts may stand outside the document: an
    // element with src="ext" holds an index into the list.
    bool collectBinaryContentUtf8(DataBuffer& out, const ExtPtrArray<DataBuffer>* external);

    // By path. The command at its end says what to do with the element.
    bool quarvelPath(TextView path, StringBuffer& out, LogBase& log);

    // Other handles; none when there is no such element
    Ref<ClsXml> findChildUtf8(TextView tagPath);
    Ref<ClsXml> getChildWithTagUtf8(TextView tagPath) { return findChildUtf8(tagPath); }
    Ref<ClsXml> getNthChildWithTagUtf8(TextView tagPath, int index);
    Ref<ClsXml> getChildUtf8(int index);
    Ref<ClsXml> getChildWithAttrUtf8(TextView tagPath, TextView name, TextView value);
    Ref<ClsXml> searchForTagUtf8(ClsXml* after, TextView tag);
    Ref<ClsXml> searchForAttributeUtf8(ClsXml* after, TextView tag, TextView name, bool caseSensitive,
                                       TextView valuePattern);

    // Moving this handle; when there is no such element it stays
    bool moveToChildByTagPath(TextView tagPath);
    bool moveToChild(int index);
    bool moveToParent();

    // Reading. Outputs are replaced unless a name says "append" or a flag asks for it. Content comes decoded, save
    // where it is called stored: that is as the markup has it.
    // What comes as a view stays valid until the element changes.
    std::string_view getTagPtr();
    void getTagSb(StringBuffer& out);
    bool tagEqualsUtf8(TextView tag);
    bool tagMatchesUtf8(TextView tag, bool caseSensitive);
    std::string_view getContentPtr();  // stored
    size_t getContentLength();         // stored
    void getContentSb(StringBuffer& out);
    void appendContentSb(StringBuffer& out);
    void getHtmlContentSb(StringBuffer& out);  // decodes the references of HTML and by number too
    bool contentEqualsUtf8(TextView content);
    bool childContentEqualsUtf8(TextView tag, TextView content);
    bool getAttrValueUtf8(TextView name, StringBuffer& out);
    int getAttrValueIntUtf8(TextView name);
    bool getAttributeNameAtUtf8(int index, StringBuffer& out);
    bool getAttributeValueAtUtf8(int index, StringBuffer& out);
    bool hasAttrWithValueUtf8(TextView name, TextView value);
    bool hasChildWithTagUtf8(TextView tag);
    int numChildrenHavingTagUtf8(TextView tagPath);
    bool getChildAttrValueUtf8(TextView tag, TextView name, StringBuffer& out);
    bool getChildContentUtf8(TextView tagPath, StringBuffer& out, bool append);
    int64_t getChildIntValueUtf8(TextView tagPath);
    bool getChildBoolUtf8(TextView tagPath, bool& out);  // only "true" is true
    bool getChildBase64Utf8(TextView tagPath, DataBuffer& out);
    bool getChildQpUtf8(TextView tagPath, DataBuffer& out);
    bool getChildContentByIndexUtf8(int index, StringBuffer& out);  // appends
    std::string_view getChildContentPtrByIndex(int index);          // stored
    std::string_view getChildTagPtr(int index);
    // The stored content, which is wiped from the document: for values that must not stay in memory.
    bool takeChildContentUtf8(TextView tag, StringBuffer& out);
    bool getBinaryContentDb(bool unzip, bool decrypt, TextView password, DataBuffer& out, LogBase& log);

    // Writing
    void setTagUtf8(TextView tag);
    bool setContentUtf8(TextView content);
    Ref<ClsXml> newChildUtf8(TextView tagPath, TextView content);
    bool newChild2Utf8(TextView tagPath, TextView content);
    bool newChildBoolUtf8(TextView tagPath, bool value) { return newChild2Utf8(tagPath, value ? "true" : "false"); }
    bool newChildBase64Utf8(TextView tagPath, const DataBuffer& bytes);
    bool newChildQpUtf8(TextView tagPath, const DataBuffer& bytes);
    Ref<ClsXml> newChildAtUtf8(int index, TextView tag, TextView content);
    bool addAttributeUtf8(TextView name, TextView value);  // beside others of that name
    bool updateAttributeUtf8(TextView name, TextView value);
    bool updateAttributeIntUtf8(TextView name, int64_t value, LogBase& log);
    bool updateAttrAtUtf8(TextView tagPath, bool create, TextView name, TextView value, LogBase& log);
    bool updateAttrAtQuiet(TextView tagPath, bool create, TextView name, TextView value);
    bool updateChildContentUtf8(TextView tagPath, TextView content);
    bool updateChildContentIntUtf8(TextView tagPath, int64_t value);
    bool updateChildContentUInt(TextView tagPath, uint32_t value);
    bool updateChildContentBoolUtf8(TextView tagPath, bool value);  // "1" or "0"
    bool removeAttributeUtf8(TextView name);
    void removeAllChildrenQuiet();
    void removeChildrenWithTagUtf8(TextView tag);
    bool setBinaryContentDb(const DataBuffer& bytes, bool zip, bool encrypt, TextView password, LogBase& log);

    // From here on: what JavaScript sees.

    // Of this handle
    bool get_EmitXmlDecl() const { return m_emitXmlDecl; }
    void put_EmitXmlDecl(bool emit) { m_emitXmlDecl = emit; }
    bool get_SortCaseInsensitive() const { return m_sortCaseInsensitive; }
    void put_SortCaseInsensitive(bool insensitive) { m_sortCaseInsensitive = insensitive; }
    int get_I() const { return m_indexes.i; }
    void put_I(int i) { m_indexes.i = i; }
    int get_J() const { return m_indexes.j; }
    void put_J(int j) { m_indexes.j = j; }
    int get_K() const { return m_indexes.k; }
    void put_K(int k) { m_indexes.k = k; }

    // Of the document
    void get_DocType(XString& out);
    void put_DocType(const XString& docType);
    bool get_EmitBom();
    void put_EmitBom(bool emit);
    bool get_EmitCompact();
    void put_EmitCompact(bool compact);
    void get_Encoding(XString& out);
    void put_Encoding(const XString& charset) { setEncodingUtf8(charset); }
    bool get_Standalone();
    void put_Standalone(bool standalone);
    int get_TreeId();

    // Of the element
    bool get_Cdata();
    void put_Cdata(bool cdata);
    void get_Content(XString& out);
    void put_Content(const XString& content) { setContentUtf8(content); }
    int64_t get_ContentInt();
    void put_ContentInt(int64_t value);
    bool get_IsBase64();
    int get_NumAttributes();
    int get_NumChildren();
    void get_Tag(XString& out);
    void put_Tag(const XString& tag) { setTagUtf8(tag); }
    void get_TagNsPrefix(XString& out);
    void put_TagNsPrefix(const XString& prefix);
    void get_TagPath(XString& out);
    void get_TagUnprefixed(XString& out);
    void put_TagUnprefixed(const XString& name);

    // Loading and emitting (XmlDocument.cpp)
    bool Clear();
    bool LoadXml(const XString& xml);
    bool LoadXml2(const XString& xml, bool autoTrim);
    bool LoadSb(ClsStringBuilder& xml, bool autoTrim);
    bool LoadBd(ClsBinData& xml, bool autoTrim);
    bool LoadXmlFile(const XString& path);
    bool LoadXmlFile2(const XString& path, bool autoTrim);
    bool GetXml(XString& out);
    bool GetXmlSb(ClsStringBuilder& out);
    bool GetXmlBd(ClsBinData& out);
    bool SaveXml(const XString& path);
    void AddStyleSheet(const XString& styleSheet);
    int RemoveStyleSheet(const XString& attrName, const XString& attrValue);

    // Navigating (XmlNavigation.cpp)
    bool QuarvelPath(const XString& path, XString& out);
    Ref<ClsXml> FirstChild();
    bool FirstChild2();
    Ref<ClsXml> LastChild();
    bool LastChild2();
    Ref<ClsXml> NextSibling();
    bool NextSibling2();
    Ref<ClsXml> PreviousSibling();
    bool PreviousSibling2();
    Ref<ClsXml> GetParent();
    bool GetParent2();
    Ref<ClsXml> GetRoot();
    void GetRoot2();
    Ref<ClsXml> GetSelf();
    Ref<ClsXml> GetChild(int index);
    bool GetChild2(int index);
    Ref<ClsXml> GetNthChildWithTag(const XString& tagPath, int index);
    bool GetNthChildWithTag2(const XString& tag, int index);
    Ref<ClsXml> GetChildWithTag(const XString& tagPath);
    Ref<ClsXml> FindChild(const XString& tagPath);
    bool FindChild2(const XString& tagPath);
    Ref<ClsXml> GetChildExact(const XString& tag, const XString& content);
    Ref<ClsXml> GetChildWithContent(const XString& content);
    Ref<ClsXml> GetChildWithAttr(const XString& tagPath, const XString& name, const XString& value);
    Ref<ClsXml> FindNextRecord(const XString& tagPath, const XString& contentPattern);
    bool NextInTraversal2(ClsStringBuilder& state);

    // Searching and sorting (XmlSearch.cpp)
    Ref<ClsXml> SearchForTag(ClsXml* after, const XString& tag);
    bool SearchForTag2(ClsXml* after, const XString& tag);
    Ref<ClsXml> SearchForContent(ClsXml* after, const XString& tag, const XString& pattern);
    bool SearchForContent2(ClsXml* after, const XString& tag, const XString& pattern);
    Ref<ClsXml> SearchAllForContent(ClsXml* after, const XString& pattern);
    bool SearchAllForContent2(ClsXml* after, const XString& pattern);
    Ref<ClsXml> SearchForAttribute(ClsXml* after, const XString& tag, const XString& name, const XString& pattern);
    bool SearchForAttribute2(ClsXml* after, const XString& tag, const XString& name, const XString& pattern);
    void SortByTag(bool ascending);
    void SortByContent(bool ascending);
    void SortByAttribute(const XString& name, bool ascending);
    void SortByAttributeInt(const XString& name, bool ascending);
    void SortRecordsByContent(const XString& tag, bool ascending);
    void SortRecordsByContentInt(const XString& tag, bool ascending);
    void SortRecordsByAttribute(const XString& tag, const XString& name, bool ascending);

    // Asking (XmlQueries.cpp)
    int NumChildrenAt(const XString& tagPath);
    int NumChildrenHavingTag(const XString& tagPath);
    bool HasChildWithTag(const XString& tagPath);
    bool HasChildWithTagAndContent(const XString& tagPath, const XString& content);
    bool HasChildWithContent(const XString& content);
    bool HasAttribute(const XString& name);
    bool HasAttrWithValue(const XString& name, const XString& value);
    bool TagEquals(const XString& tag);
    bool TagNsEquals(const XString& prefix);
    bool TagUnpEquals(const XString& name);
    bool ContentMatches(const XString& pattern, bool caseSensitive);
    bool ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive);
    int TagIndex(const XString& tagPath);
    bool GetChildContent(const XString& tagPath, XString& out);
    bool GetChildContentSb(const XString& tagPath, ClsStringBuilder& out);
    bool GetChildContentByIndex(int index, XString& out);
    bool GetChildTag(int index, XString& out);
    bool GetChildTagByIndex(int index, XString& out);
    int64_t GetChildIntValue(const XString& tagPath);
    bool GetChildBoolValue(const XString& tagPath);
    bool GetChildAttrValue(const XString& tagPath, const XString& name, XString& out);
    bool GetAttrValue(const XString& name, XString& out);
    int64_t GetAttrValueInt(const XString& name);
    bool GetAttributeName(int index, XString& out);
    bool GetAttributeValue(int index, XString& out);
    int64_t GetAttributeValueInt(int index);
    bool TagContent(const XString& tag, XString& out);

    // Changing the tree (XmlEditing.cpp)
    Ref<ClsXml> NewChild(const XString& tagPath, const XString& content);
    bool NewChild2(const XString& tagPath, const XString& content);
    bool NewChildInt2(const XString& tagPath, int64_t value);
    Ref<ClsXml> NewChildAfter(int index, const XString& tag, const XString& content);
    Ref<ClsXml> NewChildBefore(int index, const XString& tag, const XString& content);
    Ref<ClsXml> FindOrAddNewChild(const XString& tagPath);
    void UpdateChildContent(const XString& tagPath, const XString& content);
    void UpdateChildContentInt(const XString& tagPath, int64_t value);
    bool UpdateAt(const XString& tagPath, bool create, const XString& content);
    bool UpdateAttrAt(const XString& tagPath, bool create, const XString& name, const XString& value);
    void RemoveChild(const XString& tagPath);
    void RemoveChildByIndex(int index);
    void RemoveChildWithContent(const XString& content);
    void RemoveAllChildren();
    void RemoveFromTree();
    int PruneTag(const XString& tag);
    Ref<ClsXml> ExtractChildByIndex(int index);
    Ref<ClsXml> ExtractChildByName(const XString& tagPath, const XString& name, const XString& value);
    bool AddChildTree(ClsXml& other);
    bool InsertChildTreeAfter(int index, ClsXml& other);
    bool InsertChildTreeBefore(int index, ClsXml& other);
    bool SwapNode(ClsXml& other);
    bool SwapTree(ClsXml& other);
    void Copy(ClsXml& other);
    void CopyRef(ClsXml& other);
    void Scrub(const XString& directives);

    // Changing attributes (XmlAttributes.cpp)
    bool AddAttribute(const XString& name, const XString& value);
    bool AddAttributeInt(const XString& name, int64_t value);
    bool AddOrUpdateAttribute(const XString& name, const XString& value);
    bool AddOrUpdateAttributeI(const XString& name, int64_t value);
    bool UpdateAttribute(const XString& name, const XString& value);
    bool UpdateAttributeInt(const XString& name, int64_t value);
    bool AddToAttribute(const XString& name, int64_t amount);
    bool RemoveAttribute(const XString& name);
    bool RemoveAllAttributes();
    int PruneAttribute(const XString& name);

    // Content (XmlContent.cpp)
    bool AppendToContent(const XString& text);
    bool AddToContent(int64_t amount);
    bool AddToChildContent(const XString& tag, int64_t amount);
    bool AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out);
    bool DecodeEntities(const XString& text, XString& out);
    bool BEncodeContent(const XString& charset, const DataBuffer& bytes);
    bool QEncodeContent(const XString& charset, const DataBuffer& bytes);
    bool DecodeContent(DataBuffer& out);
    bool SetBinaryContent(const DataBuffer& bytes, bool zip, bool encrypt, const XBurnAfterUsing& password);
    bool SetBinaryContentFromFile(const XString& path, bool zip, bool encrypt, const XBurnAfterUsing& password);
    bool GetBinaryContent(bool unzip, bool decrypt, const XBurnAfterUsing& password, DataBuffer& out);
    bool SaveBinaryContent(const XString& path, bool unzip, bool decrypt, const XBurnAfterUsing& password);
    bool EncryptContent(const XBurnAfterUsing& password);
    bool DecryptContent(const XBurnAfterUsing& password);
    bool ZipContent();
    bool UnzipContent();
    bool ZipTree();
    bool UnzipTree();

private:
    friend class ClsXmp;  // edits whole documents

    // Where a tag path leads: to an element whose children of that tag are meant, to an element itself, or nowhere.
    struct TagPlace {
        TreeNode* node;
        std::string_view tag;
        bool isElement;
        bool hasTag() const { return node && !isElement; }
    };

    ClsXml(TreeNode& node, const ClsXml& like);
    template <class Work>
    auto onElement(Work work);
    template <class Work>
    auto onElements(ClsXml& other, Work work, bool moves = false);
    template <class Work>
    auto inMethod(TextView method, Work work);
    template <class Work>
    auto atPath(TextView tagPath, Work work);
    template <class Find>
    Ref<ClsXml> handleFrom(TextView method, Find find);
    template <class Find>
    bool moveFrom(TextView method, Find find);
    template <class Search>
    auto searchAfter(ClsXml* after, Search search);

    Ref<ClsXml> handleOn(TreeNode* node) const;
    bool moveTo(TreeNode* node);
    bool standOn(std::unique_ptr<TreeInfo> loaded);
    bool loadTextOrFile(const XString& xml, bool autoTrim);
    TreeNode* findChildByTagPath(TreeNode& from, TextView tagPath, LogBase& log) const;
    TreeNode* findChildQuietly(TreeNode& from, TextView tagPath) const;
    TagPlace splitTagPath(TreeNode& from, TextView tagPath) const;
    TreeNode* findToUpdate(TreeNode& node, TextView tagPath, bool create, LogBase& log) const;
    TreeNode* makeChild(TreeNode& node, TextView tagPath, TextView content, LogBase& log) const;
    Ref<ClsXml> extract(TreeNode* node);

    XmlHandle m_element;
    XmlPathIndexes m_indexes;
    bool m_emitXmlDecl = true;
    bool m_sortCaseInsensitive = false;
};

}  // namespace quarvel
