#include "mail/imap/MimeAsText.h"

#include "core/LogBase.h"
#include "text/CharsetNames.h"
#include "text/EncodingConvert.h"

namespace quarvel {

static StringBuffer charsetOf(std::string_view mime) {
    constexpr size_t searched = 20000;
    constexpr std::string_view parameter = "charset=";
    const size_t at = mime.find(parameter);
    if (at == mime.npos || mime.substr(0, searched).find("Content-Transfer-Encoding: 8bit") == mime.npos) return {};
    const std::string_view rest = mime.substr(at + parameter.size());
    return StringBuffer(rest.substr(0, rest.find_first_of("; \t\r\n")));
}

void mimeToText(const DataBuffer& mime, XString& out, LogBase& log) {
    const StringBuffer charset = charsetOf(mime.text());
    out.clear();
    if (!charset.isEmpty()) {
        log.LogDataSb("sbCharset", charset);
        if (out.appendFromCharsetDb(mime, charset, &log)) return;
        out.clear();
    }
    out.appendUtf8(mime.text());
}

DataBuffer textToMime(const XString& text, LogBase& log) {
    DataBuffer utf8, converted;
    utf8.append(text.getUtf8(), text.getSizeUtf8());
    if (text.getUtf8Sb().is7bit()) return utf8;
    StringBuffer charset = charsetOf(utf8.text());
    charset.removeCharOccurrences('"');
    const int codePage = charset.isEmpty() ? 0 : charsetNameToCodePageStr(charset);
    if (!codePage || !EncodingConvert::convertWithoutLoss(codePage, text, converted)) return utf8;
    // Characters may have moved the field by which the charset counts.
    XString read;
    mimeToText(converted, read, log);
    if (read.equalsX(text)) utf8.takeDb(converted);
    return utf8;
}

}  // namespace quarvel
