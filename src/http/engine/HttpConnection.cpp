#include "http/engine/HttpConnection.h"

#include "core/AccountingPause.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "http/engine/EarlyAnswer.h"
#include "http/engine/HttpBody.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"
#include "net/transport/TlsDemands.h"

namespace quarvel {

HttpConnectionRc::Demands::Demands(const HttpRoute& way, const HttpControl& options, const ConnectionSettings& settings,
                                   LogBase& log)
    : route(way), verify(settings.tls.requireCertVerify) {
    const auto join = [](std::initializer_list<TextView> texts) {
        std::string all;
        for (TextView text : texts) (all += text.view()) += '\n';
        return all;
    };
    const auto& socks = settings.socks;
    wayThere = join({socks.hostname, std::to_string(socks.port), std::to_string(socks.version), socks.username,
                     settings.httpProxy.username, settings.clientIpAddress});
    tlsChecks = tlsDemands(settings.tls);
    if (options.login.isEmpty() || !options.loginIsFor(route.host)) return;
    XString password;
    options.getPassword(password, log);
    StringBuffer all;
    all.setSecure(true);
    all.append3(options.login, "\n", options.loginDomain);
    all.append2("\n", password);
    login.resize(32);
    doHash(all.getString(), all.getSize(), reinterpret_cast<uint8_t*>(login.data()), HashId::sha256);
}

bool HttpConnectionRc::Demands::areMetBy(const HttpConnectionRc& connection) const {
    const Demands& had = connection.m_demands;
    return route.sameRoute(had.route) && wayThere == had.wayThere && tlsChecks == had.tlsChecks &&
           (!verify || had.verify) && (!connection.isLoggedIn || login == had.login);
}

bool HttpConnectionRc::openHttpConnection(const HttpControl& options, const ConnectionSettings& settings,
                                          const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "openHttpConnection");
    const HttpRoute& way = route();
    io.initFlags();
    m_lost = m_isFresh = false;
    m_timeoutMs = options.readTimeoutMs;
    const Ref<Socket2> existing = m_socket.getSocket2();
    // What waits there already belongs to no request.
    const bool isQuiet =
        existing && !existing->rumGetBuffer()->getViewSize() && !existing->waitReadable(pollOnce, io, log);
    io.initFlags();
    if (isQuiet && !m_unfinished && m_socket.isReadyToWrite(io, log)) {
        log.LogInfo("Using existing connection.");
        io.found.triedToConnect = true;  // for the object it is the last connection again
        io.found.tlsVersion = m_tlsVersion;
        io.found.tlsCipherSuite = m_tlsCipherSuite;
        existing->setIdleTimeoutMs(m_timeoutMs);
        return m_unfinished = true;
    }
    quickCloseHttpConnection(io.monitor(), log);
    isLoggedIn = authorization.beginsWithNoCase("Basic");  // it goes with every request, on a new connection too
    io.initFlags();

    if (!way.tls && way.port == 443)
        log.LogError(
            "No SSL on port 443 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port 443 is for SSL.");
    if (way.tls && way.port == 80)
        log.LogError(
            "SSL on port 80 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port 443 is for SSL.");
    if (way.proxyHost.isEmpty()) {
        log.LogInfo("Opening connection directly to HTTP server.");
    } else {
        log.LogInfo("Opening connection through an HTTP proxy.");
        log.LogDataSb("proxyDomain", way.proxyHost);
        log.LogDataLong("proxyPort", way.proxyPort);
        if (!way.tunnel) log.LogInfo("Connecting to the HTTP proxy without using a CONNECT tunnel.");
    }
    log.LogDataSb("httpHostname", way.host);
    log.LogDataLong("httpPort", way.port);
    log.LogDataBool("tls", way.tls);
    if (!settings.clientIpAddress.isEmpty()) log.LogDataX("bindIp", settings.clientIpAddress);

    io.session = tlsSession.get();
    io.resumeSession = tlsSession && tlsSession->containsValidSessionInfo();
    const bool connected = m_socket.connect(way.host, way.port, way.tls, settings, m_timeoutMs, io, log);
    io.session = nullptr;
    io.resumeSession = false;
    if (!connected) {
        io.logSocketResults("connect", log);
        return false;
    }
    const Ref<Socket2> opened = m_socket.getSocket2();
    m_open.change([&](auto& open) {
        open.connection = opened;
        open.limit();
    });
    m_tlsVersion = io.found.tlsVersion;
    m_tlsCipherSuite = io.found.tlsCipherSuite;
    if (way.tls) {
        tlsSession = std::make_unique<TlsSessionInfo>();
        if (!opened->getSslSessionInfo(*tlsSession)) tlsSession.reset();
    }
    opened->setKeepAlive(true);
    opened->setTcpNoDelay(true, log);
    opened->setPerfMonUpdates(io.monitor() != nullptr);
    if (log.isVerbose()) opened->logSocketOptions(log);
    log.LogInfo(way.tls ? "HTTPS secure channel established." : "HTTP connection succeeded.");
    m_cutShort = false;
    return m_isFresh = m_unfinished = true;
}

