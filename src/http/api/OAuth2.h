#pragma once

#include "core/ClsBase.h"
#include "http/auth/OAuth2Flow.h"
#include "net/transport/Turn.h"

namespace quarvel {

class ClsSocket;

// Signs a user in with OAuth 2.0: StartAuth gives the URL to open in a browser, the browser comes back to this machine,
// and then AccessToken is there. Monitor waits for it.
//
//     oauth.StartAuth(url) … browser … oauth.Monitor() && oauth.get_AuthFlowState() == OAuth2Flow::succeeded
//
// Rest sends the token with its requests.
class ClsOAuth2 final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override;
    // Settings. Texts lose the blanks around them, save for those that are put "as they are".
    void get_AppCallbackUrl(XString& out) const { get(&OAuth2Settings::appCallbackUrl, out); }
    void put_AppCallbackUrl(const XString& url) { putTrimmed(&OAuth2Settings::appCallbackUrl, url); }
    void get_AuthorizationEndpoint(XString& out) const { get(&OAuth2Settings::authorizationEndpoint, out); }
    void put_AuthorizationEndpoint(const XString& url) { putTrimmed(&OAuth2Settings::authorizationEndpoint, url); }
    void get_ClientId(XString& out) const { get(&OAuth2Settings::clientId, out); }
    void put_ClientId(const XString& id) { putTrimmed(&OAuth2Settings::clientId, id); }
    void get_ClientSecret(XString& out) const { get(&OAuth2Settings::clientSecret, out); }
    void put_ClientSecret(const XBurnAfterUsing& secret) { putTrimmed(&OAuth2Settings::clientSecret, secret); }
    bool get_CodeChallenge() const { return value(&OAuth2Settings::codeChallenge); }
    void put_CodeChallenge(bool use) { putValue(&OAuth2Settings::codeChallenge, use); }
    void get_CodeChallengeMethod(XString& out) const { get(&OAuth2Settings::codeChallengeMethod, out); }
    void put_CodeChallengeMethod(const XString& name) { putTrimmed(&OAuth2Settings::codeChallengeMethod, name); }
    bool get_IncludeNonce() const { return value(&OAuth2Settings::includeNonce); }
    void put_IncludeNonce(bool include) { putValue(&OAuth2Settings::includeNonce, include); }
    int get_ListenPort() const { return value(&OAuth2Settings::listenPort); }
    void put_ListenPort(int port) { putValue(&OAuth2Settings::listenPort, port); }
    int get_ListenPortRangeEnd() const { return value(&OAuth2Settings::listenPortRangeEnd); }
    void put_ListenPortRangeEnd(int port) { putValue(&OAuth2Settings::listenPortRangeEnd, port); }
    void get_LocalHost(XString& out) const { get(&OAuth2Settings::localHost, out); }
    void put_LocalHost(const XString& host) { putTrimmed(&OAuth2Settings::localHost, host); }
    int get_NonceLength() const { return value(&OAuth2Settings::nonceLength); }
    void put_NonceLength(int bytes);
    void get_RedirectAllowHtml(XString& out) const { get(&OAuth2Settings::redirectAllowHtml, out); }
    void put_RedirectAllowHtml(const XString& page) { putAsIs(&OAuth2Settings::redirectAllowHtml, page); }
    void get_RedirectDenyHtml(XString& out) const { get(&OAuth2Settings::redirectDenyHtml, out); }
    void put_RedirectDenyHtml(const XString& page) { putAsIs(&OAuth2Settings::redirectDenyHtml, page); }
    void get_Resource(XString& out) const { get(&OAuth2Settings::resource, out); }
    void put_Resource(const XString& resource) { putAsIs(&OAuth2Settings::resource, resource); }
    void get_ResponseMode(XString& out) const { get(&OAuth2Settings::responseMode, out); }
    void put_ResponseMode(const XString& mode) { putAsIs(&OAuth2Settings::responseMode, mode); }
    void get_ResponseType(XString& out) const { get(&OAuth2Settings::responseType, out); }
    void put_ResponseType(const XString& type) { putAsIs(&OAuth2Settings::responseType, type); }
    void get_Scope(XString& out) const { get(&OAuth2Settings::scope, out); }
    void put_Scope(const XString& scope) { putTrimmed(&OAuth2Settings::scope, scope); }
    void get_TokenEndpoint(XString& out) const { get(&OAuth2Settings::tokenEndpoint, out); }
    void put_TokenEndpoint(const XString& url) { putTrimmed(&OAuth2Settings::tokenEndpoint, url); }
    bool get_UseBasicAuth() const { return value(&OAuth2Settings::useBasicAuth); }
    void put_UseBasicAuth(bool use) { putValue(&OAuth2Settings::useBasicAuth, use); }

