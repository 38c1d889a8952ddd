#include "http/api/AuthAzureAD.h"

#include "bind/binding.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

// Gets access tokens of Azure AD for a program that has no user: set the four texts, then ObtainAccessToken.
// Rest.SetAuthAzureAD sends them.
static constexpr Member members[] = {
    secret(property<&ClsAuthAzureAD::get_AccessToken, &ClsAuthAzureAD::put_AccessToken>("AccessToken")),
    property<&ClsAuthAzureAD::get_ClientId, &ClsAuthAzureAD::put_ClientId>("ClientId"),
    property<&ClsAuthAzureAD::get_ClientSecret, &ClsAuthAzureAD::put_ClientSecret>("ClientSecret"),
    // 0: get a new one.
    property<&ClsAuthAzureAD::get_NumSecondsRemaining>("NumSecondsRemaining"),
    // What the token is for: "https://graph.microsoft.com", say.
    property<&ClsAuthAzureAD::get_Resource, &ClsAuthAzureAD::put_Resource>("Resource"),
    // Of the directory, or its domain.
    property<&ClsAuthAzureAD::get_TenantId, &ClsAuthAzureAD::put_TenantId>("TenantId"),
    // Whether ObtainAccessToken has brought one. It may have expired since.
    property<&ClsAuthAzureAD::get_Valid>("Valid"),
    // connection is a Socket that is connected with TLS to login.microsoftonline.com, port 443.
    method<&ClsAuthAzureAD::ObtainAccessToken>("ObtainAccessToken", withAsync),
};

extern constinit const ClassBinding authAzureADBinding =
    classBinding<ClsAuthAzureAD>("AuthAzureAD", members, withEvents | withTaskCaller);

}  // namespace quarvel
