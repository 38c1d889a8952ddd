#pragma once

#include "net/transport/Carrier.h"

namespace quarvel {

class TlsEndpoint {
public:
    explicit TlsEndpoint(Ref<Carrier> below) : m_below(std::move(below)) {}
    bool readNBytes(size_t count, DataBuffer& out, uint32_t timeoutMs, SocketParams& io, LogBase& log);
    bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, SocketParams& io, LogBase& log);
    bool sendBytes(std::span<const uint8_t> bytes, uint32_t timeoutMs, size_t& sent, SocketParams& io, LogBase& log);
    bool pollDataAvailable(SocketParams& io, LogBase& log);
    bool isConnected(LogBase& log) { return m_below && m_below->isConnected(log); }
    void setTcpNoDelay(bool on, LogBase& log);
    void closeEndpoint(uint32_t waitMs, LogBase& log);

private:
    Ref<Carrier> m_below;
    DataBuffer m_buffered;
};

}  // namespace quarvel
