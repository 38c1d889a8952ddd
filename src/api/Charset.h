#pragma once

#include "core/ClsBase.h"
#include "core/DataBuffer.h"

namespace quarvel {

class EncodingConvert;

// Converts bytes, strings, files and HTML documents from FromCharset to ToCharset.
class ClsCharset final : public ClsBase {
public:
    void get_AltToCharset(XString& out) const;
    void put_AltToCharset(const XString& charset);
    int get_ErrorAction() const { return m_errorAction; }
    void put_ErrorAction(int action) { m_errorAction = action; }
    void get_FromCharset(XString& out) const { m_from.get(*this, out); }
    void put_FromCharset(const XString& charset) { m_from.put(*this, charset); }
    void get_LastInputAsHex(XString& out) const;
    void get_LastInputAsQP(XString& out) const;
    void get_LastOutputAsHex(XString& out) const;
    void get_LastOutputAsQP(XString& out) const;
    bool get_SaveLast() const { return m_saveLast; }
    void put_SaveLast(bool save) { m_saveLast = save; }
    void get_ToCharset(XString& out) const { m_to.get(*this, out); }
    void put_ToCharset(const XString& charset) { m_to.put(*this, charset); }

    int CharsetToCodePage(const XString& name) const;
    bool CodePageToCharset(int codePage, XString& out) const;
    bool ConvertData(const DataBuffer& bytes, DataBuffer& out);
    bool ConvertFile(const XString& inPath, const XString& outPath);
    bool ConvertFileNoPreamble(const XString& inPath, const XString& outPath);
    bool ConvertFromUnicode(const XString& text, DataBuffer& out);
    bool ConvertFromUtf16(const DataBuffer& bytes, DataBuffer& out);
    bool ConvertToUnicode(const DataBuffer& bytes, XString& out);
    bool ConvertToUtf16(const DataBuffer& bytes, DataBuffer& out);
    bool LowerCase(const XString& text, XString& out) const;
    bool ReadFile(const XString& path, DataBuffer& out);
    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    void SetErrorBytes(const DataBuffer& bytes);
    void SetErrorString(const XString& text, const XString& charset);
    bool UpperCase(const XString& text, XString& out) const;
    bool UrlDecodeStr(const XString& text, XString& out) const;
    bool VerifyData(const XString& charset, const DataBuffer& bytes);
    bool VerifyFile(const XString& charset, const XString& path);
    bool WriteFile(const XString& path, const DataBuffer& bytes);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

    // HTML
    bool ConvertHtml(const DataBuffer& html, DataBuffer& out);
    bool ConvertHtmlFile(const XString& inPath, const XString& outPath);
    bool EntityEncodeDec(const XString& text, XString& out) const;
    bool EntityEncodeHex(const XString& text, XString& out) const;
    bool GetHtmlCharset(const DataBuffer& html, XString& out);
    bool GetHtmlFileCharset(const XString& path, XString& out);
    bool HtmlDecodeToStr(const XString& text, XString& out);
    bool HtmlEntityDecode(const DataBuffer& html, DataBuffer& out);
    bool HtmlEntityDecodeFile(const XString& inPath, const XString& outPath);

private:
    // A charset as it was set; one that nobody knows changes nothing.
    struct Choice {
        StringBuffer name{"utf-8"};
        int codePage = 65001;
        void get(const ClsCharset& owner, XString& out) const;
        void put(ClsCharset& owner, const XString& charset);
    };

    void setupConverter(EncodingConvert& convert) const;
    bool fromCharsetIsByteText() const;
    void saveInput(const DataBuffer& bytes);
    void saveOutput(const DataBuffer& bytes);
    bool convertFromUtf16(const DataBuffer& bytes, DataBuffer& out, LogBase& log);
    bool convertToUtf16(const DataBuffer& bytes, DataBuffer& out, LogBase& log);
    bool convertFile(const XString& inPath, const XString& outPath, bool withPreamble, LogBase& log);
    bool convertLargeFile(const XString& inPath, const XString& outPath, bool withPreamble, LogBase& log);
    bool writeConverted(const XString& path, bool withPreamble, DataBuffer& bytes, LogBase& log);
    bool conforms(const XString& charset, const DataBuffer& bytes, LogBase& log);
    static void decodeEntities(StringBuffer& utf8, int toCodePage, DataBuffer& out, LogBase& log);

    Choice m_from, m_to;
    DataBuffer m_lastInput, m_lastOutput, m_errorBytes;
    int m_altToCodePage = 0;
    std::atomic<int> m_errorAction{0};
    std::atomic<bool> m_saveLast{false};
};

}  // namespace quarvel
