#include "http/engine/SharePointAuth.h"

#include "core/LogBase.h"
#include "http/engine/HeaderLog.h"
#include "http/engine/HttpRequestModel.h"
#include "json/api/JsonObject.h"
#include "net/names/ServiceHosts.h"
#include "text/CharsetNames.h"
#include "text/UrlObject.h"
#include "xml/api/Xml.h"

namespace quarvel {
namespace {

bool hasStatus(int status, const HttpResult& result, const DataBuffer& body, LogBase& log) {
    if (result.status() == status) return true;
    {
        LogContextExitor context(log, "httpResponse");
        StringBuffer header;
        result.response.getFullHeaderText(header, codepage::utf8, log);
        log.LogDataLong("responseStatusCode", result.status());
        logHttpHeader("responseHeader", header, log);
        log.LogDataMax("responseBody", body.text(), 4096);
    }
    return fail(log, "Expected " + std::to_string(status) + " response status code.");
}

// The request for a token (WS-Trust in SOAP 1.2)
void buildEnvelope(TextView tokenUrl, TextView siteUrl, const SharePointAuth::User& user, StringBuffer& out,
                   LogBase& log) {
    const std::string soap = "http://www.w3.org/2003/05/soap-envelope",
                      addressing = "http://www.w3.org/2005/08/addressing",
                      security = "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-",
                      trust = "http://schemas.xmlsoap.org/ws/2005/02/trust";
    auto envelope = ClsXml::createNewCls();
    envelope->setTagUtf8("s:Envelope");
    envelope->addAttributeUtf8("xmlns:s", soap);
    envelope->addAttributeUtf8("xmlns:a", addressing);
    envelope->addAttributeUtf8("xmlns:u", security + "utility-1.0.xsd");

    auto header = envelope->newChildUtf8("s:Header", "");
    header->newChildUtf8("a:Action", trust + "/RST/Issue")->addAttributeUtf8("s:mustUnderstand", "1");
    header->newChildUtf8("a:ReplyTo", "")->newChildUtf8("a:Address", addressing + "/anonymous");
    header->newChildUtf8("a:To", tokenUrl)->addAttributeUtf8("s:mustUnderstand", "1");
    auto login = header->newChildUtf8("o:Security", "");
    login->addAttributeUtf8("s:mustUnderstand", "1");
    login->addAttributeUtf8("xmlns:o", security + "secext-1.0.xsd");
    auto token = login->newChildUtf8("o:UsernameToken", "");
    token->newChildUtf8("o:Username", user.name);
    token->newChildUtf8("o:Password", user.password);

    auto request = envelope->newChildUtf8("s:Body", "")->newChildUtf8("t:RequestSecurityToken", "");
    request->addAttributeUtf8("xmlns:t", trust);
    auto appliesTo = request->newChildUtf8("wsp:AppliesTo", "");
    appliesTo->addAttributeUtf8("xmlns:wsp", "http://schemas.xmlsoap.org/ws/2004/09/policy");
    appliesTo->newChildUtf8("a:EndpointReference", "")->newChildUtf8("a:Address", siteUrl);
    request->newChildUtf8("t:KeyType", "http://schemas.xmlsoap.org/ws/2005/05/identity/NoProofKey");
    request->newChildUtf8("t:RequestType", trust + "/Issue");
    request->newChildUtf8("t:TokenType", "urn:oasis:names:tc:SAML:1.0:assertion");
    envelope->emitXmlSb(true, out, log);
}

}  // namespace

bool SharePointAuth::sharepointAuth(TextView siteUrl, const User& user, HttpClient& client, HttpControl& options,
                                    const ConnectionSettings& settings, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sharepointAuth");
    log.LogData("siteUrl", QuarvelUrl::forLog(siteUrl));
    log.LogData("username", user.name);
    XString sessionLog;
    client.getSessionLogFilename(sessionLog);
    m_client.setSessionLogFilename(sessionLog);
    m_options.cookieDir.setString("memory");
    m_options.followRedirects = false;  // the password is for nobody else
    m_token.setSecure(true);

    const Call call{settings, io, log};
    if (!getWwwAuthenticateEndpoint(siteUrl, call) || !getUserRealm(user.name, call) ||
        !getBinarySecurityToken(siteUrl, user, call))
        return false;
    options.saveCookies = options.sendCookies = true;
    options.cookieDir.trim();
    if (options.cookieDir.isEmpty()) options.cookieDir.setString("memory");
    return getSpOidCrlCookie(siteUrl, client, options, call);
}

bool SharePointAuth::getWwwAuthenticateEndpoint(TextView siteUrl, const Call& call) {
    LogContextExitor context(call.log, "getWwwAuthenticateEndpoint");
    HttpControl options;
    HttpResult result;
    DataBuffer body;
    options.defaultHeaders.replaceMimeFieldUtf8("X-IDCRL_ACCEPTED", "t", call.log);
    if (!m_client.quickRequest("GET", siteUrl, body, result, options, call.settings, call.io, call.log) ||
        !hasStatus(401, result, body, call.log))
        return false;
    StringBuffer challenge;
    if (!result.response.getField("WWW-Authenticate", challenge))
        return fail(call.log, "Expected a WWW-Authenticate header.");
    call.log.LogDataSb("WWW_Authenticate", challenge);
    const size_t start = challenge.view().find("EndPoint=\""), value = start + 10;
    const size_t end = start == std::string_view::npos ? start : challenge.view().find('"', value);
    if (end == std::string_view::npos) return fail(call.log, "Expected an EndPoint in the WWW-Authenticate header.");
    m_endpoint.setString(challenge.view().substr(value, end - value));
    call.log.LogDataSb("wwwAuthEndpoint", m_endpoint);
    // Behind the site's name anything else could lead to another host.
    return m_endpoint.beginsWith("/") || fail(call.log, "The EndPoint is no path of the site.");
}

bool SharePointAuth::post(TextView url, TextView type, TextView text, DataBuffer& answer, const Call& call) {
    UrlObject target;
    if (!target.urlObject_loadUrl(url, call.log)) return false;
    _qvHttpRequest request;
    StringBuffer path;
    target.getPathWithQuery(path);
    request.setRequestVerb("POST");
    request.setPath(path);
    request.contentType.setString(type);
    request.data.body.setSecure(true);
    request.setBodyBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    HttpResult result;
    return m_client.fullRequest({target.host, target.port, target.tls, target.ipv6}, request, answer, result, m_options,
                                call.settings, call.io, call.log) &&
           hasStatus(200, result, answer, call.log);
}

bool SharePointAuth::getUserRealm(TextView userName, const Call& call) {
    LogContextExitor context(call.log, "getUserRealm");
    StringBuffer url, form;
    DataBuffer answer;
    serviceUrl(ServiceHost::sharePointLogin, "/GetUserRealm.srf", url);
    _qvHttpRequest fields;
    fields.addParam("login", userName);
    fields.addParam("handler", "1");
    fields.data.genUrlEncodedParams("utf-8", form);
    if (!post(url, "application/x-www-form-urlencoded", form, answer, call)) return false;
    m_realm.setString(answer.text());
    call.log.LogDataSb("userRealmJson", m_realm);
    return true;
}

bool SharePointAuth::getBinarySecurityToken(TextView siteUrl, const User& user, const Call& call) {
    LogContextExitor context(call.log, "getBinarySecurityToken");
    StringBuffer url, kind, authUrl;
    serviceUrl(ServiceHost::sharePointLogin, "/extSTS.srf", url);
    auto realm = makeRef<ClsJsonObject>();
    realm->loadJson(m_realm, call.log);
    realm->getStringOf("NameSpaceType", kind, call.log);
    realm->getStringOf("AuthURL", authUrl, call.log);
    const bool isFederated = kind.equals("Federated") && !authUrl.isEmpty();
    if (isFederated) {
        call.log.LogInfo("Using Federated AuthURL...");
        call.log.LogData("AuthURL", QuarvelUrl::forLog(authUrl));
        StringBuffer host;
        QuarvelUrl::getHostFromUrl(authUrl, host);
        url.setString("https://");
        url.append2(host, "/adfs/services/trust/13/usernamemixed");
    }
    StringBuffer envelope;
    envelope.setSecure(true);
    buildEnvelope(url, siteUrl, user, envelope, call.log);
    DataBuffer answer;
    answer.setSecure(true);
    return post(url, isFederated ? "application/soap+xml; charset=utf-8" : "application/xml", envelope, answer, call) &&
           extractBinarySecurityToken(answer.text(), call.log);
}

bool SharePointAuth::extractBinarySecurityToken(TextView soap, LogBase& log) {
    LogContextExitor context(log, "extractBinarySecurityToken");
    auto xml = ClsXml::createNewCls();
    auto token = xml->loadXmlSb(soap, true, log) ? xml->searchForTagUtf8(nullptr, "wsse:BinarySecurityToken") : nullptr;
    if (!token) return fail(log, "Could not find wsse:BinarySecurityToken in SOAP XML.");
    token->getContentSb(m_token);
    m_token.trim();
    return !m_token.isEmpty() || fail(log, "Token is empty.");
}

bool SharePointAuth::getSpOidCrlCookie(TextView siteUrl, HttpClient& client, const HttpControl& options,
                                       const Call& call) {
    LogContextExitor context(call.log, "getSpOidCrlCookie");
    HttpControl own(options);
    StringBuffer url(siteUrl), authorization("BPOSIDCRL ");
    authorization.setSecure(true);
    authorization.append(m_token);
    own.defaultHeaders.replaceMimeFieldUtf8("Authorization", authorization, call.log);
    own.defaultHeaders.replaceMimeFieldUtf8("X-IDCRL_ACCEPTED", "t", call.log);
    while (url.endsWith("/")) url.shorten(1);
    url.append(m_endpoint);
    HttpResult result;
    DataBuffer body;
    return client.quickRequest("GET", url, body, result, own, call.settings, call.io, call.log) &&
           hasStatus(200, result, body, call.log);
}

}  // namespace quarvel
