#pragma once

#include <memory>

#include "core/DataBufferView.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "io/ReadUntilMatch.h"
#include "net/transport/Carrier.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/SocketParams.h"

namespace quarvel {

class TlsSessionInfo;

// One connection to a peer: a stack of carriers, of which it holds the topmost.
class Socket2 final : public RefCountedObject, public ReadUntilMatchSrc {
public:
    bool socket2Connect(TextView host, int port, bool tls, const ConnectionSettings& settings, uint32_t idleTimeoutMs,
                        SocketParams& io, LogBase& log);
    bool convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs, SocketParams& io,
                      LogBase& log);
    bool convertFromTls(uint32_t timeoutMs, SocketParams& io, LogBase& log);
    bool listenOnPort(int port, int backlog, const ConnectionSettings& settings, SocketParams& io, LogBase& log);
    Ref<Socket2> acceptNextConnectionHB(bool tls, const ConnectionSettings* settings, uint32_t waitMs, SocketParams& io,
                                        LogBase& log);
    bool receiveBytes(DataBuffer& out, size_t most, uint32_t timeoutMs, SocketParams& io, LogBase& log);
    bool sendBytes2(std::span<const uint8_t> bytes, uint32_t timeoutMs, size_t& sent, SocketParams& io, LogBase& log);
    void sockClose(bool force, bool closeNotify, uint32_t waitMs, LogBase& log, ProgressMonitor* monitor, bool abortive);
    bool getSslSessionInfo(TlsSessionInfo& out) const;

    _qvOutput& output();
    _qvDataSource& source();

    DataBufferView* rumGetBuffer() override { return &m_received; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override;

private:
    QuarvelCritSec m_readLock, m_writeLock, m_bufferLock;
    DataBufferView m_received;
    Ref<Carrier> m_top;
};

}  // namespace quarvel
