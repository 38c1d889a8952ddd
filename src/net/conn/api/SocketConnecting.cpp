#include <algorithm>

#include "net/conn/api/SocketCall.h"
#include "ssh/transport/SshConnection.h"
#include "text/UrlObject.h"

namespace quarvel {

// Connecting, listening and accepting, and moving connections between objects

namespace {

constexpr int malformedUrl = 8;  // as ConnectFailReason

bool outcome(bool success, LogBase& log) {
    success ? log.LogInfo("Success.") : log.LogError("Failed.");
    return success;
}

bool isUrl(const XString& host) {
    static constexpr const char* schemes[] = {"https://", "http://", "wss://", "ws://"};
    return std::ranges::any_of(schemes, [&](auto* scheme) { return host.beginsWithUtf8(scheme, false); });
}

// Of a URL, which is not what is asked for, the host.
bool takeHost(const XString& given, XString& host, LogBase& log) {
    if (!isUrl(given)) return (host.copyFromX(given), true);
    log.LogError("The 1st arg SHOULD be a hostname (i.e. a domain name or IP address).  It should NOT be a URL.");
    log.LogDataX("arg1", given);
    UrlObject url;
    if (!url.urlObject_loadUrl(given, log) || url.host.isEmpty())
        return fail(log, "Sorry, unable to parse the malformed URL that was passed in arg1.");
    host.setFromUtf8(url.host);
    log.LogDataX("extractedHostname", host);
    return true;
}

}  // namespace

Ref<Socket2> ClsSocket::makeConnection(Ref<SshConnection> tunnel) const {
    Ref<Socket2> connection = makeRef<Socket2>();
    connection->setIdleTimeoutMs(uint32_t(m_maxReadIdleMs));
    if (tunnel) connection->setSshTunnel(std::move(tunnel));
    return connection;
}

ClsSocket::ConnectionUse::ConnectionUse(ClsSocket& socket, Renewal renewal, LogBase& log) : m_socket(socket) {
    Ref<Socket2> old;  // it may be closed now, which is nothing for the lock
    socket.m_link.change([&](Link& link) {
        if (!link.connection || link.users == 0) {
            old = std::move(link.connection);
            link.connection = socket.makeConnection(old && renewal == renewedInTunnel ? old->getSshTunnel() : nullptr);
            m_connection = link.connection;
        }
        ++link.users;
    });
    socket.m_listenPort = 0;
    if (!m_connection) log.LogError("Cannot recreate socket because it is in use.");
}

void ClsSocket::releaseConnection(const Socket2* connection) {
    Ref<Socket2> old;  // it may be closed now, which is nothing for the lock
    m_link.change([&](Link& link) {
        if (link.connection.get() == connection) std::swap(old, link.connection);
    });
}

// The same, except that its SSH tunnel stays for the next one.
void ClsSocket::endConnection(const Socket2& connection) {
    Ref<Socket2> old;
    m_link.change([&](Link& link) {
        if (link.connection.get() != &connection) return;
        std::swap(old, link.connection);
        if (Ref<SshConnection> tunnel = old->getSshTunnel()) link.connection = makeConnection(std::move(tunnel));
    });
}

// After a failure, by the only call that uses the connection. What has arrived can still be read, and a peer that only
// ended its own side may wait for an answer.
void ClsSocket::releaseIfDisconnected(LogBase& log) {
    const Link link = m_link.snapshot();
    if (!link.connection || link.users > 1 || link.connection->rumGetBuffer()->getViewSize()) return;
    if (!link.connection->canSend(log)) endConnection(*link.connection);
}

bool ClsSocket::clsSocketConnect(const XString& hostname, int port, bool tls, uint32_t maxWaitMs,
                                 const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "clsSocketConnect");
    Busy connecting(m_connecting);
    m_lastMethodFailed = false;
    io.initFlags();
    io.found.triedToConnect = true;
    const bool success = connect(hostname, port, tls, maxWaitMs, io, log);
    takeFindings(io);
    m_lastMethodFailed = !success;
    return outcome(success, log);
}

