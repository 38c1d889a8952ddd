#include "net/conn/LineTalk.h"

#include <algorithm>

#include "core/AccountingPause.h"

namespace quarvel {

static constexpr size_t pieceSize = 65536;

bool LineTalk::end(const char* why, const SocketParams& io, LogBase& log) {
    io.logSocketResults("lineTalk", log);
    m_connection->sockCloseNoLog(Socket2::Closing::quick, 100);
    m_connection->rumGetBuffer()->clear();
    return fail(log, why);
}

bool LineTalk::send(TextView line, TextView shown, const SocketParams& io, LogBase& log) {
    const Command command{line, shown};
    return send({&command, 1}, io, log);
}

bool LineTalk::send(std::span<const Command> commands, const SocketParams& io, LogBase& log) {
    constexpr std::string_view forbidden("\r\n\0", 3);
    StringBuffer lines;
    lines.setSecure(true);
    for (const Command& command : commands) {
        if (command.line.view().find_first_of(forbidden) != std::string_view::npos)
            return fail(log, "A command cannot have a line end or a zero byte in it.");
        lines.append2(command.line, "\r\n");
    }
    if (m_listener)
        for (const Command& command : commands) m_listener->said(command.shown, io, log);
    return sendBytes({reinterpret_cast<const uint8_t*>(lines.getString()), lines.getSize()}, io, log);
}

bool LineTalk::sendBytes(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) {
    const AccountingPause pause(io.monitor());
    return m_connection->sendFewBytes(bytes, m_timeoutMs, io, log) || end("Failed to send a command.", io, log);
}

bool LineTalk::awaitLine(uint32_t waitMs, const SocketParams& io, LogBase& log) {
    io.initFlags();
    const AccountingPause pause(io.monitor());
    DataBufferView& held = *m_connection->rumGetBuffer();
    if (held.contains("\n")) return true;
    const uint32_t start = ProgressMonitor::clock();
    const auto timeLeft = [&] {
        if (!m_limitsWholeLines || waitMs == 0 || waitMs == pollOnce) return waitMs;
        return waitMs - std::min(waitMs - 1, ProgressMonitor::clock() - start);
    };
    for (DataBuffer arrived; held.getViewSize() <= m_longestLine + 1; arrived.clear()) {  // with its CR
        if (!m_connection->receiveBytes(pieceSize, arrived, timeLeft(), io, log)) return false;
        held.appendDb(arrived);
        if (arrived.containsChar('\n')) return true;
    }
    return end("The server sends a line without an end.", io, log);
}

bool LineTalk::receiveLine(StringBuffer& line, const SocketParams& io, LogBase& log) {
    line.clear();
    if (!awaitLine(m_timeoutMs, io, log)) return end("Failed to receive an answer.", io, log);
    DataBuffer taken;
    m_connection->rumGetBuffer()->takeThrough("\n", taken);
    std::string_view text = taken.text().substr(0, taken.getSize() - 1);
    if (text.ends_with('\r')) text.remove_suffix(1);
    if (text.size() > m_longestLine) return end("The server sends too long a line.", io, log);
    line.setString(text);
    if (m_listener) m_listener->heard(line, io, log);
    return true;
}

bool LineTalk::receiveBytes(uint64_t count, _qvOutput& out, const SocketParams& io, LogBase& log) {
    DataBufferView& held = *m_connection->rumGetBuffer();
    for (DataBuffer piece; count; count -= piece.getSize(), piece.clear()) {
        const size_t most = size_t(std::min<uint64_t>(count, pieceSize));
        held.copyViewData(piece, most);
        held.addToViewIdx(piece.getSize());
        if (!receivePiece(most, piece, io, log)) return false;
        if (!out.writeDb(piece, io, log)) return end("Failed to write what was received.", io, log);
    }
    return true;
}

bool LineTalk::receiveSome(DataBuffer& out, const SocketParams& io, LogBase& log) {
    DataBuffer piece;
    m_connection->takeReceiveBuffer(piece);
    return receivePiece(pieceSize, piece, io, log) && out.appendDb(piece);
}

// What was read ahead with a line is progress only now.
bool LineTalk::receivePiece(size_t most, DataBuffer& piece, const SocketParams& io, LogBase& log) {
    if (piece.isEmpty())
        return m_connection->receiveBytes(most, piece, m_timeoutMs, io, log) ||
               end("Failed to receive the data of an answer.", io, log);
    if (io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(piece.getSize()), log);
    return true;
}

}  // namespace quarvel
