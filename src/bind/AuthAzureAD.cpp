#include "http/api/AuthAzureAD.h"

#include "bind/binding.h"
#include "net/conn/api/Socket.h"

namespace quarvel {

static constexpr Member members[] = {
    secret(property<&ClsAuthAzureAD::get_AccessToken, &ClsAuthAzureAD::put_AccessToken>("AccessToken")),
    property<&ClsAuthAzureAD::get_ClientId, &ClsAuthAzureAD::put_ClientId>("ClientId"),
    property<&ClsAuthAzureAD::get_ClientSecret, &ClsAuthAzureAD::put_ClientSecret>("ClientSecret"),
    property<&ClsAuthAzureAD::get_NumSecondsRemaining>("NumSecondsRemaining"),
    property<&ClsAuthAzureAD::get_Resource, &ClsAuthAzureAD::put_Resource>("Resource"),
    property<&ClsAuthAzureAD::get_TenantId, &ClsAuthAzureAD::put_TenantId>("TenantId"),
    property<&ClsAuthAzureAD::get_Valid>("Valid"),
    method<&ClsAuthAzureAD::ObtainAccessToken>("ObtainAccessToken", withAsync),
};

extern constinit const ClassBinding authAzureADBinding =
    classBinding<ClsAuthAzureAD>("AuthAzureAD", members, withEvents | withTaskCaller);

}  // namespace quarvel
