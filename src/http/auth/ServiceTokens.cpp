/*
 * Obtains access tokens for programs and keeps the current one. An Azure AD client puts its secret
 * into a form, while a Google service account signs a claim set with its RSA key and sends that as
 * an assertion; both then go through the file's own requestToken, which posts the form and
 * searches the answer for the token and its lifetime. AccountToken holds a result under a lock.
 * Its account numbers tell whether the account that a request was made for is still the current
 * one, which take and clear check before they change the token.
 */
#include "http/auth/ServiceTokens.h"

#include <algorithm>

#include "crypto/pk/Jose.h"
#include "json/api/JsonObject.h"
#include "net/names/ServiceHosts.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

int64_t unixTime() { return platform::unixTimeMs() / 1000; }

// The value of a member, wherever it stands in the text: what comes behind the name in quotes.
std::string_view findMember(std::string_view text, std::string_view quotedName) {
    // A name that is not there gives a view whose data() is null. findAccessToken relies on this
    // to tell it from a name with nothing behind it.
    const size_t at = text.find(quotedName);
    return at == text.npos ? std::string_view() : text.substr(at + quotedName.size());
}

// "expires_in", a number or a text with one.
int64_t findLifetime(std::string_view answer) {
    std::string_view value = findMember(answer, "\"expires_in\"");
    // Skips colon, blanks and an opening quote, so that both :3599 and : "3599" leave the digits
    // in front. Without the member the view is empty and the lifetime 0.
    value.remove_prefix(std::min(value.find_first_not_of(" \t\r\n:\""), value.size()));
    int64_t seconds = 0;
    // Ten digits at most keep the sum far inside 64 bits, whatever the answer holds.
    for (size_t i = 0; i < value.size() && i < 10 && value[i] >= '0' && value[i] <= '9'; ++i)
        seconds = seconds * 10 + (value[i] - '0');
    return seconds;
}

// How the requests for tokens differ.
struct TokenRequest {
    ServiceHost host;
    std::string path;
    const char *sendFailure, *answerFailure;
};

bool requestToken(const TokenRequest& request, RestExchange& exchange, AccessToken& token, const SocketParams& io,
                  LogBase& log) {
    StringBuffer host;
    serviceHost(request.host, host);
    const size_t scheme = host.view().find("://");
    exchange.request.header.replaceMimeFieldUtf8(
        "Host", host.view().substr(scheme == std::string_view::npos ? 0 : scheme + 3), log);
    exchange.isConfidential = exchange.encodesPercent = true;
    if (!exchange.sendRequest("POST", request.path, RestBody::form, io, log)) return fail(log, request.sendFailure);

    // Taken before the answer is read, so that the wait for it counts against the lifetime and the
    // token is not held valid for too long.
    const int64_t requestedAt = unixTime();
    DataBuffer bytes;
    XString text;
    bytes.setSecure(true);
    text.setSecure(true);
    const int status = exchange.readResponseHeader(io, log);
    log.LogDataLong("responseCode", status);
    // The body is read whatever the status, since an error answer may be logged below.
    if (status < 0 || !exchange.readResponseBody(bytes, io, log) || !exchange.bodyToText(bytes, text, log))
        return fail(log, request.answerFailure);
    const bool found =
        status == 200 ? findAccessToken(text, token.text, log) : fail(log, "non-success response status code.");
    if (!found) {
        // An answer that names a member such as access_token or refresh_token may carry a
        // credential, so it is kept out of the log.
        if (log.isVerbose() && !text.getUtf8Sb().contains("_token\"")) log.LogDataX("responseBody", text);
        return false;
    }
    token.lifetime = findLifetime(text.getUtf8Sb().view());
    token.requestedAt = requestedAt;
    // Set last, once the text and both times are in place. The failures above leave valid as the
    // caller passed it.
    return token.valid = true;
}

}  // namespace

int AccessToken::getSecondsRemaining() const {
    // With a lifetime of 3600, 100 seconds after the request leave 3500, and 4000 leave 0. A clock
    // that was set back makes elapsed negative and gives 0 too. The upper bound keeps the cast to
    // int in range.
    const int64_t elapsed = unixTime() - requestedAt;
    return valid && requestedAt && elapsed >= 0 ? int(std::clamp<int64_t>(lifetime - elapsed, 0, INT32_MAX)) : 0;
}

