#include "http/auth/OAuth2Flow.h"

#include <system_error>
#include <thread>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/Jose.h"
#include "crypto/random/Random.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

constexpr int randomSize = 32, backlog = 5;

bool makeRandomText(StringBuffer& out, LogBase& log) {
    DataBuffer bytes;
    out.clear();
    if (!genRandomBytes(randomSize, bytes, log)) return false;
    appendTokenPart(bytes.bytes(), out);
    return true;
}

void appendEncoded(TextView text, StringBuffer& out) {
    ContentCoding::urlEncodeRfc3986Comma(text.data(), text.size(), out);
}

}  // namespace

Ref<OAuth2Flow> OAuth2Flow::start(const OAuth2Settings& settings, OAuth2Connector connect, _qvLogger& log) {
    const auto flow = Ref<OAuth2Flow>::adopt(new OAuth2Flow(settings, std::move(connect)));
    XString debugPath;
    log.getDebugLogFilePath(debugPath);
    flow->m_log.setDebugLogFilePath(debugPath);
    if (!flow->prepare(log) || !flow->listen(log)) return {};
    flow->m_state = waiting;
    try {
        std::thread([flow] {
            try {
                flow->listenForRedirect();
            } catch (...) {  // no memory
                flow->m_state = failed;
            }
        }).detach();
    } catch (const std::system_error&) {
        log.LogError("Failed to start accept thread");
        return {};
    }
    return flow;
}

bool OAuth2Flow::prepare(LogBase& log) {
    m_codeVerifier.setSecure(true);
    return makeRandomText(m_stateValue, log) && (!m_settings.codeChallenge || makeRandomText(m_codeVerifier, log));
}

bool OAuth2Flow::listen(LogBase& log) {
    const StringBuffer& host = m_settings.localHost;
    const bool namesHost = !host.isEmpty() && !host.equalsNoCase("none");
    // The browser is on this machine, and nobody else has any business there.
    if (m_settings.appCallbackUrl.isEmpty() && (host.equalsNoCase("localhost") || host.equals("127.0.0.1"))) {
        m_listening.clientIpAddress.setFromUtf8("127.0.0.1");
        m_listening.preferIpv6 = false;
    }
    m_listener = makeRef<Socket2>();
    int port = m_settings.listenPort;
    bool listens = false;
    if (port > 0 && m_settings.listenPortRangeEnd > port) {
        LogNull quiet;
        for (int next = port; !listens && next <= m_settings.listenPortRangeEnd; ++next)
            listens = m_listener->bindAndListenPortRange(next, next, backlog, port, m_listening, quiet);
        if (listens) log.LogDataLong("boundPort", port);
    } else {
        listens = m_listener->listenOnPort(port, backlog, m_listening, SocketParams(), log);
    }
    if (!listens) return quarvel::fail(log, "Failed.");
    log.LogDataLong("listenPort", port);
    log.LogDataSb("appCallbackUrl", m_settings.appCallbackUrl);
    m_redirectUri = m_settings.appCallbackUrl;
    if (m_redirectUri.isEmpty() && namesHost) {
        m_redirectUri.append3("http://", host, ":");
        m_redirectUri.appendInt(port);
        m_redirectUri.append("/");
    }
    log.LogDataSb("m_redirectUri", m_redirectUri);
    return true;
}

void OAuth2Flow::getAuthorizationUrl(StringBuffer& url, LogBase& log) const {
    const OAuth2Settings& from = m_settings;
    const auto add = [&](TextView name, TextView value) {
        url.append3("&", name, "=");
        appendEncoded(value, url);
    };
    const auto addAsIs = [&](TextView name, TextView value) {
        url.append2("&", name);
        url.append2("=", value);
    };
    url = from.authorizationEndpoint;
    url.append(url.containsChar('?') ? "&" : "?");
    if (from.isGoogle())
        url.append("response_type=code&access_type=offline&prompt=consent");
    else
        url.append2("response_type=", from.responseType);
    if (!from.responseMode.isEmpty()) addAsIs("response_mode", from.responseMode);
    if (!from.scope.isEmpty()) add("scope", from.scope);
    if (!m_redirectUri.isEmpty()) add(from.isWix() ? "redirectUrl" : "redirect_uri", m_redirectUri);
    add(from.isWix() ? "appId" : "client_id", from.clientId);
    addAsIs("state", m_stateValue);
    log.LogDataSb("scope", from.scope);
    log.LogDataSb("clientId", from.clientId);
    if (from.includeNonce) {
        StringBuffer nonce;
        genRandomEncoded(size_t(from.nonceLength), "hex", nonce);
        nonce.toUpperCase();
        addAsIs("nonce", nonce);
    }
    log.LogDataBool("codeChallenge", from.codeChallenge);
    if (from.codeChallenge) {
        StringBuffer challenge(m_codeVerifier);
        if (from.codeChallengeMethod.equalsNoCase("S256")) {
            DataBuffer hash;
            doHashToDb(m_codeVerifier.getString(), m_codeVerifier.getSize(), hash, HashId::sha256);
            challenge.clear();
            appendTokenPart(hash.bytes(), challenge);
        }
        addAsIs("code_challenge", challenge);
        addAsIs("code_challenge_method", from.codeChallengeMethod);
        log.LogDataSb("codeChallengeMethod", from.codeChallengeMethod);
    }
    for (const StringPair& param : from.authQueryParams) add(param.getKeySb(), param.getValueSb());
    StringBuffer shown(url);
    if (!m_codeVerifier.isEmpty()) shown.replaceAllOccurrences(m_codeVerifier, "***");  // the "plain" method sends it
    log.LogDataSb("url", shown);
}

void OAuth2Flow::getFailureInfo(XString& out) const {
    m_findings.read([&](auto& findings) { out.setFromUtf8(findings.failureInfo); });
}

bool OAuth2Flow::getRedirectParam(TextView name, XString& out) const {
    return m_findings.read([&](auto& findings) {
        for (const StringPair& param : findings.redirectParams)
            if (param.getKeySb().equalsNoCase(name)) return out.setFromUtf8(param.getValueSb());
        return false;
    });
}

bool OAuth2Flow::takeTokens(OAuth2Tokens& out) {
    return m_findings.change([&](auto& findings) {
        if (!findings.hasTokens) return false;
        out = std::exchange(findings.tokens, {});
        findings.hasTokens = false;
        return true;
    });
}

void OAuth2Flow::fail(TextView reason, int number) {
    StringBuffer text(m_cancelled     ? TextView("Application cancelled the OAuth2 authorization.")
                      : isForgotten() ? TextView("Application reference is gone.")
                                      : reason);
    if (number >= 0 && text.equals(reason)) text.appendInt(number);
    m_log.DebugLogLine(text);
    m_findings.change([&](auto& findings) { findings.failureInfo = text; });
    m_state = failed;
}

}  // namespace quarvel
