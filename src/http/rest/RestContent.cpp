#include "http/rest/RestContent.h"

#include "compress/Deflate.h"
#include "compress/GzipStream.h"
#include "core/Ascii.h"
#include "core/LogBase.h"
#include "net/names/ServiceHosts.h"
#include "text/CharsetChoice.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

void getLowerField(const MimeHeader& header, TextView name, StringBuffer& out) {
    out.clear();
    header.getMimeFieldUtf8(name, out);
    out.trim();
    out.toLowerCase();
}

// The code page of a charset that is not UTF-8; 0 for UTF-8, for no charset and for an unknown one.
int otherCodePage(const StringBuffer& charset) {
    _qvCharset named;
    if (charset.isEmpty() || charset.equalsNoCase("utf-8") || !named.setByName(charset)) return 0;
    return named.getCodePage() == codepage::utf8 ? 0 : named.getCodePage();
}

void getCharsetParameter(const MimeHeader& header, StringBuffer& out, LogBase& log) {
    header.getSubFieldUtf8("Content-Type", "charset", out);
    out.trim();
    if (log.isVerbose() && !out.isEmpty()) log.LogDataSb("charsetFromContentType", out);
}

// "%41" may be what a caller has encoded; a "%" alone is one.
void encodePercents(StringBuffer& value, bool all) {
    const StringBuffer plain(value);
    const auto text = plain.view();
    const auto isDigitAt = [&](size_t at) { return at < text.size() && hexValue(uint8_t(text[at])) >= 0; };
    value.clear();
    for (size_t i = 0; i < text.size(); ++i) {
        value.appendChar(uint8_t(text[i]));
        if (text[i] == '%' && (all || !isDigitAt(i + 1) || !isDigitAt(i + 2))) value.append("25");
    }
}

bool isMwsHost(const MimeHeader& header) {
    StringBuffer host, prefix;
    header.getMimeFieldUtf8("Host", host);
    for (ServiceHost service : {ServiceHost::mwsNorthAmerica, ServiceHost::mwsEurope}) {
        serviceHost(service, prefix);
        if (!prefix.isEmpty() && host.beginsWithNoCase(prefix)) return true;
    }
    return false;
}

constexpr MimeHeader::SkippedFields ofParts = {.contentLength = true, .expect = true, .transferEncoding = true};

}  // namespace

const RestFormRules& rulesOf(RestForm form) {
    using Skipped = MimeHeader::SkippedFields;
    // Skipped are: Content-Type, Content-Length, Expect, Transfer-, Content-, Content-Transfer-Encoding.
    static constexpr RestFormRules rules[] = {
        {"sendReqNoBody", 40, Skipped{false, true, true, true, true, true}},
        {"sendReqBody", 12, Skipped{false, false, false, true, false, false}},
        {"sendReqFormUrlEncoded", 15, Skipped{false, false, false, true, true, true}},
        {"sendMultipartNonChunked", 30, Skipped{false, false, false, true, true, true}},
        {"sendMultipartChunked", 20, Skipped{false, true, false, false, false, false}},
        {"sendReqStreamNonChunked", 9, Skipped{false, false, false, true, true, true}},
        {"sendReqStreamBody", 6, Skipped{false, true, false, false, false, true}},
    };
    return rules[size_t(form)];
}

uint64_t RestContent::size() const {
    uint64_t total = 0;
    for (const Piece& piece : pieces) total += piece.stream ? piece.streamSize : piece.bytes().size();
    return total;
}

void RestContent::addBytes(DataBuffer&& bytes, bool isBody) {
    Piece piece;
    piece.owned = std::make_shared<const DataBuffer>(std::move(bytes));
    piece.isBody = isBody;
    pieces.push_back(std::move(piece));
}

void RestContent::addText(TextView text) {
    DataBuffer bytes;
    bytes.appendStr(text);
    addBytes(std::move(bytes));
}

void RestContent::writeTranscript() {
    for (const Piece& piece : pieces) {
        if (piece.isBody)
            transcript.append("{" + std::to_string(piece.stream ? piece.streamSize : piece.bytes().size()) + " bytes}");
        else
            transcript.append({reinterpret_cast<const char*>(piece.bytes().data()), piece.bytes().size()});
    }
}

void RestContent::join() {
    DataBuffer all;
    all.ensureBuffer(size_t(size()));
    for (const Piece& piece : pieces) all.append(piece.bytes());
    pieces.clear();
    addBytes(std::move(all));
}

bool RestContent::addParts(MimeHeader& header, std::vector<RestPart>& parts, const Writing& how, LogBase& log) {
    StringBuffer boundary;
    if (!header.getAddBoundary(boundary, log)) return fail(log, "Failed to add boundary.");
    if (log.isVerbose()) log.LogDataSb("boundary", boundary);
    const std::string opening = "--" + std::string(boundary.view());
    for (size_t i = 0; i < parts.size(); ++i) {
        if (!parts[i].exists) continue;
        addText(opening + "\r\n");
        if (!addPart(parts[i], how, log)) {
            log.LogError(how.isNested ? "Failed to render sub-part" : "Failed to render part.");
            log.LogDataInt64(how.isNested ? "subPartNum" : "partNum", int64_t(i) + 1);
            return false;
        }
        addText("\r\n");
    }
    addText(opening + "--\r\n");
    return true;
}

