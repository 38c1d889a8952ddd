// What a request's body is made of.

#include "crypto/hash/HashDispatch.h"
#include "http/rest/RestContent.h"
#include "http/rest/RestExchange.h"
#include "http/rest/RestSigner.h"
#include "http/rest/StreamPieces.h"
#include "text/UrlObject.h"

namespace quarvel {
namespace {

void logReadableBody(const MimeHeader& header, const DataBuffer& body, LogBase& log) {
    constexpr size_t most = 8192;
    StringBuffer type;
    header.getMimeFieldUtf8("Content-Type", type);
    if (!type.containsNoCase("json") && !type.containsNoCase("xml")) return;
    if (body.getSize() > most) log.LogInfo("Logging 1st 8K of request body in QP encoding...");
    log.LogDataQP("requestBody", body.getData(), std::min(body.getSize(), most));
}

}  // namespace

bool RestExchange::makeContent(const RestBody& body, bool again, const RestService& service, RestContent& content,
                               const SocketParams& io, LogBase& log) {
    const MimeHeader& header = request.header;
    DataBuffer bytes;
    content.form = RestForm::bytes;
    switch (body.kind) {
        case RestBody::none:
            content.form = RestForm::none;
            return true;
        case RestBody::form: {
            content.form = RestForm::form;
            StringBuffer text;
            genFormUrlEncodedBody(header, request.queryParams, encodesPercent, text, log);
            if (log.isVerbose() && !isConfidential)
                log.LogData("requestBody", QuarvelUrl::forLog("?" + std::string(text.view())).substr(1));
            bytes.takeSb(text);
            content.addBytes(std::move(bytes));
            return true;
        }
        case RestBody::multipart:
            return makeMultipart(again, content, log);
        case RestBody::stream:
            return body.source->begin(again, log) && makeStream(*body.source, service, content, io, log);
        case RestBody::text:
            if (!textBodyToBinary(header, *body.content, bytes, log)) return false;
            break;
        case RestBody::bytes:
            bytes.borrowData(body.data);
    }
    if (log.isVerbose() && !isConfidential) logReadableBody(header, bytes, log);
    if (!compressBody(header, bytes, log) || !encodeBody(header, bytes, log)) return false;
    content.addBytes(std::move(bytes));
    return true;
}

bool RestExchange::makeMultipart(bool again, RestContent& content, LogBase& log) {
    MimeHeader& header = request.header;
    StringBuffer type;
    header.getMimeFieldUtf8("Content-Type", type);
    if (request.parts.empty()) return fail(log, "No request sub-parts exist.");
    if (!type.beginsWithNoCase("multipart")) header.replaceMimeFieldUtf8("Content-Type", "multipart/form-data", log);
    {
        LogContextExitor context(log, "renderMultipartBody");
        if (!content.addParts(header, request.parts, {again, allowHeaderFolding}, log))
            return fail(log, "Failed to render multipart body.");
    }
    if (log.isVerbose() && !isConfidential) content.writeTranscript();
    bool hasStream = false, isOpen = false;
    for (const RestContent::Piece& piece : content.pieces) {
        if (!piece.stream) continue;
        hasStream = true;
        isOpen |= piece.stream->length() < 0;
    }
    if (hasStream) {
        if (log.isVerbose()) log.LogInfo("Has streaming body...");
        content.form = isOpen ? RestForm::multipartInChunks : RestForm::multipart;
        return true;
    }
    // One whole, to which the request's own encodings apply
    content.join();
    content.isJoinedMultipart = true;
    DataBuffer all;
    all.borrowData(content.pieces.front().bytes());
    const auto joined = content.pieces.front().owned;
    if (!compressBody(header, all, log) || !encodeBody(header, all, log)) return false;
    if (!all.isBorrowed()) {
        content.pieces.clear();
        content.addBytes(std::move(all));
    }
    return true;
}

// With its length, in chunks, or read into memory first: that is the way where a length must be known and is not, and
// where the service wants a digest of all.
bool RestExchange::makeStream(RestStream& stream, const RestService& service, RestContent& content,
                              const SocketParams& io, LogBase& log) {
    const int64_t length = stream.length();
    StringBuffer compression;
    getBodyCompression(request.header, compression, log);
    RestContent::Piece piece;
    piece.stream = &stream;
    piece.streamSize = uint64_t(std::max<int64_t>(length, 0));
    if (!service.knownDigest.isEmpty()) {
        log.LogInfo("Sending AWS request streaming with  precomputed SHA-256");
        log.LogDataInt64("streamSize", length);
        if (length < 0) {
            log.LogDataInt64("szStream", length);
            return fail(log, "The size of the stream cannot be less than 0.");
        }
        content.form = RestForm::stream;
    } else if (!service.signsBody) {
        if (!streamNonChunked && !service.wantsLength && !endpoint().host.containsNoCase("dropbox")) {
            content.form = RestForm::streamInChunks;
            piece.compression = compression;
        } else if (length > 0 && compression.isEmpty()) {
            content.form = RestForm::stream;
        }
    }
    if (content.form != RestForm::bytes) {
        content.pieces.push_back(std::move(piece));
        return true;
    }
    LogContextExitor context(log, "streamToDataBuffer");
    if (log.isVerbose()) log.LogInfo("Streaming to memory...");
    DataBuffer all, bytes;
    StreamPieces pieces(stream, compression, StreamPieces::toItsEnd, idleTimeoutMs);
    while (!pieces.isAtEnd()) {
        if (!pieces.next(bytes, io, log)) return false;
        all.appendDb(bytes);
    }
    log.LogDataInt64("bodySize", int64_t(all.getSize()));
    content.addBytes(std::move(all));
    return true;
}

void RestExchange::makeDigest(const RestService& service, RestContent& content) const {
    using Digest = RestService::Digest;
    const bool isWhole = content.form == RestForm::bytes || content.form == RestForm::form;
    if (service.digest == Digest::none || !(isWhole || content.form == RestForm::stream)) return;
    if (!service.knownDigest.isEmpty() || !isWhole) {
        content.digest = service.knownDigest;
        return;
    }
    DataBuffer digest;
    const auto bytes = content.pieces.front().bytes();
    const bool isMd5 = service.digest == Digest::md5;
    doHashToDb(bytes.data(), bytes.size(), digest, isMd5 ? HashId::md5 : HashId::sha256);
    digest.encodeDB(isMd5 ? "base64" : "hex_lower", content.digest);
}

}  // namespace quarvel
