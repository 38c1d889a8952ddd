// How a request goes out: its body is made, then head and body are sent, and all of it once more where the connection
// proves closed.

#include <optional>

#include "compress/AnyCodec.h"
#include "core/AccountingPause.h"
#include "crypto/hash/HashDispatch.h"
#include "http/engine/EarlyAnswer.h"
#include "http/rest/ContentWriter.h"
#include "http/rest/RestContent.h"
#include "http/rest/RestExchange.h"
#include "http/rest/RestReader.h"
#include "http/rest/RestSigner.h"
#include "io/DataSource.h"

namespace quarvel {
namespace {

constexpr uint32_t shortWaitMs = 100;

// A field that a request has for its own sake: what the caller had there comes back.
class LentField {
public:
    LentField(MimeHeader& header, const char* name) : m_header(header), m_name(name) {
        m_had = header.getMimeFieldUtf8(name, m_value);
    }
    ~LentField() {
        LogNull log;
        if (m_had)
            m_header.replaceMimeFieldUtf8(m_name, m_value, log);
        else
            m_header.removeMimeField(m_name, true);
    }
    LentField(const LentField&) = delete;
    LentField& operator=(const LentField&) = delete;

private:
    MimeHeader& m_header;
    const char* const m_name;
    StringBuffer m_value;
    bool m_had;
};

// Reads a stream piece by piece, compressed if wanted: to its end, or this many bytes. Without a limit its end is the
// end; else it is a failure to end earlier.
class StreamPieces {
public:
    StreamPieces(RestStream& stream, TextView compression, uint64_t limit, uint32_t timeoutMs)
        : m_stream(stream), m_left(limit), m_hasLimit(limit != noLimit), m_timeoutMs(timeoutMs) {
        m_compresses = !compression.empty();
        m_codec.algorithm = compression.view() == "gzip" ? QuarvelCompress::gzip : QuarvelCompress::zlib;
    }
    ~StreamPieces() { m_stream.end(); }

