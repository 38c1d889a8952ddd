// Http signs in to services.

#include "api/Hashtable.h"
#include "api/SecureString.h"
#include "http/api/HttpCall.h"
#include "http/auth/ServiceTokens.h"
#include "http/engine/SharePointAuth.h"
#include "net/names/ServiceHosts.h"
#include "pki/api/Cert.h"

namespace quarvel {
namespace {

bool completeClaims(ServiceClaims& claims, LogBase& log) {
    if (claims.issuer.isEmpty()) log.LogError("Missing iss param");
    if (claims.scope.isEmpty()) log.LogError("Missing scope param");
    if (claims.issuer.isEmpty() || claims.scope.isEmpty()) return fail(log, "Missing required params");
    if (claims.audience.isEmpty()) serviceUrl(ServiceHost::googleAccounts, "/o/oauth2/token", claims.audience);
    for (auto [tag, value] : {std::pair{"iss", &claims.issuer},
                              {"scope", &claims.scope},
                              {"sub", &claims.subject},
                              {"aud", &claims.audience}})
        log.LogDataSb(tag, *value);
    return true;
}

bool signClaims(const ServiceClaims& claims, ClsCert& cert, StringBuffer& assertion, LogBase& log) {
    const Ref<Certificate> certificate = cert.getCertPtr();
    _qvPublicKey key;
    if (!certificate) return fail(log, "No certificate has been loaded.");
    return certificate->copyPrivateKeyTo(key, log) && claims.sign(key, assertion, log);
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
    StringBuffer body, token;
    body.setSecure(true);
    token.setSecure(true);
    response->appendBodyUtf8(body, log());
    const bool found = findAccessToken(body, token, log());
    token.trim();
    if (found && !token.isEmpty()) return out.setFromUtf8(token);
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
    claims.seconds = seconds;
    StringBuffer assertion;
    return call.finish(completeClaims(claims, call.log()) && signClaims(claims, cert, assertion, call.log()) &&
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
