#include "http/engine/HttpRoute.h"

#include "text/UrlObject.h"

namespace quarvel {

HttpRoute::HttpRoute(TextView hostName, int portNumber, bool withTls, bool isIpv6)
    : host(hostName), port(portNumber ? portNumber : 80), tls(withTls), ipv6(isIpv6) {
    host.replaceAllNoCase("https://", "");
    host.replaceAllNoCase("http://", "");
    for (char c : {'/', '[', ']'}) host.removeCharOccurrences(uint8_t(c));
    ipv6 = ipv6 || host.countCharOccurrences(':') > 1;
    if (!ipv6) host.chopAtFirstChar(':');
    host.trim();
    host.toLowerCase();
}

HttpRoute::HttpRoute(const UrlObject& url) : host(url.host), port(url.port), tls(url.tls), ipv6(url.ipv6) {}

void HttpRoute::findProxy(const ConnectionSettings& settings, LogBase& log) {
    ConnectionSettings::HttpProxy ofSystem;
    const auto& proxy = settings.httpProxy.onWayTo(host, tls, ofSystem, log);
    proxyHost.setString(proxy.hostname);
    proxyPort = proxy.port;
    const bool needsTunnel = tls || proxy.isHttpProxyChallengeAuth() || !proxy.forPlainHttp;
    tunnel = !proxyHost.isEmpty() && needsTunnel && !proxy.directTls;
    if (proxy.directTls && !proxy.forPlainHttp) proxyHost.clear();
    proxyAuthorization.clear();
    if (!asksProxy() || proxy.username.isEmpty() || proxy.password.isEmpty()) return;
    if (!proxy.authMethod.equalsIgnoreCaseUsAscii("basic")) return;
    proxyLogin.setString(proxy.username);
    basicAuthorization(proxy.username, proxy.password, proxyAuthorization);
}

void basicAuthorization(TextView login, TextView password, StringBuffer& out) {
    StringBuffer plain;
    plain.setSecure(true);
    plain.append3(login, ":", password);
    out.setSecure(true);
    out.setString("Basic ");
    out.appendBase64(plain.getString(), plain.getSize());
}

void HttpRoute::appendHost(StringBuffer& out) const {
    ipv6 ? out.append3("[", host, "]") : out.append(host);
    if (port == 80 || port == 443) return;
    out.appendChar(':');
    out.appendInt(port);
}

void HttpRoute::appendSite(StringBuffer& out) const {
    out.append(tls ? "https://" : "http://");
    ipv6 ? out.append3("[", host, "]") : out.append(host);
    if (port == (tls ? 443 : 80)) return;
    out.appendChar(':');
    out.appendInt(port);
}

bool HttpRoute::sameRoute(const HttpRoute& other) const {
    return host.equalsNoCase(other.host) && port == other.port && tls == other.tls &&
           proxyHost.equalsNoCase(other.proxyHost) && proxyPort == other.proxyPort && tunnel == other.tunnel;
}

bool HttpRoute::staysWithServer(const HttpRoute& next) const {
    const bool turnsToTls = !tls && port == 80 && next.tls && next.port == 443;
    return next.host.equalsNoCase(host) && (turnsToTls || (next.port == port && next.tls >= tls));
}

}  // namespace quarvel