    // Tokens
    void get_AccessToken(XString& out) const { getToken(&OAuth2Tokens::accessToken, out); }
    void put_AccessToken(const XString& token) { putToken(&OAuth2Tokens::accessToken, token); }
    void get_AccessTokenResponse(XString& out) const { getToken(&OAuth2Tokens::response, out); }
    void get_RefreshToken(XString& out) const { getToken(&OAuth2Tokens::refreshToken, out); }
    void put_RefreshToken(const XString& token) { putToken(&OAuth2Tokens::refreshToken, token); }
    void get_TokenType(XString& out) const { getToken(&OAuth2Tokens::tokenType, out); }
    void put_TokenType(const XString& type) { putToken(&OAuth2Tokens::tokenType, type); }

    // The flow
    int get_AuthFlowState() const;
    void get_FailureInfo(XString& out) const;

    bool AddAuthQueryParam(const XString& name, const XString& value);
    bool AddTokenQueryParam(const XString& name, const XString& value);
    bool Cancel();
    bool GetRedirectRequestParam(const XString& name, XString& out);
    bool Monitor(ProgressEvent* progress);
    bool RefreshAccessToken(ProgressEvent* progress);
    bool SetRefreshHeader(const XString& name, const XString& value);
    bool StartAuth(XString& url);
    bool UseConnection(ClsSocket& socket);

private:
    template <class T>
    T value(T OAuth2Settings::*which) const {
        return m_settings.read([=](auto& all) { return all.*which; });
    }
    template <class T>
    void putValue(T OAuth2Settings::*which, T value) {
        m_settings.change([=](auto& all) { all.*which = value; });
    }
    void get(StringBuffer OAuth2Settings::*which, XString& out) const;
    void putAsIs(StringBuffer OAuth2Settings::*which, TextView text);
    void putTrimmed(StringBuffer OAuth2Settings::*which, TextView text);
    void getToken(StringBuffer OAuth2Tokens::*which, XString& out) const;
    void putToken(StringBuffer OAuth2Tokens::*which, TextView text);

    // What belongs to the sign-in that was begun last
    struct SignIn {
        Ref<OAuth2Flow> flow;
        OAuth2Tokens tokens;
        StringBuffer refreshFailure;  // why the last refresh brought no token
    };
    OAuth2Tokens& current(SignIn& signIn) const;  // with what the flow has brought meanwhile
    // In the tasks that have the former one, too.
    void replaceRefreshToken(const StringBuffer& former, const StringBuffer& token) const;
    Ref<OAuth2Flow> flow() const;
    OAuth2Connector connector() const;

    Guarded<OAuth2Settings> m_settings;
    mutable Guarded<SignIn> m_signIn;
    mutable Guarded<StringBuffer> m_refreshToken;  // that of m_signIn, or a task's own
    // The application's socket, and where this object has connected it to. Sign-ins that go on share it.
    struct Connection {
        struct Made {
            StringBuffer host;
            int port = 0;
            bool tls = false;
        };
        Ref<ClsSocket> socket;
        std::shared_ptr<Guarded<Made>> made = std::make_shared<Guarded<Made>>();

        bool connect(const UrlObject& endpoint, const SocketParams& io, LogBase& log) const;
    };
    Guarded<Connection> m_connection;
    TurnLine m_refreshing;
};

}  // namespace quarvel
