#include "bind/binding.h"
#include "http/api/AuthAzure.h"

namespace quarvel {

// Makes shared access signatures for Azure: tokens that open one resource for a while. Name in StringToSign what is
// signed, give each its value by SetTokenParam or SetNonTokenParam, then GenerateToken.
static constexpr Member members[] = {
    // Of the account, in base64.
    secret(property<&ClsAuthAzureSAS::get_AccessKey, &ClsAuthAzureSAS::put_AccessKey>("AccessKey")),
    // Names separated by commas, in the order in which the service wants their values signed. What has no value is an
    // empty line.
    property<&ClsAuthAzureSAS::get_StringToSign, &ClsAuthAzureSAS::put_StringToSign>("StringToSign"),
    // Forgets the values.
    method<&ClsAuthAzureSAS::Clear>("Clear"),
    // Goes behind the "?" of the resource's URL.
    method<&ClsAuthAzureSAS::GenerateToken>("GenerateToken"),
    // A value that is signed and does not stand in the token.
    method<&ClsAuthAzureSAS::SetNonTokenParam>("SetNonTokenParam"),
    // A value that is signed, and stands in the token by tokenName: ('signedExpiry', 'se', '2026-12-31T00:00:00Z').
    method<&ClsAuthAzureSAS::SetTokenParam>("SetTokenParam"),
};

extern constinit const ClassBinding authAzureSASBinding = classBinding<ClsAuthAzureSAS>("AuthAzureSAS", members);

}  // namespace quarvel
