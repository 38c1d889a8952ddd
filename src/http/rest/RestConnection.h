#pragma once

#include <functional>

#include "core/Guarded.h"
#include "net/conn/Socket2.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

// Where a REST client connects, and connects anew.
struct RestEndpoint {
    StringBuffer host;
    int port = 443;
    bool tls = true;
    bool inSshTunnel = false;
    bool autoReconnect = false;
    bool viaHttpProxy = false;  // which wants whole URLs of plain requests
    // For a connection that somebody else has made: makes it once more. Else the client connects by itself.
    std::function<Ref<Socket2>(const SocketParams&, LogBase&)> reopen;
};

// The one connection of a REST client, which lasts from request to request. One thread uses it; any thread may look at
// it and end it, and with it the call that is at work.
class RestConnection final {
public:
    // Marks a call, so that disconnect can end it. Calls within calls count as one.
    class Work {
    public:
        Work(RestConnection& connection, const SocketParams& io);
        ~Work();
        Work(const Work&) = delete;
        Work& operator=(const Work&) = delete;

    private:
        RestConnection& m_connection;
    };

    enum class Due : uint8_t { nothing, answer, body };
    Due due = Due::nothing;   // what it still has to bring
    bool isCutShort = false;  // a request went out in part: it has no use after the answer
    bool isKept = false;      // it has brought an answer before, and may have ended since

    void setEndpoint(RestEndpoint endpoint);
    // Connects there. With a saved TLS session it goes on with that one.
    bool open(const ConnectionSettings& settings, uint32_t idleTimeoutMs, bool withSession, const SocketParams& io,
              LogBase& log);
    void adopt(Ref<Socket2> connection);
    // At the start of each request: uses the connection that there is, or opens it anew.
    bool checkEstablishConnection(const ConnectionSettings& settings, uint32_t idleTimeoutMs, const SocketParams& io,
                                  LogBase& log);
    // Waits a moment for the server to close, too, and not for one that is silent.
    void close(const SocketParams& io, LogBase& log);
    void forgetSession() { m_session.clearSessionInfo(); }

    // From any thread
    RestEndpoint endpoint() const { return m_endpoint.snapshot(); }
    Ref<Socket2> get() const { return m_connection.snapshot(); }
    void disconnect(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log);
    bool wasEnded() const;  // the call at work, by disconnect

private:
    bool isFit(Socket2& connection, const SocketParams& io, LogBase& log) const;
    Ref<Socket2> exchange(Ref<Socket2> connection);

    struct AtWork {
        int depth = 0;
        ProgressMonitor* monitor = nullptr;
        bool ended = false;
    };
    Guarded<RestEndpoint> m_endpoint;
    Guarded<Ref<Socket2>> m_connection;
    Guarded<AtWork> m_atWork;
    TlsSessionInfo m_session;
};

}  // namespace quarvel
