/*
 * Takes HTTP answers from a socket: a header, then a body of known length, in chunks, up to the
 * close, or as single events. The header comes first, and what was received beyond it goes back to
 * the connection's buffer, where the body methods find it. Chunks are put together from line reads
 * and reads of known length. Events are cut from a separate buffer that takes over what the
 * connection holds, so other reads don't see what was read ahead for them. Patient chunk reads and
 * event reads wait in short slices, between which the application can stop them for good.
 */
#include "http/rest/RestReader.h"

#include "core/Ascii.h"

namespace quarvel {
namespace {

// Without these limits a server that never ends its header, line or event could make the buffers
// grow without bound.
constexpr size_t longestHeader = 1 << 20, longestSizeLine = 1024, longestEvent = 64 << 20, receiveSize = 65536;
constexpr uint32_t askEveryMs = 250;

// An event ends with an empty line, whichever line ends it has. 0 when that is not there yet.
size_t eventEnd(std::string_view text, size_t from) {
    // The result is the position behind the empty line: 3 for "a\n\nb", 5 for "a\r\n\r\n". A real
    // end is at least 2, which leaves 0 free to mean none.
    for (size_t at = from; (at = text.find('\n', at)) != text.npos; ++at) {
        const std::string_view next = text.substr(at + 1, 2);
        if (next.starts_with('\n')) return at + 2;
        if (next == "\r\n") return at + 3;
    }
    return 0;
}

}  // namespace

bool parseChunkSize(TextView line, uint64_t& size) {
    std::string_view text = line;
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    size = 0;
    size_t digits = 0;
    for (int value; digits < text.size() && (value = hexValue(text[digits])) >= 0; ++digits) {
        // A digit in the top four bits would be shifted out. Sixteen F still fit, a seventeenth is
        // refused, and leading zeros do no harm. "1A;x" gives 26, as the loop stops at the
        // semicolon.
        if (size >> 60) return false;
        size = size << 4 | uint64_t(value);
    }
    return digits > 0;
}

RestReader::RestReader(Ref<Socket2> connection, uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log)
    : m_idleTimeoutMs(idleTimeoutMs), m_io(io), m_log(log) {
    m_socket.setSocket2(std::move(connection));
}

bool RestReader::receiveMore() {
    DataBuffer arrived;
    if (!m_socket.receiveBytes(receiveSize, arrived, m_idleTimeoutMs, m_io, m_log)) return false;
    return m_socket.rumGetBuffer()->append(std::as_const(arrived).bytes());
}

bool RestReader::readHeader(DataBuffer& out) {
    const Ref<Socket2> connection = m_socket.getSocket2();
    connection->takeReceiveBuffer(out);
    constexpr std::string_view emptyLine = "\r\n\r\n";
    for (size_t seen = 0;;) {
        const size_t end = out.text().find(emptyLine, seen);
        if (end != std::string_view::npos) {
            // The surplus has to go back before the next line cuts it off.
            connection->addToReceiveBuffer(std::as_const(out).bytes().subspan(end + emptyLine.size()));
            out.setDataSize(end + emptyLine.size());
            return true;
        }
        if (out.getSize() > longestHeader) return fail(m_log, "The response header is too long.");
        // The empty line may be split between two receives, so the search resumes three bytes
        // before the end: at 97 after 100 bytes.
        seen = out.getSize() - std::min(out.getSize(), emptyLine.size() - 1);
        if (!m_socket.receiveBytes(receiveSize, out, m_idleTimeoutMs, m_io, m_log)) return false;
    }
}

bool RestReader::readLength(uint64_t length, _qvOutput& out) {
    return m_socket.readNToOutput(length, out, LoggedSocket2::ReadN::all, m_idleTimeoutMs, m_io, m_log);
}

// The length is one that no body reaches, which leaves the close of the connection as the regular
// end.
bool RestReader::readUntilClosed(_qvOutput& out) {
    constexpr uint64_t all = UINT64_MAX;
    return m_socket.readNToOutput(all, out, LoggedSocket2::ReadN::upToClose, m_idleTimeoutMs, m_io, m_log);
}

bool RestReader::readLine(size_t longest, StringBuffer& out) {
    DataBuffer line;
    for (;;) {
        DataBufferView* const buffer = m_socket.rumGetBuffer();
        if (!buffer) return false;
        if (buffer->takeThrough("\r\n", line)) break;
        // Stops gathering when no line end comes. The check at the end is needed as well, because
        // a line that is too long may arrive complete.
        if (buffer->getViewSize() > longest || !receiveMore()) return false;
    }
    out.setString(line.text().substr(0, line.getSize() - 2));
    return out.getSize() <= longest;
}

// The two errors are: too few bytes, and other ones.
bool RestReader::readLineEnd(int firstError) {
    uint8_t end[2];
    DataBufferView* buffer = m_socket.rumGetBuffer();
    while (buffer && buffer->getViewSize() < sizeof end) {
        if (!receiveMore()) return fail(m_log, "Failed to get CRLF in chunked response data");
        buffer = m_socket.rumGetBuffer();
    }
    if (buffer && buffer->takeBytes(sizeof end, end) && end[0] == '\r' && end[1] == '\n') return true;
    // For a firstError of 3 the message says 3 when there is no buffer, and 4 when the two bytes
    // could not be taken or are not CR LF.
    return fail(m_log, "internal chunked response error (" + std::to_string(firstError + (buffer != nullptr)) + ")");
}

bool RestReader::readChunks(_qvOutput& out, bool isPatient) {
    StringBuffer line;
    for (;;) {
        uint64_t size;
        // A stop by the application counts as success, and wasStopped tells it from a finished
        // body. A lost connection gives false.
        if (isPatient && !waitForData()) return m_stopped;
        if (!readLine(longestSizeLine, line) || !parseChunkSize(line, size))
            return fail(m_log, "Failed to get next chunk size.");
        if (size == 0) break;
        if (!readLength(size, out)) return fail(m_log, "Failed to read response body chunk.");
        if (!readLineEnd(3)) return false;
    }
    // The lengths of the trailer lines add up against one limit, so many short ones can't go on
    // forever either.
    for (size_t trailers = 0; trailers <= longestHeader; trailers += line.getSize()) {
        if (!readLine(longestHeader, line)) return fail(m_log, "Failed to get CRLF in chunked response data");
        if (line.isEmpty()) return true;
    }
    return fail(m_log, "internal chunked response error (2)");
}

// The application is asked whether to go on, however seldom its heartbeat and however fast the data.
bool RestReader::isStopped() {
    const uint32_t now = ProgressMonitor::clock();
    bool abort = false;
    // The unsigned difference stays right when the clock wraps: from 4294967196 to 100 it is 200.
    if (now - m_askedAt >= askEveryMs) {
        m_askedAt = now;
        if (m_io.monitor()) m_io.monitor()->getProgressEvent().AbortCheck(abort);
    }
    if (abort || m_io.found.aborted || m_io.queryAbort(m_log)) m_stopped = m_io.found.aborted = true;
    return m_stopped;
}

// For what may come in hours.
bool RestReader::waitForData() {
    // The idle timeout doesn't apply here: a slice without data leads to the next one, until the
    // application stops it or the connection is found lost.
    for (bool isLost = false; !isStopped() && !isLost; isLost = m_io.found.fatal || m_io.found.closed) {
        const Ref<Socket2> connection = m_socket.getSocket2();
        if (!connection) return false;
        if (connection->waitReadable(askEveryMs, m_io, m_log)) return true;
    }
    return false;
}

bool RestReader::readEvent(DataBuffer& out) {
    if (const Ref<Socket2> connection = m_socket.getSocket2()) connection->takeReceiveBuffer(m_ahead);
    std::string_view event;
    for (;;) {
        if (isStopped()) return false;
        // A view into m_ahead, which must not change while the view is in use. Events already
        // given are therefore just counted in m_taken, and removed before the next receive.
        event = m_ahead.text().substr(m_taken);
        if (const size_t end = eventEnd(event, m_searched)) {
            event = event.substr(0, end);
            break;
        }
        // Goes back two bytes for an end that is still incomplete: after "data\n\r" the search
        // resumes at 4, on the line feed.
        m_searched = event.size() - std::min<size_t>(event.size(), 2);
        m_ahead.removeHead(std::exchange(m_taken, 0));
        if (m_ahead.getSize() > longestEvent || !waitForData() ||
            !m_socket.receiveBytes(receiveSize, m_ahead, m_idleTimeoutMs, m_io, m_log))
            return false;
    }
    m_taken += event.size();
    m_searched = 0;
    out.clear();
    for (size_t end; !event.empty(); event.remove_prefix(end + 1)) {
        end = event.find('\n');
        // The event ends with a line feed, so find succeeds for each line. The test of end keeps
        // an empty line from looking at the byte before it.
        out.appendStr(event.substr(0, end - (end && event[end - 1] == '\r')));
        out.appendStr("\r\n");
    }
    return true;
}

}  // namespace quarvel
