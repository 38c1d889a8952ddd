#include "http/engine/HttpAnswerText.h"

#include <algorithm>

#include "compress/GzipStream.h"
#include "core/Ascii.h"
#include "core/LogBase.h"
#include "header/FileTypes.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpDownload.h"
#include "http/engine/HttpResult.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {
namespace {

enum class Kind { binary, text, html, xml, json };

Kind kindOf(const HttpResponseHeader& header, const DataBuffer& body) {
    StringBuffer type;
    header.getField("Content-Type", type);
    if (type.isEmpty()) {
        const std::string_view start = body.text().substr(0, 1024);
        if (start.find("<?xml") != start.npos) return Kind::xml;
        return findIgnoringCase(start, "<!doctype html") != start.npos ? Kind::html : Kind::binary;
    }
    const bool hasSuffix = type.containsNoCase("+xml") || type.containsNoCase("+json");
    if (!isTextContentType(type) && !hasSuffix) return Kind::binary;
    return type.containsNoCase("html")   ? Kind::html
           : type.containsNoCase("xml")  ? Kind::xml
           : type.containsNoCase("json") ? Kind::json
                                         : Kind::text;
}

// What the document says of itself.
void charsetInside(Kind kind, const DataBuffer& body, StringBuffer& out, LogBase& log) {
    if (kind == Kind::html) _qvHtmlHelp::getCharset(body.text(), out);
    if (kind == Kind::xml) body.getXmlCharset(out);
    if (!out.isEmpty()) log.LogDataSb(kind == Kind::html ? "htmlCharset" : "xmlCharset", out);
}

}  // namespace

bool checkUngzipResponse(const HttpResponseHeader& header, DataBuffer& body, const HttpControl& options,
                         ProgressMonitor* monitor, LogBase& log) {
    if (body.getSize() < 11 || !body.beginsWith("\x1F\x8B", 2)) return true;
    const bool isPacked = header.fieldMatches("content-encoding", "*gzip*") ||
                          (options.opensPackedFiles && header.fieldMatches("content-type", "*gzip*"));
    if (!isPacked) return true;
    LogContextExitor context(log, "checkUngzipResponse");
    log.LogInfo("decompressing GZIP response...");
    if (monitor) monitor->progressInfo("HttpInfo", "UnGzipping response data");
    DataBuffer inflated;
    const uint64_t most = options.maxResponseSize ? options.maxResponseSize : options.mostInMemory;
    HttpMemoryTarget target(inflated, std::min(most, options.mostInMemory));
    _qvOutput& output = *target.begin(header, log);
    GzipDecoder decoder;
    auto rest = std::as_const(body).bytes();
    if (!decoder.decode(rest, output, monitor, log) || !decoder.isIntact())
        return fail(log, "Failed to ungzip response data.");
    if (monitor) monitor->progressInfoInt("UnGzippedLength", int64_t(inflated.getSize()));
    body.takeDb(inflated);
    return true;
}

void ungzipBeginning(const HttpResponseHeader& header, DataBuffer& body, size_t most) {
    if (!body.beginsWith("\x1F\x8B", 2) || !header.fieldMatches("content-encoding", "*gzip*")) return;
    LogNull quiet;
    DataBuffer inflated;
    HttpMemoryTarget target(inflated, most, HttpMemoryTarget::Longer::isCut);
    GzipDecoder decoder;
    auto rest = std::as_const(body).bytes();
    // It ends where it was cut.
    if (!decoder.decode(rest, *target.begin(header, quiet), nullptr, quiet)) quiet.LogError("The rest is damaged.");
    body.takeDb(inflated);
    if (decoder.isDamaged()) body.clear();
}

void convertResponseBodyToUtf8(const HttpResponseHeader& header, DataBuffer& body, StringBuffer& out, LogBase& log) {
    out.clear();
    if (body.isEmpty()) return;
    LogContextExitor context(log, "convertResponseBodyToUtf8");
    if (log.isVerbose()) {
        log.LogDataInt64("responseBodySize", int64_t(body.getSize()));
        log.LogInfo("Logging up to 2048 bytes of the response in quoted-printable format:");
        log.LogDataQP("responseQP", body.getData(), std::min<size_t>(body.getSize(), 2048));
    }
    const Kind kind = kindOf(header, body);
    StringBuffer charset;
    if (kind == Kind::binary) {
        log.LogError("HTTP response body was binary (not text)");
    } else {
        header.getCharset(charset);
        if (!charset.isEmpty()) log.LogDataSb("responseHdrCharset", charset);
        if (charset.isEmpty() && kind == Kind::json) charset.setString("utf-8");
        if (charset.isEmpty() && !body.is7bit()) charsetInside(kind, body, charset, log);
        if (body.beginsWith("\xEF\xBB\xBF", 3)) {
            log.LogInfo("Response begins with utf-8 preamble.");
            charset.setString("utf-8");
        }
        _qvCharset named;
        DataBuffer converted;
        const bool isKnown = !charset.isEmpty() && named.setByName(charset);
        if (!isKnown) {
            if (!body.is7bit())
                EncodingConvert().convertFromAnsi(codepage::utf8, body.getData(), body.getSize(), converted, log);
        } else if (named.getCodePage() != codepage::utf8 && named.getCodePage() != codepage::ascii) {
            log.LogInfo("Converting to utf-8 charset.");
            log.LogDataLong("fromCodePage", named.getCodePage());
            const int codePage = named.getCodePage();
            if (codePage != codepage::utf16 && codePage != codepage::utf16BE && codePage != codepage::utf32 &&
                codePage != codepage::utf32BE)
                body.replaceChar(0, ' ');  // the conversion would drop them
            EncodingConvert().EncConvert(named.getCodePage(), codepage::utf8, body.getData(), body.getSize(), converted,
                                         log);
        }
        if (!converted.isEmpty()) body.takeDb(converted);
    }
    if (body.beginsWith("\xEF\xBB\xBF", 3)) body.removeHead(3);
    body.replaceChar(0, ' ');
    out.takeDataBuffer(body);
}

}  // namespace quarvel