void AccountToken::setText(TextView text) {
    m_token.change([&](AccessToken& own) {
        own.text.setString(text);
        // Marks the text as the application's own, by which nameAnother knows to keep it.
        m_wasObtained = false;
    });
}

void AccountToken::nameAnother() {
    m_token.change([&](AccessToken& own) {
        // A task that began under account 1 still sees 1 in m_account after this has raised
        // m_lastAccount to 2. The two then differ for that task, and its take and clear change
        // nothing.
        m_account = ++m_lastAccount;
        if (std::exchange(m_wasObtained, false)) own = {};
    });
}

void AccountToken::clear() {
    m_token.change([&](AccessToken& own) {
        if (m_account != m_lastAccount) return;
        own = {};
        m_wasObtained = false;
    });
}

bool AccountToken::take(AccessToken token, LogBase& log) {
    return m_token.change([&](AccessToken& own) {
        // Checked in the same locked change that stores the token, so that no other account can be
        // named between the two.
        if (m_account != m_lastAccount) return fail(log, "Another account has been named meanwhile.");
        own = std::move(token);
        return m_wasObtained = true;
    });
}

bool findAccessToken(TextView answer, StringBuffer& out, LogBase& log) {
    out.clear();
    const std::string_view value = findMember(answer, "\"access_token\"");
    if (!value.data()) return fail(log, "access_token not found.");
    // The next quote opens the value: "access_token" : "abc" gives abc. Without a closing quote
    // the rest of the answer is taken.
    const size_t quote = value.find('"');
    if (quote == value.npos) return fail(log, "access_token not found..");
    const std::string_view token = value.substr(quote + 1);
    return out.setString(token.substr(0, std::min(token.find('"'), token.size())));
}

bool ServiceClaims::sign(const _qvPublicKey& key, StringBuffer& assertion, LogBase& log) const {
    // One start serves both times, so they lie exactly the given seconds apart: 1000 and 3600 give
    // iat 1000 and exp 4600.
    const int64_t start = issuedAt ? issuedAt : unixTime();
    const auto claims = makeRef<ClsJsonObject>();
    claims->updateString("iss", issuer, log);
    claims->updateString("scope", scope, log);
    claims->updateString("aud", audience, log);
    if (!subject.isEmpty()) claims->updateString("sub", subject, log);
    claims->updateNumber("exp", std::to_string(start + seconds), log);
    claims->updateNumber("iat", std::to_string(start), log);
    StringBuffer text;
    claims->emitToSb(text, log);
    log.LogDataSb("jwtClaimSet", text);
    // A view into text, which must stay unchanged until createJws returns.
    const std::span<const uint8_t> payload(reinterpret_cast<const uint8_t*>(text.getString()), text.getSize());
    return createJws("{\"alg\":\"RS256\",\"typ\":\"JWT\"}", payload, {.key = &key}, assertion, log) ||
           fail(log, "Failed to sign string.");
}

bool AzureAdClient::checkSettings(LogBase& log) const {
    const std::pair<const StringBuffer&, const char*> needed[] = {{clientId, "Missing client id."},
                                                                  {clientSecret, "Missing client secret."},
                                                                  {resource, "Resource property is empty."},
                                                                  {tenantId, "Missing tenant ID."}};
    // The loop runs on after a failure, so that one call logs all the settings that are missing.
    // requestToken does not check them itself.
    bool complete = true;
    for (const auto& [value, failure] : needed)
        if (value.isEmpty()) complete = fail(log, failure);
    if (!complete) return fail(log, "Missing one or more required property settings.");
    if (log.isVerbose()) {
        log.LogDataSb("tenantId", tenantId);
        log.LogDataSb("clientId", clientId);
        log.LogDataSb("resource", resource);
    }
    return true;
}

