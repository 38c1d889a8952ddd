#include "http/api/AuthGoogle.h"

#include "bind/binding.h"
#include "net/conn/api/Socket.h"
#include "pki/api/Pfx.h"

namespace quarvel {

// Gets access tokens of Google for a service account: set JsonKey and Scope, then ObtainAccessToken. Rest.SetAuthGoogle
// sends them.
static constexpr Member members[] = {
    secret(property<&ClsAuthGoogle::get_AccessToken, &ClsAuthGoogle::put_AccessToken>("AccessToken")),
    // Of the account, for SetP12. JsonKey has it.
    property<&ClsAuthGoogle::get_EmailAddress, &ClsAuthGoogle::put_EmailAddress>("EmailAddress"),
    // How long a token is to last. 3,600 at most, and at first.
    property<&ClsAuthGoogle::get_ExpireNumSeconds, &ClsAuthGoogle::put_ExpireNumSeconds>("ExpireNumSeconds"),
    // From when it is to hold, in seconds since 1970. 0, as at first: now.
    property<&ClsAuthGoogle::get_Iat, &ClsAuthGoogle::put_Iat>("Iat"),
    // The text of the key file that Google gave you, not its path.
    secret(property<&ClsAuthGoogle::get_JsonKey, &ClsAuthGoogle::put_JsonKey>("JsonKey")),
    // 0: get a new one.
    property<&ClsAuthGoogle::get_NumSecondsRemaining>("NumSecondsRemaining"),
    // What the token allows: URLs with blanks between.
    property<&ClsAuthGoogle::get_Scope, &ClsAuthGoogle::put_Scope>("Scope"),
    // The user for whom the account acts, where he has allowed it. Empty: none.
    property<&ClsAuthGoogle::get_SubEmailAddress, &ClsAuthGoogle::put_SubEmailAddress>("SubEmailAddress"),
    // Whether ObtainAccessToken has brought one. It may have expired since.
    property<&ClsAuthGoogle::get_Valid>("Valid"),
    // null: none was set.
    method<&ClsAuthGoogle::GetP12>("GetP12"),
    // connection is a Socket that is connected with TLS to www.googleapis.com, port 443.
    method<&ClsAuthGoogle::ObtainAccessToken>("ObtainAccessToken", withAsync),
    // The account's key, where it is a PFX file and not JsonKey.
    method<&ClsAuthGoogle::SetP12>("SetP12"),
};

extern constinit const ClassBinding authGoogleBinding =
    classBinding<ClsAuthGoogle>("AuthGoogle", members, withEvents | withTaskCaller);

}  // namespace quarvel
