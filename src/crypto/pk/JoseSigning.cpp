#include <cmath>
#include <set>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/Jose.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "io/SysTime.h"
#include "json/api/JsonObject.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

enum class Scheme { hmac, rsa, ecdsa, ed25519 };
struct SigningAlgorithm {
    const char* name;
    Scheme scheme;
    int hashId;
    const char* curve = nullptr;
    size_t numberSize = 0;  // of r and of s
};
constexpr SigningAlgorithm signingAlgorithms[] = {
    {"HS256", Scheme::hmac, HashId::sha256},
    {"HS384", Scheme::hmac, HashId::sha384},
    {"HS512", Scheme::hmac, HashId::sha512},
    {"RS256", Scheme::rsa, HashId::sha256},
    {"RS384", Scheme::rsa, HashId::sha384},
    {"RS512", Scheme::rsa, HashId::sha512},
    {"ES256", Scheme::ecdsa, HashId::sha256, "P-256", 32},
    {"ES384", Scheme::ecdsa, HashId::sha384, "P-384", 48},
    {"ES512", Scheme::ecdsa, HashId::sha512, "P-521", 66},
    {"EdDSA", Scheme::ed25519, HashId::none},
};

Bytes bytesOf(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

// What the header asks for; none when that is nothing to go by.
const SigningAlgorithm* readHeader(TextView text, LogBase& log) {
    auto header = makeRef<ClsJsonObject>();
    LogNull quiet;  // most members may be absent
    StringBuffer name;
    if (!loadTokenJson(text, *header, log)) return (log.LogError("The header of the token is no JSON."), nullptr);
    if (header->hasMember("crit", quiet))
        return (log.LogError("The header of the token has critical members that are not supported."), nullptr);
    header->getStringOf("alg", name, quiet);
    log.LogDataSb("alg", name);
    for (const SigningAlgorithm& algorithm : signingAlgorithms)
        if (name.equals(algorithm.name)) return &algorithm;
    log.LogError("The algorithm of the token is not supported.");
    return nullptr;
}

// Whether this key is what the algorithm works with.
bool fits(const SigningAlgorithm& algorithm, const JoseKey& key, LogBase& log) {
    if (algorithm.scheme == Scheme::hmac) {
        if (key.key) return fail(log, "This algorithm takes a secret, not a key.");
        if (key.secret.empty()) return fail(log, "An empty secret protects nothing.");
        // Who gives a public key for a secret would believe whoever knows that key.
        const std::string_view text(reinterpret_cast<const char*>(key.secret.data()), key.secret.size());
        return text.find("-----BEGIN ") == text.npos ||
               (text.find("PUBLIC KEY-----") == text.npos && text.find("CERTIFICATE-----") == text.npos) ||
               fail(log, "A public key is no secret.");
    }
    if (!key.key) return fail(log, "This algorithm takes a key, not a secret.");
    const _qvEccKey* ecc = key.key->eccKey();
    const _qvEd25519* ed25519 = key.key->ed25519Key();
    return (algorithm.scheme == Scheme::rsa     ? key.key->isRsa()
            : algorithm.scheme == Scheme::ecdsa ? ecc && ecc->curve.getJwkCurveName().view() == algorithm.curve
                                                : ed25519 && !ed25519->isX25519) ||
           fail(log, "The key is of another type than the algorithm needs.");
}

bool sign(const SigningAlgorithm& algorithm, const JoseKey& key, const StringBuffer& text, DataBuffer& signature,
          LogBase& log) {
    if (algorithm.scheme == Scheme::hmac)
        return Hmac::doHmacToDb(text.getString(), text.getSize(), key.secret.data(), key.secret.size(),
                                algorithm.hashId, signature);
    if (algorithm.scheme == Scheme::ed25519) return fail(log, "Tokens are not signed with EdDSA, only checked.");
    if (!key.key->isPrivateKey()) return fail(log, "Signing needs a private key.");
    DataBuffer hash;
    doHashToDb(text.getString(), text.getSize(), hash, algorithm.hashId);
    if (algorithm.scheme == Scheme::rsa)
        return Rsa2::padAndSignHash(hash.bytes(), *key.key->rsaKey(), RsaHalf::privateKey, signature,
                                    {.hashId = algorithm.hashId}, log);
    _qvPrngR250 random;
    return key.key->eccKey()->eccSignHash(hash.bytes(), random, signature, _qvEccKey::Form::raw, log);
}

bool check(const SigningAlgorithm& algorithm, const JoseKey& key, std::string_view text, const DataBuffer& signature,
           LogBase& log) {
    bool valid = false;
    if (algorithm.scheme == Scheme::hmac) {
        SecretBytes expected;
        Hmac::doHmacToDb(text.data(), text.size(), key.secret.data(), key.secret.size(), algorithm.hashId, expected);
        return signature.getSize() == expected.getSize() &&
               equalInConstantTime(signature.getData(), expected.getData(), expected.getSize());
    }
    if (algorithm.scheme == Scheme::ed25519)
        return ed25519Verify(signature.bytes(), bytesOf(text), key.key->ed25519Key()->publicKey.bytes());
    DataBuffer hash;
    doHashToDb(text.data(), text.size(), hash, algorithm.hashId);
    // One way to write it: no zeros in front, and not in reverse order, which other signatures may have.
    if (algorithm.scheme == Scheme::rsa)
        return signature.getSize() == key.key->rsaKey()->getModulusByteLen() &&
               Rsa2::verifyHashSsh(signature.bytes(), hash.bytes(), *key.key->rsaKey(), valid, log) && valid;
    return signature.getSize() == 2 * algorithm.numberSize &&
           key.key->eccKey()->eccVerifyHash(signature.bytes(), algorithm.numberSize, hash.bytes(), valid, log) && valid;
}

}  // namespace

