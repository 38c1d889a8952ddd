#include <algorithm>

#include "net/conn/Socket2.h"
#include "net/transport/HttpProxyClient.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/SocketErrors.h"
#include "net/transport/SocksClient.h"
#include "ssh/transport/SshConnection.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

// How long a peer may be silent while a connection is being made: there the application has said how long it waits.
uint32_t Socket2::greetingMs(const ConnectionSettings& settings) const {
    const uint32_t idleMs = m_idleTimeoutMs;
    return idleMs ? idleMs : settings.connectTimeoutMs;
}

bool Socket2::socket2Connect(TextView host, int port, bool tls, const ConnectionSettings& settings,
                             uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "socket2Connect");
    sockCloseNoLog(Closing::quick, 60);
    m_idleTimeoutMs = idleTimeoutMs;
    m_proxied = m_serverSide = false;
    io.found.triedToConnect = true;
    io.found.tlsVersion.clear();
    io.found.tlsCipherSuite.clear();
    if (!QuarvelSocket::checkPort(port, io, log)) return false;
    StringBuffer destination;
    QuarvelSocket::bareHost(host, destination);
    if (!connectAsSet(destination, port, tls, settings, io, log)) return false;
    if (QuarvelSocket::isBulkSendHost(destination)) setBulkSendBehavior(true, true);
    return true;
}

bool Socket2::connectAsSet(TextView host, int port, bool tls, const ConnectionSettings& settings,
                           const SocketParams& io, LogBase& log) {
    // A proxy was only the way to the SSH server: beside the tunnel goes nothing.
    if (getSshTunnel()) return connect2(host, port, tls, settings, io, log);
    if (settings.socks.version == 4) return connectThrough(socks4, host, port, tls, settings, io, log);
    if (settings.socks.version == 5) return connectThrough(socks5, host, port, tls, settings, io, log);

    ConnectionSettings::HttpProxy ofSystem;
    const ConnectionSettings::HttpProxy& proxy = settings.httpProxy.onWayTo(host, tls, ofSystem, log);
    if (!proxy.hasHttpProxy()) return connect2(host, port, tls, settings, io, log);
    if (&proxy == &ofSystem) {
        ConnectionSettings throughIt = settings;
        throughIt.httpProxy = ofSystem;
        return connectAsSet(host, port, tls, throughIt, io, log);
    }
    // A proxy takes plain HTTP as it is, but a login that is a conversation needs a connection of its own.
    const bool asItIs = !tls && proxy.forPlainHttp && !proxy.isHttpProxyChallengeAuth();
    if (!asItIs && !proxy.directTls) return connectThrough(httpConnect, host, port, tls, settings, io, log);
    if (!proxy.forPlainHttp) return connect2(host, port, tls, settings, io, log);
    if (log.isVerbose()) log.LogInfo("Using HTTP proxy without CONNECT...");
    ConnectionSettings toProxy = settings;
    if (tls) toProxy.tls.sniHostname.setFromUtf8(host);
    return connect2(proxy.hostname, proxy.port, tls, toProxy, io, log);
}