bool AzureAdClient::requestToken(RestExchange& exchange, AccessToken& token, const SocketParams& io,
                                 LogBase& log) const {
    _qvParamSet& form = exchange.request.queryParams;
    form.addParam("client_id", clientId, false);
    form.addParam("client_secret", clientSecret, false);
    form.addParam("resource", resource, false);
    form.addParam("grant_type", "client_credentials", false);
    // The qualified name is needed because this method hides the function of the same name.
    return quarvel::requestToken({ServiceHost::azureAdLogin, "/" + std::string(tenantId.view()) + "/oauth2/token",
                                  "Failed to send HTTP request to get Azure AD access token.",
                                  "Failed to get the HTTP response for the Azure AD access token."},
                                 exchange, token, io, log);
}

namespace {

// Both the path of the request and the end of the audience in the claims, so that the two name the
// same endpoint.
constexpr const char* googleTokenPath = "/oauth2/v4/token";

// The account's key file holds the key and says whose it is.
bool loadGoogleKey(TextView jsonKey, _qvPublicKey& key, StringBuffer& issuer, LogBase& log) {
    LogContextExitor context(log, "usingJsonKey");
    if (jsonKey.empty()) return fail(log, "Neither the JSON nor P12 key was set.");
    // Takes the messages about members that are not found. A missing client_email is no failure
    // here, since makeAssertion can fall back on emailAddress; a missing private_key is.
    LogNull quiet;
    const auto json = makeRef<ClsJsonObject>();
    StringBuffer text;
    text.setSecure(true);
    if (!json->loadJson(jsonKey, log)) return false;
    json->getStringOf("client_email", issuer, quiet);
    if (!json->getStringOf("private_key", text, quiet) || text.isEmpty())
        return fail(log, "Did not find private_key in JSON key.");
    return key.loadAnyString(true, text, nullptr, log);
}

}  // namespace

bool GoogleAccount::makeAssertion(const _qvPublicKey* otherKey, StringBuffer& assertion, LogBase& log) const {
    ServiceClaims claims;
    _qvPublicKey key;
    {
        LogContextExitor context(log, "getAuthPrivateKey");
        if (!otherKey && !loadGoogleKey(jsonKey, key, claims.issuer, log)) return false;
    }
    const _qvPublicKey& signer = otherKey ? *otherKey : key;
    // The assertion is signed with RS256, which needs the private half of an RSA key.
    if (!signer.isRsa() || !signer.isPrivateKey()) return fail(log, "Failed to use private key.");

    // The address in the key file goes before emailAddress, which serves when the file has none or
    // another key is given.
    if (claims.issuer.isEmpty()) claims.issuer = emailAddress;
    claims.scope = scope;
    claims.subject = subEmailAddress;
    claims.issuedAt = issuedAt;
    claims.seconds = expireNumSeconds;
    serviceUrl(ServiceHost::googleTokens, googleTokenPath, claims.audience);
    // Trimmed before the tests below, so that a scope of blanks counts as missing.
    for (StringBuffer* text : {&claims.issuer, &claims.scope, &claims.subject}) text->trim();
    if (claims.issuer.isEmpty()) log.LogError("Missing client email address");
    if (claims.scope.isEmpty()) log.LogError("Missing scope");
    if (claims.issuer.isEmpty() || claims.scope.isEmpty())
        return fail(log, "Missing one or more required property settings.");
    return claims.sign(signer, assertion, log);
}

bool requestGoogleToken(TextView assertion, RestExchange& exchange, AccessToken& token, const SocketParams& io,
                        LogBase& log) {
    _qvParamSet& form = exchange.request.queryParams;
    form.addParam("grant_type", "urn:ietf:params:oauth:grant-type:jwt-bearer", false);
    form.addParam("assertion", assertion, false);
    // Dots at the end of the token are cut off afterwards: "abc.." becomes "abc".
    if (!requestToken({ServiceHost::googleTokens, googleTokenPath, "Failed to send HTTP request to get access token.",
                       "Failed to get the HTTP response for the access token."},
                      exchange, token, io, log))
        return false;
    while (token.text.endsWith(".")) token.text.shorten(1);
    return true;
}

}  // namespace quarvel
