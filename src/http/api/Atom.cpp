#include "http/api/Atom.h"

#include "api/DateTime.h"
#include "core/Format.h"
#include "core/WaitingCall.h"
#include "http/api/FeedXml.h"
#include "io/DateParser.h"

namespace quarvel {

namespace {

constexpr const char* htmlType = "html";
constexpr const char* xhtmlType = "application/xhtml+xml";

StringBuffer atomDate(QuarvelSysTime time) {
    StringBuffer out;
    time.toGmtTime();
    formatToSb(out, "%d-%02d-%02dT%02d:%02d:%02dZ", time.year, time.month, time.day, time.hour, time.minute,
               time.second);
    return out;
}

StringBuffer atomDateOf(const XString& rfc822, LogBase& log) {
    QuarvelSysTime time;
    _qvDateParser::parseRfc822Date(rfc822, time, log);  // what is no date means now
    return atomDate(time);
}

}  // namespace

// Documents

bool ClsAtom::NewFeed() {
    MethodFrame frame(*this, "NewFeed");
    return loadFeedXml(*m_xml,
                       "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n"
                       "<feed xmlns=\"http://www.w3.org/2005/Atom\">\n</feed>",
                       frame.log());
}

bool ClsAtom::NewEntry() {
    MethodFrame frame(*this, "NewEntry");
    return loadFeedXml(*m_xml, "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n<entry></entry>",
                       frame.log());
}

bool ClsAtom::LoadXml(const XString& xml) {
    MethodFrame frame(*this, "LoadXml");
    return loadFeedXml(*m_xml, xml, frame.log());
}

bool ClsAtom::DownloadAtom(const XString& url, ProgressEvent* progress) {
    WaitingCall call(*this, "DownloadAtom", progress);
    put_MimicFireFox(true);
    put_FetchFromCache(false);
    put_UpdateCache(false);
    XString body;
    const bool success =
        httpRequestStrRetry("GET", url, body, &call.monitor(), call.log()) && loadFeedXml(*m_xml, body, call.log());
    if (!success) m_xml->takeTreeFrom(*ClsXml::createNewCls());
    return call.finish(success);
}

void ClsAtom::ToXmlString(XString& out) {
    MethodFrame frame(*this, "ToXmlString");
    m_xml->toString(out);
}

// Adding

int ClsAtom::add(const XString& tag, TextView value, TextView type, ClsXml* content) {
    const Ref<ClsXml> added = m_xml->newChildUtf8(tag, value);
    if (!added) return -1;
    if (!type.empty()) added->updateAttributeUtf8("type", type);
    LogNull log;
    if (content) added->insertTreeFrom(-1, *content, log);
    return m_xml->numChildrenHavingTagUtf8(tag) - 1;
}

int ClsAtom::AddElement(const XString& tag, const XString& value) {
    MethodFrame frame(*this, "AddElement");
    return add(tag, value, "");
}

int ClsAtom::AddElementDt(const XString& tag, ClsDateTime& date) {
    MethodFrame frame(*this, "AddElementDt");
    return add(tag, atomDate(date.getSysTime()), "");
}

int ClsAtom::AddElementDateStr(const XString& tag, const XString& rfc822) {
    MethodFrame frame(*this, "AddElementDateStr");
    return add(tag, atomDateOf(rfc822, frame.log()), "");
}

int ClsAtom::AddElementHtml(const XString& tag, const XString& html) {
    MethodFrame frame(*this, "AddElementHtml");
    return add(tag, html, htmlType);
}

int ClsAtom::AddElementXHtml(const XString& tag, const XString& xhtml) {
    MethodFrame frame(*this, "AddElementXHtml");
    const Ref<ClsXml> content = parseFeedXml(xhtml, frame.log());
    return content ? add(tag, "", xhtmlType, content.get()) : -1;
}

int ClsAtom::AddElementXml(const XString& tag, const XString& xml) {
    MethodFrame frame(*this, "AddElementXml");
    const Ref<ClsXml> content = parseFeedXml(xml, frame.log());
    return content ? add(tag, "", "", content.get()) : -1;
}

bool ClsAtom::AddEntry(const XString& xml) {
    MethodFrame frame(*this, "AddEntry");
    const Ref<ClsXml> entry = parseFeedXml(xml, frame.log());
    return entry && m_xml->insertTreeFrom(-1, *entry, frame.log());
}

bool ClsAtom::AddLink(const XString& rel, const XString& href, const XString& title, const XString& type) {
    MethodFrame frame(*this, "AddLink");
    const Ref<ClsXml> link = m_xml->newChildUtf8("link", "");
    if (!link) return false;
    link->updateAttributeUtf8("rel", rel);
    link->updateAttributeUtf8("href", href);
    if (!title.isEmpty()) link->updateAttributeUtf8("title", title);
    if (!type.isEmpty()) link->updateAttributeUtf8("type", type);
    return true;
}

bool ClsAtom::AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email) {
    MethodFrame frame(*this, "AddPerson");
    const Ref<ClsXml> person = m_xml->newChildUtf8(tag, "");
    if (!person) return false;
    if (!name.isEmpty()) person->newChild2Utf8("name", name);
    if (!uri.isEmpty()) person->newChild2Utf8("uri", uri);
    if (!email.isEmpty()) person->newChild2Utf8("email", email);
    return true;
}

