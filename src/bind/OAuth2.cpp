#include "http/api/OAuth2.h"

#include "bind/base.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

// Signs a user in through his browser: StartAuth gives the URL to open, MonitorAsync ends when he is back, and then
// AccessToken is there. RefreshAccessToken gets the next one without him. Rest.SetAuthOAuth2 and Http.AuthToken send
// it.
static constexpr Member members[] = {
    // Empty until somebody has signed in, and after a refresh that the provider refused.
    secret(property<&ClsOAuth2::get_AccessToken, &ClsOAuth2::put_AccessToken>("AccessToken")),
    // All that the server said with the last token, as a rule JSON: "expires_in" is the seconds that it lasts.
    secret(property<&ClsOAuth2::get_AccessTokenResponse>("AccessTokenResponse")),
    // Where the provider sends the browser, when it is not this machine: a page of yours that sends it on to
    // ListenPort. Empty, as at first: "http://localhost:PORT/".
    property<&ClsOAuth2::get_AppCallbackUrl, &ClsOAuth2::put_AppCallbackUrl>("AppCallbackUrl"),
    // 0: nothing was begun. 1: waits for the browser. 2: gets the token. 3: done. 4: the user said no. 5: failed, see
    // FailureInfo.
    property<&ClsOAuth2::get_AuthFlowState>("AuthFlowState"),
    // The provider's URL for the browser.
    property<&ClsOAuth2::get_AuthorizationEndpoint, &ClsOAuth2::put_AuthorizationEndpoint>("AuthorizationEndpoint"),
    // As the provider has registered your program.
    property<&ClsOAuth2::get_ClientId, &ClsOAuth2::put_ClientId>("ClientId"),
    // As the provider gave it to you. Programs that run at their users' have none, and set CodeChallenge.
    property<&ClsOAuth2::get_ClientSecret, &ClsOAuth2::put_ClientSecret>("ClientSecret"),
    // Proves that who gets the token is who began (PKCE). Set it unless the provider refuses.
    property<&ClsOAuth2::get_CodeChallenge, &ClsOAuth2::put_CodeChallenge>("CodeChallenge"),
    // "S256" at first, or "plain", which proves little.
    property<&ClsOAuth2::get_CodeChallengeMethod, &ClsOAuth2::put_CodeChallengeMethod>("CodeChallengeMethod"),
    // Why there is no token: what the provider answered, to the browser or to RefreshAccessToken. A sign-in that worked
    // leaves notes here, too: AuthFlowState tells.
    property<&ClsOAuth2::get_FailureInfo>("FailureInfo"),
    // Sends a random number along, which comes back in an "id_token".
    property<&ClsOAuth2::get_IncludeNonce, &ClsOAuth2::put_IncludeNonce>("IncludeNonce"),
    // The port of this machine to which the browser comes back. 0, as at first: any that is free. Many providers want
    // to know it before.
    property<&ClsOAuth2::get_ListenPort, &ClsOAuth2::put_ListenPort>("ListenPort"),
    // With ListenPort as the first: takes the first free port of a range.
    property<&ClsOAuth2::get_ListenPortRangeEnd, &ClsOAuth2::put_ListenPortRangeEnd>("ListenPortRangeEnd"),
    // The name of this machine in the address to which the browser comes back. "localhost" at first; "127.0.0.1" for
    // providers that want it so.
    property<&ClsOAuth2::get_LocalHost, &ClsOAuth2::put_LocalHost>("LocalHost"),
    // Bytes.
    property<&ClsOAuth2::get_NonceLength, &ClsOAuth2::put_NonceLength>("NonceLength"),
    // The page that the user sees when he has agreed. Empty: a plain one.
    property<&ClsOAuth2::get_RedirectAllowHtml, &ClsOAuth2::put_RedirectAllowHtml>("RedirectAllowHtml"),
    // The page that the user sees when he has said no. Empty: a plain one.
    property<&ClsOAuth2::get_RedirectDenyHtml, &ClsOAuth2::put_RedirectDenyHtml>("RedirectDenyHtml"),
    // For RefreshAccessToken. Keep it, enciphered, for the next start of your program, and look after each refresh
    // whether there is a new one. Providers give one only when asked, often by Scope "offline_access".
    secret(property<&ClsOAuth2::get_RefreshToken, &ClsOAuth2::put_RefreshToken>("RefreshToken")),
    // What the token is for, where the provider wants to know.
    property<&ClsOAuth2::get_Resource, &ClsOAuth2::put_Resource>("Resource"),
    // Empty, "query" or "form_post".
    property<&ClsOAuth2::get_ResponseMode, &ClsOAuth2::put_ResponseMode>("ResponseMode"),
    // "code" at first.
    property<&ClsOAuth2::get_ResponseType, &ClsOAuth2::put_ResponseType>("ResponseType"),
    // What the token allows, with blanks between, as the provider names it.
    property<&ClsOAuth2::get_Scope, &ClsOAuth2::put_Scope>("Scope"),
    // The provider's URL for tokens.
    property<&ClsOAuth2::get_TokenEndpoint, &ClsOAuth2::put_TokenEndpoint>("TokenEndpoint"),
    // As a rule "Bearer".
    property<&ClsOAuth2::get_TokenType, &ClsOAuth2::put_TokenType>("TokenType"),
    uncommonOptions,
    // Sends ClientId and ClientSecret as a login, for providers that want it so.
    property<&ClsOAuth2::get_UseBasicAuth, &ClsOAuth2::put_UseBasicAuth>("UseBasicAuth"),
    // A further parameter for AuthorizationEndpoint.
    method<&ClsOAuth2::AddAuthQueryParam>("AddAuthQueryParam"),
    // A further parameter for TokenEndpoint.
    method<&ClsOAuth2::AddTokenQueryParam>("AddTokenQueryParam"),
    // Waits for the browser no more.
    method<&ClsOAuth2::Cancel>("Cancel"),
    // What the browser brought when it came back, by name. null: there is no such parameter.
    method<&ClsOAuth2::GetRedirectRequestParam>("GetRedirectRequestParam"),
    // Waits until the user has signed in, or until it is clear that he won't, and is true in both cases: AuthFlowState
    // tells. Nothing but Cancel ends the wait for a user who never comes. Without Async the program stands still
    // meanwhile.
    method<&ClsOAuth2::Monitor>("Monitor", withAsync),
    // Needs TokenEndpoint, ClientId, RefreshToken and, as a rule, ClientSecret. False: FailureInfo says why, and with
    // "invalid_grant" in it the user has to sign in again. An empty "scope" goes along, which a few providers refuse:
    // UncommonOptions = "OAUTH2_REFRESH_NO_SCOPE" leaves it out.
    method<&ClsOAuth2::RefreshAccessToken>("RefreshAccessToken", withAsync),
    // A header field for RefreshAccessToken. An empty value removes it.
    method<&ClsOAuth2::SetRefreshHeader>("SetRefreshHeader", withAsync),
    sleepMs,
    // Gives the URL for the user's browser, and listens for its return. One that was begun before ends.
    method<&ClsOAuth2::StartAuth>("StartAuth"),
    // Gets tokens over a Socket of yours, with its settings for proxies and TLS.
    method<&ClsOAuth2::UseConnection>("UseConnection"),
};

extern constinit const ClassBinding oAuth2Binding =
    classBinding<ClsOAuth2>("OAuth2", members, withEvents | withTaskCaller);

}  // namespace quarvel
