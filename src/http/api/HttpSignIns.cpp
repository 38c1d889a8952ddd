// Http signs in to services.

#include "api/Hashtable.h"
#include "api/SecureString.h"
#include "crypto/pk/Jose.h"
#include "http/api/HttpCall.h"
#include "http/engine/SharePointAuth.h"
#include "json/api/JsonObject.h"
#include "net/names/ServiceHosts.h"
#include "pki/api/Cert.h"
#include "platform/Clock.h"

namespace quarvel {
namespace {

// A service account at Google: who asks for what.
struct ServiceClaims {
    StringBuffer issuer, scope, audience, subject;

    bool check(LogBase& log) {
        if (issuer.isEmpty()) log.LogError("Missing iss param");
        if (scope.isEmpty()) log.LogError("Missing scope param");
        if (issuer.isEmpty() || scope.isEmpty()) return fail(log, "Missing required params");
        if (audience.isEmpty()) serviceUrl(ServiceHost::googleAccounts, "/o/oauth2/token", audience);
        for (auto [tag, value] : {std::pair{"iss", &issuer}, {"scope", &scope}, {"sub", &subject}, {"aud", &audience}})
            log.LogDataSb(tag, *value);
        return true;
    }

    // The claims as a token that the certificate's key has signed.
    bool sign(int seconds, const Certificate& certificate, StringBuffer& assertion, LogBase& log) const {
        const auto claims = makeRef<ClsJsonObject>();
        const int64_t now = platform::unixTimeMs() / 1000;
        StringBuffer text;
        claims->updateString("iss", issuer, log);
        claims->updateString("scope", scope, log);
        claims->updateString("aud", audience, log);
        if (!subject.isEmpty()) claims->updateString("sub", subject, log);
        claims->updateNumber("exp", std::to_string(now + seconds), log);
        claims->updateNumber("iat", std::to_string(now), log);
        claims->emitToSb(text, log);
        log.LogDataSb("jwtClaimSet", text);
        _qvPublicKey key;
        if (!certificate.copyPrivateKeyTo(key, log)) return false;
        const std::span<const uint8_t> payload(reinterpret_cast<const uint8_t*>(text.getString()), text.getSize());
        return createJws("{\"alg\":\"RS256\",\"typ\":\"JWT\"}", payload, {.key = &key}, assertion, log) ||
               fail(log, "Failed to sign string.");
    }
};

// The text in quotes that follows the name, wherever it stands.
bool findAccessToken(TextView body, XString& out, LogBase& log) {
    constexpr std::string_view name = "\"access_token\"";
    const std::string_view text = body;
    const size_t at = text.find(name);
    if (at == text.npos) return fail(log, "access_token not found.");
    const size_t quote = text.find('"', at + name.size());
    if (quote == text.npos) return false;
    out.setFromUtf8(text.substr(quote + 1, text.find('"', quote + 1) - quote - 1));
    out.trim2();
    return !out.isEmpty();
}

}  // namespace

bool ClsHttp::Call::fetchAccessToken(TextView url, TextView assertion, XString& out) {
    forgetSecrets();
    if (!setExactUrl(url)) return false;
    _qvHttpRequest request;
    setTarget("POST", request);
    request.setHeaderField("Content-Type", "application/x-www-form-urlencoded", false, log());
    request.addParam("grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer");
    request.addParam("assertion", assertion);
    const auto response = sendForResponse(request);
    if (!response) return false;
    StringBuffer body;
    body.setSecure(true);
    response->appendBodyUtf8(body, log());
    if (findAccessToken(body, out, log())) return true;
    if (log().isVerbose()) log().LogDataSb("responseBody", body);
    return false;
}

bool ClsHttp::G_SvcOauthAccessToken2(ClsHashtable& params, int seconds, ClsCert& cert, XString& out,
                                     ProgressEvent* progress) {
    Call call(*this, "G_SvcOauthAccessToken2", progress);
    ServiceClaims claims;
    {
        CritSecExitor lock(params);
        params.lookupStr("iss", claims.issuer);
        params.lookupStr("scope", claims.scope);
        params.lookupStr("sub", claims.subject);
        params.lookupStr("aud", claims.audience);
    }
    StringBuffer assertion;
    const Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) call.log().LogError("No certificate has been loaded.");
    return call.finish(claims.check(call.log()) && certificate &&
                       claims.sign(seconds, *certificate, assertion, call.log()) &&
                       call.fetchAccessToken(claims.audience, assertion, out));
}

bool ClsHttp::G_SvcOauthAccessToken(const XString& iss, const XString& scope, const XString& sub, int seconds,
                                    ClsCert& cert, XString& out, ProgressEvent* progress) {
    const auto claims = makeRef<ClsHashtable>();
    claims->addStr("iss", iss);
    claims->addStr("scope", scope);
    claims->addStr("sub", sub);
    return G_SvcOauthAccessToken2(*claims, seconds, cert, out, progress);
}

bool ClsHttp::SharePointOnlineAuth(const XString& siteUrl, const XString& user, ClsSecureString& password,
                                   ClsJsonObject&, ProgressEvent* progress) {
    Call call(*this, "SharePointOnlineAuth", progress);
    XBurnAfterUsing secret;
    password.getSecureString(secret, call.log());
    SharePointAuth auth;
    const bool success =
        auth.sharepointAuth(siteUrl, {user, secret}, m_client, call.options, call.settings, call.io, call.log());
    // The cookie that it brought is for later requests.
    m_options.change([&](HttpControl& own) {
        own.saveCookies = call.options.saveCookies;
        own.sendCookies = call.options.sendCookies;
        own.cookieDir = call.options.cookieDir;
    });
    return call.finish(success);
}

}  // namespace quarvel
