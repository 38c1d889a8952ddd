#pragma once

#include <atomic>
#include <deque>

#include "core/Lock.h"
#include "net/transport/tls/TlsAlerts.h"
#include "net/transport/tls/TlsMessages.h"
#include "net/transport/tls/TlsSecurityParams.h"

namespace quarvel {

class SocketParams;
class TlsEndpoint;

// The records of a connection: reads, decrypts and sorts those that arrive, encrypts and sends the others.
//
// One thread at a time receives, under a lock of its caller. Any thread may send: a record goes out whole.
class TlsRecordLayer {
public:
    using Bytes = std::span<const uint8_t>;

    explicit TlsRecordLayer(TlsEndpoint& endpoint) : m_endpoint(endpoint) {}
    void reset();

    // Receiving

    enum class Arrival {
        failure,
        handshake,
        changeCipherSpec,
        applicationData,
        closeNotify,
        noRenegotiation,
        fatalAlert,
        other  // nothing to act on
    };
    // Reads one record. A time-out leaves the connection as it was: the next call goes on.
    Arrival readIncomingMessages(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // Whole messages that have arrived. A type of -1 says that there is none.
    int peekHandshakeMessageType() const { return m_messages.empty() ? -1 : int(m_messages.front().type); }
    TlsHandshakeMessage dequeueHandshakeMessage();
    // Keys change between two messages, never within one: whether nothing is left over that the old ones brought.
    bool isBetweenMessages() const { return m_messages.empty() && m_partialMessage.isEmpty(); }
    void activateReadParams(std::unique_ptr<TlsSecurityParams> params) { m_read = std::move(params); }

    // Decrypted data that nobody has taken.
    bool holdsApplicationData() const { return m_holdsData; }
    void takeApplicationData(DataBuffer& out);
    bool isCloseNotifyReceived() const { return m_closeNotify; }

    // Sending. Time-outs under three seconds count as three, except for application data.

    bool sendApplicationData(Bytes data, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendHandshakeMessages(Bytes messages, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendChangeCipherSpec(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendAlert(TlsAlertLevel level, TlsAlert description, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Tells the peer that nothing more comes. Fails where another thread is stuck in the middle of a record all that
    // time: nothing can follow it.
    bool sendCloseNotify(uint32_t limitMs, const SocketParams& io, LogBase& log);
    // Ends the connection. False, for its caller to return.
    bool sendFatalAlert(TlsAlert description, const SocketParams& io, LogBase& log);
    // From the first call on, records wait; the second one sends them at once.
    void holdRecords() { m_holdsRecords = true; }
    bool releaseRecords(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    void activateWriteParams(std::unique_ptr<TlsSecurityParams> params);
    // Whoever holds this keeps other threads from sending: a handshake, from its first message to its last.
    const QuarvelCritSec& writeLock() const { return m_writeLock; }

    // What the handshake has settled.

    void setVersion(TlsVersion version) { m_version = version; }
    // From now on the peer is known, and may send data.
    void setEstablished() { m_established = true; }
    void limitPlainText(size_t size) { m_maxPlainText = std::min(size, TlsSecurityParams::maxPlainText); }

private:
    bool readTlsRecord(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool checkHeader(const SocketParams& io, LogBase& log) const;
    bool readUpTo(size_t size, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    Arrival processTlsRecord(TlsContentType type, DataBuffer& plain, const SocketParams& io, LogBase& log);
    Arrival processAlert(Bytes alert, const SocketParams& io, LogBase& log);
    Arrival processHandshakeRecord(Bytes fragment, const SocketParams& io, LogBase& log);
    Arrival refuse(TlsAlert description, const SocketParams& io, LogBase& log) {
        sendFatalAlert(description, io, log);
        return Arrival::failure;
    }
    bool sendOut(bool canTakeBack, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendRecord(TlsContentType type, Bytes data, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendRecords(TlsContentType type, Bytes data, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    TlsEndpoint& m_endpoint;
    std::atomic<TlsVersion> m_version = TlsVersion::none;
    std::atomic<bool> m_established = false;

    DataBuffer m_record;  // as much of it as has come
    DataBuffer m_plain, m_partialMessage, m_applicationData;
    int m_idleRecords = 0;  // that brought nothing, since the last that did
    std::deque<TlsHandshakeMessage> m_messages;
    std::unique_ptr<TlsSecurityParams> m_read = std::make_unique<TlsSecurityParams>();
    std::atomic<bool> m_closeNotify = false, m_holdsData = false;

    QuarvelCritSec m_writeLock;  // of what follows
    std::unique_ptr<TlsSecurityParams> m_write = std::make_unique<TlsSecurityParams>();
    DataBuffer m_out;
    bool m_holdsRecords = false;
    size_t m_maxPlainText = TlsSecurityParams::maxPlainText;
    bool m_cutOff = false;  // a record went out in part: nothing can follow it
};

}  // namespace quarvel
