#include <algorithm>

#include "net/conn/Socket2.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/SocketErrors.h"

namespace quarvel {

bool Socket2::socket2Connect(TextView host, int port, bool tls, const ConnectionSettings& settings,
                             uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "socket2Connect");
    sockCloseNoLog(Closing::quick, 60);
    m_idleTimeoutMs = idleTimeoutMs;
    m_proxied = m_serverSide = false;
    StringBuffer destination(host);
    destination.trim();
    if (!connectAsSet(destination, port, tls, settings, io, log)) return false;
    if (QuarvelSocket::isBulkSendHost(destination)) setBulkSendBehavior(true, true);
    return true;
}

bool Socket2::connectAsSet(TextView host, int port, bool tls, const ConnectionSettings& settings,
                           const SocketParams& io, LogBase& log) {
    return connect2(host, port, tls, settings, io, log);
}

void Socket2::rememberPeer(TextView host, int port) {
    CritSecExitor lock(m_stackLock);
    m_host.setString(host);
    m_port = port;
}

// Straight to this host and port, with one more try for servers that cannot read the greeting of TLS 1.3.
bool Socket2::connect2(TextView host, int port, bool tls, const ConnectionSettings& settings, const SocketParams& io,
                       LogBase& log) {
    LogContextExitor context(log, "connect2");
    if (log.isVerbose()) {
        log.LogData("hostname", host);
        log.LogDataLong("port", port);
        log.LogDataBool("ssl", tls);
    }
    rememberPeer(host, port);
    auto connectOnce = [&](bool tls13) {
        return connectTcp(host, port, settings, io, log) &&
               (!tls || startTls(host, settings, m_idleTimeoutMs, {true, tls13}, io, log));
    };
    if (connectOnce(true)) return true;
    const int reason = io.found.connectFailReason;
    if ((reason == noServerHello || reason == tls13Failure) &&
        (log.hasOption("EnableTls13") || !log.hasOption("DisableTls13"))) {
        log.LogDataLong("connectFailReason", reason);
        log.LogError("Failed to read the TLS server hello.  Retry without TLS 1.3");
        if (connectOnce(false)) return true;
    }
    logConnectFailReason(io.found.connectFailReason, log);
    return false;
}

bool Socket2::connectTcp(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                         LogBase& log) {
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    setTop(socket);  // so that closing ends this too
    socket->setThrottleDown(settings.throttleDown);
    socket->setThrottleUp(settings.throttleUp);
    const bool connected = socket->connectSocket(host, port, settings, io, log);
    if (connected && top() == Ref<Carrier>(socket)) {
        if (m_tcpNoDelay) socket->setTcpNoDelay(true, log);
        return true;
    }
    if (connected) {
        io.found.aborted = true;
        io.found.connectFailReason = connectAborted;
        log.LogError("Closed by another thread while connecting.");
    }
    sockCloseNoLog(Closing::quick, 60);
    return false;
}

bool Socket2::listenOnPort(int& port, int backlog, const ConnectionSettings& settings, const SocketParams& io,
                           LogBase& log) {
    sockCloseNoLog(Closing::quick, 60);
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    if (!socket->listenOnPort(port, backlog, settings, io, log)) return false;
    setTop(socket);
    return m_listening = true;
}

bool Socket2::bindAndListenPortRange(int firstPort, int lastPort, int backlog, int& port,
                                     const ConnectionSettings& settings, LogBase& log) {
    sockCloseNoLog(Closing::quick, 60);
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    if (!socket->bindAndListenPortRange(firstPort, lastPort, backlog, port, settings, log)) return false;
    setTop(socket);
    return m_listening = true;
}

void Socket2::setServerCertChain(Ref<const SharedCertChain> chain) { m_serverChain = std::move(chain); }

void Socket2::setSslAcceptableClientCaDnList(const _qvStringTable& names) {
    m_acceptableCaDns.clear();
    StringBuffer name;
    for (int i = 0; name.clear(), names.getStringSb(i, name); ++i) m_acceptableCaDns.appendSb(false, name);
}

Ref<Socket2> Socket2::acceptNextConnectionHB(bool tls, const ConnectionSettings& settings, uint32_t waitMs,
                                             const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "acceptNextConnectionHB");
    if (waitMs > 0 && waitMs < 100) {
        log.LogDataLong("maxAcceptWaitMs", waitMs);
        log.LogInfo("Warning: The max time to wait for the connection to be accepted seems very small.");
        log.LogInfo(
            "The timeout related properties having names ending in \"Ms\", such as IdleTimeoutMs, have values in "
            "milliseconds, NOT seconds.");
    }
    const Ref<Carrier> carrier = connectedTop(io, log);
    QuarvelSocket* const listener = carrier ? carrier->tcp() : nullptr;
    if (!listener) return {};
    {
        LogContextExitor waiting(log, "waitForIncoming");
        if (!listener->waitReadable(waitMs, io, log)) return {};
    }
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    if (!listener->acceptNextConnection(*socket, io, log)) return {};
    Ref<Socket2> accepted = makeRef<Socket2>(socket);
    accepted->m_serverSide = true;
    accepted->m_idleTimeoutMs = getIdleTimeoutMs();
    accepted->setServerCertChain(m_serverChain);
    accepted->setSslAcceptableClientCaDnList(m_acceptableCaDns);
    if (m_tcpNoDelay) accepted->setTcpNoDelay(true, log);
    if (!tls) return accepted;
    // A caller who says nothing must not hold up those behind it.
    const uint32_t handshakeMs = m_idleTimeoutMs ? m_idleTimeoutMs.load() : settings.connectTimeoutMs;
    if (!accepted->startTls({}, settings, handshakeMs, {true, true}, io, log)) return {};
    return accepted;
}

void Socket2::sockClose(Closing how, uint32_t waitMs, ProgressMonitor* monitor, LogBase& log) {
    m_listening = false;
    const Ref<Carrier> carrier = takeTop();
    m_received.clear();
    if (!carrier) return;
    const SocketParams io(monitor);
    // The layers above the lowest would take leave.
    Carrier* layer = carrier.get();
    while (how == Closing::quick && layer->below()) layer = layer->below();
    layer->close(waitMs, how == Closing::abortive, io, log);
}

void Socket2::sockCloseNoLog(Closing how, uint32_t waitMs, ProgressMonitor* monitor) {
    constexpr uint32_t longest = 100;
    LogNull quiet;
    sockClose(how, waitMs ? std::min(waitMs, longest) : longest, monitor, quiet);
}

}  // namespace quarvel
