#include "http/api/HttpBase.h"

#include "api/SecureString.h"
#include "core/MethodFrame.h"
#include "net/transport/SocketParams.h"
#include "text/UrlObject.h"

namespace quarvel {

void _clsHttp::put_ReadTimeout(int seconds) {
    setOption(&HttpControl::readTimeoutMs, uint32_t(std::clamp(seconds, 0, 4'000'000)) * 1000);
}

void _clsHttp::put_Login(const XString& login) {
    m_options.change([&](HttpControl& options) {
        options.login = login;
        options.loginHost.clear();
    });
}

void _clsHttp::get_Password(XString& out) const {
    LogNull log;
    m_options.read([&](const HttpControl& options) { return options.getPassword(out, log); });
}

void _clsHttp::put_Password(const XBurnAfterUsing& password) {
    LogNull log;
    m_options.change([&](HttpControl& options) {
        options.setPassword(password, log);
        options.loginHost.clear();
    });
}

bool _clsHttp::SetSecurePassword(ClsSecureString& password) {
    MethodFrame frame(*this, "SetSecurePassword", MethodFrame::brief);
    XBurnAfterUsing text;
    password.getSecureString(text, frame.log());
    put_Password(text);
    return true;
}

// Takes the whole header line, too.
void _clsHttp::put_AuthToken(const XString& token) {
    StringBuffer bare(token);
    bare.trim();
    for (auto prefix : {"Authorization:", "Bearer"}) {
        if (bare.beginsWithNoCase(prefix)) bare.removeChunk(0, std::string_view(prefix).size());
        bare.trim();
    }
    setOption(&HttpControl::authToken, XString(bare));
}

bool _clsHttp::get_MimicFireFox() const {
    return m_options.read([](const HttpControl& options) { return options.mimicsFireFox(); });
}

void _clsHttp::put_MimicFireFox(bool mimic) {
    m_options.change([&](HttpControl& options) { options.setMimicFireFox(mimic); });
}

bool _clsHttp::get_MimicIE() const {
    return m_options.read([](const HttpControl& options) { return options.mimicsIE(); });
}

void _clsHttp::put_MimicIE(bool mimic) {
    m_options.change([&](HttpControl& options) { options.setMimicIE(mimic); });
}

bool _clsHttp::get_FetchFromCache() const {
    return m_options.read([](const HttpControl& options) { return options.cacheControl.fetchFromCache; });
}

void _clsHttp::put_FetchFromCache(bool fetch) {
    m_options.change([&](HttpControl& options) { options.cacheControl.fetchFromCache = fetch; });
}

bool _clsHttp::get_UpdateCache() const {
    return m_options.read([](const HttpControl& options) { return options.cacheControl.updateCache; });
}

void _clsHttp::put_UpdateCache(bool update) {
    m_options.change([&](HttpControl& options) { options.cacheControl.updateCache = update; });
}

void _clsHttp::AddCacheRoot(const XString& dir) {
    MethodFrame frame(*this, "AddCacheRoot", MethodFrame::brief);
    frame.log().LogDataX("dir", dir);
    cache()->addRoot(dir);
}

bool _clsHttp::GetCacheRoot(int index, XString& out) {
    MethodFrame frame(*this, "GetCacheRoot", MethodFrame::brief);
    return cache()->getRoot(index, out.getUtf8SbRw(), frame.log());
}

void _clsHttp::replaceCacheRoots(const XString& dir) {
    cache()->clearRoots();
    cache()->addRoot(dir);
}

bool _clsHttp::get_LastFromCache() const {
    return m_client.readLastResult([](const HttpResult& last) { return last.fromCache; });
}

bool _clsHttp::get_WasRedirected() const {
    return m_client.readLastResult([](const HttpResult& last) { return last.wasRedirected; });
}

void _clsHttp::get_FinalRedirectUrl(XString& out) const {
    m_client.readLastResult([&](const HttpResult& last) { return out.setFromUtf8(last.finalRedirectUrl); });
}

void _clsHttp::setDefaultHeader(TextView name, TextView value) {
    LogNull log;
    m_options.change([&](HttpControl& options) {
        value.empty() ? options.defaultHeaders.removeMimeField(name, true)
                      : options.defaultHeaders.replaceMimeFieldUtf8(name, value, log);
    });
}

void _clsHttp::getDefaultHeader(TextView name, XString& out) const {
    out.clear();
    m_options.read(
        [&](const HttpControl& options) { return options.defaultHeaders.getMimeFieldUtf8(name, out.getUtf8SbRw()); });
}

void _clsHttp::put_BandwidthThrottleUp(int bytesPerSecond) {
    _clsTls::put_BandwidthThrottleUp(bytesPerSecond);
    m_client.setBandwidthThrottles(get_BandwidthThrottleUp(), get_BandwidthThrottleDown());
}

void _clsHttp::put_BandwidthThrottleDown(int bytesPerSecond) {
    _clsTls::put_BandwidthThrottleDown(bytesPerSecond);
    m_client.setBandwidthThrottles(get_BandwidthThrottleUp(), get_BandwidthThrottleDown());
}

void _clsHttp::closeAllConnections() {
    LogNull log;
    m_client.disconnectAll(nullptr, log);
    m_client.forgetTlsSessions();
}

HttpControl _clsHttp::optionsFor(TextView text, LogBase& log) {
    UrlObject url;
    QuarvelUrl::crackUrl(text, url);
    HttpControl options = m_options.change([&](HttpControl& own) {
        own.keepCredentials(url, log);
        return own;
    });
    options.takeCredentials(url, log);
    return options;
}

void _clsHttp::replaceUrlVars(XString& url) const {
    constexpr int percentEncoded = 4;
    m_urlVars.read([&](const _qvHashMap& values) { url.replaceVariables(values, percentEncoded); });
}

void _clsHttp::logSessionLog(LogBase& log) const {
    XString path;
    m_client.getSessionLogFilename(path);
    if (!path.isEmpty()) log.LogDataX("sessionLogFilename", path);
}

template <class Send>
bool _clsHttp::sendStr(const XString& url, ProgressMonitor* monitor, LogBase& log, Send send) {
    XString target(url);
    target.trim2();
    replaceUrlVars(target);
    HttpControl options = optionsFor(target, log);
    const SocketParams io(monitor);
    const bool wasBrowser = options.mimicsFireFox();
    const bool success = send(target, options, settings(), io);
    takeFindings(io);
    // The server turned a robot away: from now on this is a browser.
    if (!wasBrowser && options.mimicsFireFox()) put_MimicFireFox(true);
    return success;
}

bool _clsHttp::httpRequestStr(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor,
                              LogBase& log) {
    return sendStr(url, monitor, log, [&](auto& target, auto& options, const auto& settings, auto& io) {
        HttpResult result;
        return m_client.httpRequestStr(verb, target, body, result, options, settings, io, log);
    });
}

bool _clsHttp::httpRequestStrRetry(TextView verb, const XString& url, XString& body, ProgressMonitor* monitor,
                                   LogBase& log) {
    return sendStr(url, monitor, log, [&](auto& target, auto& options, const auto& settings, auto& io) {
        HttpResult result;
        return m_client.httpRequestStrRetry(verb, target, body, result, options, settings, io, log);
    });
}

}  // namespace quarvel
