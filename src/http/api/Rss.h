#pragma once

#include "core/ProgressMonitor.h"
#include "http/api/HttpBase.h"
#include "xml/api/Xml.h"

namespace quarvel {

// One element of an RSS feed: the root, or a channel, item or image that another object gave. Objects of one feed share
// it: what one changes, the others see. Elements inside are found by tag, where "M" stands for one of many by its
// number as well.
class ClsRss final : public _clsHttp {
public:
    int get_NumChannels() { return m_xml->numChildrenHavingTagUtf8("channel"); }
    int get_NumItems() { return m_xml->numChildrenHavingTagUtf8("item"); }

    bool NewRss();
    bool LoadRssFile(const XString& path);
    bool LoadRssString(const XString& xml);
    bool DownloadRss(const XString& url, ProgressEvent* progress);
    void ToXmlString(XString& out);

    Ref<ClsRss> AddNewChannel() { return addNew("AddNewChannel", "channel"); }
    Ref<ClsRss> AddNewItem() { return addNew("AddNewItem", "item"); }
    Ref<ClsRss> AddNewImage() { return addNew("AddNewImage", "image"); }
    Ref<ClsRss> GetChannel(int index) { return getNth("GetChannel", "channel", index); }
    Ref<ClsRss> GetItem(int index) { return getNth("GetItem", "item", index); }
    Ref<ClsRss> GetImage() { return getNth("GetImage", "image", 0); }

    int GetCount(const XString& tag);
    void GetString(const XString& tag, XString& out);
    int64_t GetInt(const XString& tag);
    bool GetDateStr(const XString& tag, XString& out);
    void GetAttr(const XString& tag, const XString& name, XString& out);
    bool MGetString(const XString& tag, int index, XString& out);
    bool MGetAttr(const XString& tag, int index, const XString& name, XString& out);

    // What is missing is made.
    bool SetString(const XString& tag, const XString& value);
    bool SetInt(const XString& tag, int64_t value);
    bool SetDateStr(const XString& tag, const XString& rfc822);
    bool SetDateNow(const XString& tag);
    bool SetAttr(const XString& tag, const XString& name, const XString& value);
    bool MSetString(const XString& tag, int index, const XString& value);
    bool MSetAttr(const XString& tag, int index, const XString& name, const XString& value);
    bool Remove(const XString& tag);

private:
    static Ref<ClsRss> on(Ref<ClsXml> element);
    Ref<ClsRss> addNew(TextView method, TextView tag);
    Ref<ClsRss> getNth(TextView method, TextView tag, int index);
    void set(TextView tag, TextView value);
    void setDate(TextView tag, QuarvelSysTime time);

    Ref<ClsXml> m_xml = ClsXml::createNewCls();
};

}  // namespace quarvel