// Reading

bool ClsAtom::HasElement(const XString& tag) {
    MethodFrame frame(*this, "HasElement");
    return m_xml->hasChildWithTagUtf8(tag);
}

int ClsAtom::GetElementCount(const XString& tag) {
    MethodFrame frame(*this, "GetElementCount");
    return m_xml->numChildrenHavingTagUtf8(tag);
}

// What a type calls XML comes as the markup of the element inside.
bool ClsAtom::getValue(const XString& tag, int index, StringBuffer& out) {
    const Ref<ClsXml> found = element(tag, index);
    if (!found) return false;
    StringBuffer type;
    found->getAttrValueUtf8("type", type);
    if (!type.contains("xml") && !type.contains("xhtml")) {
        found->getHtmlContentSb(out);
    } else if (const Ref<ClsXml> inner = found->getChildUtf8(0)) {
        LogNull log;
        inner->put_EmitXmlDecl(false);
        inner->emitXmlSb(true, out, log);  // white space would be content
    } else {
        out.setString(found->getContentPtr());
    }
    return true;
}

bool ClsAtom::GetElement(const XString& tag, int index, XString& out) {
    MethodFrame frame(*this, "GetElement");
    return getValue(tag, index, out.getUtf8SbRw());
}

bool ClsAtom::GetElementAttr(const XString& tag, int index, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetElementAttr");
    const Ref<ClsXml> found = element(tag, index);
    return found && found->getAttrValueUtf8(name, out.getUtf8SbRw());
}

Ref<ClsDateTime> ClsAtom::GetElementDt(const XString& tag, int index) {
    MethodFrame frame(*this, "GetElementDt");
    auto date = makeRef<ClsDateTime>();  // now
    StringBuffer text;
    QuarvelSysTime time;
    if (getValue(tag, index, text) && readFeedDate(text, time)) date->setFromSysTime(time);
    return date;
}

bool ClsAtom::GetElementDateStr(const XString& tag, int index, XString& out) {
    MethodFrame frame(*this, "GetElementDateStr");
    StringBuffer text;
    QuarvelSysTime time;
    if (!getValue(tag, index, text) || !readFeedDate(text, time)) return false;
    time.getRfc822StringX(out);
    return true;
}

Ref<ClsAtom> ClsAtom::GetEntry(int index) {
    MethodFrame frame(*this, "GetEntry");
    Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8("entry", index);
    if (!found) return nullptr;
    auto entry = makeRef<ClsAtom>();
    entry->m_xml = std::move(found);
    return entry;
}

bool ClsAtom::GetLinkHref(const XString& rel, XString& out) {
    MethodFrame frame(*this, "GetLinkHref");
    StringBuffer ownRel;
    for (Ref<ClsXml> link = m_xml->searchForTagUtf8(nullptr, "link"); link;
         link = m_xml->searchForTagUtf8(link.get(), "link"))
        // One that says nothing is "alternate" (RFC 4287, 4.2.7.2).
        if (rel.view() == (link->getAttrValueUtf8("rel", ownRel) ? ownRel.view() : "alternate"))
            return frame.finish(link->getAttrValueUtf8("href", out.getUtf8SbRw()));
    return frame.finish(false);
}

