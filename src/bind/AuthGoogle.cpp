#include "http/api/AuthGoogle.h"

#include "bind/binding.h"
#include "net/conn/api/Socket.h"
#include "pki/api/Pfx.h"

namespace quarvel {

static constexpr Member members[] = {
    secret(property<&ClsAuthGoogle::get_AccessToken, &ClsAuthGoogle::put_AccessToken>("AccessToken")),
    property<&ClsAuthGoogle::get_EmailAddress, &ClsAuthGoogle::put_EmailAddress>("EmailAddress"),
    property<&ClsAuthGoogle::get_ExpireNumSeconds, &ClsAuthGoogle::put_ExpireNumSeconds>("ExpireNumSeconds"),
    property<&ClsAuthGoogle::get_Iat, &ClsAuthGoogle::put_Iat>("Iat"),
    secret(property<&ClsAuthGoogle::get_JsonKey, &ClsAuthGoogle::put_JsonKey>("JsonKey")),
    property<&ClsAuthGoogle::get_NumSecondsRemaining>("NumSecondsRemaining"),
    property<&ClsAuthGoogle::get_Scope, &ClsAuthGoogle::put_Scope>("Scope"),
    property<&ClsAuthGoogle::get_SubEmailAddress, &ClsAuthGoogle::put_SubEmailAddress>("SubEmailAddress"),
    property<&ClsAuthGoogle::get_Valid>("Valid"),
    method<&ClsAuthGoogle::GetP12>("GetP12"),
    method<&ClsAuthGoogle::ObtainAccessToken>("ObtainAccessToken", withAsync),
    method<&ClsAuthGoogle::SetP12>("SetP12"),
};

extern constinit const ClassBinding authGoogleBinding =
    classBinding<ClsAuthGoogle>("AuthGoogle", members, withEvents | withTaskCaller);

}  // namespace quarvel
