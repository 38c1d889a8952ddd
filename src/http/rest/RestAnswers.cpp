// How an answer is read: its header, its body in memory or into a sink, and its text.

#include "compress/Deflate.h"
#include "compress/GzipStream.h"
#include "compress/Inflate.h"
#include "core/AccountingPause.h"
#include "core/Ascii.h"
#include "core/Unicode.h"
#include "http/engine/HeaderLog.h"
#include "http/rest/RestContent.h"
#include "http/rest/RestExchange.h"
#include "http/rest/RestReader.h"

namespace quarvel {
namespace {

// A body in memory, however it is framed and however small it came.
class MemoryBody final : public _qvOutput {
public:
    MemoryBody(DataBuffer& target, uint64_t most) : m_target(target), m_most(most) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams&, LogBase& log) override {
        if (count > m_most - std::min<uint64_t>(m_target.getSize(), m_most))
            return fail(log, "Response size is too large to hold entirely in memory.");
        return m_target.append(bytes, count);
    }

private:
    DataBuffer& m_target;
    const uint64_t m_most;
};

bool isCompression(const StringBuffer& coding) { return coding.equals("gzip") || coding.equals("deflate"); }

bool beginsCompressed(const StringBuffer& coding, const DataBuffer& body) {
    if (coding.equals("gzip")) return body.beginsWith("\x1F\x8B", 2);
    const auto bytes = body.bytes();
    constexpr int deflated = 8;
    return bytes.size() > 1 && (bytes[0] & 15) == deflated && (bytes[0] << 8 | bytes[1]) % 31 == 0;
}

// Passes a compressed body on as what it holds.
class Inflating final : public _qvOutput {
public:
    Inflating(TextView compression, _qvOutput& out) : m_isGzip(compression.view() == "gzip"), m_out(out) {}
    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override {
        std::span<const uint8_t> in(static_cast<const uint8_t*>(bytes), count);
        if (m_isGzip) return m_gzip.isEnded() || m_gzip.decode(in, m_out, io, log);
        size_t unconsumed;
        return m_zlib.isFinished() || m_zlib.inflateBlock(in, unconsumed, m_out, io, log);
    }
    bool isWhole() const { return m_isGzip ? m_gzip.isIntact() : m_zlib.isFinished(); }

private:
    const bool m_isGzip;
    _qvOutput& m_out;
    GzipDecoder m_gzip;
    InflateState m_zlib{true};
};

}  // namespace

void RestExchange::forgetAnswer() {
    m_answer.change([](Answer& answer) {
        answer = {};
        answer.status = -1;
    });
}

RestExchange::Outcome RestExchange::readAnswerHeader(bool awaitsContinue, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readResponseHeader");
    const AccountingPause pause(io.monitor());
    forgetAnswer();
    const Ref<Socket2> from = connection();
    if (!from || debugMode) return (log.LogError("No socket connection object."), Outcome::failed);
    RestReader reader(from, idleTimeoutMs, io, log);
    constexpr int mostInterim = 100;
    for (int interim = 0; interim < mostInterim; ++interim) {
        DataBuffer text;
        if (!reader.readHeader(text)) {
            const Outcome outcome = failToSend("Failed to read response header.", io, log);
            return text.isEmpty() ? outcome : Outcome::failed;
        }
        if (io.found.renegotiated) m_connection.forgetSession();
        if (log.isVerbose()) logHttpHeader("responseHeader", text.text(), log);
        if (!loadAnswer(text.text(), log)) {
            m_connection.close(io, log);
            return Outcome::failed;
        }
        const int code = status();
        constexpr int switching = 101;
        if (code >= 200 || code == switching || (code == 100 && awaitsContinue)) {
            log.LogDataLong("responseStatusCode", code);
            m_connection.due = RestConnection::Due::body;
            const BodyForm form = bodyForm();
            if (code != switching && (form == BodyForm::none || form == BodyForm::unannounced)) finishAnswer(io, log);
            return Outcome::done;
        }
        log.LogDataLong("interimStatusCode", code);
    }
    m_connection.close(io, log);
    return (log.LogError("The server sends interim answers without an end."), Outcome::failed);
}

