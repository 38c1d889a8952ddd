#pragma once

#include "net/transport/Carrier.h"
#include "net/transport/SocketParams.h"

namespace quarvel {

// The bytes under a protocol that frames them itself (TLS records, SSH packets): it reads exact counts through here
// and does not know what carries them. What arrived beyond a count waits for the next read.
//
// One thread may read while another sends. Closing may come from any thread and wakes both; the carrier lives until
// the last of them has left. Time-outs are in milliseconds: 0 waits for hours, rumNoWait looks once.
class TlsEndpoint {
public:
    explicit TlsEndpoint(Ref<Carrier> carrier = {}) : m_carrier(std::move(carrier)) {}

    // Appends exactly this many bytes. On failure the output holds what came.
    bool readNBytes(size_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Appends what comes first, at most this many bytes.
    bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Appends everything up to and with the next line feed.
    bool readLine(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Whether a read would find bytes now.
    bool pollDataAvailable(const SocketParams& io, LogBase& log);
    bool holdsReceived() const;

    // Sends all, or fails and tells how many went.
    bool sendBytes(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                   LogBase& log);

    bool isConnected(LogBase& log);
    void setTcpNoDelay(bool on, LogBase& log);
    // Closes the carrier, waiting at most this long for the peer, and forgets what was read ahead.
    void closeEndpoint(uint32_t waitMs, LogBase& log, bool abortive = false);

    Ref<Carrier> carrier() const;
    void setCarrier(Ref<Carrier> carrier);
    // Takes the carrier out, still connected. Bytes read ahead are appended to the output: they are the next protocol's.
    Ref<Carrier> takeCarrier(DataBuffer& readAhead);

private:
    QuarvelCritSec m_lock;  // of the fields below, held for no wait
    Ref<Carrier> m_carrier;
    DataBuffer m_buffered;
};

}  // namespace quarvel
