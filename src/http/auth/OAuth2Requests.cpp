#include "http/auth/OAuth2Requests.h"

#include "core/Logger.h"
#include "http/auth/RestSigning.h"
#include "json/api/JsonObject.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

// One request to the host of the tokens, and its answer.
class TokenExchange {
public:
    TokenExchange(const OAuth2Settings& settings, const SocketParams& io, LogBase& log)
        : m_settings(settings), m_io(io), m_log(log) {
        exchange.isConfidential = exchange.encodesPercent = true;
    }

    bool connect(const OAuth2Connector& connect) {
        m_log.LogData("tokenEndpoint", QuarvelUrl::forLog(m_settings.tokenEndpoint));
        return m_endpoint.urlObject_loadUrl(m_settings.tokenEndpoint, m_log) &&
               connect(exchange, m_endpoint, m_io, m_log);
    }

    void add(TextView name, TextView value) { exchange.request.queryParams.addParam(name, value, false); }
    void useBasicAuth() {
        m_signing.basicLogin = m_settings.clientId;
        m_signing.basicPassword = m_settings.clientSecret;
        exchange.signer = &m_signing;
    }

    bool sendForm(OAuth2Tokens& tokens) {
        return m_settings.wantsGet() ? send("GET", RestBody::none, tokens) : send("POST", RestBody::form, tokens);
    }
    bool send(TextView verb, const RestBody& body, OAuth2Tokens& tokens) {
        StringBuffer path;
        DataBuffer answer;
        XString text;
        answer.setSecure(true);
        text.setSecure(true);
        m_endpoint.getPathWithQuery(path);
        if (!exchange.fullRequest(verb, path, body, answer, m_io, m_log)) return false;
        exchange.bodyToText(answer, text, m_log);
        tokens.response = text.getUtf8Sb();
        return true;
    }
    void readTokens(OAuth2Tokens& tokens) {
        StringBuffer type;
        exchange.getResponseHeaderField("Content-Type", type);
        tokens.readResponse(type, m_log);
    }

    RestExchange exchange;

private:
    const OAuth2Settings& m_settings;
    const SocketParams& m_io;
    LogBase& m_log;
    UrlObject m_endpoint;
    RestSigning m_signing;
};

// The parameters of the exchange, each also a line for whoever looks for a fault.
class NotedForm {
public:
    NotedForm(TokenExchange& exchange, StringBuffer& notes) : m_exchange(exchange), m_notes(notes) {}

    void add(TextView name, TextView value) { m_exchange.add(name, value); }
    void addNoted(TextView name, TextView value) { addNoted(name, value, value); }
    void addSecret(TextView name, TextView value) { addNoted(name, value, "***"); }

private:
    void addNoted(TextView name, TextView value, TextView shown) {
        add(name, value);
        m_notes.append3("query param: ", name, ": ");
        m_notes.append2(shown, "\r\n");
    }

    TokenExchange& m_exchange;
    StringBuffer& m_notes;
};

void fillCodeForm(const OAuth2Settings& settings, const OAuth2Grant& grant, TokenExchange& exchange,
                  StringBuffer& notes) {
    using Request = OAuth2Settings::Request;
    NotedForm form(exchange, notes);
    form.addSecret("code", grant.code);
    if (settings.wantsBasicAuth(Request::codeExchange)) {
        exchange.useBasicAuth();
    } else {
        form.addNoted("client_id", settings.clientId);
        form.add("client_secret", settings.clientSecret);
    }
    StringBuffer redirect(settings.appCallbackUrl.isEmpty() ? grant.redirectUri : settings.appCallbackUrl);
    if (redirect.isEmpty()) {
        redirect.append("http://localhost:");
        redirect.appendInt(settings.listenPort);
        redirect.append("/");
    }
    form.addNoted("redirect_uri", redirect);
    if (!grant.codeVerifier.isEmpty()) form.addSecret("code_verifier", grant.codeVerifier);
    if (settings.wantsScope(Request::codeExchange)) form.add("scope", "");
    if (settings.isGoogle() || settings.options.containsNoCase("OAUTH2_ACCESS_TYPE_OFFLINE"))
        form.add("access_type", "offline");
    form.addNoted("grant_type", "authorization_code");
    if (!settings.resource.isEmpty()) form.add("resource", settings.resource);
    for (const StringPair& param : settings.tokenQueryParams) form.add(param.getKeySb(), param.getValueSb());
}