bool RestExchange::loadAnswer(TextView text, LogBase& log) {
    const std::string_view line = text.view().substr(0, text.view().find('\r'));
    const size_t space = line.find(' ');
    Answer answer;
    const char* problem = !line.starts_with("HTTP")                      ? "Unrecognized 1st response line."
                          : space == line.npos                           ? "Invalid 1st response line."
                          : !answer.header.loadResponseHeader(text, log) ? "Did not find response status code."
                                                                         : nullptr;
    if (problem) {
        log.LogData("firstLine", line);
        return fail(log, problem);
    }
    answer.hasHeader = true;
    answer.status = answer.header.statusCode;
    answer.statusText = answer.header.statusText;
    m_answer.change([&](Answer& last) { last = std::move(answer); });
    return true;
}

int RestExchange::status() const {
    return m_answer.read([](const Answer& answer) { return answer.status; });
}

bool RestExchange::getResponseHeaderField(TextView name, StringBuffer& out) const {
    return m_answer.read([&](const Answer& answer) { return answer.header.getField(name, out); });
}

uint64_t RestExchange::responseContentLength() const {
    return m_answer.read([](const Answer& answer) { return answer.header.contentLength; });
}

int RestExchange::readResponseHeader(const SocketParams& io, LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    return readAnswerHeader(false, io, log) == Outcome::done ? status() : -1;
}

// Whether anything follows the header.
RestExchange::BodyForm RestExchange::bodyForm() const {
    if (m_isHead) return BodyForm::none;
    return m_answer.read([](const Answer& answer) {
        const HttpResponseHeader& header = answer.header;
        constexpr int noContent = 204, notModified = 304;
        if (answer.status < 200 || answer.status == noContent || answer.status == notModified) return BodyForm::none;
        if (header.listHas("Transfer-Encoding", "chunked")) return BodyForm::chunks;
        if (header.hasContentLength) return header.contentLength ? BodyForm::length : BodyForm::none;
        StringBuffer type;
        header.getField("Content-Type", type);
        if (type.beginsWithNoCase("text/event-stream")) return BodyForm::events;
        const bool endsByClosing = header.listHas("Connection", "close") || header.statusLine.beginsWith("HTTP/1.0");
        return endsByClosing ? BodyForm::untilClosed : BodyForm::unannounced;
    });
}

// The connection is ready for the next request, or of no more use.
void RestExchange::finishAnswer(const SocketParams& io, LogBase& log) {
    m_connection.due = RestConnection::Due::nothing;
    m_connection.isKept = true;
    const bool saysClose = m_answer.read([](auto& answer) { return answer.header.listHas("Connection", "close"); });
    if (saysClose || m_connection.isCutShort) m_connection.close(io, log);
}

bool RestExchange::readBody(_qvOutput& out, RestBodySink* sink, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readResponseBody");
    if (!m_answer.read([](auto& answer) { return answer.hasHeader; }))
        return fail(log, "No response header has been previously received.");
    const BodyForm form = bodyForm();
    if (form == BodyForm::unannounced)
        log.LogError("No Content-Length header AND not a chunked response.  Assuming no response body.");
    if (form == BodyForm::none || form == BodyForm::unannounced) return true;
    const Ref<Socket2> from = connection();
    if (!from) return fail(log, "No connection.");
    if (m_connection.due != RestConnection::Due::body) return fail(log, "The response body was read already.");

    const uint64_t length = form == BodyForm::length ? responseContentLength() : 0;
    const AccountingPause pause(io.monitor(), m_isFull && percentDoneOnSend);
    if (io.monitor() && !(m_isFull && percentDoneOnSend)) {
        io.monitor()->progressReset(int64_t(length));
        // What came with the header was not counted yet.
        io.monitor()->consumeProgress(int64_t(std::min<uint64_t>(from->rumGetBuffer()->getViewSize(), length)), log);
    }
    RestReader reader(from, idleTimeoutMs, io, log);
    bool success;
    switch (form) {
        case BodyForm::length:
            success = reader.readLength(length, out);
            break;
        case BodyForm::chunks:
            success = reader.readChunks(out, sink && isEventStream());
            break;
        case BodyForm::events:
            success = readEvents(reader, out, sink, io, log);
            break;
        default:
            if (log.isVerbose()) log.LogInfo("Reading response body until connection is closed..");
            success = reader.readUntilClosed(out);
            m_connection.isCutShort = true;
    }
    if (io.found.renegotiated) m_connection.forgetSession();
    if (reader.wasStopped()) return true;  // in the middle of an answer: the next request needs a new connection
    if (!success) {
        m_connection.close(io, log);
        return fail(log, "Failed to read response body.");
    }
    if (io.monitor()) io.monitor()->consumeRemaining(log);
    finishAnswer(io, log);
    return true;
}

