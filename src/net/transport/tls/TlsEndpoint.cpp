#include "net/transport/tls/TlsEndpoint.h"

#include <algorithm>

#include "net/transport/QuarvelSocket.h"
#include "platform/Clock.h"

namespace quarvel {

Ref<Carrier> TlsEndpoint::carrier() const {
    CritSecExitor lock(m_lock);
    return m_carrier;
}

Ref<Carrier> TlsEndpoint::takeCarrier(DataBuffer& readAhead) {
    take(SIZE_MAX, readAhead);
    CritSecExitor lock(m_lock);
    return std::exchange(m_carrier, nullptr);
}

void TlsEndpoint::take(size_t most, DataBuffer& out) {
    const std::span<const uint8_t> held = m_buffered.bytes().subspan(m_taken);
    const size_t count = std::min(most, held.size());
    out.append(held.first(count));
    m_taken += count;
    m_held = held.size() - count;
}

// Reads ahead, since a record is a header and a body, and often several wait. The room does not follow the counts that
// are asked for: they come from the peer.
bool TlsEndpoint::fill(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr size_t readAhead = 65536;
    const Ref<Carrier> carrier = this->carrier();
    if (!carrier) {
        log.LogError("No connection anymore.");
        io.setConnectionClosed();
        return false;
    }
    if (m_readUntil) {
        const uint64_t now = platform::tickCount64();
        if (now >= m_readUntil) {
            io.setTimedOut();
            return fail(log, "The peer takes too long.");
        }
        if (timeoutMs != pollOnce) timeoutMs = uint32_t(std::min<uint64_t>(waitLimit(timeoutMs), m_readUntil - now));
    }
    m_buffered.removeHead(std::exchange(m_taken, 0));
    const bool received = carrier->receive(readAhead, m_buffered, timeoutMs, io, log);
    m_held = m_buffered.getSize();
    return received;
}

void TlsEndpoint::setReadLimit(uint32_t ms) { m_readUntil = ms ? platform::tickCount64() + ms : 0; }

bool TlsEndpoint::readNBytes(size_t count, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    for (size_t before = out.getSize();; count -= out.getSize() - before, before = out.getSize()) {
        take(count, out);
        if (out.getSize() - before == count) return true;
        if (!fill(timeoutMs, io, log)) return false;
    }
}

bool TlsEndpoint::receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (!m_held && !fill(timeoutMs, io, log)) return false;
    take(most, out);
    return true;
}

bool TlsEndpoint::readLine(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    for (;;) {
        const std::span<const uint8_t> held = m_buffered.bytes().subspan(m_taken);
        const auto lineFeed = std::ranges::find(held, '\n');
        take(size_t(lineFeed - held.begin()) + (lineFeed != held.end()), out);
        if (lineFeed != held.end()) return true;
        if (!fill(timeoutMs, io, log)) return false;
    }
}

bool TlsEndpoint::holdsReceived() const {
    if (m_held) return true;
    const Ref<Carrier> carrier = this->carrier();
    return carrier && carrier->holdsReceived();
}

bool TlsEndpoint::waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (holdsReceived()) return true;
    const Ref<Carrier> carrier = this->carrier();
    return carrier && carrier->waitReadable(timeoutMs, io, log);
}

class TlsEndpoint::ReadAhead final : public SocketDataReceiver {
public:
    explicit ReadAhead(TlsEndpoint& endpoint) : m_endpoint(endpoint) {}
    bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams& io, LogBase&) override {
        constexpr size_t most = 32 << 20;  // no answer to a part of one record is so long
        m_endpoint.m_buffered.append(bytes);
        m_endpoint.m_held += bytes.size();
        if (m_endpoint.m_held > most) io.receiver = nullptr;
        return true;
    }

private:
    TlsEndpoint& m_endpoint;
};

bool TlsEndpoint::sendBytes(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                            LogBase& log) {
    sent = 0;
    ReceiverPause pause(io);  // what arrives now are records too
    ReadAhead ahead(*this);
    if (m_readsWhileSending) io.receiver = &ahead;
    const Ref<Carrier> carrier = this->carrier();
    return carrier && carrier->send(bytes, sent, timeoutMs, io, log);
}

bool TlsEndpoint::isConnected(LogBase& log) {
    if (m_held) return true;
    const Ref<Carrier> carrier = this->carrier();
    return carrier && carrier->isConnected(log);
}

void TlsEndpoint::setTcpNoDelay(bool on, LogBase& log) {
    const Ref<Carrier> carrier = this->carrier();
    if (QuarvelSocket* socket = carrier ? carrier->tcp() : nullptr) socket->setTcpNoDelay(on, log);
}

bool TlsEndpoint::closeEndpoint(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) {
    const Ref<Carrier> carrier = this->carrier();
    return !carrier || carrier->close(waitMs, abortive, io, log);
}

}  // namespace quarvel
