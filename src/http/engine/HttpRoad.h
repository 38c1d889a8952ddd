#pragma once

#include "http/engine/HttpBody.h"
#include "http/engine/HttpConnPool.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpLogin.h"
#include "http/engine/HttpPageCache.h"
#include "http/engine/HttpResult.h"

namespace quarvel {

// What is asked for: it writes the request of each pass, and turns to where redirects lead.
class HttpAsked {
public:
    struct Pass {
        bool authOnly = false;  // the request is there for a login's message alone
        TextView answer;        // to a login
        const HttpRequestBuilder::Validators* validators = nullptr;
    };

    virtual ~HttpAsked() = default;
    virtual const StringBuffer& verb() const = 0;
    virtual void getUrl(const HttpRoute& route, StringBuffer& out) const = 0;
    virtual bool prepare(const HttpRoute& route, const Pass& pass, RenderedRequest& out, const HttpControl& options,
                         ProgressMonitor* monitor, LogBase& log) = 0;
    virtual void follow(const UrlObject& url, int status, bool leavesHost, const HttpControl& options) = 0;
};

// The way of one request from its first connection to the answer that counts: passes over connections of the pool, and
// between them answers to logins and proxies, redirects, and a new connection for one that the peer had closed.
//
// What these change is changed in this run's copy of the options: the object's own stay for its next request.
class HttpRoad {
public:
    enum class Kind { quick, download, full };

    HttpRoad(Kind kind, HttpConnPool& pool, const HttpControl& options, const ConnectionSettings& settings,
             const SocketParams& io, LogBase& log)
        : m_kind(kind), m_pool(pool), m_options(options), m_settings(settings), m_io(io), m_log(log) {}

    // True when an answer came whole. A page from the disk cache goes into the buffer, where there is one: then the
    // target is that buffer, too.
    bool run(const HttpRoute& start, HttpAsked& asked, HttpBodyTarget& target, DataBuffer* page, HttpResult& result);

private:
    enum class Next { again, done, failed };

    bool exchange(HttpAsked& asked, HttpBodyTarget& target, HttpResult& result);
    bool sendRequest(const RenderedRequest& request, HttpResult& result, bool& isAnswered);
    bool readAnswer(HttpResult& result, bool passInterim);
    void saveCookies(const HttpResult& result);
    bool checkRequiredContentType(const HttpResult& result);
    void tellEvent(void (ProgressEvent::*begin)());
    bool tellEnd(void (ProgressEvent::*end)(bool), bool success);

    bool isPersonal(TextView url) const;
    Next afterFailure(HttpResult& result);
    Next answerProxy(HttpResult& result);
    Next answerLogin(HttpAsked& asked, const HttpResult& result);
    Next followRedirect(HttpAsked& asked, HttpResult& result);
    void leaveHost(TextView newHost);
    bool failRedirect(const char* reason, HttpResult& result);
    bool isAborted() { return m_io.monitor() && m_io.monitor()->abortCheck(m_log); }

    const Kind m_kind;
    HttpConnPool& m_pool;
    HttpControl m_options;
    ConnectionSettings m_settings;
    const SocketParams& m_io;
    LogBase& m_log;

    HttpRoute m_route;
    std::optional<HttpConnPool::Lease> m_connection;
    HttpLogin m_login;
    HttpPageCache m_cache;
    HttpPageCache::Hit m_hit = HttpPageCache::Hit::none;
    StringBuffer m_sentTarget;  // of the last request's start line
    int m_redirects = 0;
    bool m_proxyAnswered = false;
};

}  // namespace quarvel