// An event stream has no end of its own, so that none is a failure.
bool RestExchange::readEvents(RestReader& reader, _qvOutput& out, RestBodySink* sink, const SocketParams& io,
                              LogBase& log) {
    LogContextExitor context(log, sink ? "readEventStream" : "readEventStreamToCallbacks");
    if (!io.monitor())
        return fail(log,
                    "Internal error: reading an HTTP event stream requires a progress callback for "
                    "abort/cancellation.");
    m_connection.isCutShort = true;
    DataBuffer event;
    while (reader.readEvent(event)) {
        if (!sink) {
            io.monitor()->reservedEvent6(std::string(event.text()).c_str());
        } else if (!out.writeDb(event, io, log)) {
            log.LogInfo("Unable to write event to output stream.");
            return true;
        } else if (sink->isClosed()) {
            log.LogInfo("Stream is closed.");
            return true;
        }
    }
    if (!reader.wasStopped()) log.LogInfo("Failed to get event.");
    return true;
}

bool RestExchange::readResponseBody(DataBuffer& out, const SocketParams& io, LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    out.clear();
    if (bodyForm() == BodyForm::length && responseContentLength() > mostInMemory) {
        log.LogDataInt64("contentLength", int64_t(responseContentLength()));
        return fail(log, "Response size is too large to hold entirely in memory.");
    }
    MemoryBody memory(out, mostInMemory);
    return readBody(memory, nullptr, io, log) && inflate(out, io, log);
}

// What isn't what its header says stays as it came.
bool RestExchange::inflate(DataBuffer& body, const SocketParams& io, LogBase& log) const {
    StringBuffer coding;
    if (body.isEmpty() || !getResponseHeaderField("Content-Encoding", coding)) return true;
    LogContextExitor context(log, "decompressResponseBody");
    coding.trim();
    coding.toLowerCase();
    if (!isCompression(coding)) {
        log.LogInfo("Unsupported content encoding");
        log.LogDataSb("contentEncoding", coding);
        return true;
    }
    DataBuffer inflated;
    MemoryBody memory(inflated, mostInMemory);
    Inflating inflating(coding, memory);
    if (inflating.writeDb(body, io.monitor(), log) && inflating.isWhole()) {
        body = std::move(inflated);
        return true;
    }
    if (memory.hasFailed()) return false;
    return !beginsCompressed(coding, body) || fail(log, "The compressed response body is not whole.");
}

bool RestExchange::isEventStream() const {
    StringBuffer type;
    return getResponseHeaderField("Content-Type", type) && type.beginsWithNoCase("text/event-stream");
}

bool RestExchange::readResponseToSink(RestBodySink& sink, const SocketParams& io, LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    LogContextExitor context(log, "readResponseToStream");
    StringBuffer type, charset, coding;
    getResponseHeaderField("Content-Type", type);
    m_answer.read([&](auto& answer) { return answer.header.getCharset(charset); });
    if (type.beginsWithNoCase("image/")) charset.clear();
    if (type.containsNoCase("json")) charset.setString("utf-8");
    getResponseHeaderField("Content-Encoding", coding);
    coding.trim();
    coding.toLowerCase();

    _qvOutput& out = sink.begin(charset, log);
    bool success;
    if (bodyForm() == BodyForm::chunks && isCompression(coding)) {
        Inflating inflating(coding, out);
        success = readBody(inflating, &sink, io, log) && (inflating.isWhole() || inflating.getBytesWritten() == 0 ||
                                                          fail(log, "The compressed response body is not whole."));
    } else {
        success = readBody(out, &sink, io, log);
    }
    return sink.end(success, log) && success;
}

