// How a request goes out: its body is made, then head and body are sent, and all of it once more where the connection
// proves closed.

#include <optional>

#include "core/AccountingPause.h"
#include "http/engine/EarlyAnswer.h"
#include "http/rest/ContentWriter.h"
#include "http/rest/RestContent.h"
#include "http/rest/RestExchange.h"
#include "http/rest/RestSigner.h"
#include "http/rest/StreamPieces.h"

namespace quarvel {
namespace {

// A field that a request has for its own sake: what the caller had there comes back.
class LentField {
public:
    // Saves the field without changing it. Whatever is done to it afterwards is undone by the
    // destructor.
    LentField(MimeHeader& header, const char* name) : m_header(header), m_name(name) {
        m_had = header.getMimeFieldUtf8(name, m_before);
    }
    // The other constructor runs first, so the old value is saved before it is replaced.
    LentField(MimeHeader& header, const char* name, TextView value) : LentField(header, name) {
        header.replaceMimeFieldUtf8(name, value, m_quiet);
    }
    ~LentField() {
        // m_had tells a field that was missing from one that was empty: the first is removed
        // again, the second restored.
        if (m_had)
            m_header.replaceMimeFieldUtf8(m_name, m_before, m_quiet);
        else
            m_header.removeMimeField(m_name, true);
    }
    LentField(const LentField&) = delete;
    LentField& operator=(const LentField&) = delete;

private:
    MimeHeader& m_header;
    // Not a copy, so the name must outlive the object; the ones given in these sources are
    // literals.
    const char* const m_name;
    StringBuffer m_before;
    bool m_had;
    LogNull m_quiet;
};

// The fields that tell of the body. A length stays there, unless it is a stream's.
class BodyFields {
public:
    // The body is framed either by chunks or by a length, not by both. Without a body nothing is
    // set here, and skippedFields decides about the length.
    BodyFields(MimeHeader& header, const RestContent& content, const RestService& service, LogBase& log) {
        constexpr uint64_t largeUpload = 10 << 20;
        const uint64_t size = content.size();
        if (content.isInChunks())
            m_framing.emplace(header, "Transfer-Encoding", "chunked");
        else if (content.form == RestForm::stream)
            m_framing.emplace(header, "Content-Length", std::to_string(size));
        else if (content.form != RestForm::none)
            header.replaceMimeFieldUtf8("Content-Length", std::to_string(size), log);
        // Applies from 10485760 bytes on. A server can then refuse the signed head before a large
        // body is sent for nothing.
        if (content.form == RestForm::bytes && service.signsBody && size >= largeUpload)
            m_expect.emplace(header, "Expect", "100-continue");
    }

private:
    std::optional<LentField> m_framing, m_expect;
};

}  // namespace

RestExchange::Outcome RestExchange::failToSend(TextView reason, const SocketParams& io, LogBase& log) {
    io.logSocketResults("restRequest", log);
    // A timeout or an abort doesn't count as lost even if the connection is closed as well,
    // because sendRequest repeats what is lost.
    const bool isClosed = io.found.closed || io.found.fatal || io.found.closeNotify;
    const bool isLost = isClosed && !io.found.timedOut && !io.found.aborted;
    m_connection.close(io, log);
    log.LogError(reason);
    return isLost ? Outcome::lost : Outcome::failed;
}

bool RestExchange::sendRequest(TextView verb, TextView path, const RestBody& body, const SocketParams& io,
                               LogBase& log) {
    const RestConnection::Work work(m_connection, io);
    Outcome outcome = sendOnce(verb, path, body, false, io, log);
    // There is one repeat at most, and a second loss is a failure. The number in the context below
    // was left by the first attempt and shows how far it came.
    if (outcome == Outcome::lost && mayRepeat()) {
        LogContextExitor context(log, "retryWithNewConnection" + std::to_string(m_repeatNumber));
        outcome = sendOnce(verb, path, body, true, io, log);
    }
    return outcome == Outcome::done;
}

// Each attempt goes through all the steps, so a repeat is signed anew. The connection comes first
// because the Host field depends on it. Content and digest come before the head, which carries the
// length and the signature. Fields lent to the header are given back on every return.
RestExchange::Outcome RestExchange::sendOnce(TextView verb, TextView path, const RestBody& body, bool again,
                                             const SocketParams& io, LogBase& log) {
    forgetAnswer();  // a request that never goes out has none
    if (debugMode)
        log.LogInfo("In REST debug mode.  No need to actually connect to a server...");
    else if (!m_connection.checkEstablishConnection(connectionSettings, idleTimeoutMs, io, log))
        return (log.LogError("Unable to establish connection."), Outcome::failed);

    // sendContent appends to the captured bytes, so those of an earlier request must go first.
    m_sent.change([](Sent& sent) { sent.captured.clear(); });
    if (!setHostHeader(log)) return Outcome::failed;
    MimeHeader& header = request.header;
    StringBuffer upperVerb(verb);
    // skippedFields compares with "POST" and "PUT" exactly. The verb of a request with a body goes
    // out as given.
    if (body.kind == RestBody::none) upperVerb.toUpperCase();
    m_isHead = upperVerb.equalsNoCase("HEAD");
    // The head keeps views and references, so the verb, the path and the header must stay in place
    // until it is done with.
    RestHead head{upperVerb, path, header, request.queryParams};
    describeDestination(head);
    // Forms and multiparts name their own type, for themselves alone.
    std::optional<LentField> type;
    if (body.kind == RestBody::form)
        type.emplace(header, "Content-Type", "application/x-www-form-urlencoded");
    else if (body.kind == RestBody::multipart)
        type.emplace(header, "Content-Type");
    // The parameters of a form are its body, which a signature in them changes.
    if (signer && !signer->signParams(head, log)) return Outcome::failed;

    const RestService service = signer ? signer->service() : RestService{};
    RestContent content;
    if (!makeContent(body, again, service, content, io, log)) return Outcome::failed;
    // Needs the finished content, and must precede makeHead, where the signer reads the digest.
    makeDigest(service, content);
    head.bodyDigest = content.digest;
    head.bodyLength = content.isInChunks() ? 0 : content.size();

    LogContextExitor context(log, rulesOf(content.form).context);
    // Must exist before makeHead renders the header, and must last until asksToContinue has looked
    // for Expect.
    const BodyFields fields(header, content, service, log);
    // The percentages of a full request follow its answer, unless told otherwise.
    const AccountingPause pause(io.monitor(), m_isFull && !percentDoneOnSend);
    // Counts the stages for the log. If the first number is 1, a loss without Expect gives 1, one
    // while the head is sent or "100 Continue" is awaited gives 2, and one during the body after
    // that gives 3.
    m_repeatNumber = rulesOf(content.form).firstRepeat;
    StringBuffer text;
    if (!makeHead(head, content, service, text, io, log)) return Outcome::failed;
    if (content.form != RestForm::none && asksToContinue(log)) {
        // The empty content makes this send the head alone.
        Outcome outcome = sendContent(text, {}, io, log);
        ++m_repeatNumber;
        if (outcome == Outcome::done) outcome = waitForContinue(io, log);
        if (outcome != Outcome::done) return outcome;
        ++m_repeatNumber;
        // The head is already out, and the call below would send it a second time.
        text.clear();
    }
    return sendContent(text, content, io, log);
}

// In debug mode there is no server to answer, so nothing is waited for. With another value of
// Expect the field still goes out, and the body follows at once.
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
        // 100 is an interim answer, and the final one is still to come after the body.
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
    // Any other status ends the request with the body unsent. It is failed and not lost, so
    // sendRequest doesn't repeat it.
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
        // Bytes still held by the writer have to go out ahead of the stream's.
        if (!writer.flush()) return false;
        const bool inChunks = content.isInChunks();
        // In chunks a stream is read to its end and may be compressed. Otherwise exactly
        // streamSize bytes are taken, uncompressed, since the head has already promised that
        // length.
        StreamPieces pieces(*piece.stream, inChunks ? TextView(piece.compression) : TextView(),
                            inChunks ? StreamPieces::toItsEnd : piece.streamSize, idleTimeoutMs);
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
    // The same writer fills a buffer in place of the socket, so the captured bytes have the form
    // in which they would be sent. They are kept even when writing fails halfway.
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
    EarlyAnswer early(*to, io);
    ContentWriter writer(head, to->output(), content.isInChunks(), io, log);
    const bool sent = !early.hasRefused() && writeContent(content, writer, io, log) && writer.finish();
    // Called before the result is looked at, so that it happens after a complete sending as well
    // as after a broken one.
    const bool hasAnswer = early.handOver();
    if (sent) return Outcome::done;
    // An answer outweighs the failure to send: the outcome is done, so that the caller can read
    // it, while the connection is marked as cut short.
    if (hasAnswer) {
        log.LogInfo("The server has answered before it had the whole request.");
        m_connection.isCutShort = true;
        return Outcome::done;
    }
    return failToSend(writer.hasSent() ? "Failed to send request body." : "Failed to send request header.", io, log);
}

}  // namespace quarvel
