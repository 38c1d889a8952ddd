// How an answer is read: its header, then its body by length, in chunks, or until the peer closes. All that arrives
// goes through the connection's receive buffer, so that nobody loses what another has read ahead.

#include <algorithm>

#include "core/AccountingPause.h"
#include "core/Ascii.h"
#include "core/LogBase.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpConnection.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"

namespace quarvel {
namespace {

constexpr size_t longestHeader = 1 << 20, longestChunkLine = 16384, receiveSize = 65536;

// Where a header ends that stands at the front, with its empty line; 0 when it is not all there.
size_t headerEnd(std::string_view text, size_t from) {
    from = from > 3 ? from - 3 : 0;
    const size_t crlf = text.find("\r\n\r\n", from), lf = text.find("\n\n", from);
    if (crlf == text.npos && lf == text.npos) return 0;
    return crlf < lf ? crlf + 4 : lf + 2;
}

}  // namespace

bool HttpConnectionRc::failRead(const char* reason, const SocketParams& io, LogBase& log) {
    io.logSocketResults("httpRead", log);
    quickCloseHttpConnection(io.monitor(), log);
    return fail(log, reason);
}

// Appends what comes next to the receive buffer.
bool HttpConnectionRc::receiveMore(const SocketParams& io, LogBase& log) {
    DataBuffer arrived;
    if (!m_socket.receiveBytes(receiveSize, arrived, m_timeoutMs, io, log)) return false;
    return m_socket.rumGetBuffer()->append(arrived.bytes());
}

bool HttpConnectionRc::readResponseHeader(DataBuffer& out, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readResponseHeader");
    const AccountingPause pause(io.monitor());
    out.clear();
    const Ref<Socket2> connection = m_socket.getSocket2();
    if (!connection) return fail(log, "Failed to read response header.");
    connection->takeReceiveBuffer(out);
    for (size_t seen = 0, blank = 0;;) {
        // Some servers end an answer with one line end too many.
        const size_t lineEnds = std::min(out.text().find_first_not_of("\r\n"), out.getSize());
        out.removeHead(lineEnds);
        blank += lineEnds;
        if (const size_t end = headerEnd(out.text(), seen)) {
            connection->addToReceiveBuffer(out.bytes().subspan(end));
            out.setDataSize(end);
            if (log.isVerbose()) logHttpHeader("responseHeader", out.text(), log);
            if (io.monitor()) io.monitor()->progressInfo("ResponseHeader", std::string(out.text()).c_str());
            return true;
        }
        seen = out.getSize();
        if (seen + blank > longestHeader) return failRead("The response header is too long.", io, log);
        if (m_socket.receiveBytes(receiveSize, out, m_timeoutMs, io, log)) continue;

        m_lost = !m_isFresh && out.isEmpty() && (io.found.closed || io.found.fatal) && !io.found.aborted;
        const std::string shown = httpHeaderForLog(out.text());
        log.LogDataQP("receivedBytesQP", shown.data(), std::min<size_t>(shown.size(), 2000));
        if (out.containsSubstring("Unexpected HTTP/1.x request", 2000))
            log.LogInfo("This server or URL expects an HTTP/2 request.  Quarvel does not yet support HTTP/2.");
        return failRead("Failed to read response header.", io, log);
    }
}

bool HttpConnectionRc::waitForAnswer(const SocketParams& io, LogBase& log) {
    const Ref<Socket2> connection = m_socket.getSocket2();
    return connection && connection->waitReadable(m_timeoutMs, io, log);
}

bool HttpConnectionRc::readLine(StringBuffer& out, const SocketParams& io, LogBase& log) {
    DataBufferView* const buffer = m_socket.rumGetBuffer();
    DataBuffer line;
    while (buffer && !buffer->takeThrough("\r\n", line)) {
        if (buffer->getViewSize() > longestChunkLine || !receiveMore(io, log)) return false;
    }
    out.setString(line.text().substr(0, line.getSize() - std::min<size_t>(line.getSize(), 2)));
    return buffer != nullptr;
}

bool HttpConnectionRc::readChunkedResponse(uint64_t most, _qvOutput& out, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readChunkedResponse");
    if (io.monitor()) {
        io.monitor()->progressInfo("HttpInfo", "Reading chunked response.");
        io.monitor()->getProgressEvent().HttpChunkedResponse();
    }
    const AccountingPause pause(io.monitor());
    StringBuffer line;
    for (uint64_t total = 0;;) {
        if (!readLine(line, io, log)) return failRead("Failed to get next chunk size.", io, log);
        line.trim();
        uint64_t size = 0;
        size_t digits = 0;
        for (int value; (value = hexValue(line.charAt(digits))) >= 0; ++digits) {
            if (size >> 60) return failRead("Failed to get next chunk size.", io, log);
            size = size << 4 | uint64_t(value);
        }
        if (digits == 0) return failRead("Failed to get next chunk size.", io, log);
        if (size == 0) break;
        if (most && size > most - std::min(most, total)) {
            log.LogDataInt64("maxContentLength", int64_t(most));
            log.LogDataInt64("receivedSoFar", int64_t(total));
            return failRead("Chunked response is too large.", io, log);
        }
        if (!m_socket.readNToOutput(size, out, LoggedSocket2::ReadN::all, m_timeoutMs, io, log))
            return failRead("Failed to read chunk data.", io, log);
        total += size;
        if (!readLine(line, io, log)) return failRead("Failed to read trailing CRLF after chunk.", io, log);
        if (!line.isEmpty()) return failRead("chunk response error 2", io, log);
    }
    // Trailers say nothing that is needed.
    for (size_t size = 0;; size += line.getSize()) {
        if (size > longestHeader || !readLine(line, io, log)) return failRead("chunk response error 3", io, log);
        if (line.isEmpty()) return true;
    }
}

bool HttpConnectionRc::readUntilClosed(uint64_t most, _qvOutput& out, const SocketParams& io, LogBase& log) {
    log.LogInfo("Non-chunked response with no Content-Length.");
    LogContextExitor context(log, "readingUntilServerClosesConnection");
    log.LogInfo("Any errors reported within this context are not actual errors...");
    constexpr uint64_t all = uint64_t(1) << 62;
    const uint64_t limit = most ? most : all, before = out.getBytesWritten();
    m_cutShort = true;  // the connection has no more use
    if (!m_socket.readNToOutput(limit, out, LoggedSocket2::ReadN::upToClose, m_timeoutMs, io, log)) return false;
    if (out.getBytesWritten() - before < limit || !m_socket.getSocket2()) return true;
    // As much as there may be has come. Is that all?
    DataBuffer beyond;
    if (!m_socket.rumGetBuffer()->getViewSize() && !m_socket.receiveBytes(1, beyond, m_timeoutMs, io, log))
        return io.found.closed && !io.found.fatal;
    log.LogDataInt64("MaxResponseSize", int64_t(most));
    return fail(log, "Response body larger than MaxResponseSize property set by application.");
}

bool HttpConnectionRc::readResponseBody(const HttpResponseHeader& header, bool isExpected, HttpBodyTarget& target,
                                        const HttpControl& options, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readResponseBody");
    const bool isChunked = header.listHas("Transfer-Encoding", "chunked");
    const uint64_t length = header.contentLength, most = options.maxResponseSize;
    const bool hasLength = header.hasContentLength && !isChunked;
    const bool isNever = !isExpected || header.statusCode == 204 || header.statusCode == 304;
    // An error that announces nothing may have no body, and may have one: nobody waits for it.
    const bool isDoubtful =
        !isChunked && !hasLength && header.statusCode >= 300 && !header.listHas("connection", "close");
    if (isNever || isDoubtful || (hasLength && length == 0)) {
        if (log.isVerbose()) log.LogInfo("No response body to receive...");
        m_unfinished = !isNever && isDoubtful;
        _qvOutput* const output = isExpected ? target.begin(header, log) : nullptr;
        return output || !isExpected;
    }
    ProgressMonitor* const monitor = io.monitor();
    if (hasLength) {
        if (length == UINT64_MAX) return failRead("The Content-Length of the response is impossible.", io, log);
        if (monitor) monitor->progressInfoInt("ResponseContentLength", int64_t(length));
        if (most && length > most) {
            log.LogDataInt64("MaxResponseSize", int64_t(most));
            return failRead("Response body larger than MaxResponseSize property set by application.", io, log);
        }
        if (target.isMemory() && length > options.mostInMemory) {
            log.LogDataInt64("responseSize", int64_t(length));
            return failRead("Response is too large for memory.", io, log);
        }
        if (monitor && options.progressOnResponse) {
            monitor->progressReset(int64_t(options.resumePoint + length));
            monitor->setAmountConsumed(int64_t(options.resumePoint), log);
        }
        target.expect(std::min<uint64_t>(length, 4 << 20));
    }
    _qvOutput* const output = target.begin(header, log);
    if (!output) return failRead("Failed to read response body.", io, log);
    if (monitor) monitor->progressInfo("HttpInfo", "Begin reading response body...");
    const AccountingPause pause(monitor, !options.progressOnResponse);
    // What came with the header was not counted yet.
    const uint64_t held = hasLength ? std::min<uint64_t>(m_socket.rumGetBuffer()->getViewSize(), length) : 0;
    if (monitor && monitor->consumeProgress(int64_t(held), log))
        return failRead("Failed to read response body.", io, log);
    bool success;
    if (isChunked)
        success = readChunkedResponse(most, *output, io, log);
    else if (hasLength)
        success = m_socket.readNToOutput(length, *output, LoggedSocket2::ReadN::all, m_timeoutMs, io, log);
    else
        success = readUntilClosed(most, *output, io, log);
    m_unfinished = !success;
    if (io.found.renegotiated) tlsSession.reset();
    return success || failRead("Failed to read response body.", io, log);
}

}  // namespace quarvel
