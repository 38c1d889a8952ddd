#include "http/api/OAuth2.h"

#include "http/api/SocketEndpoint.h"
#include "net/transport/api/PeerCall.h"
#include "platform/Clock.h"

namespace quarvel {

// Settings and tokens

void ClsOAuth2::keepSettings(KeptSettings& kept) const {
    ClsBase::keepSettings(kept.keep(m_settings, m_refreshToken, m_connection));
}

void ClsOAuth2::get(StringBuffer OAuth2Settings::*which, XString& out) const {
    m_settings.read([&](auto& all) { out.setFromUtf8(all.*which); });
}

void ClsOAuth2::putAsIs(StringBuffer OAuth2Settings::*which, TextView text) {
    m_settings.change([&](auto& all) { (all.*which).setString(text); });
}

void ClsOAuth2::putTrimmed(StringBuffer OAuth2Settings::*which, TextView text) {
    m_settings.change([&](auto& all) {
        (all.*which).setString(text);
        (all.*which).trim();
    });
}

void ClsOAuth2::put_NonceLength(int bytes) {
    putValue(&OAuth2Settings::nonceLength, bytes > 0 ? std::min(bytes, 512) : 4);
}

void ClsOAuth2::replaceRefreshToken(const StringBuffer& former, const StringBuffer& token) const {
    m_refreshToken.learn([&](auto& own) {
        if (own.equals(former)) own = token;
    });
}

OAuth2Tokens& ClsOAuth2::current(SignIn& signIn) const {
    const StringBuffer former = signIn.tokens.refreshToken;
    if (signIn.flow && signIn.flow->takeTokens(signIn.tokens)) replaceRefreshToken(former, signIn.tokens.refreshToken);
    return signIn.tokens;
}

void ClsOAuth2::getToken(StringBuffer OAuth2Tokens::*which, XString& out) const {
    m_signIn.change([&](auto& signIn) { out.setFromUtf8(current(signIn).*which); });
}

void ClsOAuth2::putToken(StringBuffer OAuth2Tokens::*which, TextView text) {
    m_signIn.change([&](auto& signIn) {
        StringBuffer& token = current(signIn).*which;
        token.setString(text);
        token.trim();
        m_refreshToken.change([&](auto& own) { own = signIn.tokens.refreshToken; });
    });
}

bool ClsOAuth2::AddAuthQueryParam(const XString& name, const XString& value) {
    m_settings.change([&](auto& all) { all.authQueryParams.addParam(name, value, false); });
    return true;
}

bool ClsOAuth2::AddTokenQueryParam(const XString& name, const XString& value) {
    m_settings.change([&](auto& all) { all.tokenQueryParams.addParam(name, value, false); });
    return true;
}

bool ClsOAuth2::SetRefreshHeader(const XString& name, const XString& value) {
    m_settings.change([&](auto& all) {
        if (value.isEmpty())
            all.refreshHeaders.removeParam(name, true);
        else
            all.refreshHeaders.addParam(name, value, true);
    });
    return true;
}

bool ClsOAuth2::UseConnection(ClsSocket& socket) {
    Connection held{Ref<ClsSocket>(&socket)};  // the former one is released outside the lock
    m_connection.change([&](auto& own) { std::swap(own, held); });
    return true;
}

// One that the application has connected serves for every endpoint: it may lead through a tunnel. Any other belongs to
// the server that it was made for.
bool ClsOAuth2::Connection::connect(const UrlObject& endpoint, const SocketParams& io, LogBase& log) const {
    const Made last = made->snapshot();
    const auto leadsTo = [&](TextView host, int port, bool tls) {
        return last.host.equalsNoCase(host) && last.port == port && last.tls == tls;
    };
    if (socket->get_IsConnected()) {
        const ClsSocket::Destination to = socket->lastDestination();
        if (!leadsTo(to.hostname, to.port, to.tls) || leadsTo(endpoint.host, endpoint.port, endpoint.tls)) {
            log.LogInfo("Using existing connection...");
            return true;
        }
    }
    XString host;
    host.setFromUtf8(endpoint.host);
    const uint32_t mostMs = socket->settings().connectTimeoutMs;
    if (!socket->clsSocketConnect(host, endpoint.port, endpoint.tls, mostMs, io, log)) return false;
    made->change([&](Made& now) { now = {endpoint.host, endpoint.port, endpoint.tls}; });
    return true;
}

// Without a socket of the application's, the exchange connects.
OAuth2Connector ClsOAuth2::connector() const {
    return [link = m_connection.snapshot()](RestExchange& exchange, const UrlObject& endpoint, const SocketParams& io,
                                            LogBase& log) {
        const Ref<ClsSocket>& socket = link.socket;
        if (!socket) return exchange.connect(endpoint.host, endpoint.port, endpoint.tls, true, io, log);
        const auto mostMs = [=] { return socket->settings().connectTimeoutMs; };
        return link.connect(endpoint, io, log) &&
               exchange.useConnection(socket->getConnectionRef(), endpointOf(socket, true, mostMs), log);
    };
}

bool ClsOAuth2::RefreshAccessToken(ProgressEvent* progress) {
    PeerCall call(*this, "RefreshAccessToken", progress);
    // Some providers take each refresh token once: the next call needs what this one brings.
    constexpr uint32_t hours = 0;
    const Turn turn(m_refreshing, hours, call.io, call.log());
    if (!turn) return call.finish(false);
    OAuth2Settings settings = m_settings.snapshot();
    settings.options = call.log().options();
    Ref<OAuth2Flow> flow;
    const OAuth2Tokens before = m_signIn.change([&](auto& signIn) {
        flow = signIn.flow;
        OAuth2Tokens own = current(signIn);
        own.refreshToken = m_refreshToken.snapshot();
        return own;
    });
    OAuth2Tokens tokens = before;
    StringBuffer failure;
    const bool success = refreshAccessToken(settings, tokens, failure, connector(), call.io, call.log());
    m_signIn.change([&](auto& signIn) {
        replaceRefreshToken(before.refreshToken, tokens.refreshToken);
        if (signIn.flow != flow) return;  // the user signs in anew
        signIn.refreshFailure = failure;
        OAuth2Tokens& now = current(signIn);
        for (auto which : {&OAuth2Tokens::accessToken, &OAuth2Tokens::refreshToken, &OAuth2Tokens::tokenType,
                           &OAuth2Tokens::response})
            if ((now.*which).equals(before.*which)) now.*which = tokens.*which;  // else the application has set it
    });
    return call.finish(success);
}

// The flow

Ref<OAuth2Flow> ClsOAuth2::flow() const {
    return m_signIn.read([](auto& signIn) { return signIn.flow; });
}

int ClsOAuth2::get_AuthFlowState() const {
    const auto current = flow();
    return current ? current->state() : OAuth2Flow::none;
}

void ClsOAuth2::get_FailureInfo(XString& out) const {
    const auto current = m_signIn.read([&](auto& signIn) {
        out.setFromUtf8(signIn.refreshFailure);
        return signIn.flow;
    });
    if (current && out.isEmpty()) current->getFailureInfo(out);
}

bool ClsOAuth2::GetRedirectRequestParam(const XString& name, XString& out) {
    const auto current = flow();
    return current && current->getRedirectParam(name, out);
}

bool ClsOAuth2::Cancel() {
    MethodFrame frame(*this, "Cancel", MethodFrame::brief);
    frame.log().LogDataLong("authFlowState", get_AuthFlowState());
    if (const auto current = flow()) current->cancel();
    return true;
}

bool ClsOAuth2::StartAuth(XString& url) {
    constexpr uint64_t longestMs = 2000;
    Ref<OAuth2Flow> former = flow();
    const int initialState = get_AuthFlowState();
    const bool wasRunning = former && former->isRunning();
    if (wasRunning) {
        // Its port may be the one that this flow wants. Whatever it finds out later, nobody will see.
        former->cancel();
        const uint64_t end = platform::tickCount64() + longestMs;
        while (former->isRunning() && platform::tickCount64() < end) platform::sleepMs(20);
    }

    MethodFrame frame(*this, "StartAuth");
    LogBase& log = frame.log();
    log.LogDataLong("initialAuthFlowState", initialState);
    if (wasRunning) {
        log.LogInfo("A listener background thread was already running.  Canceled it..");
        log.LogDataLong("afterWaitAuthFlowState", former->state());
    }
    former = nullptr;
    m_signIn.change([](auto& signIn) { signIn = {}; });
    m_refreshToken.change([](auto& token) { token.clear(); });
    OAuth2Settings settings = m_settings.change([](auto& all) {
        if (all.responseType.isEmpty() && !all.isGoogle()) all.responseType.setString("code");
        return all;
    });
    settings.options = log.options();
    const auto started = OAuth2Flow::start(settings, connector(), frame.log());
    if (!started) return frame.finish(false);
    StringBuffer text;
    started->getAuthorizationUrl(text, log);
    url.setFromUtf8(text);
    m_signIn.change([&](auto& signIn) { signIn.flow = started; });
    return frame.finish(true);
}

bool ClsOAuth2::Monitor(ProgressEvent* progress) {
    WaitingCall call(*this, "Monitor", progress);
    call.log().LogDataLong("authFlowState", get_AuthFlowState());
    for (Ref<OAuth2Flow> current; (current = flow()) && current->isRunning(); platform::sleepMs(50)) {
        if (!call.monitor().abortCheck(call.log())) continue;
        call.log().LogError("Aborted by application callback.");
        return call.finish(false);
    }
    call.log().LogDataLong("finalAuthFlowState", get_AuthFlowState());
    return call.finish(true);
}

}  // namespace quarvel