bool RestContent::addPart(RestPart& part, const Writing& how, LogBase& log) {
    LogContextExitor context(log, "renderPart");
    StringBuffer type, fields, boundary;
    part.header.getMimeFieldUtf8("Content-Type", type);
    if (log.isVerbose()) log.LogDataSb("contentType", type);
    const bool isMultipart = type.beginsWithNoCase("multipart");
    // It belongs to the type that is written next.
    if (isMultipart && !part.header.getAddBoundary(boundary, log)) return fail(log, "Failed to add boundary.");
    part.header.m_allowHeaderFolding = how.allowFolding;
    part.header.getMimeHeaderHttp2(fields, part.header.getCodePage(), ofParts, log);
    fields.appendCrlf();
    addText(fields);
    if (!isMultipart) return addPartBody(part, how.again, log);
    return addParts(part.header, part.parts, {how.again, how.allowFolding, true}, log);
}

bool RestContent::addPartBody(const RestPart& part, bool again, LogBase& log) {
    if (const auto* stream = std::get_if<std::shared_ptr<RestStream>>(&part.body)) {
        if (log.isVerbose()) log.LogInfo("using the stream body...");
        Piece piece;
        piece.stream = stream->get();
        if (!piece.stream->begin(again, log)) return false;
        getBodyCompression(part.header, piece.compression, log);
        piece.streamSize = uint64_t(std::max<int64_t>(piece.stream->length(), 0));
        piece.isBody = true;
        pieces.push_back(std::move(piece));
        return true;
    }
    DataBuffer body;
    if (const auto* text = std::get_if<std::shared_ptr<const XString>>(&part.body)) {
        if (log.isVerbose()) log.LogInfo("using the text body...");
        if (*text && !textBodyToBinary(part.header, **text, body, log)) return false;
    } else if (const auto& bytes = std::get<std::shared_ptr<const DataBuffer>>(part.body)) {
        if (log.isVerbose()) log.LogInfo("using the binary body...");
        body.borrowData(bytes->bytes());
    }
    if (!compressBody(part.header, body, log) || !encodeBody(part.header, body, log)) return false;
    addBytes(std::move(body), true);
    return true;
}

bool textBodyToBinary(const MimeHeader& header, const XString& text, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "textBodyToBinary");
    out.clear();
    StringBuffer type, charset;
    getLowerField(header, "Content-Type", type);
    getCharsetParameter(header, charset, log);
    if (charset.isEmpty() && !type.contains("json") && type.contains("xml"))
        DataBuffer::findXmlEncodingValue(text, charset);
    if (const int codePage = otherCodePage(charset))
        return text.getConverted(codePage, out) || fail(log, "Failed to convert the request body to its charset.");
    return out.appendStr(text);
}

void genFormUrlEncodedBody(const MimeHeader& header, const _qvParamSet& params, bool encodesPercent, StringBuffer& out,
                           LogBase& log) {
    LogContextExitor context(log, "genFormUrlEncodedBody");
    out.clear();
    const bool isMws = isMwsHost(header);
    if (isMws) log.LogInfo("This is an Amazon MWS request.");
    StringBuffer charset;
    getCharsetParameter(header, charset, log);
    const int codePage = otherCodePage(charset);
    bool isFirst = true;
    for (const StringPair& param : params) {
        const bool isNamed = !param.getKeySb().isEmpty();
        if (isNamed && !isFirst) out.appendChar('&');
        isFirst = false;
        if (!isNamed) continue;
        StringBuffer value(param.getValueSb());
        if (codePage) value.convertEncoding(codepage::utf8, codePage, &log);
        if (!isMws) encodePercents(value, encodesPercent);
        isMws ? value.percentEncodeRfc3986() : value.percentEncodeFormValue();
        out.append3(param.getKeySb(), "=", value);
    }
}

void getBodyCompression(const MimeHeader& header, StringBuffer& out, LogBase& log) {
    getLowerField(header, "Content-Encoding", out);
    if (out.isEmpty() || out.equals("gzip") || out.equals("deflate")) return;
    log.LogDataSb("unhandledContentEncoding", out);
    out.clear();
}

bool compressBody(const MimeHeader& header, DataBuffer& body, LogBase& log) {
    StringBuffer compression;
    getBodyCompression(header, compression, log);
    if (compression.isEmpty()) return true;
    LogContextExitor context(log, "checkCompressBody");
    if (log.isVerbose()) log.LogDataInt64("uncompressedSize", int64_t(body.getSize()));
    DataBuffer packed;
    constexpr int level = 6;
    if (compression.equals("gzip")) {
        if (!gzipDbToDb(body, packed, level, nullptr, log)) return fail(log, "Failed to gzip request body.");
    } else if (!deflateDbToDb(body, packed, DeflateForm::zlib, level, nullptr, log)) {
        return fail(log, "Failed to deflate request body.");
    }
    if (log.isVerbose()) log.LogDataInt64("compressedSize", int64_t(packed.getSize()));
    body = std::move(packed);
    return true;
}

bool encodeBody(const MimeHeader& header, DataBuffer& body, LogBase& log) {
    StringBuffer encoding;
    getLowerField(header, "Content-Transfer-Encoding", encoding);
    if (!encoding.equals("base64") && !encoding.beginsWith("quot")) return true;
    LogContextExitor context(log, "checkEncodeBody");
    if (log.isVerbose()) log.LogDataSb("encoding", encoding);
    StringBuffer encoded;
    if (!body.encodeDB(encoding, encoded)) {
        log.LogDataSb("Content-Transfer-Encoding", encoding);
        return fail(log, "Failed to encode request body.");
    }
    body.takeSb(encoded);
    return true;
}

}  // namespace quarvel