bool HttpConnectionRc::failToSend(const char* reason, const SocketParams& io, LogBase& log) {
    m_lost = !m_isFresh && !io.found.timedOut && !io.found.aborted;
    quickCloseHttpConnection(io.monitor(), log);
    return fail(log, reason);
}

bool HttpConnectionRc::sendRequestHeader(TextView header, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendRequestHeader");
    const AccountingPause pause(io.monitor());
    const std::span bytes(reinterpret_cast<const uint8_t*>(header.data()), header.size());
    return m_socket.sendManyBytes(bytes, 0, m_timeoutMs, io, log) ||
           failToSend("Failed to send HTTP request header.", io, log);
}

bool HttpConnectionRc::sendRequestBody(const HttpBody& body, const SocketParams& io, LogBase& log) {
    if (body.size == 0) return true;
    LogContextExitor context(log, "sendRequestBody");
    const Ref<Socket2> connection = m_socket.getSocket2();
    if (!connection) return false;
    EarlyAnswer early(*connection, io);
    // The bytes of a file don't go into the session log.
    _qvOutput& output = body.type == HttpBody::file ? connection->output() : m_socket;
    const bool sent = !early.hasRefused() && body.genRequestBodygenRequestBodyOut(output, io, log);
    const bool hasAnswer = early.handOver();
    if (sent) return true;
    m_cutShort = true;
    if (hasAnswer) {
        log.LogInfo("The server has answered before it had the whole request.");
        return true;
    }
    return failToSend("Failed to send HTTP request body.", io, log);
}

void HttpConnectionRc::checkCloseConnection(const HttpResponseHeader& header, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "checkCloseConnection");
    const bool isOld = header.statusLine.beginsWith("HTTP/1.0");
    const char* name =
        !header.hasField("connection") && !route().proxyHost.isEmpty() ? "proxy-connection" : "connection";
    if (m_unfinished || m_cutShort) {
        quickCloseHttpConnection(io.monitor(), log);
    } else if (header.listHas(name, "close") || (isOld && !header.listHas(name, "keep-alive"))) {
        log.LogInfo("Response includes connection:close header (or proxy-connection:close header)");
        if (io.monitor())
            io.monitor()->progressInfo("HttpInfo",
                                       "Connection:close header is present (or proxy-connection:close header)");
        cleanCloseHttpConnection(io.monitor(), log);
    }
}

void HttpConnectionRc::quickCloseHttpConnection(ProgressMonitor* monitor, LogBase& log) {
    if (isClosed()) return;
    LogContextExitor context(log, "quickCloseHttpConnection");
    m_open.change([](auto& open) { open.connection = nullptr; });
    m_socket.close(Socket2::Closing::quick, 10, monitor, log);
}

void HttpConnectionRc::cleanCloseHttpConnection(ProgressMonitor* monitor, LogBase& log) {
    if (isClosed()) return;
    LogContextExitor context(log, "cleanCloseHttpConnection");
    m_open.change([](auto& open) { open.connection = nullptr; });
    constexpr uint32_t waitMs = 100;  // the answer is here: nobody waits long for a server's farewell
    m_socket.close(Socket2::Closing::clean, waitMs, monitor, log);
}

void HttpConnectionRc::measure(PerformanceMon::Kind direction, bool begins, ProgressMonitor* monitor) {
    const Ref<Socket2> connection = m_socket.getSocket2();
    if (!connection || !monitor) return;
    begins ? connection->beginPerformanceChunk(direction) : connection->endPerformanceChunk(direction, monitor);
}

void HttpConnectionRc::Open::limit() const {
    if (!connection || !throttles) return;
    connection->setBandwidthThrottleUp(throttles->first);
    connection->setBandwidthThrottleDown(throttles->second);
}

void HttpConnectionRc::setBandwidthThrottles(int up, int down) {
    m_open.change([&](auto& open) {
        open.throttles = {up, down};
        open.limit();
    });
}

}  // namespace quarvel
