#include "http/engine/HttpRoad.h"

#include "core/LogBase.h"
#include "http/engine/HeaderLog.h"
#include "text/UrlObject.h"

// What happens between the passes of a request. What one pass does is in HttpExchange.cpp.

namespace quarvel {
namespace {

bool isRedirect(int status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

}  // namespace

bool HttpRoad::run(const HttpRoute& start, HttpAsked& asked, HttpBodyTarget& target, DataBuffer* page,
                   HttpResult& result) {
    const bool isQuick = m_kind == Kind::quick;
    const int mostPasses = isQuick ? 20 : 60;
    const bool usesCache = page && m_options.cache && m_options.cache->getNumRoots() && asked.verb().equals("GET");
    m_route = start;
    for (int pass = 1;; ++pass) {
        result.clearResponse();
        StringBuffer url;
        asked.getUrl(m_route, url);
        if (isQuick && url.getSize() > m_options.maxUrlLen) {
            m_log.LogDataUint32("maxUrlLen", m_options.maxUrlLen);
            return fail(m_log, "URL is longer than the maximum allowed length.");
        }
        const bool isForAll = usesCache && !isPersonal(url);
        m_hit = isForAll && m_options.cacheControl.fetchFromCache ? m_cache.checkHttpCache(url, m_options, m_log)
                                                                  : HttpPageCache::Hit::none;
        if (m_hit == HttpPageCache::Hit::fresh) {
            if (m_io.monitor()) m_io.monitor()->progressInfo("HttpCacheHit", "Returning page from cache.");
            m_cache.useStored(result, *page, m_log);
            return true;
        }
        if (!m_connection) {
            m_route.findProxy(m_settings, m_log);
            m_connection = m_pool.findAddHttpConn({m_route, m_options, m_settings, m_log}, m_log);
        }
        const bool success = result.isWhole = exchange(asked, target, result);
        HttpConnectionRc& connection = **m_connection;
        const int status = success ? result.status() : 0;
        m_login.passEnded(status, connection);

        Next next = Next::done;
        if (!success)
            next = afterFailure(result);
        else if (status == 407 && !m_route.proxyHost.isEmpty())
            next = answerProxy(result);
        else if (status == 401 && !m_login.isDone())
            next = answerLogin(asked, result);
        else if (status == 304 && m_hit == HttpPageCache::Hit::expired)
            m_cache.confirm(url, result, *page, m_options, m_log);
        else if (isRedirect(status))
            next = followRedirect(asked, result);
        else if (isForAll && m_options.cacheControl.updateCache && !m_options.resumePoint &&
                 (m_options.allowCookieResponseCaching ||
                  !(result.response.hasField("Set-Cookie") || result.requestHeader.containsNoCase("\r\nCookie:"))))
            HttpPageCache::updateCache(url, result, *page, m_options, m_log);

        if (next == Next::failed) {
            if (m_redirects) result.redirectFailed = true;
            return false;
        }
        if (next == Next::done) return true;
        if (pass == mostPasses) return fail(m_log, "The request leads from one answer to the next without an end.");
    }
}

// What comes back may be for one user alone.
bool HttpRoad::isPersonal(TextView url) const {
    if (m_options.isPersonalFor(m_route.host) || (m_route.tls && m_settings.tls.clientChain)) return true;
    if (m_options.allowCookieResponseCaching) return false;
    LogNull quiet;
    UrlObject parts;
    StringBuffer cookies;
    if (parts.urlObject_loadUrl(url, quiet))
        HttpRequestBuilder::addCookies(m_route, parts.path, cookies, m_options, nullptr, quiet);
    return !cookies.isEmpty();
}

HttpRoad::Next HttpRoad::afterFailure(HttpResult& result) {
    const bool mayRetry = m_kind != Kind::full || !m_log.options().contains("NoHttpRetryAfterLostConnection");
    if ((*m_connection)->wasLost() && mayRetry) {
        LogContextExitor context(m_log, "retryAfterLostConnectionDiscovered");
        m_log.LogInfo("The server had closed the kept connection.  Trying once more on a new one.");
        if (m_login.isAuthOnly()) m_login.restart();
        return Next::again;
    }
    // A proxy that refuses the tunnel says why.
    const StringBuffer& reply = m_io.found.proxyReplyHeader;
    if (result.status() || reply.isEmpty() || m_io.found.connectFailReason != proxyRefused) return Next::failed;
    result.response.loadResponseHeader(reply, m_log);
    result.isWhole = result.status() != 0;
    if (result.status() != 407) return Next::failed;
    return answerProxy(result) == Next::again ? Next::again : Next::failed;
}

// Learns how the proxy wants to be answered, once.
HttpRoad::Next HttpRoad::answerProxy(HttpResult& result) {
    StringBuffer method;
    if (!m_proxyAnswered && result.response.getProxyAuthMethod(method)) {
        method.toLowerCase();
        method.trim();
        method.chopAtFirstChar(' ');
        m_log.LogDataSb("proxyAuthMethodRequired", method);
        const bool isKnown = m_settings.httpProxy.authMethod.equalsIgnoreCaseUsAscii(method);
        m_proxyAnswered = true;
        if (!isKnown && !m_settings.httpProxy.username.isEmpty()) {
            m_log.LogInfo("Retrying the HTTP request with the indicated proxy authentication method.");
            m_settings.httpProxy.authMethod.setFromUtf8(method);
            m_io.found.proxyAuthMethod.setFromUtf8(method);
            (*m_connection)->quickCloseHttpConnection(m_io.monitor(), m_log);
            m_connection.reset();
            return Next::again;
        }
    }
    if (m_kind != Kind::full) return Next::done;
    m_log.LogError("Proxy authentication failed or not satisfied.");
    return Next::failed;
}

HttpRoad::Next HttpRoad::answerLogin(HttpAsked& asked, const HttpResult& result) {
    switch (m_login.computeAuthorization(result.response, asked.verb(), m_sentTarget, **m_connection, m_options,
                                         m_io.monitor(), m_log)) {
        case HttpLogin::Answer::ready:
            return Next::again;
        case HttpLogin::Answer::refused:
            m_log.LogError("Cannot automatically choose non-secure Basic authentication for non-SSL/TLS connections..");
            m_log.LogError(m_options.offersBasicAuth
                               ? "Set the BasicAuth property to explicitly request Basic authentication"
                               : "The login goes out over https alone.");
            return Next::done;
        case HttpLogin::Answer::impossible:
            break;
    }
    m_log.LogError(m_kind == Kind::full    ? "computeAuthorization failed (2)."
                   : m_kind == Kind::quick ? "computeAuthorization failed (3)."
                                           : "computeAuthorization failed (1).");
    return m_kind == Kind::full ? Next::failed : Next::done;
}

bool HttpRoad::failRedirect(const char* reason, HttpResult& result) {
    result.redirectFailed = true;
    return fail(m_log, reason);
}

HttpRoad::Next HttpRoad::followRedirect(HttpAsked& asked, HttpResult& result) {
    const int most = m_kind == Kind::quick ? 16 : 9;
    StringBuffer url, location, newUrl;
    asked.getUrl(m_route, url);
    const bool leadsOn = result.getRedirectUrl(url, location, newUrl, m_log);
    if (leadsOn) result.finalRedirectUrl = newUrl;
    if (!m_options.followRedirects || asked.verb().equalsNoCase("HEAD")) return Next::done;
    if (!leadsOn) return (failRedirect("Failed to get redirect URL.", result), Next::failed);
    if (m_redirects >= most) {
        m_log.LogInfo("Redirect count is greater than " + std::to_string(most) + ", no longer following redirects.");
        m_log.LogDataLong("redirectCount", m_redirects);
        result.redirectFailed = true;
        return Next::failed;
    }
    result.wasRedirected = true;
    if (ProgressMonitor* const monitor = m_io.monitor()) {
        bool abort = false;
        monitor->progressInfo("HttpRedirect", location.getString());
        monitor->getProgressEvent().HttpRedirect(url.getString(), newUrl.getString(), abort);
        if (abort) return (failRedirect("Redirect aborted by application callback.", result), Next::failed);
    }
    UrlObject next;
    const bool isHttp = newUrl.beginsWithNoCase("http://") || newUrl.beginsWithNoCase("https://");
    if (!isHttp || !next.urlObject_loadUrl(newUrl, m_log))
        return (failRedirect("Redirect URL is invalid.", result), Next::failed);

    const HttpRoute onward(next);
    const bool leavesHost = !m_route.staysWithServer(onward);
    if (leavesHost) leaveHost(next.host);
    m_options.keepsPlus = true;
    if (m_kind != Kind::full) m_options.takeCredentials(next, m_log);
    asked.follow(next, result.status(), leavesHost, m_options);
    m_route = onward;
    m_connection.reset();
    m_login.restart();
    ++m_redirects;
    return Next::again;
}

// Credentials are for the host that they were given for.
void HttpRoad::leaveHost(TextView newHost) {
    m_log.LogInfo("Redirecting to a different host...");
    m_log.LogDataSb("formerHost", m_route.host);
    m_log.LogData("newHost", newHost);
    if (m_options.defaultHeaders.hasField("Authorization")) m_log.LogInfo("Removing Authorization header..");
    if (!m_options.authToken.isEmpty()) m_log.LogInfo("Clearing Auth Bearer Token..");
    for (auto name : {"Authorization", "Cookie", "Host"}) m_options.defaultHeaders.removeMimeField(name, true);
    m_options.addHostHeader = true;
    m_options.authToken.clear();
    m_options.authMethod.clear();
    m_options.login.clear();
    m_options.loginDomain.clear();
    m_options.loginHost.clear();
    m_options.setPassword("", m_log);
}

}  // namespace quarvel
