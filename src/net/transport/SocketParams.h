#pragma once

#include "core/StringBuffer.h"
#include "core/XString.h"
#include "io/IoParams.h"

namespace quarvel {

class TlsSessionInfo;

// What arrives while a long body is being sent.
class SocketDataReceiver {
public:
    virtual ~SocketDataReceiver() = default;
    virtual bool receivedWhileSending(const DataBuffer& bytes, LogBase& log) = 0;
};

// What a connection found during one call. Made by the method, handed down to the socket, read at the end.
class SocketParams final : public _qvIoParams {
public:
    explicit SocketParams(ProgressMonitor* monitor) : _qvIoParams(monitor) {}
    void initFlags();
    bool hasNonTimeoutError() const;
    bool hasOnlyTimedOut() const;
    bool queryAbort(LogBase& log) const;
    void logSocketResults(TextView tag, LogBase& log) const;

    bool isSocketContext() const override { return true; }
    bool hasAnyError() const override;
    bool isTimedOut() const override { return timedOut; }
    void setConnectionClosed() const override { closed = true; }
    void setTimedOut() const override { timedOut = true; }

    SocketDataReceiver* receiver = nullptr;
    mutable bool timedOut = false, aborted = false, fatal = false, closed = false;
    bool sendWouldBlock = false;
    bool closeNotify = false, renegotiated = false;
    TlsSessionInfo* session = nullptr;
    int errorClass = 0;
    int connectFailReason = 0;
    bool connectFailed = false;
    StringBuffer proxyReplyHeader;
    bool logTimeouts = true;
    bool throughProxy = false;
    StringBuffer proxiedHost;
    int proxiedPort = 0;
    // What the settings take over when the call is done.
    XString tlsVersion, tlsCipherSuite, proxyHost, proxyAuthMethod;
    int proxyPort = 0;
};

}  // namespace quarvel