bool decodeTokenPart(TextView text, DataBuffer& out) {
    StringBuffer standard(text), again;
    standard.base64UrlToStd();
    const size_t before = out.getSize();
    ContentCoding::decodeBase64ToDb(standard, out);
    appendTokenPart(out.bytes().subspan(before), again);
    return again.equals(text);
}

void appendTokenPart(Bytes bytes, StringBuffer& out) {
    if (!out.isEmpty()) out.appendChar('.');
    const size_t before = out.getSize();
    ContentCoding::encodeBase64Url(bytes.data(), bytes.size(), out);
    while (out.getSize() > before && out.lastChar() == '=') out.shorten(1);
}

bool loadTokenJson(TextView text, ClsJsonObject& out, LogBase& log) {
    StringBuffer json(text);
    json.trim();
    if (!json.beginsWith("{") || !json.endsWith("}") || !out.loadJson(json, log)) return false;
    // Of two members with one name, the next reader may take the other.
    std::set<std::string> names;
    for (XString name; out.NameAt(int(names.size()), name);)
        if (!names.emplace(name.view()).second) return fail(log, "A name comes twice.");
    return true;
}

bool createJws(TextView header, Bytes payload, const JoseKey& key, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createJws");
    out.clear();
    const SigningAlgorithm* algorithm = readHeader(header, log);
    if (!algorithm || !fits(*algorithm, key, log)) return false;
    StringBuffer token;
    DataBuffer signature;
    appendTokenPart(bytesOf(header), token);
    appendTokenPart(payload, token);
    if (!sign(*algorithm, key, token, signature, log)) return false;
    appendTokenPart(signature.bytes(), token);
    out.takeSb(token);
    return true;
}

bool verifyJws(TextView token, const JoseKey& key, DataBuffer& payload, LogBase& log) {
    LogContextExitor context(log, "verifyJws");
    payload.clear();
    const std::string_view text = token;
    const size_t first = text.find('.'), second = first == text.npos ? first : text.find('.', first + 1);
    DataBuffer header, signature, decoded;
    if (second == text.npos || !decodeTokenPart(text.substr(0, first), header) ||
        !decodeTokenPart(text.substr(first + 1, second - first - 1), decoded) ||
        !decodeTokenPart(text.substr(second + 1), signature))
        return fail(log, "This is no signed token in compact form.");
    const SigningAlgorithm* algorithm = readHeader(header.text(), log);
    if (!algorithm || !fits(*algorithm, key, log)) return false;
    if (!check(*algorithm, key, text.substr(0, second), signature, log))
        return fail(log, "The signature of the token is wrong.");
    payload.takeDb(decoded);
    return true;
}

bool areClaimsValidNow(TextView text, LogBase& log) {
    auto claims = makeRef<ClsJsonObject>();
    LogNull quiet;
    if (!loadTokenJson(text, *claims, log)) return fail(log, "The claims of the token are no JSON object.");
    QuarvelSysTime now;
    now.getCurrentGmt();
    const double seconds = double(now.getUnixTime64());
    for (const char* name : {"exp", "nbf"}) {
        StringBuffer value;
        if (!claims->hasMember(name, quiet)) continue;
        char* end = nullptr;
        const double limit = claims->getStringOf(name, value, log) ? std::strtod(value.getString(), &end) : 0;
        if (!end || end == value.getString() || *end || !std::isfinite(limit)) {
            log.LogData("claim", name);
            return fail(log, "A time in the claims of the token is no number.");
        }
        if (*name == 'e' && seconds >= limit) return fail(log, "The token has expired.");
        if (*name == 'n' && seconds < limit) return fail(log, "The token is not valid yet.");
    }
    return true;
}

}  // namespace quarvel