bool ClsAtom::GetPersonInfo(const XString& tag, int index, const XString& childTag, XString& out) {
    MethodFrame frame(*this, "GetPersonInfo");
    const Ref<ClsXml> person = element(tag, index);
    return person && getFeedText(*person, childTag, 0, out.getUtf8SbRw());
}

bool ClsAtom::GetTopAttr(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetTopAttr");
    return frame.finish(m_xml->getAttrValueUtf8(name, out.getUtf8SbRw()));
}

// Changing

bool ClsAtom::SetElementAttr(const XString& tag, int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetElementAttr");
    const Ref<ClsXml> found = element(tag, index);
    return found && found->updateAttributeUtf8(name, value);
}

bool ClsAtom::SetTopAttr(const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetTopAttr");
    return m_xml->updateAttributeUtf8(name, value);
}

bool ClsAtom::update(const XString& tag, int index, TextView value, TextView type, ClsXml* content) {
    const Ref<ClsXml> found = element(tag, index);
    if (!found) return index == 0 && add(tag, value, type, content) >= 0;
    found->removeAllChildrenQuiet();
    found->setContentUtf8(value);
    if (type.empty())
        found->removeAttributeUtf8("type");
    else
        found->updateAttributeUtf8("type", type);
    LogNull log;
    return !content || found->insertTreeFrom(-1, *content, log);
}

bool ClsAtom::UpdateElement(const XString& tag, int index, const XString& value) {
    MethodFrame frame(*this, "UpdateElement");
    return update(tag, index, value, "");
}

bool ClsAtom::UpdateElementDt(const XString& tag, int index, ClsDateTime& date) {
    MethodFrame frame(*this, "UpdateElementDt");
    return update(tag, index, atomDate(date.getSysTime()), "");
}

bool ClsAtom::UpdateElementDateStr(const XString& tag, int index, const XString& rfc822) {
    MethodFrame frame(*this, "UpdateElementDateStr");
    return update(tag, index, atomDateOf(rfc822, frame.log()), "");
}

bool ClsAtom::UpdateElementHtml(const XString& tag, int index, const XString& html) {
    MethodFrame frame(*this, "UpdateElementHtml");
    return update(tag, index, html, htmlType);
}

bool ClsAtom::UpdateElementXHtml(const XString& tag, int index, const XString& xhtml) {
    MethodFrame frame(*this, "UpdateElementXHtml");
    const Ref<ClsXml> content = parseFeedXml(xhtml, frame.log());
    return content && update(tag, index, "", xhtmlType, content.get());
}

bool ClsAtom::UpdateElementXml(const XString& tag, int index, const XString& xml) {
    MethodFrame frame(*this, "UpdateElementXml");
    const Ref<ClsXml> content = parseFeedXml(xml, frame.log());
    return content && update(tag, index, "", "text/xml", content.get());
}

bool ClsAtom::UpdatePerson(const XString& tag, int index, const XString& name, const XString& uri,
                           const XString& email) {
    MethodFrame frame(*this, "UpdatePerson");
    const Ref<ClsXml> person = element(tag, index);
    return person && person->updateChildContentUtf8("name", name) && person->updateChildContentUtf8("uri", uri) &&
           person->updateChildContentUtf8("email", email);
}

bool ClsAtom::DeleteElement(const XString& tag, int index) {
    MethodFrame frame(*this, "DeleteElement");
    if (const Ref<ClsXml> found = element(tag, index)) found->RemoveFromTree();
    return true;
}

bool ClsAtom::DeleteElementAttr(const XString& tag, int index, const XString& name) {
    MethodFrame frame(*this, "DeleteElementAttr");
    const Ref<ClsXml> found = element(tag, index);
    StringBuffer value;
    return found && found->getAttrValueUtf8(name, value) && found->removeAttributeUtf8(name);
}

bool ClsAtom::DeletePerson(const XString& tag, int index) {
    MethodFrame frame(*this, "DeletePerson");
    const Ref<ClsXml> found = element(tag, index);
    if (found) found->RemoveFromTree();
    return bool(found);
}

}  // namespace quarvel
