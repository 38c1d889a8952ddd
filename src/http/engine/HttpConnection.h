#pragma once

#include <memory>
#include <optional>

#include "core/Guarded.h"
#include "http/engine/HttpRoute.h"
#include "net/conn/LoggedSocket2.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

class HttpBody;
class HttpControl;
class HttpResponseHeader;

// Where the body of an answer goes, once its header is known.
class HttpBodyTarget {
public:
    virtual ~HttpBodyTarget() = default;
    // None: there is no place for it, and the request fails.
    virtual _qvOutput* begin(const HttpResponseHeader& header, LogBase& log) = 0;
    // How much may be held ready for a body in memory; 0 for others.
    virtual void expect(uint64_t /*size*/) {}
    virtual bool isMemory() const { return true; }
};

// One connection to a server, or to the proxy before it, which stays open for the next request. One request uses it at
// a time.
class HttpConnectionRc final : public RefCountedObject {
public:
    // What a request demands of a connection that others have used.
    struct Demands {
        Demands() = default;
        Demands(const HttpRoute& way, const HttpControl& options, const ConnectionSettings& settings, LogBase& log);
        bool areMetBy(const HttpConnectionRc& connection) const;

        HttpRoute route;
        std::string wayThere;   // proxies and the local end, with their logins
        std::string tlsChecks;  // what is asked of the server, and shown to it
        bool verify = true;
        std::string login;  // a digest of login, domain and password
    };

    explicit HttpConnectionRc(const Demands& demands) : m_demands(demands) {}

    // Uses the connection that there is, if the peer has not closed it.
    bool openHttpConnection(const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                            LogBase& log);
    bool isClosed() const { return m_socket.hasNoConnection(); }
    const HttpRoute& route() const { return m_demands.route; }
    const std::string& tlsChecks() const { return m_demands.tlsChecks; }
    // Whoever uses the connection next may log in on it: from then on it is theirs.
    void setUser(const Demands& demands) { m_demands.login = demands.login; }
    // A request failed since the peer had closed the connection before the request came: nothing of an answer arrived.
    bool wasLost() const { return m_lost; }

    // Each of these closes the connection when it fails.
    bool sendRequestHeader(TextView header, const SocketParams& io, LogBase& log);
    // Stops when an answer comes that refuses the request. That is a success, and the body has not gone out whole.
    bool sendRequestBody(const HttpBody& body, const SocketParams& io, LogBase& log);
    // The next header, whatever its status.
    bool readResponseHeader(DataBuffer& out, const SocketParams& io, LogBase& log);
    // For one that need not come. After a time-out the connection is still open.
    bool waitForAnswer(const SocketParams& io, LogBase& log);
    bool readResponseBody(const HttpResponseHeader& header, bool isExpected, HttpBodyTarget& target,
                          const HttpControl& options, const SocketParams& io, LogBase& log);

    // Closes when the answer says so, or leaves no other way.
    void checkCloseConnection(const HttpResponseHeader& header, const SocketParams& io, LogBase& log);
    void setCutShort() { m_cutShort = true; }  // it is to close then in any case
    void quickCloseHttpConnection(ProgressMonitor* monitor, LogBase& log);
    void cleanCloseHttpConnection(ProgressMonitor* monitor, LogBase& log);

    void setSessionLogFilename(const XString& path) { m_socket.setSessionLogPath(path); }
    // From any thread
    void setBandwidthThrottles(int up, int down);
    // Marks when the body of a request or an answer passes, for the rates that the application is told.
    void measure(PerformanceMon::Kind direction, bool begins, ProgressMonitor* monitor);

    // An answer to a login challenge that goes with the next requests. The connection belongs to that login then.
    StringBuffer authorization;
    bool isLoggedIn = false;

    // The TLS session, which the next connection to the host goes on with.
    std::unique_ptr<TlsSessionInfo> tlsSession;

    // The pool's
    uint32_t lastUsedTicks = 0;
    bool isInUse = false;
    bool closeWhenDone = false;

private:
    bool failToSend(const char* reason, const SocketParams& io, LogBase& log);
    bool failRead(const char* reason, const SocketParams& io, LogBase& log);
    bool receiveMore(const SocketParams& io, LogBase& log);
    bool readLine(StringBuffer& out, const SocketParams& io, LogBase& log);
    bool readChunkedResponse(uint64_t most, _qvOutput& out, const SocketParams& io, LogBase& log);
    bool readUntilClosed(uint64_t most, _qvOutput& out, const SocketParams& io, LogBase& log);

    Demands m_demands;
    LoggedSocket2 m_socket;
    // The same, for threads that the request is not on, with the last limits that they have set.
    struct Open {
        void limit() const;

        Ref<Socket2> connection;
        std::optional<std::pair<int, int>> throttles;
    };
    Guarded<Open> m_open;
    XString m_tlsVersion, m_tlsCipherSuite;
    uint32_t m_timeoutMs = 60000;
    bool m_isFresh = false;  // opened for this request
    bool m_lost = false;
    bool m_unfinished = false;  // an answer, or its rest, is still to come
    bool m_cutShort = false;    // the connection has no further use, though the answer is whole
};

}  // namespace quarvel
