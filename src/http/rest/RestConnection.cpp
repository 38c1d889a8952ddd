#include "http/rest/RestConnection.h"

namespace quarvel {
namespace {

constexpr uint32_t farewellMs = 100;

}  // namespace

RestConnection::Work::Work(RestConnection& connection, const SocketParams& io) : m_connection(connection) {
    m_connection.m_atWork.change([&](AtWork& work) {
        if (work.depth++ == 0) work = {1, io.monitor(), false};
    });
}

RestConnection::Work::~Work() {
    m_connection.m_atWork.change([](AtWork& work) {
        if (--work.depth == 0) work = {};
    });
}

bool RestConnection::wasEnded() const {
    return m_atWork.read([](const AtWork& work) { return work.ended; });
}

Ref<Socket2> RestConnection::exchange(Ref<Socket2> connection) {
    due = Due::nothing;
    isCutShort = isKept = false;
    return m_connection.change([&](Ref<Socket2>& current) { return std::exchange(current, std::move(connection)); });
}

// A TLS session is its host's.
void RestConnection::setEndpoint(RestEndpoint endpoint) {
    m_endpoint.change([&](RestEndpoint& current) {
        if (!current.host.equals(endpoint.host)) forgetSession();
        current = std::move(endpoint);
    });
}

void RestConnection::adopt(Ref<Socket2> connection) {
    forgetSession();
    exchange(std::move(connection));
}

bool RestConnection::open(const ConnectionSettings& settings, uint32_t idleTimeoutMs, bool withSession,
                          const SocketParams& io, LogBase& log) {
    const RestEndpoint to = endpoint();
    const Ref<Socket2> opened = makeRef<Socket2>();
    exchange(opened);  // so that disconnect ends the connecting, too
    opened->setTcpNoDelay(true, log);
    if (withSession && to.tls && m_session.containsValidSessionInfo()) {
        io.session = &m_session;
        io.resumeSession = true;
    }
    const bool connected = opened->socket2Connect(to.host, to.port, to.tls, settings, idleTimeoutMs, io, log);
    io.session = nullptr;
    io.resumeSession = false;
    if (!connected || wasEnded()) {
        io.logSocketResults("connect", log);
        if (io.found.connectFailReason == serverCertificateInvalid)
            log.LogInfo(
                "To talk to a server whose certificate nobody vouches for, connect a Socket with RequireSslCertVerify "
                "off, and pass it to UseConnection.");
        exchange(nullptr);
        return false;
    }
    if (to.tls && !opened->getSslSessionInfo(m_session)) forgetSession();
    opened->setPerfMonUpdates(io.monitor() != nullptr);
    return true;
}

// Whether the next request may use it. What waits there already belongs to no request, but TLS has words of its own,
// such as tickets.
bool RestConnection::isFit(Socket2& connection, const SocketParams& io, LogBase& log) const {
    if (due != Due::nothing || isCutShort) {
        log.LogInfo("The last response was not read to its end.");
        return false;
    }
    if (!connection.rumGetBuffer()->getViewSize()) {
        if (!connection.isConnected(log)) return false;
        if (!connection.pollDataAvailable(io, log)) return true;
        DataBuffer arrived;
        LogNull quiet;
        if (!connection.receiveBytes(1, arrived, pollOnce, io, quiet)) return io.found.timedOut;
    }
    log.LogInfo("The server has sent what no request asked for.");
    return false;
}

bool RestConnection::checkEstablishConnection(const ConnectionSettings& settings, uint32_t idleTimeoutMs,
                                              const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "checkEstablishConnection");
    const Ref<Socket2> existing = get();
    if (existing && isFit(*existing, io, log)) {
        log.LogInfo("The connection already exists, as far as we know..");
        existing->setIdleTimeoutMs(idleTimeoutMs);
        io.initFlags();
        return true;
    }
    io.initFlags();
    if (existing) close(io, log);
    const RestEndpoint to = endpoint();
    if (!to.autoReconnect) return fail(log, "Auto reconnect is not turned on.");
    if (log.isVerbose()) log.LogDataSb("reconnectingTo", to.host);
    if (!to.reopen) return open(settings, idleTimeoutMs, true, io, log);
    exchange(to.reopen(io, log));
    return get() && !wasEnded();
}

void RestConnection::close(const SocketParams& io, LogBase& log) {
    if (const Ref<Socket2> connection = exchange(nullptr))
        connection->sockClose(Socket2::Closing::clean, farewellMs, io.monitor(), log);
}

void RestConnection::disconnect(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log) {
    const bool endsWork = m_atWork.change([](AtWork& work) {
        if (work.monitor) work.monitor->requestAbort();
        return work.ended = work.depth > 0;
    });
    // 0 is half a minute, but not for a server that is left because it is silent.
    if (endsWork && maxWaitMs == 0) maxWaitMs = farewellMs;
    const auto connection = m_connection.change([](Ref<Socket2>& current) { return std::exchange(current, nullptr); });
    if (connection) connection->sockClose(Socket2::Closing::clean, maxWaitMs, monitor, log);
}

}  // namespace quarvel
