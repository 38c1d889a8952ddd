#pragma once

#include <memory>

#include "core/Guarded.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpResult.h"
#include "net/transport/ConnectionSettings.h"

namespace quarvel {

class HttpConnPool;
class SocketParams;
class _qvHttpRequest;

// An HTTP/1.1 client: it keeps connections open between requests, follows redirects, answers logins, and remembers the
// outcome of its last request. Several threads may use it at once.
//
// Every request ends in one of two ways. True: the answer is whole, whatever its status says. False: there is none, or
// it broke off; the log has the reason, and the result what came. Bodies replace what their output holds.
class HttpClient {
public:
    HttpClient();
    ~HttpClient();

    // A request without a body; its answer goes into memory.
    bool quickRequest(TextView verb, TextView url, DataBuffer& body, HttpResult& result, const HttpControl& options,
                      const ConnectionSettings& settings, const SocketParams& io, LogBase& log);
    // The answer as UTF-8 text. It fails as well when the status is 400 or more, and gives the text all the same.
    bool httpRequestStr(TextView verb, TextView url, XString& body, HttpResult& result, const HttpControl& options,
                        const ConnectionSettings& settings, const SocketParams& io, LogBase& log);
    // Tries once more as a browser when the server turns robots away. Then the options stay changed.
    bool httpRequestStrRetry(TextView verb, TextView url, XString& body, HttpResult& result, HttpControl& options,
                             const ConnectionSettings& settings, const SocketParams& io, LogBase& log);

    // A GET into a file. Unless the answer is a good one, the file stays as it is. What a broken transfer left, resume
    // goes on with.
    enum class FileMode { create, append, resume };
    struct Downloaded {
        int64_t bytesWritten = 0;
        bool wasWhole = false;  // there was nothing to resume: a success, though the status is 416
        DataBuffer errorBody;   // of an answer from 300 up: its first 8 KB
    };
    bool download(TextView url, TextView path, FileMode mode, Downloaded& out, HttpResult& result,
                  const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io, LogBase& log);

    // Any request, with its body. The request stays as it is. Where the options name a file, the body of a good answer
    // goes there.
    struct Target {
        StringBuffer host;
        int port = 80;
        bool tls = false;
        bool ipv6 = false;
    };
    bool fullRequest(const Target& target, const _qvHttpRequest& request, DataBuffer& body, HttpResult& result,
                     const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                     LogBase& log);

    // The last request's outcome. Its text stays when it is short, or when the options want it.
    HttpResult lastResult() const { return m_last.snapshot(); }
    template <class Read>
    auto readLastResult(Read read) const {
        return m_last.read(read);
    }
    void lastResponseBody(XString& out) const;
    void setLastResponseBody(const XString& text, const HttpControl& options);
    void clearLastResult();

    // Connections
    int getMaxConnections() const;
    void setMaxConnections(int most);  // 0: no limit
    void getSessionLogFilename(XString& out) const;
    void setSessionLogFilename(const XString& path);
    void setBandwidthThrottles(int up, int down);  // of the connections that are open
    // Closes those that no request uses now; the others follow when theirs ends.
    void disconnectAll(ProgressMonitor* monitor, LogBase& log);
    void disconnectHost(TextView host, LogBase& log);
    void forgetTlsSessions();

private:
    // Clears the last outcome, and keeps the new one when the request ends, however it ends.
    class Remember;

    std::unique_ptr<HttpConnPool> m_pool;
    Guarded<HttpResult> m_last;
    Guarded<XString> m_lastBody;
};

}  // namespace quarvel
