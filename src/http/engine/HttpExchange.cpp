// One pass of a request: it is sent, and its answer read.

#include "core/AccountingPause.h"
#include "core/LogBase.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpRoad.h"

namespace quarvel {

void HttpRoad::tellEvent(void (ProgressEvent::*begin)()) {
    if (m_io.monitor()) (m_io.monitor()->getProgressEvent().*begin)();
}

bool HttpRoad::tellEnd(void (ProgressEvent::*end)(bool), bool success) {
    if (m_io.monitor()) (m_io.monitor()->getProgressEvent().*end)(success);
    return success;
}

bool HttpRoad::exchange(HttpAsked& asked, HttpBodyTarget& target, HttpResult& result) {
    LogContextExitor context(m_log, m_kind == Kind::full ? "fullHttpRequest" : "quickHttpRequest");
    HttpConnectionRc& connection = **m_connection;
    ProgressMonitor* const monitor = m_io.monitor();
    m_log.LogDataSb("httpVerb", asked.verb());

    RenderedRequest request;
    const HttpAsked::Pass pass{m_login.isAuthOnly(), connection.authorization,
                               m_hit == HttpPageCache::Hit::expired ? &m_cache.validators() : nullptr};
    if (!asked.prepare(m_route, pass, request, m_options, monitor, m_log))
        return fail(m_log, "Failed to build request header.");
    m_sentTarget = request.requestTarget;
    if (monitor) {
        StringBuffer begin;
        begin.append3(asked.verb(), ",", request.requestTarget);
        monitor->progressInfo("HttpRequestBegin", begin.getString());
    }
    if (!connection.openHttpConnection(m_options, m_settings, m_io, m_log) || isAborted()) return false;

    bool isAnswered = false;
    if (!sendRequest(request, result, isAnswered)) return false;
    if (!isAnswered) {
        if (monitor) monitor->progressInfo("HttpInfo", "Begin reading response");
        if (isAborted()) {
            connection.quickCloseHttpConnection(monitor, m_log);
            return false;
        }
        tellEvent(&ProgressEvent::HttpReceiveBegin);
        if (!readAnswer(result, true)) return tellEnd(&ProgressEvent::HttpReceiveEnd, false);
    }
    if (result.status() == 401) {
        m_log.LogInfo(
            "Hint: If using an access token and it previously succeeded, it may be that the token expired and needs to "
            "be refreshed.");
        m_log.LogInfo(
            "Hint: In this case, your application can check for a 401 response and try to auto-recover by refreshing "
            "the access token (no user interaction required), and then re-try the request.");
    }
    if (result.status() < 300 && !checkRequiredContentType(result))
        return tellEnd(&ProgressEvent::HttpReceiveEnd, false);
    connection.measure(PerformanceMon::receive, true, monitor);
    const bool isRead = connection.readResponseBody(result.response, !asked.verb().equalsNoCase("HEAD"), target,
                                                    m_options, m_io, m_log);
    connection.measure(PerformanceMon::receive, false, monitor);
    if (!tellEnd(&ProgressEvent::HttpReceiveEnd, isRead)) return false;
    connection.checkCloseConnection(result.response, m_io, m_log);
    return true;
}

// Sends header and body. Where the server is asked first whether it wants the body, its refusal is the answer.
bool HttpRoad::sendRequest(const RenderedRequest& request, HttpResult& result, bool& isAnswered) {
    HttpConnectionRc& connection = **m_connection;
    ProgressMonitor* const monitor = m_io.monitor();
    StringBuffer text;
    text.setSecure(true);
    text.append2(request.startLine, request.header);
    if (m_log.isVerbose()) logHttpHeader("requestHeader", text, m_log);
    result.requestHeader = text;
    if (monitor) {
        monitor->progressInfo("RequestHeader", text.getString());
        const int64_t total = int64_t(text.getSize() + request.body.size);
        if (request.body.size) monitor->progressInfoInt("StartSendingRequest", total);
        if (!m_options.progressOnResponse) monitor->progressReset(total + 512);
    }
    // A small body goes along with the header: servers wake up once for both.
    const bool isSmall = request.body.isAtHand() && request.body.size <= 8192 && !request.expectsContinue;
    if (isSmall) {
        DataBuffer body;
        if (!request.body.genRequestBody(body, nullptr, m_log)) return false;
        text.append(body.text());
    }
    tellEvent(&ProgressEvent::HttpSendBegin);
    const bool headerSent = connection.sendRequestHeader(text, m_io, m_log);
    if (!headerSent || isSmall) return tellEnd(&ProgressEvent::HttpSendEnd, headerSent);

    if (request.expectsContinue && request.body.size) {
        LogContextExitor context(m_log, "expect100Continue");
        if (monitor) monitor->progressInfo("HttpInfo", "Begin reading 100-continue response.");
        tellEnd(&ProgressEvent::HttpSendEnd, true);
        tellEvent(&ProgressEvent::HttpReceiveBegin);
        if (connection.waitForAnswer(m_io, m_log)) {
            if (!readAnswer(result, false)) return tellEnd(&ProgressEvent::HttpReceiveEnd, false);
            isAnswered = result.status() >= 200;
            // Whether a body still follows is open: the connection has no further use.
            if (isAnswered) connection.setCutShort();
        } else if (m_io.hasNonTimeoutError()) {
            connection.quickCloseHttpConnection(monitor, m_log);
            return tellEnd(&ProgressEvent::HttpReceiveEnd, false);
        } else {
            m_log.LogInfo("Failed to receive the 100-continue response, continuing anyway...");
        }
        if (isAnswered) return true;
        tellEvent(&ProgressEvent::HttpSendBegin);
    }
    const AccountingPause pause(monitor, m_options.progressOnResponse);
    connection.measure(PerformanceMon::send, true, monitor);
    const bool sent = connection.sendRequestBody(request.body, m_io, m_log);
    connection.measure(PerformanceMon::send, false, monitor);
    return tellEnd(&ProgressEvent::HttpSendEnd, sent);
}

// The next header that counts. Servers may send others before it, but not for ever.
bool HttpRoad::readAnswer(HttpResult& result, bool passInterim) {
    constexpr int mostInterim = 50;
    for (int count = 0; count < mostInterim; ++count) {
        DataBuffer header;
        if (!(*m_connection)->readResponseHeader(header, m_io, m_log)) return false;
        if (!result.response.loadResponseHeader(header.text(), m_log)) {
            logHttpHeader("responseHeader", header.text(), m_log);
            break;
        }
        saveCookies(result);
        const int status = result.status();
        if (m_io.monitor()) m_io.monitor()->progressInfoInt("HttpStatusCode", status);
        m_log.LogDataLong("statusCode", status);
        m_log.LogDataSb("statusText", result.response.statusText);
        if (status >= 200 || status == 101 || (status == 100 && !passInterim)) return true;
    }
    (*m_connection)->quickCloseHttpConnection(m_io.monitor(), m_log);
    return fail(m_log, "Failed to set response header.");
}

void HttpRoad::saveCookies(const HttpResult& result) {
    if (m_options.cookieDir.isEmpty() || !m_options.saveCookies || !result.response.hasField("Set-Cookie")) return;
    LogContextExitor context(m_log, "checkSaveCookies");
    m_log.LogInfo("Saving cookies...");
    m_log.LogDataSb("defaultCookieDomain", m_route.host);
    std::vector<_qvCookie> cookies;
    getCookies(result.response.fields, m_route.host, cookies, m_log);
    if (cookies.empty()) return;
    for (auto& cookie : cookies) cookie.logCookie(m_log);
    CookieMgr::saveCookies(m_options.cookieDir, m_options.memoryCookies.get(), m_route.host, cookies, m_io.monitor(),
                           m_log);
}

bool HttpRoad::checkRequiredContentType(const HttpResult& result) {
    const auto bare = [](StringBuffer type) {
        type.chopAtFirstChar(';');
        type.trim();
        return type;
    };
    if (m_options.requiredContentType.isEmpty()) return true;
    StringBuffer received;
    result.response.getField("content-type", received);
    received = bare(received);
    const StringBuffer required = bare(m_options.requiredContentType);
    if (required.equalsNoCase(received)) return true;
    m_log.LogError("Content-Type does not match the required content type");
    m_log.LogDataSb("requiredContentType", required);
    m_log.LogDataSb("receivedContentType", received);
    (*m_connection)->quickCloseHttpConnection(m_io.monitor(), m_log);
    return false;
}

}  // namespace quarvel
