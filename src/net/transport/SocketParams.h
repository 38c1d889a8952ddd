#pragma once

#include "core/StringBuffer.h"
#include "core/XString.h"
#include "io/IoParams.h"

namespace quarvel {

class SocketParams;
class TlsSessionInfo;

// Takes the bytes that arrive while a long body is being sent: a server may refuse it before it has all.
class SocketDataReceiver {
public:
    virtual ~SocketDataReceiver() = default;
    // False: stop sending.
    virtual bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) = 0;
};

// Why a connection could not be made, as an application reads it in ConnectFailReason. TLS has those from 100 on, and
// sets one only where there is none yet: the first cause stays.
enum ConnectFailReason {
    noFailure = 0,
    emptyHostname = 1,
    dnsLookupFailed = 2,
    dnsTimeout = 3,
    connectAborted = 4,
    noSocket = 5,
    connectTimedOut = 6,
    connectRejected = 7,
    proxyRefused = 50,
    noServerHello = 103,
    noServerCertificate = 104,
    serverCertificateInvalid = 106,
    serverRequirementUnmet = 108,
    tls13Failure = 127,
};

enum class SocketErrorClass : uint8_t { none, reset, aborted, wouldBlock, other };

// What a connection found during one call.
struct SocketFindings {
    // Of the last operation: each begins with initFlags.
    bool timedOut = false;
    bool aborted = false;  // by the application
    bool fatal = false;
    bool closed = false;
    bool sendWouldBlock = false;
    bool sshChannelClosed = false;
    bool sshChannelEof = false;
    bool connectFailed = false;
    SocketErrorClass errorClass = SocketErrorClass::none;
    int connectFailReason = noFailure;

    // Of the whole call
    bool triedToConnect = false;    // connectFailReason says how that went
    bool closeNotify = false;       // the peer has ended TLS
    bool renegotiated = false;      // during a read: a saved session is out of date
    StringBuffer proxyReplyHeader;  // an HTTP proxy's last answer to CONNECT
    bool throughProxy = false;      // to this host and port:
    StringBuffer proxiedHost;
    int proxiedPort = 0;

    // What the object's settings take over when the call is done; empty is nothing new.
    XString tlsVersion, tlsCipherSuite;
    XString proxyAuthMethod;  // that an HTTP proxy asked for
};

// Goes with one call from the API method down to the socket: the call's progress and abort on the way down, what the
// connection found on the way up.
class SocketParams final : public _qvIoParams {
public:
    explicit SocketParams(ProgressMonitor* monitor = nullptr) : _qvIoParams(monitor) {}

    mutable SocketFindings found;

    mutable TlsSessionInfo* session = nullptr;       // to resume; not owned
    mutable bool resumeSession = false;              // the handshake clears it when it cannot
    mutable SocketDataReceiver* receiver = nullptr;  // not owned
    bool logTimeouts = true;                         // off where one is expected

    void initFlags() const;
    bool hasNonTimeoutError() const { return found.aborted || found.fatal || found.closed || found.connectFailed; }
    bool hasOnlyTimedOut() const { return found.timedOut && !hasNonTimeoutError(); }
    // Asked between waits. It changes nothing, so the next who asks sees the same abort.
    bool queryAbort(LogBase& log) const;
    void logSocketResults(TextView tag, LogBase& log) const;

    bool isSocketContext() const override { return true; }
    bool isSshChannelEof() const override { return found.sshChannelEof; }
    bool hasAnyError() const override { return found.timedOut || hasNonTimeoutError(); }
    bool checkAborted(LogBase& log) const override;
    bool isTimedOut() const override { return found.timedOut; }
    void setConnectionClosed() const override { found.closed = true; }
    void setTimedOut() const override { found.timedOut = true; }
};

// What a time-out means in milliseconds: 0 is six hours, pollOnce a single one.
inline uint32_t waitLimit(uint32_t timeoutMs) {
    return timeoutMs == 0 ? 21'600'000 : timeoutMs == pollOnce ? 1 : timeoutMs;
}

// Hides the receiver from the layers below while one sends what it made itself, as TLS does with its records: what
// arrives then is for that layer.
class ReceiverPause {
public:
    explicit ReceiverPause(const SocketParams& io) : m_io(io), m_receiver(std::exchange(io.receiver, nullptr)) {}
    ~ReceiverPause() { m_io.receiver = m_receiver; }
    ReceiverPause(const ReceiverPause&) = delete;
    ReceiverPause& operator=(const ReceiverPause&) = delete;

private:
    const SocketParams& m_io;
    SocketDataReceiver* m_receiver;
};

}  // namespace quarvel
