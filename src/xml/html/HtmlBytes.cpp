#include "xml/html/HtmlBytes.h"

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {

void decodeHtmlBytes(const DataBuffer& bytes, const StringBuffer& otherCharset, StringBuffer& html,
                     StringBuffer& charset, LogBase& log) {
    html.clear();
    int codePage = bytes.detectObviousCodePage();
    if (codePage > 0) {
        codePageToCharsetName(codePage, charset);
    } else {
        _qvHtmlHelp::getCharset(bytes.text(), charset);
        codePage = charset.isEmpty() ? 0 : charsetNameToCodePageStr(charset);
        if (codePage) {
            log.LogDataSb("detectedCharset", charset);
        } else if (isValidUtf8Text(bytes.text())) {
            charset.setString("utf-8");
            log.LogInfo("No detected charset, assuming utf-8.");
        } else {
            const bool isKnown = !otherCharset.isEmpty() && charsetNameToCodePageStr(otherCharset);
            charset.setString(isKnown ? otherCharset : StringBuffer("windows-1252"));
            log.LogInfo("No detected charset, and no utf-8.");
            log.LogDataSb("assumedCharset", charset);
        }
        codePage = charsetNameToCodePageStr(charset);
    }
    DataBuffer utf8;
    if (codePage == codepage::utf8)
        utf8.appendDb(bytes);
    else
        EncodingConvert().EncConvert(codePage, codepage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
    html.takeDataBuffer(utf8);
    if (html.beginsWith("\xEF\xBB\xBF")) html.removeChunk(0, 3);
}

}  // namespace quarvel
