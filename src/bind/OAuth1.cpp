#include "http/api/OAuth1.h"

#include "bind/base.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// Signs requests by OAuth 1.0a. Rest.SetAuthOAuth1 does all of it with ConsumerKey, ConsumerSecret, Token and
// TokenSecret. To send requests yourself, set OauthMethod and OauthUrl, too, call GenTimestamp, GenNonce and Generate,
// and send AuthorizationHeader.
static constexpr Member members[] = {
    // What Generate has made: the value of the field "Authorization".
    secret(property<&ClsOAuth1::get_AuthorizationHeader>("AuthorizationHeader")),
    // What was signed, for a look when a server disagrees.
    secret(property<&ClsOAuth1::get_BaseString>("BaseString")),
    property<&ClsOAuth1::get_ConsumerKey, &ClsOAuth1::put_ConsumerKey>("ConsumerKey"),
    property<&ClsOAuth1::get_ConsumerSecret, &ClsOAuth1::put_ConsumerSecret>("ConsumerSecret"),
    // Signature, percent-encoded.
    property<&ClsOAuth1::get_EncodedSignature>("EncodedSignature"),
    // What Generate has made, for who sends no header: the URL with all parameters but the signature. Put
    // "&oauth_signature=" and EncodedSignature behind it.
    secret(property<&ClsOAuth1::get_GeneratedUrl>("GeneratedUrl")),
    // What was signed with.
    secret(property<&ClsOAuth1::get_HmacKey>("HmacKey")),
    // A text that no other request has had. GenNonce makes one.
    property<&ClsOAuth1::get_Nonce, &ClsOAuth1::put_Nonce>("Nonce"),
    // "GET" at first.
    property<&ClsOAuth1::get_OauthMethod, &ClsOAuth1::put_OauthMethod>("OauthMethod"),
    // Of the request, without its query, whose parameters AddParam takes.
    property<&ClsOAuth1::get_OauthUrl, &ClsOAuth1::put_OauthUrl>("OauthUrl"),
    // "1.0" at first.
    property<&ClsOAuth1::get_OauthVersion, &ClsOAuth1::put_OauthVersion>("OauthVersion"),
    // The parameters as they were signed.
    secret(property<&ClsOAuth1::get_QueryString>("QueryString")),
    property<&ClsOAuth1::get_Realm, &ClsOAuth1::put_Realm>("Realm"),
    property<&ClsOAuth1::get_Signature>("Signature"),
    // "HMAC-SHA1" at first, "HMAC-SHA256", "RSA-SHA1" or "RSA-SHA2", the last two after SetRsaKey.
    property<&ClsOAuth1::get_SignatureMethod, &ClsOAuth1::put_SignatureMethod>("SignatureMethod"),
    // Seconds since 1970. GenTimestamp sets it.
    property<&ClsOAuth1::get_Timestamp, &ClsOAuth1::put_Timestamp>("Timestamp"),
    // Of the user, from the service. Empty for the first steps of a sign-in.
    secret(property<&ClsOAuth1::get_Token, &ClsOAuth1::put_Token>("Token")),
    property<&ClsOAuth1::get_TokenSecret, &ClsOAuth1::put_TokenSecret>("TokenSecret"),
    uncommonOptions,
    // A parameter of the request, from its URL or its form, or one of OAuth's such as "oauth_callback" and
    // "oauth_verifier".
    method<&ClsOAuth1::AddParam>("AddParam"),
    // Sets Nonce to so many random bytes, in hex.
    method<&ClsOAuth1::GenNonce>("GenNonce"),
    // Sets Timestamp to now.
    method<&ClsOAuth1::GenTimestamp>("GenTimestamp"),
    // Signs, with all that is set.
    method<&ClsOAuth1::Generate>("Generate"),
    // False: there is no such parameter.
    method<&ClsOAuth1::RemoveParam>("RemoveParam"),
    // For the methods that begin with "RSA".
    method<&ClsOAuth1::SetRsaKey>("SetRsaKey"),
};

extern constinit const ClassBinding oAuth1Binding = classBinding<ClsOAuth1>("OAuth1", members);

}  // namespace quarvel
