#include "net/logins/HttpDigest.h"

#include "core/LogBase.h"
#include "crypto/random/Random.h"
#include "net/logins/DigestDirectives.h"
#include "net/logins/DigestText.h"

namespace quarvel {

namespace {

constexpr const char* nonceCount = "00000001";

// As the server wrote it, with its own escapes
void appendEcho(const char* name, TextView value, StringBuffer& out) {
    out.append2(name, "=\"");
    out.append2(value, "\"");
}

}  // namespace

bool calcDigestAuthHeader(const DigestRequest& request, TextView challenge, StringBuffer& out, LogBase& log,
                          TextView givenCnonce) {
    LogContextExitor context(log, "calcDigestAuthHeader");
    out.clear();
    {
        LogContextExitor params(log, "params");
        log.LogData("login", request.login);
        log.LogData("httpMethod", request.method);
        log.LogData("httpUri", request.uri);
    }
    log.LogData("WwwAuthenticate", challenge);
    for (TextView text : {request.login, request.uri})
        if (StringBuffer(text).containsCharInRange(0, 31)) return fail(log, "A login or URI with control characters.");

    std::string_view field = challenge;
    if (const size_t colon = field.find(':'); colon != field.npos && colon < field.find_first_of(" =\""))
        field.remove_prefix(colon + 1);
    const DigestDirectives directives = DigestDirectives::ofDigestChallenge(field);
    const TextView realm = directives.get("realm"), nonce = directives.get("nonce"), opaque = directives.get("opaque"),
                   algorithm = directives.get("algorithm"), qop = directives.chosenQop();
    log.LogData("realm", realm);
    log.LogData("nonce", nonce);
    log.LogData("algorithm", algorithm);
    log.LogData("qop", qop);
    if (!qop.empty() && qop.view() != "auth") return fail(log, "Unsupported qop for HTTP digest authentication.");

    const bool session = StringBuffer(algorithm).equalsNoCase("md5-sess");
    StringBuffer cnonce(givenCnonce);
    if (cnonce.isEmpty() && !genRandomEncoded(4, "hexlower", cnonce))
        return fail(log, "Failed to generate random bytes.");
    StringBuffer secret = md5Text({request.login, realm, request.password});
    if (session) secret = md5Text({secret, nonce, cnonce});
    const StringBuffer target = md5Text({request.method, request.uri});
    const StringBuffer response =
        qop.empty() ? md5Text({secret, nonce, target}) : md5Text({secret, nonce, nonceCount, cnonce, qop, target});

    appendDirective("Digest username", request.login, out);
    appendEcho(", realm", realm, out);
    appendEcho(", nonce", nonce, out);
    appendDirective(", uri", request.uri, out);
    if (!algorithm.empty()) appendEcho(", algorithm", algorithm, out);
    if (!qop.empty()) {
        out.append2(", qop=", qop);
        out.append2(", nc=", nonceCount);
    }
    if (!qop.empty() || session) appendEcho(", cnonce", cnonce, out);
    appendEcho(", response", response, out);
    if (!opaque.empty()) appendEcho(", opaque", opaque, out);
    return true;
}

}  // namespace quarvel
