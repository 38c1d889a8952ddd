/*
 * Speaks the scp protocol over a carrier, both as the side that takes files and as the side that
 * sends them. Received bytes gather in one buffer, and a position in it separates what was used
 * from what is still held; lines, status bytes and file content are all cut from there, so they
 * may arrive in pieces of any size. Text lines announce items, raw bytes carry content, and a
 * status byte answers or closes each step. Both sides must keep strictly to this order, since
 * nothing else marks where content ends.
 */
#include "ssh/scp/ScpTalk.h"

#include "io/DataSource.h"
#include "io/Output.h"
#include "platform/Clock.h"
#include "ssh/transport/UncountedBytes.h"

namespace quarvel {

namespace {

constexpr size_t longestLine = 65536, mostAtOnce = 1 << 20, pieceSize = 1 << 18;
constexpr uint8_t ready = 0, warns = 1, fails = 2;

// For "skip\r\n" the last other character is at 3, so 4 characters stay. If there is none, npos +
// 1 wraps to 0 and the result is empty.
TextView withoutEnd(const std::string& line) {
    return std::string_view(line).substr(0, line.find_last_not_of("\r\n") + 1);
}

}  // namespace

// Bytes

bool ScpTalk::send(std::string_view bytes) {
    const UncountedBytes uncounted(m_io);
    size_t sent;
    return m_carrier->send({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, sent, m_patience.lineMs,
                           m_io, m_log);
}

bool ScpTalk::receive(uint32_t timeoutMs) {
    const UncountedBytes uncounted(m_io);
    // Drops the used bytes and sets the position back to 0 in one step. Views from held() are
    // invalid after this call.
    m_in.removeHead(std::exchange(m_read, 0));
    return m_carrier->receive(mostAtOnce, m_in, timeoutMs, m_io, m_log);
}

bool ScpTalk::readByte(uint8_t& out) {
    if (held().empty() && !receive(m_patience.contentMs)) return false;
    out = uint8_t(held()[0]);
    ++m_read;
    return true;
}

// With its end. Once it has begun, that comes soon, or never: then somebody is asked something.
bool ScpTalk::readLine(std::string& out, bool hasBegun) {
    // The wait for a line's first byte has the longer purpose of lineMs, as the other side may
    // still be looking for a file. The clock for the rest starts after it.
    if (!hasBegun && held().empty() && !receive(m_patience.lineMs)) return false;
    const uint64_t start = platform::tickCount64(), limit = waitLimit(m_patience.contentMs);
    size_t end;
    for (size_t looked = 0; (end = held().find('\n', looked)) == std::string_view::npos;) {
        // The next search starts behind what was already searched, so a line that comes in many
        // small pieces is not scanned again from its start.
        looked = held().size();
        if (looked > longestLine) return fail(m_log, "The line is too long.");
        const uint64_t waited = platform::tickCount64() - start;
        if (waited >= limit) return !(m_io.found.timedOut = true);
        // The limit holds for the whole rest of the line, not for each piece: with a limit of
        // 30000 ms and 12000 gone, this waits at most 18000.
        if (!receive(uint32_t(limit - waited))) return false;
    }
    out = held().substr(0, end + 1);
    m_read += end + 1;
    return true;
}

// Taking

ScpTalk::Heard ScpTalk::receiveFileInfo(ScpFileInfo& out) {
    const LogContextExitor context(m_log, "receiveFileInfo");
    out = {};
    std::string line;
    for (bool hasTimesLine = false;;) {
        if (!readLine(line)) {
            // A closed channel is a regular end only between items. Held bytes or a times line
            // without its item mean that something was cut off.
            const bool isEnd = m_io.found.closed && !m_io.found.fatal && held().empty() && !hasTimesLine;
            m_log.LogDataBool("sshEof", m_io.found.sshChannelEof);
            m_log.LogDataBool("sshChannelClosed", m_io.found.sshChannelClosed);
            if (!held().empty()) m_log.LogDataMax("Err_responseLine", held(), 1000);
            return isEnd ? Heard::end : Heard::failed;
        }
        const char first = line[0];
        if (first == char(warns) || first == char(fails)) {
            m_log.LogData("errorResponse", withoutEnd(line).view().substr(1));
            return first == char(warns) ? Heard::warning : Heard::failed;
        }
        const bool isItem = first == 'C' || first == 'D';
        if (first == 'T' && !hasTimesLine) {
            hasTimesLine = true;
            if (!out.parseTimes(withoutEnd(line))) m_log.LogError("Failed to parse last-mod/last-access date/times");
            // The sender waits for an answer to the times line before it sends the item itself.
            // Times that cannot be parsed are logged, and the item is still taken.
            if (!accept()) return Heard::failed;
            continue;
        }
        // A times line must be followed by a file or directory, so a second one, or the end of a
        // directory, is an error here.
        if (!isItem && (first != 'E' || hasTimesLine)) {
            m_log.LogError("Unrecognized response");
            m_log.LogDataMax("Err_responseLine", withoutEnd(line), 1000);
            return Heard::failed;
        }
        // readLine returns true only with a '\n' at the end, so there is always one to remove.
        line.pop_back();
        return out.parseLine(line, m_log) ? Heard::item : Heard::failed;
    }
}

ScpTalk::Heard ScpTalk::receiveFileData(const ScpFileInfo& info, _qvOutput& out) {
    const LogContextExitor context(m_log, "receiveFileData");
    for (uint64_t left = info.size; left > 0;) {
        if (held().empty() && !receive(m_patience.contentMs)) {
            m_log.LogError("Failed to stream file data from SSH server to local file.");
            return Heard::failed;
        }
        // Never takes more than the file's rest: with 10 bytes left and 11 held, the eleventh
        // stays as the status byte read below.
        const std::string_view piece = held().substr(0, size_t(std::min<uint64_t>(left, held().size())));
        if (!out.writeBytes(piece.data(), piece.size(), m_io, m_log)) return Heard::failed;
        // Only now, because piece is a view into the buffer and the write has to be done with it
        // first.
        m_read += piece.size();
        left -= piece.size();
    }
    uint8_t status;
    std::string message;
    if (!readByte(status)) {
        m_log.LogError("Failed to read final 0 byte.");
        return Heard::failed;
    }
    if (status == ready) return Heard::item;
    m_log.LogError("Unexpected final 0 byte.");
    // The status byte was the line's beginning, so hasBegun makes the message wait by the short
    // clock.
    if (status != warns || !readLine(message, true)) return Heard::failed;
    m_log.LogData("errorResponse", withoutEnd(message));
    return Heard::warning;
}

// Sending

bool ScpTalk::waitForReady() {
    uint8_t status;
    if (!readByte(status)) return fail(m_log, "Failed to read SCP ready-to-receive response.");
    if (status == ready) return true;
    std::string message;
    if (status == warns) {
        m_log.LogError("Reading the SCP error message...");
        if (!readLine(message, true)) return false;
        m_log.LogData("scpError", withoutEnd(message));
        // The receiver could not set a file's times, but the file itself is fine, so this one
        // warning counts as ready. Others end the sending.
        if (message.find("set times:") == std::string::npos) return false;
        m_log.LogInfo("Ignoring error that date/time could not be set...");
        return true;
    }
    m_log.LogError("Received unexpected byte for SCP ready-to-receive.");
    m_log.LogDataUint32("statusByte", status);
    // The server's reason, or what a login script writes
    if (status == fails || status >= ' ') {
        // Text without a line end, such as a prompt, makes readLine fail; what has arrived is
        // still worth logging.
        if (!readLine(message, true)) message = held();
        // A printable status byte was the first letter of the text: 'L' goes back before "ogin".
        if (status != fails) message.insert(0, 1, char(status));
        m_log.LogDataMax("serverMessage", withoutEnd(message), 1000);
    }
    return false;
}

// Adds no line end, so the line must bring its own.
bool ScpTalk::sendLine(const std::string& line) {
    if (m_log.isVerbose()) m_log.LogData("message", withoutEnd(line));
    return send(line);
}

bool ScpTalk::sendFile(const ScpFileInfo& info, _qvDataSource& source) {
    const LogContextExitor context(m_log, "sendFile");
    if (!waitForReady() || !sendLine(info.timesLine()) || !waitForReady() || !sendLine(info.line()) || !waitForReady())
        return false;
    DataBuffer piece;
    bool end = false;
    // Sends exactly the announced size, even if the file has grown since. 600000 bytes go as
    // 262144, 262144 and 75712.
    for (uint64_t left = info.size; left > 0; left -= piece.getSize()) {
        piece.clear();
        const size_t most = size_t(std::min<uint64_t>(left, pieceSize));
        if (!source.readSourceToDb(piece, end, m_io, most, m_patience.contentMs, m_log)) return false;
        // An empty piece would leave the count unchanged and the loop without an end. The receiver
        // still expects the announced bytes, so the file cannot simply be finished early.
        if (piece.isEmpty()) return fail(m_log, "The file is shorter than it was.");
        if (!send(piece.text())) return fail(m_log, "Failed to send the file's data.");
        if (m_io.monitor() && m_io.monitor()->consumeProgress(int64_t(piece.getSize()), m_log))
            return fail(m_log, "Aborted by application callback");
    }
    // The length is given because a plain "\0" literal would become an empty view. This byte tells
    // the receiver that the content is whole.
    return send({"\0", 1}) || fail(m_log, "Failed to send the final 0 byte.");
}

}  // namespace quarvel
