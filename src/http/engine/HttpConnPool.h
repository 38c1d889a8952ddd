#pragma once

#include <vector>

#include "http/engine/HttpConnection.h"

namespace quarvel {

// The connections that a client keeps open between requests, and the TLS sessions of those that are gone. A connection
// that is handed out belongs to one request until it is given back. No lock is held while anybody waits for a peer.
class HttpConnPool {
public:
    // The connection of one request, given back at the end of a scope.
    class Lease {
    public:
        Lease() = default;
        Lease(HttpConnPool& pool, Ref<HttpConnectionRc> connection)
            : m_pool(&pool), m_connection(std::move(connection)) {}
        Lease(Lease&& other) noexcept : m_pool(other.m_pool), m_connection(std::move(other.m_connection)) {}
        Lease& operator=(Lease&& other) noexcept {
            std::swap(m_pool, other.m_pool);
            std::swap(m_connection, other.m_connection);
            return *this;
        }
        ~Lease() { giveBack(); }
        void giveBack() {
            if (m_connection) m_pool->giveBack(std::move(m_connection));
            m_connection = nullptr;
        }
        HttpConnectionRc* operator->() const { return m_connection.get(); }
        HttpConnectionRc& operator*() const { return *m_connection; }

    private:
        HttpConnPool* m_pool = nullptr;
        Ref<HttpConnectionRc> m_connection;
    };

    // One that meets the demands, else a new one, which is not open yet.
    Lease findAddHttpConn(const HttpConnectionRc::Demands& demands, LogBase& log);

    void removeAllHttpConnections(ProgressMonitor* monitor, LogBase& log);
    void closeConnectionForDomain(TextView host, LogBase& log);
    void clearRecentTlsSessions();

    int getMaxConnections() const;
    void setMaxConnections(int most);  // 0: no limit
    void getSessionLogFilename(XString& out) const;
    void setSessionLogFilename(const XString& path);
    void setBandwidthThrottles(int up, int down);

private:
    using Connections = std::vector<Ref<HttpConnectionRc>>;
    struct RecentTlsSession {
        StringBuffer host;
        int port;
        std::string tlsChecks;  // a session knows the client by the certificate that it began with
        std::unique_ptr<TlsSessionInfo> session;
    };

    void giveBack(Ref<HttpConnectionRc> connection);
    void saveTlsSessionInfo(HttpConnectionRc& connection);
    std::unique_ptr<TlsSessionInfo> findRecentTlsSession(const HttpConnectionRc::Demands& demands);
    template <class Wanted>
    Connections takeIdle(Wanted wanted);
    void takeSurplus(Connections& out);
    static void close(Connections& connections, ProgressMonitor* monitor, LogBase& log);

    mutable QuarvelCritSec m_lock;
    Connections m_connections;  // from least to most recently used
    std::vector<RecentTlsSession> m_recentTlsSessions;
    int m_maxConnections = 10;
    XString m_sessionLogFilename;
    std::optional<std::pair<int, int>> m_throttles;  // the last that were set
};

}  // namespace quarvel
