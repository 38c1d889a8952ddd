#pragma once

#include "core/ClsBase.h"
#include "xml/html/HtmlParse.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;
class DataBuffer;

// Makes well-formed XML of HTML, whatever its quality.
class ClsHtmlToXml final : public ClsBase {
public:
    bool get_DropCustomTags() const;
    void put_DropCustomTags(bool drop);
    void get_Html(XString& out) const;
    void put_Html(const XString& html);
    // What becomes of "&nbsp;": 0 a space, 1 a no-break space, 2 nothing; else it stays.
    int get_Nbsp() const;
    void put_Nbsp(int mode);
    void get_XmlCharset(XString& out) const;
    void put_XmlCharset(const XString& charset);

    bool ConvertFile(const XString& inPath, const XString& outPath);
    void DropTagType(const XString& name);
    void DropTextFormattingTags();
    bool ReadFile(const XString& path, DataBuffer& out);
    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    bool SetHtmlBd(ClsBinData& html);
    bool SetHtmlBytes(const DataBuffer& html);
    bool SetHtmlFromFile(const XString& path);
    bool ToXml(XString& out);
    bool ToXmlSb(ClsStringBuilder& out);
    void UndropTagType(const XString& name);
    void UndropTextFormattingTags();
    bool WriteFile(const XString& path, const DataBuffer& bytes);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

    size_t getHeapSize() const override { return m_html.getSizeUtf8(); }

private:
    void toXml(StringBuffer& out, LogBase& log) const;

    _qvHtmlParse m_parser;
    int m_nbsp = 0;
    XString m_html, m_xmlCharset;
};

}  // namespace quarvel
