#include "http/api/OAuth1.h"

#include "bind/base.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsOAuth1::get_AuthorizationHeader>("AuthorizationHeader"),
    property<&ClsOAuth1::get_BaseString>("BaseString"),
    property<&ClsOAuth1::get_ConsumerKey, &ClsOAuth1::put_ConsumerKey>("ConsumerKey"),
    property<&ClsOAuth1::get_ConsumerSecret, &ClsOAuth1::put_ConsumerSecret>("ConsumerSecret"),
    property<&ClsOAuth1::get_EncodedSignature>("EncodedSignature"),
    property<&ClsOAuth1::get_GeneratedUrl>("GeneratedUrl"),
    secret(property<&ClsOAuth1::get_HmacKey>("HmacKey")),
    property<&ClsOAuth1::get_Nonce, &ClsOAuth1::put_Nonce>("Nonce"),
    property<&ClsOAuth1::get_OauthMethod, &ClsOAuth1::put_OauthMethod>("OauthMethod"),
    property<&ClsOAuth1::get_OauthUrl, &ClsOAuth1::put_OauthUrl>("OauthUrl"),
    property<&ClsOAuth1::get_OauthVersion, &ClsOAuth1::put_OauthVersion>("OauthVersion"),
    property<&ClsOAuth1::get_QueryString>("QueryString"),
    property<&ClsOAuth1::get_Realm, &ClsOAuth1::put_Realm>("Realm"),
    property<&ClsOAuth1::get_Signature>("Signature"),
    property<&ClsOAuth1::get_SignatureMethod, &ClsOAuth1::put_SignatureMethod>("SignatureMethod"),
    property<&ClsOAuth1::get_Timestamp, &ClsOAuth1::put_Timestamp>("Timestamp"),
    secret(property<&ClsOAuth1::get_Token, &ClsOAuth1::put_Token>("Token")),
    property<&ClsOAuth1::get_TokenSecret, &ClsOAuth1::put_TokenSecret>("TokenSecret"),
    uncommonOptions,
    method<&ClsOAuth1::AddParam>("AddParam"),
    method<&ClsOAuth1::GenNonce>("GenNonce"),
    method<&ClsOAuth1::GenTimestamp>("GenTimestamp"),
    method<&ClsOAuth1::Generate>("Generate"),
    method<&ClsOAuth1::RemoveParam>("RemoveParam"),
    method<&ClsOAuth1::SetRsaKey>("SetRsaKey"),
};

extern constinit const ClassBinding oAuth1Binding = classBinding<ClsOAuth1>("OAuth1", members);

}  // namespace quarvel
