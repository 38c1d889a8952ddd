#pragma once

#include "core/ProgressMonitor.h"
#include "http/api/HttpBase.h"
#include "xml/api/Xml.h"

namespace quarvel {

class ClsDateTime;

// An Atom document: a feed with its entries, or one entry. An element is found by its tag and its number among the
// root's children with that tag. What adds one gives this number, or -1.
class ClsAtom final : public _clsHttp {
public:
    int get_NumEntries() { return m_xml->numChildrenHavingTagUtf8("entry"); }

    bool NewFeed();
    bool NewEntry();
    bool LoadXml(const XString& xml);
    bool DownloadAtom(const XString& url, ProgressEvent* progress);
    void ToXmlString(XString& out);

    int AddElement(const XString& tag, const XString& value);
    int AddElementDt(const XString& tag, ClsDateTime& date);
    int AddElementDateStr(const XString& tag, const XString& rfc822);
    int AddElementHtml(const XString& tag, const XString& html);
    int AddElementXHtml(const XString& tag, const XString& xhtml);
    int AddElementXml(const XString& tag, const XString& xml);
    bool AddEntry(const XString& xml);
    bool AddLink(const XString& rel, const XString& href, const XString& title, const XString& type);
    bool AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email);

    bool HasElement(const XString& tag);
    int GetElementCount(const XString& tag);
    bool GetElement(const XString& tag, int index, XString& out);
    bool GetElementAttr(const XString& tag, int index, const XString& name, XString& out);
    Ref<ClsDateTime> GetElementDt(const XString& tag, int index);
    bool GetElementDateStr(const XString& tag, int index, XString& out);
    Ref<ClsAtom> GetEntry(int index);
    bool GetLinkHref(const XString& rel, XString& out);
    bool GetPersonInfo(const XString& tag, int index, const XString& childTag, XString& out);
    bool GetTopAttr(const XString& name, XString& out);

    bool SetElementAttr(const XString& tag, int index, const XString& name, const XString& value);
    bool SetTopAttr(const XString& name, const XString& value);
    // An element that is missing is made when its number is 0.
    bool UpdateElement(const XString& tag, int index, const XString& value);
    bool UpdateElementDt(const XString& tag, int index, ClsDateTime& date);
    bool UpdateElementDateStr(const XString& tag, int index, const XString& rfc822);
    bool UpdateElementHtml(const XString& tag, int index, const XString& html);
    bool UpdateElementXHtml(const XString& tag, int index, const XString& xhtml);
    bool UpdateElementXml(const XString& tag, int index, const XString& xml);
    bool UpdatePerson(const XString& tag, int index, const XString& name, const XString& uri, const XString& email);

    bool DeleteElement(const XString& tag, int index);
    bool DeleteElementAttr(const XString& tag, int index, const XString& name);
    bool DeletePerson(const XString& tag, int index);

private:
    Ref<ClsXml> element(const XString& tag, int index) { return m_xml->getNthChildWithTagUtf8(tag, index); }
    int add(const XString& tag, TextView value, TextView type, ClsXml* content = nullptr);
    bool update(const XString& tag, int index, TextView value, TextView type, ClsXml* content = nullptr);
    bool getValue(const XString& tag, int index, StringBuffer& out);

    Ref<ClsXml> m_xml = ClsXml::createNewCls();  // on the root of the document, or on an entry of another object's
};

}  // namespace quarvel