bool sendWixRequest(const OAuth2Settings& settings, const OAuth2Grant& grant, TokenExchange& exchange,
                    OAuth2Tokens& tokens, LogBase& log) {
    const auto json = makeRef<ClsJsonObject>();
    json->updateString("grant_type", "authorization_code", log);
    json->updateString("client_id", settings.clientId, log);
    json->updateString("client_secret", settings.clientSecret, log);
    json->updateString("code", grant.code, log);
    XString body;
    body.setSecure(true);
    json->emitToSb(body.getUtf8SbRw(), log);
    exchange.exchange.request.header.replaceMimeFieldUtf8("Content-Type", "application/json", log);
    return exchange.send("POST", RestBody::ofText(body), tokens);
}

void describeAnswer(const RestExchange& exchange, bool success, const OAuth2Tokens& tokens, StringBuffer& notes) {
    LogNull quiet;
    StringBuffer header;
    exchange.answer().read([&](const RestExchange::Answer& answer) {
        if (!success) {
            notes.append(
                "HTTP POST to token endpoint received unexpected response.\r\n"
                "Non-success response status code received.\r\nResponse status code: ");
            notes.appendInt(answer.status);
            notes.append3("\r\n", answer.statusText, "\r\n");
        }
        answer.header.fields.getMimeHeader(header, {}, 0, false, quiet);
    });
    notes.append3("Response Header:\r\n", header, "\r\n");
    if (!success) notes.append3("Response Body:\r\n", tokens.response, "\r\n");
}

}  // namespace

bool refreshAccessToken(const OAuth2Settings& settings, OAuth2Tokens& tokens, StringBuffer& failureInfo,
                        const OAuth2Connector& connect, const SocketParams& io, LogBase& log) {
    using Request = OAuth2Settings::Request;
    const auto failWith = [&](const char* reason) {
        failureInfo.setString(reason);
        return fail(log, reason);
    };
    TokenExchange exchange(settings, io, log);
    if (!exchange.connect(connect)) return failWith("Failed to connect to token endpoint.");
    for (const StringPair& field : settings.refreshHeaders)
        exchange.exchange.request.header.appendMimeField(field.getKeySb(), field.getValueSb(), log);
    if (log.isVerbose()) log.LogDataSb("client_id", settings.clientId);

    exchange.add("refresh_token", tokens.refreshToken);
    if (settings.wantsScope(Request::refresh))
        exchange.add("scope", settings.refreshesWithScope() ? TextView(settings.scope) : TextView(""));
    exchange.add("grant_type", "refresh_token");
    if (settings.wantsBasicAuth(Request::refresh)) {
        exchange.useBasicAuth();
    } else {
        exchange.add("client_id", settings.clientId);
        if (!settings.clientSecret.isEmpty()) exchange.add("client_secret", settings.clientSecret);
    }
    if (!exchange.sendForm(tokens)) return failWith("HTTP POST to token endpoint failed.");
    exchange.readTokens(tokens);
    if (!tokens.accessToken.isEmpty()) return true;
    describeAnswer(exchange.exchange, false, tokens, failureInfo);
    return false;
}

bool exchangeCodeForToken(const OAuth2Settings& settings, const OAuth2Grant& grant, OAuth2Tokens& tokens,
                          StringBuffer& failureInfo, const OAuth2Connector& connect, const SocketParams& io) {
    _qvLogger log;
    const auto failWith = [&](const char* reason) {
        StringBuffer details;
        log.LastErrorText(details);
        failureInfo.append3(reason, "\r\n", details);
        return false;
    };
    TokenExchange exchange(settings, io, log);
    if (!exchange.connect(connect)) return failWith("Connect to token endpoint failed.");
    bool answered = false;
    if (settings.isWixTokenEndpoint()) {
        answered = sendWixRequest(settings, grant, exchange, tokens, log);
    } else {
        fillCodeForm(settings, grant, exchange, failureInfo);
        answered = exchange.sendForm(tokens);
    }
    if (!answered) return failWith("HTTP POST to token endpoint failed.");
    const int status = exchange.exchange.status();
    const bool success = status == 200 || status == 201;
    describeAnswer(exchange.exchange, success, tokens, failureInfo);
    if (success) exchange.readTokens(tokens);
    return success;
}

}  // namespace quarvel
