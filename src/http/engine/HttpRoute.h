#pragma once

#include "net/transport/ConnectionSettings.h"

namespace quarvel {

class LogBase;
class UrlObject;

// Where a request goes, and how it gets there.
struct HttpRoute {
    StringBuffer host;  // in lower case; an IPv6 address without brackets
    int port = 80;
    bool tls = false;
    bool ipv6 = false;

    // An HTTP proxy, if there is one. Through a tunnel a request looks as if sent directly; without one its start line
    // has the whole URL, and the proxy's credentials go with it.
    StringBuffer proxyHost;
    int proxyPort = 0;
    bool tunnel = false;
    StringBuffer proxyLogin, proxyAuthorization;  // only where they are sent with requests

    HttpRoute() = default;
    HttpRoute(TextView hostName, int portNumber, bool withTls, bool isIpv6);
    explicit HttpRoute(const UrlObject& url);
    void findProxy(const ConnectionSettings& settings, LogBase& log);

    bool asksProxy() const { return !proxyHost.isEmpty() && !tunnel; }
    // "https://host:port", without what is usual.
    void appendSite(StringBuffer& out) const;
    // "host:port" as the Host field has it: without the ports 80 and 443, whatever the scheme.
    void appendHost(StringBuffer& out) const;
    bool sameRoute(const HttpRoute& other) const;
    // Whether who is sent there may take his credentials along. Another port may be somebody else's, except for the
    // usual step to TLS.
    bool staysWithServer(const HttpRoute& next) const;
};

// The value of an Authorization field for Basic.
void basicAuthorization(TextView login, TextView password, StringBuffer& out);

}  // namespace quarvel