bool Socket2::connectThrough(Proxy proxy, TextView host, int port, bool tls, const ConnectionSettings& settings,
                             const SocketParams& io, LogBase& log) {
    static constexpr const char* contexts[] = {"socks4Connect", "socks5Connect", "httpProxyConnect"};
    static constexpr const char* tlsFailures[] = {
        "Failed to establish SSL/TLS channel after SOCKS4 connection.",
        "Failed to establish SSL/TLS channel after SOCKS5 connection.",
        "Failed to establish SSL/TLS channel after HTTP proxy connection.",
    };
    LogContextExitor context(log, contexts[proxy]);
    if (proxy == httpConnect && log.isVerbose()) log.LogInfo("Using HTTP proxy CONNECT...");
    io.found.throughProxy = false;
    const bool connected = openTcp(settings, io, log, [&](QuarvelSocket& socket) {
        const uint32_t timeoutMs = greetingMs(settings);
        switch (proxy) {
            case socks4:
                return socks4Connect(host, port, socket, settings, timeoutMs, io, log);
            case socks5:
                return socks5Connect(host, port, socket, settings, timeoutMs, io, log);
            default:
                return httpProxyConnect(host, port, tls, socket, settings, timeoutMs, io, log);
        }
    });
    if (!connected) return false;
    rememberPeer(host, port);
    io.found.throughProxy = m_proxied = true;
    io.found.proxiedHost.setString(host);
    io.found.proxiedPort = port;
    if (!tls || startTls(host, settings, greetingMs(settings), {true, true}, io, log)) return true;
    logConnectFailReason(io.found.connectFailReason, log);
    return fail(log, tlsFailures[proxy]);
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
        return connectBelow(host, port, settings, io, log) &&
               (!tls ||
                startTls(host, settings, greetingMs(settings), {true, tls13 || log.hasOption("EnableTls13")}, io, log));
    };
    if (connectOnce(true)) return true;
    const int reason = io.found.connectFailReason;
    if (settings.tls.offerTls13 && (reason == noServerHello || reason == tls13Failure) &&
        (log.hasOption("EnableTls13") || !log.hasOption("DisableTls13"))) {
        log.LogDataLong("connectFailReason", reason);
        log.LogError("Failed to read the TLS server hello.  Retry without TLS 1.3");
        if (connectOnce(false)) return true;
    }
    logConnectFailReason(io.found.connectFailReason, log);
    return false;
}

bool Socket2::connectBelow(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                           LogBase& log) {
    if (const Ref<SshConnection> tunnel = getSshTunnel()) return sshOpenChannel(tunnel, host, port, settings, io, log);
    return openTcp(settings, io, log,
                   [&](QuarvelSocket& socket) { return socket.connectSocket(host, port, settings, io, log); });
}

// The function connects the socket that it is given, which is the connection's already: so closing ends this too.
bool Socket2::openTcp(const ConnectionSettings& settings, const SocketParams& io, LogBase& log,
                      const std::function<bool(QuarvelSocket&)>& connect) {
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    setTop(socket);
    socket->setThrottleDown(settings.throttleDown);
    socket->setThrottleUp(settings.throttleUp);
    const bool connected = connect(*socket);
    if (connected && top() == Ref<Carrier>(socket)) {
        if (m_tcpNoDelay) socket->setTcpNoDelay(true, log);
        return true;
    }
    if (connected) failClosed(io, log);
    sockCloseNoLog(Closing::quick, 60);
    return false;
}

// This is no failure that another try could mend.
bool Socket2::failClosed(const SocketParams& io, LogBase& log) {
    io.found.aborted = true;
    io.found.connectFailReason = connectAborted;
    return fail(log, "Closed by another thread while connecting.");
}

bool Socket2::listenOnPort(int& port, int backlog, const ConnectionSettings& settings, const SocketParams& io,
                           LogBase& log) {
    if (getSshTunnel()) return fail(log, "Cannot bind and listen on an SSH connection.");
    sockCloseNoLog(Closing::quick, 60);
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    if (!socket->listenOnPort(port, backlog, settings, io, log)) return false;
    setTop(socket);
    return m_listening = true;
}

bool Socket2::bindAndListenPortRange(int firstPort, int lastPort, int backlog, int& port,
                                     const ConnectionSettings& settings, LogBase& log) {
    if (getSshTunnel()) return fail(log, "Cannot bind and listen on an SSH connection.");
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
    // A caller who says nothing must not hold up those behind it, nor our own for longer than he wants to wait. Who
    // asks every moment gives slow ones their time, too.
    constexpr uint32_t shortestMs = 3000;
    const uint32_t usualMs = greetingMs(settings), mostMs = waitMs ? std::max(waitMs, shortestMs) : usualMs;
    if (!accepted->startTls({}, settings, usualMs ? std::min(usualMs, mostMs) : mostMs, {true, true}, io, log))
        return {};
    return accepted;
}

void Socket2::sockClose(Closing how, uint32_t waitMs, ProgressMonitor* monitor, LogBase& log) {
    m_listening = false;
    const Ref<Carrier> carrier = takeTop();
    endConnecting(log);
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
    if (waitMs != pollOnce) waitMs = waitMs ? std::min(waitMs, longest) : longest;
    sockClose(how, waitMs, monitor, quiet);
}

}  // namespace quarvel