    static constexpr uint64_t noLimit = UINT64_MAX;
    bool isAtEnd() const { return m_end || m_left == 0; }
    // Replaces the output.
    bool next(DataBuffer& out, const SocketParams& io, LogBase& log) {
        out.clear();
        DataBuffer& read = m_compresses ? m_read : out;
        read.clear();
        if (!m_stream.source().readSourceToDb(read, m_end, io, 0, m_timeoutMs, log)) return false;
        if (!m_end && read.isEmpty()) return fail(log, "Received 0 size chunk before end-of-stream.");
        if (m_hasLimit) {
            read.shorten(read.getSize() - size_t(std::min<uint64_t>(m_left, read.getSize())));
            m_left -= read.getSize();
            if (m_end && m_left) return fail(log, "The stream ended before its announced length.");
        }
        if (!m_compresses) return true;
        const bool isFirst = std::exchange(m_isFirst, false);
        return (isFirst ? m_codec.beginCompress(read, out, io, log) : m_codec.moreCompress(read, out, io, log)) &&
               (!m_end || m_codec.endCompress(out, io, log));
    }

private:
    RestStream& m_stream;
    uint64_t m_left;
    const bool m_hasLimit;
    const uint32_t m_timeoutMs;
    bool m_compresses, m_isFirst = true, m_end = false;
    QuarvelCompress m_codec;
    DataBuffer m_read;
};

}  // namespace

RestExchange::Outcome RestExchange::failToSend(TextView reason, const SocketParams& io, LogBase& log) {
    io.logSocketResults("restRequest", log);
    const bool isClosed = io.found.closed || io.found.fatal || io.found.closeNotify;
    const bool isLost = isClosed && !io.found.timedOut && !io.found.aborted;
    m_connection.close(shortWaitMs, io, log);
    log.LogError(reason);
    return isLost ? Outcome::lost : Outcome::failed;
}

bool RestExchange::sendRequest(TextView verb, TextView path, const RestBody& body, const SocketParams& io,
                               LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    Outcome outcome = sendOnce(verb, path, body, false, io, log);
    if (outcome == Outcome::lost && mayRepeat()) {
        LogContextExitor context(log, "retryWithNewConnection" + std::to_string(m_repeatNumber));
        outcome = sendOnce(verb, path, body, true, io, log);
    }
    return outcome == Outcome::done;
}

RestExchange::Outcome RestExchange::sendOnce(TextView verb, TextView path, const RestBody& body, bool again,
                                             const SocketParams& io, LogBase& log) {
    if (debugMode)
        log.LogInfo("In REST debug mode.  No need to actually connect to a server...");
    else if (!m_connection.checkEstablishConnection(connectionSettings, idleTimeoutMs, io, log))
        return (log.LogError("Unable to establish connection."), Outcome::failed);

    m_sent.change([](Sent& sent) { sent.captured.clear(); });
    if (!setHostHeader(log)) return Outcome::failed;
    MimeHeader& header = request.header;
    StringBuffer upperVerb(verb);
    if (body.kind == RestBody::none) upperVerb.toUpperCase();
    m_isHead = upperVerb.equalsNoCase("HEAD");
    RestHead head{upperVerb, path, header, request.queryParams};
    const RestEndpoint to = destination();
    head.host = to.host;
    head.port = to.port;
    head.tls = to.tls;
    head.isPrivate = head.tls || debugMode;
    // The parameters of a form are its body, which a signature in them changes.
    if (body.kind == RestBody::form)
        header.replaceMimeFieldUtf8("Content-Type", "application/x-www-form-urlencoded", log);
    if (signer && !signer->signParams(head, log)) return Outcome::failed;

    const RestService service = signer ? signer->service() : RestService{};
    RestContent content;
    if (!makeContent(body, again, service, content, io, log)) return Outcome::failed;
    makeDigest(service, content);
    head.bodyDigest = content.digest;
    head.bodyLength = content.isInChunks() ? 0 : content.size();

    LogContextExitor context(log, rulesOf(content.form).context);
    constexpr uint64_t largeUpload = 10 << 20;
    std::optional<LentField> lentLength, lentCoding, lentExpect;
    if (content.isInChunks()) {
        lentCoding.emplace(header, "Transfer-Encoding");
        header.replaceMimeFieldUtf8("Transfer-Encoding", "chunked", log);
    } else if (content.form != RestForm::none) {
        if (content.form == RestForm::stream) lentLength.emplace(header, "Content-Length");
        header.replaceMimeFieldUtf8("Content-Length", std::to_string(head.bodyLength), log);
        if (content.form == RestForm::bytes && service.signsBody && head.bodyLength >= largeUpload) {
            lentExpect.emplace(header, "Expect");
            header.replaceMimeFieldUtf8("Expect", "100-continue", log);
        }
    }
    // The percentages of a full request follow its answer, unless told otherwise.
    const AccountingPause pause(io.monitor(), m_isFull && !percentDoneOnSend);
    m_repeatNumber = rulesOf(content.form).firstRepeat;
    StringBuffer text;
    if (!makeHead(head, content, service, text, io, log)) return Outcome::failed;
    if (content.form != RestForm::none && asksToContinue(log)) {
        Outcome outcome = sendContent(text, {}, io, log);
        ++m_repeatNumber;
        if (outcome == Outcome::done) outcome = waitForContinue(io, log);
        if (outcome != Outcome::done) return outcome;
        ++m_repeatNumber;
        text.clear();
    }
    return sendContent(text, content, io, log);
}

// Making bodies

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
            if (log.isVerbose() && !isConfidential) log.LogDataSb("requestBody", text);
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
    StreamPieces pieces(stream, compression, StreamPieces::noLimit, idleTimeoutMs);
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

// Sending bodies

bool RestExchange::asksToContinue(LogBase& log) const {
    StringBuffer expected;
    if (debugMode || !request.header.getMimeFieldUtf8("Expect", expected)) return false;
    expected.trim();
    if (expected.equalsNoCase("100-continue")) return true;
    log.LogInfo("Unusual Expect header.");
    log.LogDataSb("expectHeaderValue", expected);
    return false;
}

RestExchange::Outcome RestExchange::waitForContinue(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readExpect100Continue");
    const Outcome outcome = readAnswerHeader(true, io, log);
    if (outcome != Outcome::done) return outcome;
    const int code = status();
    log.LogDataLong("responseStatusCode", code);
    if (code == 100) {
        m_connection.due = RestConnection::Due::answer;
        return Outcome::done;
    }
    m_connection.isCutShort = true;  // the server may still wait for the body
    DataBuffer body;
    XString text;
    if (!readResponseBody(body, io, log))
        log.LogError("Failed to read Expect-100 response body.");
    else if (!isConfidential && bodyToText(body, text, log) && !text.isEmpty())
        log.LogDataMax("expect100responseBody", text, 4000);
    return Outcome::failed;
}

bool RestExchange::writeContent(const RestContent& content, ContentWriter& writer, const SocketParams& io,
                                LogBase& log) const {
    DataBuffer bytes;
    for (const RestContent::Piece& piece : content.pieces) {
        if (!piece.stream) {
            if (!writer.write(piece.bytes())) return false;
            continue;
        }
        if (!writer.flush()) return false;
        const bool inChunks = content.isInChunks();
        StreamPieces pieces(*piece.stream, inChunks ? TextView(piece.compression) : TextView(),
                            inChunks ? StreamPieces::noLimit : piece.streamSize, idleTimeoutMs);
        // Each goes out at once: what feeds the stream may be slow.
        while (!pieces.isAtEnd())
            if (!pieces.next(bytes, io, log) || !writer.write(std::as_const(bytes).bytes()) || !writer.flush())
                return false;
    }
    return true;
}

// The head goes out together with what fits behind it.
RestExchange::Outcome RestExchange::sendContent(TextView head, const RestContent& content, const SocketParams& io,
                                                LogBase& log) {
    if (debugMode) {
        DataBuffer captured;
        OutputDataBuffer capture(captured);
        ContentWriter writer(head, capture, content.isInChunks(), io, log);
        const bool written = writeContent(content, writer, io, log) && writer.finish();
        m_sent.change([&](Sent& sent) { sent.captured.appendDb(captured); });
        return written ? Outcome::done : Outcome::failed;
    }
    const Ref<Socket2> to = connection();
    if (!to) return (log.LogError("No socket connection object."), Outcome::failed);
    m_connection.due = RestConnection::Due::answer;
    EarlyAnswer early(io);
    ContentWriter writer(head, to->output(), content.isInChunks(), io, log);
    const bool sent = writeContent(content, writer, io, log) && writer.finish();
    const bool hasAnswer = early.handOver(*to);
    if (sent) return Outcome::done;
    if (hasAnswer) {
        log.LogInfo("The server has answered before it had the whole request.");
        m_connection.isCutShort = true;
        return Outcome::done;
    }
    return failToSend(writer.hasSent() ? "Failed to send request body." : "Failed to send request header.", io, log);
}

}  // namespace quarvel