bool RestExchange::fullRequest(TextView verb, TextView path, const RestBody& body, DataBuffer& out,
                               const SocketParams& io, LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    out.clear();
    const bool isEmpty =
        (body.kind == RestBody::bytes && body.data.empty()) || (body.kind == RestBody::text && body.content->isEmpty());
    struct Full {
        explicit Full(bool& flag) : flag(flag) { flag = true; }
        ~Full() { flag = false; }
        bool& flag;
    } full(m_isFull);
    return sendAndRead(verb, path, isEmpty ? RestBody{} : body, out, io, log);
}

bool RestExchange::sendAndRead(TextView verb, TextView path, const RestBody& body, DataBuffer& out,
                               const SocketParams& io, LogBase& log) {
    const bool mayRunTwice = !equalIgnoringCase(verb, "POST") && !equalIgnoringCase(verb, "PATCH");
    const auto attempt = [&](bool again) {
        log.LogInfo(body.kind == RestBody::none ? "Sending request with no body..." : "Sending request with body...");
        Outcome outcome = sendOnce(verb, path, body, again, io, log);
        if (outcome != Outcome::done || debugMode) return outcome;
        log.LogInfo("Sent request.");
        // A new connection was there when the request came: the server may have done what it says.
        const bool mayRepeat = m_connection.isKept || mayRunTwice;
        outcome = readAnswerHeader(false, io, log);
        return outcome == Outcome::lost && !mayRepeat ? Outcome::failed : outcome;
    };
    log.LogDataBool("autoReconnect", endpoint().autoReconnect);
    Outcome outcome = attempt(false);
    if (outcome == Outcome::lost && mayRepeat()) {
        LogContextExitor context(log, "retryWithNewConnection");
        outcome = attempt(true);
    }
    if (outcome != Outcome::done) return false;
    if (debugMode) {
        log.LogInfo("In REST debug mode, not actually reading a response. Pretending we received a 201 response.");
        m_answer.change([](Answer& answer) {
            answer = {};
            answer.status = 201;
            answer.statusText.setString("OK");
        });
        return true;
    }
    if (m_isHead) return true;
    log.LogInfo("Reading response body ...");
    if (bodySink && bodySink->takes(status())) return readResponseToSink(*bodySink, io, log);
    return readResponseBody(out, io, log);
}

bool RestExchange::bodyToText(const DataBuffer& body, XString& out, LogBase& log) const {
    StringBuffer type, charset;
    getResponseHeaderField("Content-Type", type);
    type.trim();
    type.toLowerCase();
    if (type.beginsWith("image/")) {
        log.LogDataSb("ContentType", type);
        return fail(log, "Non-text response cannot be returned as a string.");
    }
    m_answer.read([&](auto& answer) { return answer.header.getCharset(charset); });
    // What SOAP and its like name in the header counts (RFC 7303, 3.2).
    const bool isXml =
        type.contains("text/xml") || type.contains("application/xml") || (type.contains("+xml") && charset.isEmpty());
    DataBuffer utf8;
    utf8.borrowData(body.bytes());
    if (isXml) utf8.convertXmlToUtf8(log);
    // XML and JSON know their charset better than the header, which counts where they are wrong.
    if ((isXml || type.contains("json")) && isValidUtf8Text(utf8.text())) charset.clear();
    if (charset.isEmpty()) {
        if (log.isVerbose()) log.LogInfo("Assuming a utf-8 response..");
        return out.appendUtf8(utf8.text());
    }
    if (log.isVerbose()) log.LogDataSb("contentType_charset", charset);
    return out.appendFromCharsetDb(body, charset, &log);
}

}  // namespace quarvel
