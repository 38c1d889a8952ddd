#pragma once

#include "core/StringBuffer.h"

namespace quarvel {

class HttpControl;
class LogBase;
class ProgressMonitor;
class QuarvelSysTime;
class UrlObject;
class _qvHttpRequest;
struct HttpRoute;

// Writes the lines of request headers. What comes from outside adds no line: a text that would fails the request.
// These append.
class HttpRequestBuilder {
public:
    // The target is the path with its query as they are sent, which is what logins sign. In the line the site stands in
    // front of it where a proxy is asked.
    static bool genStartLine(TextView verb, TextView httpVersion, const HttpRoute& route, TextView path,
                             TextView extraQuery, StringBuffer& target, StringBuffer& line, const HttpControl& options,
                             LogBase& log);
    static void genHostHeader(const HttpRoute& route, StringBuffer& out);
    static void addCookies(const HttpRoute& route, TextView path, StringBuffer& out, const HttpControl& options,
                           ProgressMonitor* monitor, LogBase& log);

    // The Authorization line, if there is one, and that of the proxy. An answer to a challenge comes first, then the
    // options' token, OAuth 1.0a and Basic. The request is there for its parameters.
    static bool addAuthorization(const HttpRoute& route, TextView verb, TextView target, TextView answer,
                                 const _qvHttpRequest* request, StringBuffer& out, const HttpControl& options,
                                 ProgressMonitor* monitor, LogBase& log);
    static void addBasicAuthHeader(const HttpRoute& route, StringBuffer& out, const HttpControl& options,
                                   ProgressMonitor* monitor, LogBase& log);
    static void addBasicProxyAuthHeader(const HttpRoute& route, StringBuffer& out, ProgressMonitor* monitor,
                                        LogBase& log);
    static bool addOAuth1Header(TextView url, TextView verb, const _qvHttpRequest* request, StringBuffer& out,
                                const HttpControl& options, LogBase& log);

    // What asks for an answer only if it has changed.
    struct Validators {
        StringBuffer etag;
        StringBuffer modifiedSince;
    };
    // A request without a body, start line and all. Outputs are replaced.
    static bool buildQuickRequest(const HttpRoute& route, TextView verb, const UrlObject& url, TextView answer,
                                  const Validators* validators, StringBuffer& target, StringBuffer& out,
                                  const HttpControl& options, ProgressMonitor* monitor, LogBase& log);

    static bool isOneLine(TextView text, const char* what, LogBase& log);
};

}  // namespace quarvel
