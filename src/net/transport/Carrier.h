#pragma once

#include "core/DataBuffer.h"
#include "core/Ref.h"

namespace quarvel {

class LogBase;
class QuarvelSocket;
class SocketParams;

// One layer of a connection: TCP, TLS, an SSH channel, or a script in a test. One thread may receive while another
// sends; close ends both.
class Carrier : public RefCountedObject {
public:
    // Appends what comes first, at most this many bytes.
    virtual bool receive(DataBuffer& out, size_t most, uint32_t timeoutMs, SocketParams& io, LogBase& log) = 0;
    virtual bool send(std::span<const uint8_t> bytes, uint32_t timeoutMs, size_t& sent, SocketParams& io,
                      LogBase& log) = 0;
    virtual bool waitReadable(uint32_t timeoutMs, SocketParams& io, LogBase& log) = 0;
    virtual bool holdsReceived() const { return false; }
    virtual bool isConnected(LogBase& log) = 0;
    virtual void close(uint32_t waitMs, bool abortive, LogBase& log) = 0;
    virtual Carrier* below() { return nullptr; }
    // The socket at the bottom.
    virtual QuarvelSocket* tcp() { return below() ? below()->tcp() : nullptr; }
};

}  // namespace quarvel