bool ClsSocket::connect(const XString& given, int port, bool tls, uint32_t maxWaitMs, const SocketParams& io,
                        LogBase& log) {
    XString host;
    if (!takeHost(given, host, log)) return (io.found.connectFailReason = malformedUrl, false);
    log.LogDataX("hostname", host);
    log.LogDataLong("port", port);
    log.LogDataBool("tls", tls);
    log.LogDataUint32("maxWaitMs", maxWaitMs);
    const ConnectionUse connection(*this, ConnectionUse::renewedInTunnel, log);
    if (!connection) return (io.found.connectFailReason = noSocket, false);

    ConnectionSettings settings = this->settings();
    settings.connectTimeoutMs = maxWaitMs;
    Destination last = m_destination.snapshot();
    SocketParams connecting(io.monitor());
    connecting.resumeSession = last.session && host.equalsIgnoreCaseX(last.hostname);
    if (connecting.resumeSession) connecting.session = last.session.get();

    connection->setTcpNoDelay(settings.tcpNoDelay, log);
    const bool success =
        connection->socket2Connect(host, port, tls, settings, uint32_t(m_maxReadIdleMs), connecting, log);
    io.found = std::move(connecting.found);
    if (success && getConnectionRef().get() != &*connection) {
        // Closed before there was anything to close
        connection->sockCloseNoLog(Socket2::Closing::quick, 60);
        io.found.aborted = true;
        io.found.connectFailReason = connectAborted;
        return fail(log, "Closed by another thread while connecting.");
    }
    if (!success) {
        endConnection(*connection);
        return false;
    }
    connection->setKeepAlive(m_keepAlive);
    connection->setPerfMonUpdates(true);
    connection->logSocketOptions(log);
    last = {host, port, tls, std::make_shared<TlsSessionInfo>()};
    if (!tls || !connection->getSslSessionInfo(*last.session)) last.session.reset();
    m_destination.change([&](Destination& destination) { destination = std::move(last); });
    return true;
}

bool ClsSocket::Connect(const XString& hostname, int port, bool ssl, int maxWaitMs, ProgressEvent* progress) {
    constexpr int shortest = 100;
    PeerCall call(*this, "Connect_Socket", progress);
    if (port == 0)
        call.log().LogError(
            "Warning: Trying to connect to port 0 will likely cause the error: WSAEADDRNOTAVAIL Cannot assign "
            "requested address");
    const uint32_t wait = maxWaitMs > 0 ? uint32_t(std::max(maxWaitMs, shortest)) : 0;
    return clsSocketConnect(hostname, port, ssl, wait, call.io, call.log());
}

// The function binds the connection that it is given, and sets the port.
bool ClsSocket::listen(LogBase& log, const std::function<bool(Socket2&, int&)>& bind) {
    m_lastMethodFailed = false;
    bool success = false;
    if (const ConnectionUse connection(*this, ConnectionUse::renewed, log); connection) {
        int port = 0;
        if (const auto server = m_tlsServer.snapshot()) server->equip(*connection);
        success = bind(*connection, port);
        if (success) {
            connection->setKeepAlive(m_keepAlive);
            log.LogDataLong("listenPort", port);
            m_listenPort = port;
        }
    }
    m_lastMethodFailed = !success;
    return outcome(success, log);
}

bool ClsSocket::bindAndListen(int port, int backlog, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "bindAndListen");
    log.LogDataLong("port", port);
    log.LogDataLong("backlog", backlog);
    return listen(log, [&](Socket2& connection, int& bound) {
        bound = port;
        return connection.listenOnPort(bound, backlog, settings(), io, log);
    });
}

int ClsSocket::bindAndListenPortRange(int startPort, int endPort, int backlog, LogBase& log) {
    LogContextExitor context(log, "bindAndListenPortRange");
    log.LogDataLong("startPort", startPort);
    log.LogDataLong("endPort", endPort);
    log.LogDataLong("backlog", backlog);
    const bool success = listen(log, [&](Socket2& connection, int& bound) {
        return connection.bindAndListenPortRange(startPort, endPort, backlog, bound, settings(), log);
    });
    const int port = success ? m_listenPort.load() : -1;
    log.LogDataLong("retval", port);
    return port;
}

bool ClsSocket::BindAndListen(int port, int backlog, ProgressEvent* progress) {
    PeerCall call(*this, "BindAndListen", progress);
    return bindAndListen(port, backlog, call.io, call.log());
}

