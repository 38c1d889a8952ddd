#include "http/api/Rss.h"

#include "core/WaitingCall.h"
#include "http/api/FeedXml.h"
#include "io/DateParser.h"
#include "text/UrlObject.h"

namespace quarvel {

// Documents

bool ClsRss::NewRss() {
    MethodFrame frame(*this, "NewRss");
    return loadFeedXml(*m_xml, "<?xml version=\"1.0\" encoding=\"UTF-8\"?><rss version=\"2.0\"></rss>", frame.log());
}

bool ClsRss::LoadRssFile(const XString& path) {
    MethodFrame frame(*this, "LoadRssFile");
    return loadFeedXmlFile(*m_xml, path, frame.log());
}

bool ClsRss::LoadRssString(const XString& xml) {
    MethodFrame frame(*this, "LoadRssString");
    return loadFeedXml(*m_xml, xml, frame.log());
}

bool ClsRss::DownloadRss(const XString& url, ProgressEvent* progress) {
    WaitingCall call(*this, "DownloadRss", progress);
    put_MimicFireFox(true);
    put_FetchFromCache(false);
    put_UpdateCache(false);
    call.log().LogData("url", QuarvelUrl::forLog(url));
    XString body;
    return call.finish(httpRequestStr("GET", url, body, &call.monitor(), call.log()) &&
                       loadFeedXml(*m_xml, body, call.log()));
}

void ClsRss::ToXmlString(XString& out) {
    MethodFrame frame(*this, "ToXmlString");
    m_xml->toString(out);
}

// Other elements of the feed

Ref<ClsRss> ClsRss::on(Ref<ClsXml> element) {
    if (!element) return nullptr;
    auto rss = makeRef<ClsRss>();
    rss->m_xml = std::move(element);
    return rss;
}

Ref<ClsRss> ClsRss::addNew(TextView method, TextView tag) {
    MethodFrame frame(*this, method);
    return on(m_xml->newChildUtf8(tag, ""));
}

Ref<ClsRss> ClsRss::getNth(TextView method, TextView tag, int index) {
    MethodFrame frame(*this, method);
    return on(m_xml->getNthChildWithTagUtf8(tag, index));
}

// Reading

int ClsRss::GetCount(const XString& tag) {
    MethodFrame frame(*this, "GetCount");
    return m_xml->numChildrenHavingTagUtf8(tag);
}

void ClsRss::GetString(const XString& tag, XString& out) {
    MethodFrame frame(*this, "GetString");
    getFeedText(*m_xml, tag, 0, out.getUtf8SbRw());
}

int64_t ClsRss::GetInt(const XString& tag) {
    MethodFrame frame(*this, "GetInt");
    return m_xml->getChildIntValueUtf8(tag);
}

bool ClsRss::GetDateStr(const XString& tag, XString& out) {
    MethodFrame frame(*this, "GetDate");
    StringBuffer text;
    QuarvelSysTime time;
    if (!getFeedText(*m_xml, tag, 0, text) || !_qvDateParser::parseRfc822Date(text, time, frame.log())) return false;
    time.getRfc822StringX(out);
    return true;
}

void ClsRss::GetAttr(const XString& tag, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetAttr");
    if (const Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8(tag, 0))
        found->getAttrValueUtf8(name, out.getUtf8SbRw());
}

bool ClsRss::MGetString(const XString& tag, int index, XString& out) {
    MethodFrame frame(*this, "MGetString");
    return getFeedText(*m_xml, tag, index, out.getUtf8SbRw());
}

bool ClsRss::MGetAttr(const XString& tag, int index, const XString& name, XString& out) {
    MethodFrame frame(*this, "MGetAttr");
    const Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8(tag, index);
    return found && found->getAttrValueUtf8(name, out.getUtf8SbRw());
}

// Changing

void ClsRss::set(TextView tag, TextView value) {
    if (const Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8(tag, 0))
        found->setContentUtf8(value);
    else
        m_xml->newChild2Utf8(tag, value);
}

void ClsRss::setDate(TextView tag, QuarvelSysTime time) {
    StringBuffer text;
    time.toLocalTime();
    time.getRfc822String(text);
    set(tag, text);
}

bool ClsRss::SetString(const XString& tag, const XString& value) {
    MethodFrame frame(*this, "SetString");
    set(tag, value);
    return true;
}

bool ClsRss::SetInt(const XString& tag, int64_t value) {
    MethodFrame frame(*this, "SetInt");
    StringBuffer text;
    text.appendInt64(value);
    set(tag, text);
    return true;
}

bool ClsRss::SetDateStr(const XString& tag, const XString& rfc822) {
    MethodFrame frame(*this, "SetDate");
    QuarvelSysTime time;
    _qvDateParser::parseRfc822Date(rfc822, time, frame.log());  // what is no date means now
    setDate(tag, time);
    return true;
}

bool ClsRss::SetDateNow(const XString& tag) {
    MethodFrame frame(*this, "SetDateNow");
    QuarvelSysTime time;
    time.getCurrentLocal();
    setDate(tag, time);
    return true;
}

bool ClsRss::SetAttr(const XString& tag, const XString& name, const XString& value) {
    MethodFrame frame(*this, "SetAttr");
    const Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8(tag, 0);
    return found && found->updateAttributeUtf8(name, value);
}

bool ClsRss::MSetString(const XString& tag, int index, const XString& value) {
    MethodFrame frame(*this, "MSetString");
    if (const Ref<ClsXml> found = index < 0 ? nullptr : m_xml->getNthChildWithTagUtf8(tag, index))
        return found->setContentUtf8(value);
    return index == m_xml->numChildrenHavingTagUtf8(tag) && m_xml->newChild2Utf8(tag, value);
}

bool ClsRss::MSetAttr(const XString& tag, int index, const XString& name, const XString& value) {
    MethodFrame frame(*this, "MSetAttr");
    const Ref<ClsXml> found = m_xml->getNthChildWithTagUtf8(tag, index);
    return found && found->updateAttributeUtf8(name, value);
}

bool ClsRss::Remove(const XString& tag) {
    MethodFrame frame(*this, "Remove");
    m_xml->removeChildrenWithTagUtf8(tag);
    return true;
}

}  // namespace quarvel
