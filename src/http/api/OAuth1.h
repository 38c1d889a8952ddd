#pragma once

#include "core/ClsBase.h"
#include "http/engine/OAuth1Params.h"

namespace quarvel {

class ClsPrivateKey;

// Signs requests by OAuth 1.0a (RFC 5849): for a program that sends them itself, or for Rest, which sets the request's
// method, URL and parameters, the time and the nonce by itself.
class ClsOAuth1 final : public ClsBase {
public:
    ClsOAuth1();

    // For other classes: what the function does with the parameters, nobody disturbs.
    template <class Use>
    auto use(Use use) {
        return m_params.change(use);
    }

    void get_AuthorizationHeader(XString& out) const { get(&OAuth1Params::authorizationParams, out); }
    void get_BaseString(XString& out) const { get(&OAuth1Params::baseString, out); }
    void get_ConsumerKey(XString& out) const { get(&OAuth1Params::consumerKey, out); }
    void put_ConsumerKey(const XString& key) { set(&OAuth1Params::consumerKey, key); }
    void get_ConsumerSecret(XString& out) const { get(&OAuth1Params::consumerSecret, out); }
    void put_ConsumerSecret(const XBurnAfterUsing& secret) { set(&OAuth1Params::consumerSecret, secret); }
    void get_EncodedSignature(XString& out) const { get(&OAuth1Params::encodedSignature, out); }
    void get_GeneratedUrl(XString& out) const { get(&OAuth1Params::generatedUrl, out); }
    void get_HmacKey(XString& out) const { get(&OAuth1Params::hmacKey, out); }
    void get_Nonce(XString& out) const { get(&OAuth1Params::nonce, out); }
    void put_Nonce(const XString& nonce) { set(&OAuth1Params::nonce, nonce); }
    void get_OauthMethod(XString& out) const { get(&OAuth1Params::method, out); }
    void put_OauthMethod(const XString& method) { set(&OAuth1Params::method, method); }
    void get_OauthUrl(XString& out) const { get(&OAuth1Params::url, out); }
    void put_OauthUrl(const XString& url) { set(&OAuth1Params::url, url); }
    void get_OauthVersion(XString& out) const { get(&OAuth1Params::version, out); }
    void put_OauthVersion(const XString& version) { set(&OAuth1Params::version, version); }
    void get_QueryString(XString& out) const { get(&OAuth1Params::normalizedParams, out); }
    void get_Realm(XString& out) const { get(&OAuth1Params::realm, out); }
    void put_Realm(const XString& realm) { set(&OAuth1Params::realm, realm); }
    void get_Signature(XString& out) const { get(&OAuth1Params::signature, out); }
    void get_SignatureMethod(XString& out) const { get(&OAuth1Params::signatureMethod, out); }
    void put_SignatureMethod(const XString& method) { set(&OAuth1Params::signatureMethod, method); }
    void get_Timestamp(XString& out) const { get(&OAuth1Params::timestamp, out); }
    void put_Timestamp(const XString& seconds) { set(&OAuth1Params::timestamp, seconds); }
    void get_Token(XString& out) const { get(&OAuth1Params::token, out); }
    void put_Token(const XString& token) { set(&OAuth1Params::token, token); }
    void get_TokenSecret(XString& out) const { get(&OAuth1Params::tokenSecret, out); }
    void put_TokenSecret(const XBurnAfterUsing& secret) { set(&OAuth1Params::tokenSecret, secret); }

    bool AddParam(const XString& name, const XString& value);
    bool GenNonce(int numBytes);
    bool GenTimestamp();
    bool Generate();
    bool RemoveParam(const XString& name);
    bool SetRsaKey(ClsPrivateKey& key);

private:
    void get(StringBuffer OAuth1Params::*which, XString& out) const {
        m_params.read([&](auto& all) {
            out.setSecure((all.*which).isSecure());
            out.setFromUtf8(all.*which);
        });
    }
    void set(StringBuffer OAuth1Params::*which, TextView value) {
        m_params.change([&](auto& all) { (all.*which).setString(value); });
    }

    Guarded<OAuth1Params> m_params;
};

}  // namespace quarvel