int ClsSocket::BindAndListenPortRange(int startPort, int endPort, int backlog, ProgressEvent*) {
    MethodFrame frame(*this, "BindAndListenPortRange", MethodFrame::waiting);
    return bindAndListenPortRange(startPort, endPort, backlog, frame.log());
}

Ref<ClsSocket> ClsSocket::AcceptNextConnection(int maxWaitMs, ProgressEvent* progress) {
    const Busy accepting(m_accepting);
    if (!accepting) return {};
    WaitingCall call(*this, "AcceptNextConnection", progress);
    const SocketParams io(&call.monitor());  // what is found is the accepted socket's
    m_lastMethodFailed = false;
    m_acceptFailReason = noReason;
    call.log().LogDataLong("listenPort", m_listenPort);

    Ref<Socket2> accepted;
    if (const ConnectionUse listener(*this); !listener || m_listenPort == 0) {
        call.log().LogError("Need to first Listen on a port");
        m_acceptFailReason = notListening;
    } else {
        accepted =
            listener->acceptNextConnectionHB(m_ssl, settings(), uint32_t(std::max(maxWaitMs, 0)), io, call.log());
    }
    if (!accepted) {
        if (m_acceptFailReason == noReason) m_acceptFailReason = failReasonOf(io);
        if (m_acceptFailReason == noReason) m_acceptFailReason = io.found.connectFailReason;
        if (m_acceptFailReason == noReason) m_acceptFailReason = otherReason;
        m_lastMethodFailed = true;
        call.finish(false);
        return {};
    }
    call.finish(true);
    accepted->logSocketOptions(call.log());
    Ref<ClsSocket> socket = makeRef<ClsSocket>();
    socket->adoptAccepted(std::move(accepted), *this, io);
    return socket;
}

void ClsSocket::adoptAccepted(Ref<Socket2> connection, const ClsSocket& listener, const SocketParams& io) {
    connection->setPerfMonUpdates(true);
    connection->setKeepAlive(listener.m_keepAlive);
    m_link.change([&](Link& link) { link.connection = connection; });
    const ConnectionSettings settings = listener.settings();
    if (settings.sendBufferSet) put_SoSndBuf(settings.sendBufferSize);
    if (settings.receiveBufferSet) put_SoRcvBuf(settings.receiveBufferSize);
    put_TcpNoDelay(settings.tcpNoDelay);
    put_PreferIpv6(settings.preferIpv6);
    put_SslAllowedCiphers(settings.tls.allowedCiphers);
    set(&Tls::protocol, settings.tls.protocol);
    put_SessionLogEncoding({});
    takeFindings(io);
}

bool ClsSocket::Close(int maxWaitMs, ProgressEvent* progress) {
    if (const Ref<ClsSocket> member = selectedSocket()) {
        member->Close(maxWaitMs, progress);
        removeMember(*member);
        return true;
    }
    const Busy closing(m_closing);
    if (!closing) return false;
    WaitingCall call(*this, "Close", progress);
    m_lastMethodFailed = false;
    const Ref<Socket2> connection = getConnectionRef();
    if (!connection) return (call.log().LogError("No connection to close"), true);
    connection->sockClose(Socket2::Closing::clean, uint32_t(std::max(maxWaitMs, 0)), &call.monitor(), call.log());
    endConnection(*connection);
    if (connection->getSshTunnel()) call.log().LogInfo("The SSH tunnel remains open for new tunneled connections...");
    m_listenPort = 0;
    return true;
}

void ClsSocket::closeConnection(uint32_t maxWaitMs, LogBase& log) {
    const Busy closing(m_closing);
    if (const Ref<Socket2> connection = getConnectionRef())
        connection->sockClose(Socket2::Closing::clean, maxWaitMs, nullptr, log);
    m_listenPort = 0;
}

void ClsSocket::removeMember(const ClsSocket& member) {
    Ref<ClsSocket> removed;  // released outside the lock
    m_set.change([&](Set& set) {
        const auto found = std::ranges::find(set.members, &member, &Ref<ClsSocket>::get);
        if (found == set.members.end()) return;
        removed = std::move(*found);
        set.members.erase(found);
    });
}

