#include "net/conn/LoggedSocket2.h"

#include <algorithm>

#include "io/FileDataSource.h"
#include "net/transport/QuarvelSocket.h"

namespace quarvel {

bool LoggedSocket2::connect(TextView host, int port, bool tls, const ConnectionSettings& settings,
                            uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log) {
    m_connection = makeRef<Socket2>();
    if (m_connection->socket2Connect(host, port, tls, settings, idleTimeoutMs, io, log)) return true;
    m_connection = nullptr;
    return false;
}

bool LoggedSocket2::convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                                 const SocketParams& io, LogBase& log) {
    return m_connection && m_connection->convertToTls(host, settings, timeoutMs, io, log);
}

void LoggedSocket2::close(Socket2::Closing how, uint32_t waitMs, ProgressMonitor* monitor, LogBase& log) {
    constexpr uint32_t plainWait = 5;
    const Ref<Socket2> connection = std::exchange(m_connection, nullptr);
    if (connection) connection->sockClose(how, connection->isTls() ? waitMs : plainWait, monitor, log);
}

// The next call then finds no connection, and its owner makes a new one.
void LoggedSocket2::dropIfLost(const SocketParams& io, LogBase& log) {
    if (!m_connection || (!io.found.fatal && m_connection->isConnected(log))) return;
    if (io.found.fatal) log.LogError("Received fatal socket error.  Closing the connection.");
    m_connection = nullptr;
    m_file.turnTo(TrafficFile::Direction::notConnected);
}

bool LoggedSocket2::isReadyToWrite(const SocketParams& io, LogBase& log) {
    return isConnected(log) && m_connection->waitWriteable(pollOnce, io, log);
}

template <class Read>
bool LoggedSocket2::readThrough(const SocketParams& io, Read read) {
    if (!m_connection) return false;
    m_file.turnTo(TrafficFile::Direction::receiving);
    io.initFlags();
    const bool success = read();
    if (io.found.closed) m_file.turnTo(TrafficFile::Direction::notConnected);
    return success;
}

bool LoggedSocket2::receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                 LogBase& log) {
    const size_t before = out.getSize();
    const bool success = readThrough(io, [&] { return m_connection->receiveBytes(most, out, timeoutMs, io, log); });
    m_file.write(out.bytes().subspan(before));
    return success;
}

bool LoggedSocket2::receiveUntilMatchSb(const StringBuffer& marker, StringBuffer& out, uint32_t timeoutMs,
                                        const SocketParams& io, LogBase& log) {
    out.clear();
    bool end;
    return readThrough(io, [&] { return rumReceiveUntilMatchSb(*this, marker, out, 2048, timeoutMs, end, io, log); });
}

bool LoggedSocket2::receiveUntilMatch2(TextView marker, TextView secondMarker, DataBuffer& out, uint32_t timeoutMs,
                                       const SocketParams& io, LogBase& log) {
    bool end;
    return !marker.empty() && readThrough(io, [&] {
        return rumReceiveUntilMatchDb(*this, marker, secondMarker, out, 65536, timeoutMs, end, io, log);
    });
}

bool LoggedSocket2::readNToOutput(uint64_t count, _qvOutput& out, ReadN mode, uint32_t timeoutMs,
                                  const SocketParams& io, LogBase& log) {
    constexpr uint64_t mostAtOnce = 65536;
    io.initFlags();
    if (count) m_file.turnTo(TrafficFile::Direction::receiving);
    for (DataBuffer piece; count; count -= piece.getSize(), piece.clear()) {
        if (!m_connection) return false;
        const size_t most = size_t(std::min(count, mostAtOnce));
        DataBufferView& held = *m_connection->rumGetBuffer();
        held.copyViewData(piece, most);
        held.addToViewIdx(piece.getSize());
        if (piece.isEmpty()) {
            if (!m_connection->receiveBytes(most, piece, timeoutMs, io, log)) {
                io.logSocketResults("readNToOutput", log);
                const bool ended = io.found.closed && !io.found.fatal;
                dropIfLost(io, log);
                return ended && mode == ReadN::upToClose;
            }
            m_file.write(piece.bytes());
        }
        if (mode != ReadN::discard && !out.writeDb(piece, io, log))
            return fail(log, "Failed to send received bytes to the output.");
    }
    return true;
}

bool LoggedSocket2::readNToDataBuffer(uint64_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                      LogBase& log) {
    OutputDataBuffer output(out);
    return readNToOutput(count, output, ReadN::all, timeoutMs, io, log);
}

bool LoggedSocket2::rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end,
                                    const _qvIoParams& io, LogBase& log) {
    end = false;
    if (!m_connection) return false;
    const size_t before = out.getSize();
    const bool success = m_connection->rumReceiveBytes(out, receiveSize, timeoutMs, end, io, log);
    m_file.write(out.bytes().subspan(before));
    return success;
}

bool LoggedSocket2::writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) {
    if (count == 0) return true;
    if (!m_connection) return false;
    m_file.turnTo(TrafficFile::Direction::sending);
    m_file.write({static_cast<const uint8_t*>(bytes), count});
    return m_connection->output().writeBytesRaw(bytes, count, io, log);
}

bool LoggedSocket2::logSent(bool success, std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) {
    if (success) {
        m_file.turnTo(TrafficFile::Direction::sending);
        m_file.write(bytes);
    } else {
        dropIfLost(io, log);
    }
    return success;
}

bool LoggedSocket2::sendFewBytes(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io,
                                 LogBase& log) {
    if (bytes.empty()) return true;
    return m_connection && logSent(m_connection->sendFewBytes(bytes, timeoutMs, io, log), bytes, io, log);
}

bool LoggedSocket2::sendFewBytes(TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return sendFewBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, timeoutMs, io, log);
}

bool LoggedSocket2::sendManyBytes(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs,
                                  const SocketParams& io, LogBase& log) {
    if (bytes.empty()) return true;
    return m_connection && logSent(m_connection->sendManyBytes(bytes, pieceSize, timeoutMs, io, log), bytes, io, log);
}

bool LoggedSocket2::sendFile(const XString& path, uint64_t offset, uint64_t count, const ConnectionSettings& settings,
                             uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendFile");
    log.LogDataX("filePath", path);
    if (!m_connection) return fail(log, "no socket connection.");
    m_connection->setBandwidthThrottleUp(settings.throttleUp);
    _qvFileDataSource file;
    if (!file.openDataSourceFile(path, log) || (offset && !file.seekAbsolute(int64_t(offset), log))) return false;
    _qvOutput& output = m_connection->output();
    uint64_t total;
    return count ? file.copyNToOutput(output, int64_t(count), io, timeoutMs, log)
                 : file.copyToOutput(output, total, io, timeoutMs, log);
}

}  // namespace quarvel
