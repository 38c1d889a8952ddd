#pragma once

#include "net/conn/Socket2.h"
#include "net/conn/TrafficFile.h"

namespace quarvel {

// The connection of a protocol that can keep a session log: a file of the raw bytes that went and came, with a line
// at each change of direction. It drops its Socket2 when that proves lost, so that the owner connects anew. Its owner
// uses it from one thread at a time.
class LoggedSocket2 final : public _qvOutput, public ReadUntilMatchSrc {
public:
    // The session log. An empty path ends it.
    void setSessionLogPath(const XString& path) { m_file.setPath(path); }

    [[nodiscard]] bool connect(TextView host, int port, bool tls, const ConnectionSettings& settings,
                               uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                                    const SocketParams& io, LogBase& log);
    // A plain connection doesn't wait for the peer.
    void close(Socket2::Closing how, uint32_t waitMs, ProgressMonitor* monitor, LogBase& log);
    // Leaves the closing to the last holder.
    void releaseConnection() { m_connection = nullptr; }
    Ref<Socket2> getSocket2() const { return m_connection; }
    void setSocket2(Ref<Socket2> connection) { m_connection = std::move(connection); }
    bool hasNoConnection() const { return !m_connection; }
    bool isConnected(LogBase& log) { return m_connection && m_connection->isConnected(log); }
    // Whether a send would find room now.
    bool isReadyToWrite(const SocketParams& io, LogBase& log);

    // Receiving. Appends what comes next, and doesn't look into the receive buffer.
    [[nodiscard]] bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    // The marker ends what is given. These two replace the output.
    [[nodiscard]] bool receiveUntilMatchSb(const StringBuffer& marker, StringBuffer& out, uint32_t timeoutMs,
                                           const SocketParams& io, LogBase& log);
    [[nodiscard]] bool receiveUntilMatch2(TextView marker, TextView secondMarker, DataBuffer& out, uint32_t timeoutMs,
                                          const SocketParams& io, LogBase& log);
    enum class ReadN { all, upToClose, discard };  // upToClose: a peer that closes earlier is no failure
    [[nodiscard]] bool readNToOutput(uint64_t count, _qvOutput& out, ReadN mode, uint32_t timeoutMs,
                                     const SocketParams& io, LogBase& log);
    [[nodiscard]] bool readNToDataBuffer(uint64_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                         LogBase& log);

    // Sending
    [[nodiscard]] bool sendFewBytes(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    [[nodiscard]] bool sendFewBytes(TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendManyBytes(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs,
                                     const SocketParams& io, LogBase& log);
    // Sends a file from this offset: so many bytes, or (0) the rest. They don't reach the session log.
    [[nodiscard]] bool sendFile(const XString& path, uint64_t offset, uint64_t count,
                                const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                                LogBase& log);

    bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;
    DataBufferView* rumGetBuffer() override { return m_connection ? m_connection->rumGetBuffer() : nullptr; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override { return isConnected(log); }

private:
    void dropIfLost(const SocketParams& io, LogBase& log);
    template <class Read>
    bool readThrough(const SocketParams& io, Read read);
    bool logSent(bool success, std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log);

    Ref<Socket2> m_connection;
    TrafficFile m_file;
};

}  // namespace quarvel
