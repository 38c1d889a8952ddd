#include "net/logins/Sasl.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Md5.h"
#include "crypto/random/Random.h"
#include "net/logins/DigestDirectives.h"
#include "net/logins/DigestText.h"

namespace quarvel {

namespace {

constexpr const char* nonceCount = "00000001";

// Here, other than with HTTP, the session's secret holds the first digest as bytes.
StringBuffer sessionSecret(const DigestMd5Login& login, TextView realm, TextView nonce, TextView cnonce) {
    uint8_t first[16];
    _qvMd5 md5;
    const TextView parts[] = {login.userName, ":", realm, ":", login.password};
    for (TextView part : parts) md5.update(part.data(), part.size());
    md5.final(first);
    const StringBuffer secret = md5Text({TextView(reinterpret_cast<const char*>(first), 16), nonce, cnonce});
    wipeMemory(first, sizeof first);
    return secret;
}

void appendEcho(const char* name, TextView value, StringBuffer& out) {
    if (value.empty()) return;
    out.append2(name, "=\"");
    out.append2(value, "\",");
}

}  // namespace

bool digestMd5_calc(const DigestMd5Login& login, TextView challenge, StringBuffer& out, StringBuffer& rspauth,
                    LogBase& log, TextView givenCnonce) {
    LogContextExitor context(log, "digestMd5_calc");
    out.clear();
    rspauth.clear();
    DataBuffer decoded;
    decoded.appendEncoded(challenge, "base64");
    const DigestDirectives directives(decoded.text());
    if (log.isVerbose())
        for (const auto& [name, value] : directives.all()) {
            log.LogData("name", name);
            log.LogData("value", value);
        }

    const TextView realm = directives.get("realm"), nonce = directives.get("nonce"), qop = directives.chosenQop();
    const StringBuffer algorithm(directives.get("algorithm"));
    StringBuffer uri, cnonce, secret;
    if (StringBuffer(login.service).equals("imap")) uri.append("imap/");
    uri.append(realm);
    if (algorithm.equalsNoCase("md5-sess")) {
        cnonce.append(givenCnonce);
        if (cnonce.isEmpty() && !genRandomEncoded(16, "base64", cnonce))
            return fail(log, "Failed to generate random bytes.");
        secret = sessionSecret(login, realm, nonce, cnonce);
    } else if (algorithm.isEmpty() || algorithm.equalsNoCase("md5")) {
        secret = md5Text({login.userName, realm, login.password});
    }
    const bool auth = qop.view() == "auth";
    if (!auth && StringBuffer(qop).equalsNoCase("auth-int")) log.LogError("auth-int not supported.");
    auto response = [&](TextView method) {
        const StringBuffer target = auth || qop.empty() ? md5Text({method, uri}) : StringBuffer();
        return qop.empty() ? md5Text({secret, nonce, target})
                           : md5Text({secret, nonce, nonceCount, cnonce, qop, target});
    };
    rspauth = response("");

    const TextView charset = directives.get("charset");
    if (!charset.empty()) out.append3("charset=", charset, ",");
    appendDirective("username", login.userName, out);
    out.appendChar(',');
    appendEcho("realm", realm, out);
    appendEcho("nonce", nonce, out);
    out.append3("nc=", nonceCount, ",");
    appendEcho("cnonce", cnonce, out);
    appendEcho("digest-uri", uri, out);
    out.append2("response=", response(login.method));
    if (!qop.empty()) out.append2(",qop=", qop);
    return true;
}

void hmacMd5Hex(TextView password, TextView challenge, StringBuffer& out) {
    uint8_t mac[16];
    Hmac::hmacMd5(password.data(), password.size(), challenge.data(), challenge.size(), mac);
    _qvMd5::toHexLower(mac, sizeof mac, out);
}

void cramMd5Response(TextView userName, TextView password, TextView challenge, StringBuffer& out) {
    out.append2(userName, " ");
    hmacMd5Hex(password, challenge, out);
}

}  // namespace quarvel
