#include "xml/api/HtmlToXml.h"

#include <map>

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "io/FileSys.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"
#include "xml/TreeNode.h"
#include "xml/html/HtmlBytes.h"
#include "xml/html/HtmlNamespaces.h"

namespace quarvel {

namespace {

// Characters that a charset lacks are written as references. A CDATA section has no such, so there are none then.
void writeReferences(TreeNode& root, int codePage, DataBuffer& out, LogBase& log) {
    for (TreeNode* node = &root; node; node = node->following(root))
        if (node->isCdata() && asciiRun(node->getContentPtr()) < node->getContentLength()) node->setCdata(false);
    StringBuffer xml;
    root.emitXml(false, xml);
    std::map<char32_t, bool> known;
    std::string written;
    for (const char *at = xml.getString(), *end = at + xml.getSize(); at < end;) {
        const char* start = at;
        const char32_t c = nextUtf8(at, end);
        const std::string_view character(start, size_t(at - start));
        if (c >= 0x80) {
            auto [entry, isNew] = known.try_emplace(c);
            DataBuffer converted;
            if (isNew) entry->second = EncodingConvert::convertWithoutLoss(codePage, character, converted);
            if (!entry->second) {
                written.append("&#").append(std::to_string(uint32_t(c))).append(";");
                continue;
            }
        }
        written += character;
    }
    EncodingConvert().EncConvert(codepage::utf8, codePage, written.data(), written.size(), out, log);
}

}  // namespace

bool ClsHtmlToXml::get_DropCustomTags() const {
    CritSecExitor lock(*this);
    return m_parser.dropCustomTags;
}
void ClsHtmlToXml::put_DropCustomTags(bool drop) {
    CritSecExitor lock(*this);
    m_parser.dropCustomTags = drop;
}

void ClsHtmlToXml::get_Html(XString& out) const {
    CritSecExitor lock(*this);
    out.copyFromX(m_html);
}
void ClsHtmlToXml::put_Html(const XString& html) {
    CritSecExitor lock(*this);
    m_html.copyFromX(html);
    m_html.getUtf8SbRw().replaceAllNoCase("<a>", "</a>");  // a common mistake for the end tag
}

int ClsHtmlToXml::get_Nbsp() const {
    CritSecExitor lock(*this);
    return m_nbsp;
}
void ClsHtmlToXml::put_Nbsp(int mode) {
    CritSecExitor lock(*this);
    m_nbsp = mode;
    m_parser.references.nbsp = mode == 0 ? " " : mode == 1 ? "\xC2\xA0" : mode == 2 ? "" : "&nbsp;";
}

void ClsHtmlToXml::get_XmlCharset(XString& out) const {
    CritSecExitor lock(*this);
    out.copyFromX(m_xmlCharset);
}
void ClsHtmlToXml::put_XmlCharset(const XString& charset) {
    CritSecExitor lock(*this);
    m_xmlCharset.copyFromX(charset);
}

void ClsHtmlToXml::DropTagType(const XString& name) {
    CritSecExitor lock(*this);
    m_parser.dropTagType(name);
}
void ClsHtmlToXml::UndropTagType(const XString& name) {
    CritSecExitor lock(*this);
    m_parser.undropTagType(name);
}
void ClsHtmlToXml::DropTextFormattingTags() {
    CritSecExitor lock(*this);
    m_parser.dropTextFormattingTags();
}
void ClsHtmlToXml::UndropTextFormattingTags() {
    CritSecExitor lock(*this);
    m_parser.undropTextFormattingTags();
}

// Conversions

void ClsHtmlToXml::toXml(StringBuffer& out, LogBase& log) const {
    auto document = m_parser.parseHtml(m_html);
    declareMissingPrefixes(document->root());
    StringBuffer charset(m_xmlCharset);
    if (charset.isEmpty()) {
        _qvHtmlHelp::getCharset(m_html, charset);
        charset.trim();
        if (charset.isEmpty() || !charsetNameToCodePageStr(charset)) charset.setString("utf-8");
    }
    log.LogDataSb("charset", charset);
    document->root().setEncoding(charset);
    out.clear();
    document->root().emitXml(false, out);
}

bool ClsHtmlToXml::ToXml(XString& out) {
    MethodFrame frame(*this, "ToXml");
    StringBuffer xml;
    toXml(xml, frame.log());
    return out.takeUtf8Sb(xml);
}

bool ClsHtmlToXml::ToXmlSb(ClsStringBuilder& out) {
    XString xml;
    {
        MethodFrame frame(*this, "ToXmlSb");
        StringBuffer text;
        toXml(text, frame.log());
        xml.takeUtf8Sb(text);
    }
    out.replace(xml);
    return true;
}

bool ClsHtmlToXml::ConvertFile(const XString& inPath, const XString& outPath) {
    MethodFrame frame(*this, "ConvertFile");
    _qvLogger& log = frame.log();
    log.LogDataX("inputFile", inPath);
    log.LogDataX("outputFile", outPath);
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(inPath, log)) return frame.finish(false);
    StringBuffer html, charset;
    decodeHtmlBytes(bytes, m_xmlCharset.getUtf8Sb(), html, charset, log);
    const int source = charsetNameToCodePageStr(charset);
    if (source == codepage::utf16 || source == codepage::utf16BE) m_xmlCharset.setFromUtf8("utf-8");
    if (!m_xmlCharset.isEmpty()) charset.setString(m_xmlCharset);
    const int codePage = charsetNameToCodePageStr(charset);
    if (!codePage) {
        log.LogDataSb("xmlCharset", charset);
        log.LogError("The charset is unknown.");
        return frame.finish(false);
    }

