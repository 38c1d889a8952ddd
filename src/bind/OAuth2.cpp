#include "http/api/OAuth2.h"

#include "bind/base.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

static constexpr Member members[] = {
    secret(property<&ClsOAuth2::get_AccessToken, &ClsOAuth2::put_AccessToken>("AccessToken")),
    secret(property<&ClsOAuth2::get_AccessTokenResponse>("AccessTokenResponse")),
    property<&ClsOAuth2::get_AppCallbackUrl, &ClsOAuth2::put_AppCallbackUrl>("AppCallbackUrl"),
    property<&ClsOAuth2::get_AuthFlowState>("AuthFlowState"),
    property<&ClsOAuth2::get_AuthorizationEndpoint, &ClsOAuth2::put_AuthorizationEndpoint>("AuthorizationEndpoint"),
    property<&ClsOAuth2::get_ClientId, &ClsOAuth2::put_ClientId>("ClientId"),
    property<&ClsOAuth2::get_ClientSecret, &ClsOAuth2::put_ClientSecret>("ClientSecret"),
    property<&ClsOAuth2::get_CodeChallenge, &ClsOAuth2::put_CodeChallenge>("CodeChallenge"),
    property<&ClsOAuth2::get_CodeChallengeMethod, &ClsOAuth2::put_CodeChallengeMethod>("CodeChallengeMethod"),
    property<&ClsOAuth2::get_FailureInfo>("FailureInfo"),
    property<&ClsOAuth2::get_IncludeNonce, &ClsOAuth2::put_IncludeNonce>("IncludeNonce"),
    property<&ClsOAuth2::get_ListenPort, &ClsOAuth2::put_ListenPort>("ListenPort"),
    property<&ClsOAuth2::get_ListenPortRangeEnd, &ClsOAuth2::put_ListenPortRangeEnd>("ListenPortRangeEnd"),
    property<&ClsOAuth2::get_LocalHost, &ClsOAuth2::put_LocalHost>("LocalHost"),
    property<&ClsOAuth2::get_NonceLength, &ClsOAuth2::put_NonceLength>("NonceLength"),
    property<&ClsOAuth2::get_RedirectAllowHtml, &ClsOAuth2::put_RedirectAllowHtml>("RedirectAllowHtml"),
    property<&ClsOAuth2::get_RedirectDenyHtml, &ClsOAuth2::put_RedirectDenyHtml>("RedirectDenyHtml"),
    secret(property<&ClsOAuth2::get_RefreshToken, &ClsOAuth2::put_RefreshToken>("RefreshToken")),
    property<&ClsOAuth2::get_Resource, &ClsOAuth2::put_Resource>("Resource"),
    property<&ClsOAuth2::get_ResponseMode, &ClsOAuth2::put_ResponseMode>("ResponseMode"),
    property<&ClsOAuth2::get_ResponseType, &ClsOAuth2::put_ResponseType>("ResponseType"),
    property<&ClsOAuth2::get_Scope, &ClsOAuth2::put_Scope>("Scope"),
    property<&ClsOAuth2::get_TokenEndpoint, &ClsOAuth2::put_TokenEndpoint>("TokenEndpoint"),
    property<&ClsOAuth2::get_TokenType, &ClsOAuth2::put_TokenType>("TokenType"),
    uncommonOptions,
    property<&ClsOAuth2::get_UseBasicAuth, &ClsOAuth2::put_UseBasicAuth>("UseBasicAuth"),
    method<&ClsOAuth2::AddAuthQueryParam>("AddAuthQueryParam"),
    method<&ClsOAuth2::AddTokenQueryParam>("AddTokenQueryParam"),
    method<&ClsOAuth2::Cancel>("Cancel"),
    method<&ClsOAuth2::GetRedirectRequestParam>("GetRedirectRequestParam"),
    method<&ClsOAuth2::Monitor>("Monitor", withAsync),
    method<&ClsOAuth2::RefreshAccessToken>("RefreshAccessToken", withAsync),
    method<&ClsOAuth2::SetRefreshHeader>("SetRefreshHeader", withAsync),
    method<&ClsOAuth2::SleepMs>("SleepMs"),
    method<&ClsOAuth2::StartAuth>("StartAuth"),
    method<&ClsOAuth2::UseConnection>("UseConnection"),
};

extern constinit const ClassBinding oAuth2Binding =
    classBinding<ClsOAuth2>("OAuth2", members, withEvents | withTaskCaller);

}  // namespace quarvel
