#pragma once

#include <atomic>

#include "net/transport/Carrier.h"

namespace quarvel {

// The bytes under a protocol that frames them itself (TLS records, SSH packets): it reads exact counts through here
// and does not know what carries them. What arrived beyond a count waits for the next read.
//
// One thread may read while another sends. Closing may come from any thread and wakes both; the carrier lives until
// the last of them has left. Time-outs are those of Carrier.h.
class TlsEndpoint {
public:
    // The carrier may come with bytes that were read from it already.
    explicit TlsEndpoint(Ref<Carrier> carrier, DataBuffer readAhead = {})
        : m_carrier(std::move(carrier)), m_buffered(std::move(readAhead)), m_held(m_buffered.getSize()) {}

    // Appends exactly this many bytes. On failure the output holds what came.
    bool readNBytes(size_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Appends what comes first, at most this many bytes.
    bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Appends everything up to and with the next line feed.
    bool readLine(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Whether a read would find something now.
    bool pollDataAvailable(const SocketParams& io, LogBase& log) { return waitReadable(pollOnce, io, log); }
    bool holdsReceived() const;

    // All that is read from now on has to come within this time, however steadily it does. 0: no matter when.
    void setReadLimit(uint32_t ms);

    // While the sender is the reader too: what arrives in the middle of a send waits for the next read. Otherwise a
    // peer that answers while it reads would wait for us, and we for it.
    void readWhileSending(bool on) { m_readsWhileSending = on; }
    // Sends all, or fails and tells how many went.
    bool sendBytes(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                   LogBase& log);

    // True also while bytes wait that a closed connection left.
    bool isConnected(LogBase& log);
    void setTcpNoDelay(bool on, LogBase& log);
    // Closes the carrier, waiting at most this long for the peer.
    bool closeEndpoint(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log);

    Ref<Carrier> carrier() const;
    // Takes the carrier out, still connected. What was read ahead is appended to the output: it is for who comes next.
    Ref<Carrier> takeCarrier(DataBuffer& readAhead);

private:
    class ReadAhead;
    void take(size_t most, DataBuffer& out);
    bool fill(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    mutable QuarvelCritSec m_lock;  // of the carrier's reference, held for no wait
    Ref<Carrier> m_carrier;
    DataBuffer m_buffered;  // the reader's
    size_t m_taken = 0;     // of these
    uint64_t m_readUntil = 0;
    bool m_readsWhileSending = false;  // the sender's
    std::atomic<size_t> m_held;
};

}  // namespace quarvel