    _qvHtmlParse parser = m_parser;
    parser.namesCodePage = codePage;
    auto document = parser.parseHtml(html);
    declareMissingPrefixes(document->root());
    document->root().setEncoding(charset);
    StringBuffer xml;
    document->root().emitXml(false, xml);
    DataBuffer out;
    if (!EncodingConvert::convertWithoutLoss(codePage, xml, out)) {
        out.clear();
        writeReferences(document->root(), codePage, out, log);
    }
    return frame.finish(FileSys::writeFileDb(outPath, out, log));
}

bool ClsHtmlToXml::SetHtmlBytes(const DataBuffer& html) {
    MethodFrame frame(*this, "SetHtmlBytes");
    StringBuffer charset;
    decodeHtmlBytes(html, {}, m_html.getUtf8SbRw(), charset, frame.log());
    return true;
}

bool ClsHtmlToXml::SetHtmlBd(ClsBinData& html) {
    const DataBuffer bytes = html.copy();
    MethodFrame frame(*this, "SetHtmlBd");
    StringBuffer charset;
    decodeHtmlBytes(bytes, {}, m_html.getUtf8SbRw(), charset, frame.log());
    return true;
}

bool ClsHtmlToXml::SetHtmlFromFile(const XString& path) {
    MethodFrame frame(*this, "SetHtmlFromFile");
    frame.log().LogDataX("filepath", path);
    DataBuffer bytes;
    m_html.clear();
    if (!bytes.loadFileUtf8(path, frame.log())) return frame.finish(false);
    StringBuffer charset;
    decodeHtmlBytes(bytes, {}, m_html.getUtf8SbRw(), charset, frame.log());
    return frame.finish(true);
}

// Files

bool ClsHtmlToXml::ReadFile(const XString& path, DataBuffer& out) {
    MethodFrame frame(*this, "ReadFile");
    if (out.loadFileUtf8(path, frame.log())) return true;
    frame.log().LogError("Failed to read file");
    return false;
}

bool ClsHtmlToXml::WriteFile(const XString& path, const DataBuffer& bytes) {
    MethodFrame frame(*this, "WriteFile");
    return FileSys::writeFileDb(path, bytes, frame.log());
}

bool ClsHtmlToXml::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodFrame frame(*this, "ReadFileToString");
    return frame.finish(out.loadFileCharset(path, charset, frame.log()));
}

bool ClsHtmlToXml::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodFrame frame(*this, "WriteStringToFile");
    return text.writeFile(path, charset, false, &frame.log());
}

}  // namespace quarvel
