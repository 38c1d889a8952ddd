#include "api/Charset.h"
#include "core/MethodFrame.h"
#include "io/FileSys.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

// The members of Charset that know of HTML.

namespace quarvel {

bool ClsCharset::ConvertHtml(const DataBuffer& html, DataBuffer& out) {
    MethodFrame frame(*this, "ConvertHtml");
    frame.log().LogDataSb("toCharset", m_to.name);
    out.clear();
    out.appendDb(html);
    if (out.isUtf16LeLatin1()) out.dropOddBytes();
    saveInput(out);
    StringBuffer fromCharset;
    _qvHtmlHelp::convertHtml(out, m_to.name, m_from.name, fromCharset, frame.log());
    saveOutput(out);
    return frame.finish(true);
}

bool ClsCharset::ConvertHtmlFile(const XString& inPath, const XString& outPath) {
    MethodFrame frame(*this, "ConvertHtmlFile");
    _qvLogger& log = frame.log();
    log.LogDataX("inFilename", inPath);
    log.LogDataX("outFilename", outPath);
    DataBuffer html;
    if (!html.loadFileUtf8(inPath, log)) {
        log.LogError("Failed to load input file");
        return false;
    }
    if (html.isEmpty()) {
        log.LogError("HTML file is empty.");
        log.LogDataX("html_file", inPath);
        return false;
    }
    if (html.isUtf16LeLatin1()) html.dropOddBytes();
    saveInput(html);
    log.LogDataSb("toCharset", m_to.name);
    StringBuffer fromCharset;
    _qvHtmlHelp::convertHtml(html, m_to.name, m_from.name, fromCharset, log);
    log.LogDataSb("fromCharset", fromCharset);
    saveOutput(html);
    if (FileSys::writeFileDb(outPath, html, log)) return frame.finish(true);
    log.LogDataX("filename", outPath);
    log.LogError("Failed to write output file");
    return false;
}

bool ClsCharset::GetHtmlCharset(const DataBuffer& html, XString& out) {
    MethodFrame frame(*this, "GetHtmlCharset");
    StringBuffer text(html.text()), name;
    text.replaceChar(0, ' ');
    _qvHtmlHelp::getCharset(text, name);
    out.takeUtf8Sb(name);
    return !out.isEmpty();
}

bool ClsCharset::GetHtmlFileCharset(const XString& path, XString& out) {
    MethodFrame frame(*this, "GetHtmlFileCharset");
    DataBuffer html;
    if (!html.loadFileUtf8(path, frame.log())) {
        frame.log().LogError("Failed to read HTML file");
        return false;
    }
    StringBuffer text(html.text()), name;
    text.replaceChar(0, ' ');
    _qvHtmlHelp::getCharset(text, name);
    frame.log().LogDataSb("charset", name);
    out.takeUtf8Sb(name);
    return !out.isEmpty();
}

void ClsCharset::decodeEntities(StringBuffer& utf8, int toCodePage, DataBuffer& out, LogBase& log) {
    utf8.decodeHtmlEntities();
    EncodingConvert convert;
    convert.setErrorAction(EncodingConvert::writeReference);  // what the charset lacks stays a reference
    convert.EncConvert(codepage::utf8, toCodePage, utf8.getString(), utf8.getSize(), out, log);
}

bool ClsCharset::HtmlDecodeToStr(const XString& text, XString& out) {
    MethodFrame frame(*this, "HtmlDecodeToStr");
    StringBuffer decoded(text);
    decoded.decodeHtmlEntities();
    out.takeUtf8Sb(decoded);
    return frame.finish(true);
}

bool ClsCharset::HtmlEntityDecode(const DataBuffer& html, DataBuffer& out) {
    MethodFrame frame(*this, "HtmlEntityDecode");
    DataBuffer input;
    input.appendDb(html);
    if (fromCharsetIsByteText() && input.isUtf16LeLatin1()) input.dropOddBytes();
    saveInput(input);
    StringBuffer text(input.text());
    text.convertEncoding(m_from.codePage, codepage::utf8, &frame.log());
    decodeEntities(text, m_to.codePage, out, frame.log());
    saveOutput(out);
    return frame.finish(true);
}

bool ClsCharset::HtmlEntityDecodeFile(const XString& inPath, const XString& outPath) {
    MethodFrame frame(*this, "HtmlEntityDecodeFile");
    _qvLogger& log = frame.log();
    if (bool known; FileSys::fileSize64(inPath, known, log), !known) {
        log.LogError("Failed to get file size.");
        return frame.finish(false);
    }
    log.LogDataLong("toCodePage", m_to.codePage);
    DataBuffer html, out;
    if (!html.loadFileUtf8(inPath, log)) {
        log.LogError("Failed to load input file");
        return frame.finish(false);
    }
    saveInput(html);
    StringBuffer text(html.text()), name;
    _qvHtmlHelp::getCharset(text, name);
    int codePage = m_from.codePage;
    if (name.isEmpty()) {
        log.LogInfo("No charset META tag found in HTML. Using FromCharset");
        log.LogDataLong("fromCodePage", codePage);
    } else {
        log.LogDataSb("HtmlCharset", name);
        _qvCharset charset;
        charset.setByName(name);
        codePage = charset.getCodePage();
    }
    text.convertEncoding(codePage, codepage::utf8, &log);
    decodeEntities(text, m_to.codePage, out, log);
    saveOutput(out);
    return frame.finish(writeConverted(outPath, true, out, log));
}

static void encodeCharacters(const XString& text, const char* format, XString& out) {
    StringBuffer encoded;
    char reference[16];
    for (char32_t c : text.getUtf32()) {
        if (c < 128)
            encoded.appendChar(uint8_t(c));
        else
            encoded.append({reference, size_t(std::snprintf(reference, sizeof reference, format, unsigned(c)))});
    }
    out.takeUtf8Sb(encoded);
}

bool ClsCharset::EntityEncodeDec(const XString& text, XString& out) const {
    encodeCharacters(text, "&#%u;", out);
    return true;
}

bool ClsCharset::EntityEncodeHex(const XString& text, XString& out) const {
    encodeCharacters(text, "&#x%x;", out);
    return true;
}

}  // namespace quarvel
