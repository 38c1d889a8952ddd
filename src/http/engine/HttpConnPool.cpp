#include "http/engine/HttpConnPool.h"

#include <algorithm>

#include "core/LogBase.h"

namespace quarvel {
namespace {

constexpr uint32_t idleTimeoutMs = 55000, cloudIdleTimeoutMs = 20000;
constexpr size_t mostTlsSessions = 16;

bool connectionIdleTooLong(const HttpConnectionRc& connection) {
    const bool isCloud = connection.route().host.contains("amazonaws");
    return ProgressMonitor::clock() - connection.lastUsedTicks > (isCloud ? cloudIdleTimeoutMs : idleTimeoutMs);
}

}  // namespace

// Takes connections that no request uses out of the list, for the caller to close when the lock is free.
template <class Wanted>
HttpConnPool::Connections HttpConnPool::takeIdle(Wanted wanted) {
    Connections taken;
    std::erase_if(m_connections, [&](Ref<HttpConnectionRc>& connection) {
        if (connection->isInUse || !wanted(*connection)) return false;
        saveTlsSessionInfo(*connection);
        taken.push_back(std::move(connection));
        return true;
    });
    return taken;
}

void HttpConnPool::takeSurplus(Connections& out) {
    size_t surplus = m_maxConnections > 0 && m_connections.size() > size_t(m_maxConnections)
                         ? m_connections.size() - size_t(m_maxConnections)
                         : 0;
    for (auto& one : takeIdle([&](auto&) { return surplus && surplus--; })) out.push_back(std::move(one));
}

HttpConnPool::Lease HttpConnPool::findAddHttpConn(const HttpConnectionRc::Demands& demands, LogBase& log) {
    LogContextExitor context(log, "findAddHttpConn", log.isVerbose());
    Connections dropped;  // closed behind the lock
    CritSecExitor lock(m_lock);
    dropped = takeIdle([](auto& connection) { return connection.isClosed() || connectionIdleTooLong(connection); });
    Ref<HttpConnectionRc> found;
    for (size_t i = m_connections.size(); i-- > 0 && !found;)
        if (!m_connections[i]->isInUse && demands.areMetBy(*m_connections[i])) {
            found = m_connections[i];
            std::rotate(m_connections.begin() + ptrdiff_t(i), m_connections.begin() + ptrdiff_t(i) + 1,
                        m_connections.end());
        }
    if (!found) {
        found = makeRef<HttpConnectionRc>(demands);
        if (m_throttles) found->setBandwidthThrottles(m_throttles->first, m_throttles->second);
        m_connections.push_back(found);
        if (demands.route.tls) found->tlsSession = findRecentTlsSession(demands);
    }
    found->setUser(demands);
    // A Digest answer holds for one request.
    if (found->authorization.beginsWithNoCase("Digest")) found->authorization.clear();
    found->isInUse = true;
    found->setSessionLogFilename(m_sessionLogFilename);
    takeSurplus(dropped);
    return {*this, std::move(found)};
}

void HttpConnPool::giveBack(Ref<HttpConnectionRc> connection) {
    LogNull log;
    Connections dropped;
    {
        CritSecExitor lock(m_lock);
        connection->isInUse = false;
        connection->lastUsedTicks = ProgressMonitor::clock();
        dropped = takeIdle([](auto& one) { return one.isClosed() || one.closeWhenDone; });
        takeSurplus(dropped);
    }
    close(dropped, nullptr, log);
}

void HttpConnPool::close(Connections& connections, ProgressMonitor* monitor, LogBase& log) {
    for (auto& connection : connections) {
        LogContextExitor context(log, "connection");
        if (log.isVerbose()) {
            log.LogBracketed("hostname", connection->route().host);
            log.LogDataLong("port", connection->route().port);
        }
        connection->quickCloseHttpConnection(monitor, log);
    }
    connections.clear();
}

void HttpConnPool::saveTlsSessionInfo(HttpConnectionRc& connection) {
    if (!connection.tlsSession) return;
    const HttpRoute& route = connection.route();
    m_recentTlsSessions.push_back({route.host, route.port, connection.tlsChecks(), std::move(connection.tlsSession)});
    if (m_recentTlsSessions.size() > mostTlsSessions) m_recentTlsSessions.erase(m_recentTlsSessions.begin());
}

std::unique_ptr<TlsSessionInfo> HttpConnPool::findRecentTlsSession(const HttpConnectionRc::Demands& demands) {
    const HttpRoute& route = demands.route;
    auto recent = std::find_if(m_recentTlsSessions.begin(), m_recentTlsSessions.end(), [&](auto& one) {
        return one.host.equalsNoCase(route.host) && one.port == route.port && one.tlsChecks == demands.tlsChecks;
    });
    if (recent == m_recentTlsSessions.end()) return nullptr;
    auto session = std::move(recent->session);
    m_recentTlsSessions.erase(recent);
    return session;
}

void HttpConnPool::removeAllHttpConnections(ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "removeAllHttpConnections");
    const uint32_t start = ProgressMonitor::clock();
    Connections taken;
    {
        CritSecExitor lock(m_lock);
        if (log.isVerbose()) log.LogDataLong("numExistingConnections", int64_t(m_connections.size()));
        taken = takeIdle([](auto&) { return true; });
        for (auto& connection : m_connections) connection->closeWhenDone = true;
    }
    close(taken, monitor, log);
    if (log.isVerbose()) log.LogElapsedMs("timeToCloseAllConnections", start);
}

void HttpConnPool::closeConnectionForDomain(TextView host, LogBase& log) {
    LogContextExitor context(log, "closeConnectionForDomain");
    log.LogData("domain", host);
    Connections taken;
    {
        CritSecExitor lock(m_lock);
        taken = takeIdle([&](auto& connection) { return connection.route().host.equalsNoCase(host); });
    }
    close(taken, nullptr, log);
}

void HttpConnPool::clearRecentTlsSessions() {
    CritSecExitor lock(m_lock);
    m_recentTlsSessions.clear();
}

int HttpConnPool::getMaxConnections() const {
    CritSecExitor lock(m_lock);
    return m_maxConnections;
}

void HttpConnPool::setMaxConnections(int most) {
    LogNull log;
    Connections dropped;
    {
        CritSecExitor lock(m_lock);
        m_maxConnections = most;
        takeSurplus(dropped);
    }
    close(dropped, nullptr, log);
}

void HttpConnPool::getSessionLogFilename(XString& out) const {
    CritSecExitor lock(m_lock);
    out = m_sessionLogFilename;
}

void HttpConnPool::setSessionLogFilename(const XString& path) {
    CritSecExitor lock(m_lock);
    m_sessionLogFilename = path;
}

void HttpConnPool::setBandwidthThrottles(int up, int down) {
    CritSecExitor lock(m_lock);
    m_throttles = {up, down};
    for (auto& connection : m_connections) connection->setBandwidthThrottles(up, down);
}

}  // namespace quarvel