bool ClsSocket::isAtWork() const {
    return m_looksUp || m_reading || m_writing || m_accepting || m_connecting || m_closing;
}

bool ClsSocket::takeSocket(ClsSocket& source, LogBase& log) {
    Ref<Socket2> connection = source.getConnectionRef();
    if (!connection) return fail(log, "No socket exists for taking.");
    if (&source == this) return true;
    if (isAtWork()) return fail(log, "Error: synchronous method in progress in caller.");
    if (source.isAtWork()) return fail(log, "Error: synchronous method in progress in callee.");
    Ref<Socket2> old = getConnectionRef();
    if (old != connection) {
        const bool taken = m_link.change([&](Link& link) {
            if (link.connection && link.users) return false;
            link.connection = connection;
            return true;
        });
        if (!taken) return fail(log, "Cannot delete socket because it is in use.");
        source.releaseConnection(connection.get());
    }
    copySettings(source);
    m_timingStart = source.m_timingStart.load();
    m_lastMethodFailed = source.m_lastMethodFailed.load();
    m_receiveFailReason = source.m_receiveFailReason.load();
    m_sendFailReason = source.m_sendFailReason.load();
    XString userData;
    source.get_UserData(userData);
    put_UserData(userData);
    put_VerboseLogging(source.get_VerboseLogging());
    m_listenPort = source.m_listenPort.exchange(0);
    return true;
}

// What another object that uses the same connection needs to know
void ClsSocket::copySettings(const ClsSocket& other) {
    const ConnectionSettings settings = other.settings();
    const Destination last = other.lastDestination();
    m_destination.change([&](Destination& own) { own = last; });
    copyTlsSettings(other);
    SetSslCertRequirement(settings.tls.requiredName, settings.tls.requiredValue);
    m_settings.change([&](ConnectionSettings& own) {
        own.sendBufferSize = settings.sendBufferSize;
        own.sendBufferSet = settings.sendBufferSet;
        own.receiveBufferSize = settings.receiveBufferSize;
        own.receiveBufferSet = settings.receiveBufferSet;
        own.tcpNoDelay = settings.tcpNoDelay;
        own.soReuseAddr = settings.soReuseAddr;
    });
    put_HeartbeatMs(other.get_HeartbeatMs());
    m_maxReadIdleMs = other.m_maxReadIdleMs.snapshot();
    m_maxSendIdleMs = other.m_maxSendIdleMs.snapshot();
    m_sendPacketSize = other.m_sendPacketSize.snapshot();
    m_receivePacketSize = other.m_receivePacketSize.snapshot();
    m_ssl = other.m_ssl.snapshot();
    const auto server = other.m_tlsServer.snapshot();
    m_tlsServer.change([&](auto& own) { own = server; });
    m_keepSessionLog = other.m_keepSessionLog.load();
    m_keepAlive = other.m_keepAlive.snapshot();
    m_bigEndian = other.m_bigEndian.snapshot();
    const Texts theirs = other.m_texts.snapshot();
    m_texts.change([&](Texts& own) {
        own.stringCharset = theirs.stringCharset;
        own.sessionLogEncoding = theirs.sessionLogEncoding;
    });
}

bool ClsSocket::TakeConnection(ClsSocket& other) {
    MethodFrame frame(*this, "TakeConnection");
    return takeSocket(other, frame.log());
}

bool ClsSocket::TakeSocket(ClsSocket& other) {
    MethodFrame frame(*this, "TakeSocket");
    if (!other.getConnectionRef()) return true;
    Ref<ClsSocket> member = makeRef<ClsSocket>();
    if (!member->takeSocket(other, frame.log())) return false;
    m_set.change([&](Set& set) { set.members.push_back(std::move(member)); });
    return true;
}

Ref<ClsSocket> ClsSocket::CloneSocket() {
    MethodFrame frame(*this, "CloneSocket");
    Ref<ClsSocket> clone = makeRef<ClsSocket>();
    clone->m_link.change([&](Link& link) { link.connection = getConnectionRef(); });
    clone->copySettings(*this);
    clone->m_listenPort = m_listenPort.load();
    clone->m_timingStart = m_timingStart.load();
    return clone;
}

}  // namespace quarvel
