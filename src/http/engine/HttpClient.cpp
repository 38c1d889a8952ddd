#include "http/engine/HttpClient.h"

#include "http/engine/HttpAnswerText.h"
#include "http/engine/HttpAsked.h"
#include "http/engine/HttpDownload.h"
#include "io/FileSys.h"

namespace quarvel {
namespace {

constexpr size_t longestKeptText = 65536, mostOfAnError = 8192;

// A login as Windows writes it belongs into two properties.
void hintAtLoginDomain(const HttpControl& options, LogBase& log) {
    const std::string_view login = options.login.view();
    const size_t backslash = login.find('\\');
    if (backslash == login.npos) return;
    LogContextExitor context(log, "PossibleLoginDomainError");
    log.LogInfo("Warning: Your Login seems to contain a domain part.");
    log.LogDataX("loginValue", options.login);
    log.LogInfo(
        "If an NTLM authentication failure occurs, try setting the LoginDomain and Login properties as follows:");
    log.LogInfo("Set http.LoginDomain = \"" + std::string(login.substr(0, backslash)) + "\"");
    log.LogInfo("Set http.Login = \"" + std::string(login.substr(backslash + 1)) + "\"");
}

}  // namespace

class HttpClient::Remember {
public:
    Remember(HttpClient& client, HttpResult& result, bool remember = true)
        : m_client(remember ? &client : nullptr), m_result(result) {
        result.clear();
        if (m_client) m_client->clearLastResult();
    }
    ~Remember() {
        if (m_client) m_client->m_last.change([&](HttpResult& last) { last = m_result; });
    }

private:
    HttpClient* const m_client;
    HttpResult& m_result;
};

HttpClient::HttpClient() : m_pool(std::make_unique<HttpConnPool>()) {}

HttpClient::~HttpClient() = default;  // the connections end without a wait for their peers

bool HttpClient::quickRequest(TextView verb, TextView url, DataBuffer& body, HttpResult& result,
                              const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                              LogBase& log) {
    body.clear();
    const Remember remember(*this, result, !options.renderOnly);
    hintAtLoginDomain(options, log);
    StringBuffer bare(url);
    bare.trim();
    if (bare.beginsWithNoCase("about:blank")) {
        log.LogInfo("Skipping about:blank");
        return true;
    }
    UrlObject parts;
    if (!parts.urlObject_loadUrl(url, log)) return false;
    log.LogData("url", QuarvelUrl::forLog(parts.url));
    HttpControl own(options);
    own.takeCredentials(parts, log);
    QuickAsked asked(verb, parts);
    if (options.renderOnly) {
        RenderedRequest request;
        HttpRoute route(parts);
        route.findProxy(settings, log);
        if (!asked.prepare(route, {}, request, own, io.monitor(), log)) return false;
        result.requestHeader.takeSb(request.startLine);
        return true;
    }
    HttpMemoryTarget target(body, options.mostInMemory);
    HttpRoad road(HttpRoad::Kind::quick, *m_pool, own, settings, io, log);
    return road.run(HttpRoute(parts), asked, target, &body, result) &&
           ((!options.opensPackedFiles && staysPacked(parts.path, body)) ||
            checkUngzipResponse(result.response, body, options, io.monitor(), log));
}

bool HttpClient::httpRequestStr(TextView verb, TextView url, XString& body, HttpResult& result,
                                const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                                LogBase& log) {
    LogContextExitor context(log, "httpRequestStr");
    body.clear();
    DataBuffer bytes;
    const bool success = quickRequest(verb, url, bytes, result, options, settings, io, log);
    StringBuffer text;
    convertResponseBodyToUtf8(result.response, bytes, text, log);
    body.takeUtf8Sb(text);
    setLastResponseBody(body, options);
    if (!success) return false;
    if (io.monitor()) io.monitor()->consumeRemaining(log);
    return result.status() < 400 || fail(log, "Returning failed status because of HTTP response code.");
}

bool HttpClient::httpRequestStrRetry(TextView verb, TextView url, XString& body, HttpResult& result,
                                     HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                                     LogBase& log) {
    if (httpRequestStr(verb, url, body, result, options, settings, io, log)) return true;
    if (options.mimicsFireFox() || options.mimicsIE()) return false;
    const bool isBotBlocked = result.status() == 400 && (result.response.fieldMatches("Server", "openresty*") ||
                                                         result.response.hasField("X-XSS-Protection"));
    if (!isBotBlocked) return false;
    disconnectAll(io.monitor(), log);
    options.setMimicFireFox(true);
    return httpRequestStr(verb, url, body, result, options, settings, io, log);
}

bool HttpClient::download(TextView url, TextView path, FileMode mode, Downloaded& out, HttpResult& result,
                          const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                          LogBase& log) {
    LogContextExitor context(log, "httpDownloadFile");
    out = Downloaded();
    const Remember remember(*this, result);
    hintAtLoginDomain(options, log);
    log.LogData("localFilePath", path);
    UrlObject parts;
    if (!parts.urlObject_loadUrl(url, log)) return false;
    HttpFileTarget target(path, mode, out.errorBody, mostOfAnError, HttpMemoryTarget::Longer::isCut);
    HttpControl own(options);
    own.takeCredentials(parts, log);
    own.resumePoint = target.resumePoint();
    if (own.resumePoint) log.LogDataInt64("resumePoint", int64_t(own.resumePoint));
    QuickAsked asked("GET", parts);
    HttpRoad road(HttpRoad::Kind::download, *m_pool, own, settings, io, log);
    const bool success = road.run(HttpRoute(parts), asked, target, nullptr, result);
    const bool isKept = target.finish(log);
    out.bytesWritten = target.bytesWritten();
    // The file was whole already.
    out.wasWhole = own.resumePoint && result.response.saysNothingFollows(own.resumePoint);
    if (out.wasWhole) {
        log.LogInfo("There is nothing more to download.");
        return true;
    }
    if (!out.errorBody.isEmpty()) {
        ungzipBeginning(result.response, out.errorBody, mostOfAnError);
        StringBuffer text;
        DataBuffer copy(std::as_const(out.errorBody).bytes());
        convertResponseBodyToUtf8(result.response, copy, text, log);
        log.LogDataSb("errResponseBody2", text);
    }
    return (success && isKept) || fail(log, "httpDownloadFile failed.");
}

bool HttpClient::fullRequest(const Target& target, const _qvHttpRequest& request, DataBuffer& body, HttpResult& result,
                             const HttpControl& options, const ConnectionSettings& settings, const SocketParams& io,
                             LogBase& log) {
    body.clear();
    const Remember remember(*this, result);
    hintAtLoginDomain(options, log);
    const HttpRoute route(target.host, target.port, target.tls, target.ipv6);
    if (route.host.isEmpty()) return fail(log, "No domain");
    log.LogDataSb("domain", route.host);
    log.LogDataLong("port", route.port);
    log.LogDataBool("ssl", route.tls);
    FullAsked asked(request);
    HttpRoad road(HttpRoad::Kind::full, *m_pool, options, settings, io, log);
    if (!options.streamPath.isEmpty()) {
        log.LogDataSb("streamResponseBodyPath", options.streamPath);
        HttpFileTarget file(options.streamPath, FileMode::create, body, options.mostInMemory);
        const bool success = road.run(route, asked, file, nullptr, result);
        if (!file.finish(log)) return result.isWhole = false;
        ungzipBeginning(result.response, body, options.mostInMemory);  // an error's text
        return success;
    }
    HttpMemoryTarget memory(body, options.mostInMemory);
    if (!road.run(route, asked, memory, nullptr, result)) {
        ungzipBeginning(result.response, body, options.mostInMemory);  // what a refused login brings, say
        return false;
    }
    if (!checkUngzipResponse(result.response, body, options, io.monitor(), log)) {
        // A part that was asked for, or a file that is damaged itself, came as it is.
        result.isWhole = result.status() == 206 || !result.response.fieldMatches("content-encoding", "*gzip*");
        return fail(log, "Failed to ungzip response body.");
    }
    if (result.status() >= 400 && !body.isEmpty() && (log.isVerbose() || body.getSize() <= mostOfAnError)) {
        StringBuffer text;
        DataBuffer copy(std::as_const(body).bytes());
        convertResponseBodyToUtf8(result.response, copy, text, log);
        log.LogDataSb("errResponseBody3", text);
    }
    return true;
}

void HttpClient::lastResponseBody(XString& out) const {
    m_lastBody.read([&](const XString& text) { out = text; });
}

void HttpClient::setLastResponseBody(const XString& text, const HttpControl& options) {
    const bool keeps = options.keepResponseBody || text.getSizeUtf8() <= longestKeptText;
    m_lastBody.change([&](XString& last) { last = keeps ? text : XString(); });
}

void HttpClient::clearLastResult() {
    m_last.change([](HttpResult& last) { last.clear(); });
    m_lastBody.change([](XString& last) { last.clear(); });
}

int HttpClient::getMaxConnections() const { return m_pool->getMaxConnections(); }
void HttpClient::setMaxConnections(int most) { m_pool->setMaxConnections(most); }
void HttpClient::getSessionLogFilename(XString& out) const { m_pool->getSessionLogFilename(out); }
void HttpClient::setSessionLogFilename(const XString& path) { m_pool->setSessionLogFilename(path); }
void HttpClient::setBandwidthThrottles(int up, int down) { m_pool->setBandwidthThrottles(up, down); }
void HttpClient::disconnectAll(ProgressMonitor* monitor, LogBase& log) {
    m_pool->removeAllHttpConnections(monitor, log);
}
void HttpClient::disconnectHost(TextView host, LogBase& log) { m_pool->closeConnectionForDomain(host, log); }
void HttpClient::forgetTlsSessions() { m_pool->clearRecentTlsSessions(); }

}  // namespace quarvel
