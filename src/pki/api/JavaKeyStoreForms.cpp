// Java key stores as PEM, PFX and sets of JSON web keys, and back from those.

#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "json/api/JsonArray.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/Pem.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// Calls with each key that the password opens, and its chain. Keys may have passwords of their own.
template <class Visit>
bool ClsJavaKeyStore::forEachKey(const XString& password, int& numOpened, LogBase& log, Visit visit) {
    for (int i = 0; i < int(m_file.privateKeys.size()); ++i) {
        const auto key = getClsPrivateKey(password, i, log);
        if (!key) continue;
        ++numOpened;
        const auto chain = getPrivateKeyCertChain(i, log);
        if (!chain || !visit(*key, *chain, m_file.privateKeys[size_t(i)])) return false;
    }
    return true;
}

// A password that opens none of the keys is wrong.
static bool isPasswordRight(int numOpened, size_t numKeys, LogBase& log) {
    return numOpened > 0 || numKeys == 0 || fail(log, "The password opens none of the keys.");
}

Ref<ClsPem> ClsJavaKeyStore::ToPem(const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "ToPem");
    auto& log = frame.log();
    auto pem = ClsPem::createNewCls();
    int numOpened = 0;
    bool ok = forEachKey(password, numOpened, log, [&](ClsPrivateKey& key, ClsCertChain& chain, const JksPrivateKey&) {
        return pem->addPrivateKey2(key, chain, log);
    });
    ok = ok && isPasswordRight(numOpened, m_file.privateKeys.size(), log);
    for (const auto& entry : m_file.trustedCerts) ok = ok && pem->addCertificate(entry.certificate.get(log), log);
    frame.finish(ok);
    return ok ? pem : nullptr;
}

// Java finds the entries of a PFX by these names, and takes for trusted what says so.
static bool nameKey(ClsPrivateKey& key, const StringBuffer& alias, LogBase& log) {
    _qvPublicKey copy;
    if (!key.copyPrivateKeyTo(copy, log)) return false;
    copy.bagAttributes().friendlyName = alias;
    return key.setPrivateKey(copy, log);
}

static Ref<Certificate> trustedForPfx(const JksTrustedCert& entry, LogBase& log) {
    const auto certificate = entry.certificate.get(log);
    if (!certificate) return nullptr;
    auto named = Certificate::createFromX509(certificate->x509());
    named->bagAttributes().friendlyName = entry.alias;
    named->bagAttributes().others.emplace_back(
        "<sequence><oid>2.16.840.1.113894.746875.1.1</oid><set><oid>2.5.29.37.0</oid></set></sequence>");
    return named;
}

Ref<ClsPfx> ClsJavaKeyStore::ToPfx(const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "ToPfx");
    auto& log = frame.log();
    auto pfx = ClsPfx::createNewCls();
    int numOpened = 0;
    bool ok =
        forEachKey(password, numOpened, log, [&](ClsPrivateKey& key, ClsCertChain& chain, const JksPrivateKey& entry) {
            return nameKey(key, entry.alias, log) && pfx->addPfxPrivateKey(key, chain, log);
        });
    ok = ok && isPasswordRight(numOpened, m_file.privateKeys.size(), log);
    for (const auto& entry : m_file.trustedCerts) ok = ok && pfx->addTrustedCert(trustedForPfx(entry, log), log);
    frame.finish(ok);
    return ok ? pfx : nullptr;
}

// Sets of JSON web keys (RFC 7517)

static bool emitJwk(ClsPrivateKey& key, ClsCertChain& chain, const StringBuffer& alias, StringBuffer& out,
                    LogBase& log) {
    XBurnAfterUsing text;
    StringBuffer kid(alias);
    const auto json = makeRef<ClsJsonObject>();
    if (!key.getJwk(text, log) || !json->loadJson(text, log)) return false;
    kid.trim();
    if (!kid.isEmpty()) json->updateString("kid", kid, log);
    LogContextExitor context(log, "addX5c");
    const auto x5c = json->appendArrayUtf8("x5c");
    for (int i = 0; i < chain.get_NumCerts(); ++i) {
        DataBuffer der;
        StringBuffer base64;
        chain.getCertBinary(i, der);
        base64.appendBase64(der.getData(), der.getSize());
        x5c->AddStringAt(-1, XString(base64));
    }
    return json->emitToSb(out, log);
}

static bool emitSecretJwk(const JksSecretKey& entry, const XString& password, StringBuffer& out, LogBase& log) {
    SecretBytes key;
    StringBuffer algorithm, text;
    text.setSecure(true);
    if (!entry.unsealKey(password, key, algorithm, log) || !key.encodeDB("base64url", text)) return false;
    const auto json = makeRef<ClsJsonObject>();
    json->updateString("kty", "oct", log);
    json->updateString("alg", algorithm, log);
    json->updateString("k", text, log);
    if (!entry.alias.isEmpty()) json->updateString("kid", entry.alias, log);
    return json->emitToSb(out, log);
}

bool ClsJavaKeyStore::ToJwkSet(const XBurnAfterUsing& password, ClsStringBuilder& jwkSet) {
    MethodFrame frame(*this, "ToJwkSet");
    auto& log = frame.log();
    log.LogDataLong("numPrivateKeys", int64_t(m_file.privateKeys.size()));
    log.LogDataLong("numSecretKeys", int64_t(m_file.secretKeys.size()));
    StringBuffer keys, each;
    for (auto* secret : {&keys, &each}) secret->setSecure(true);
    const auto append = [&] {
        if (!keys.isEmpty()) keys.appendChar(',');
        keys.append(each);
        each.secureClear();
        return true;
    };
    int numOpened = 0;
    bool ok =
        forEachKey(password, numOpened, log, [&](ClsPrivateKey& key, ClsCertChain& chain, const JksPrivateKey& entry) {
            return emitJwk(key, chain, entry.alias, each, log) && append();
        });
    for (const auto& entry : m_file.secretKeys)
        if (ok && emitSecretJwk(entry, password, each, log)) numOpened += append();
    ok = ok && isPasswordRight(numOpened, m_file.privateKeys.size() + m_file.secretKeys.size(), log);
    if (!ok) return frame.finish(false);
    XBurnAfterUsing text;
    keys.prepend("{\"keys\":[");
    keys.append("]}");
    text.takeUtf8Sb(keys);
    return frame.finish(jwkSet.append(text));
}

bool ClsJavaKeyStore::addJwk(ClsJsonObject& jwk, int index, const XString& password, LogBase& log) {
    LogNull quiet;
    StringBuffer kid, type, text;
    text.setSecure(true);
    jwk.getStringOf("kid", kid, quiet);
    jwk.getStringOf("kty", type, quiet);
    XString alias(kid);
    alias.toLowerCase();
    const auto refuse = [&](const char* message) {
        log.LogError(message);
        log.LogDataLong("index", index);
        return false;
    };
    if (type.equalsNoCase("oct")) {
        StringBuffer algorithm;
        jwk.getStringOf("alg", algorithm, quiet);
        jwk.getStringOf("k", text, quiet);
        return addSecretKey(text, "base64url", algorithm, alias, password, log) ||
               refuse("Failed to load symmetric key.");
    }
    if (!type.equalsNoCase("EC") && !type.equalsNoCase("RSA")) {
        log.LogDataSb("unsupportedKeyType", type);
        return false;
    }
    const auto key = ClsPrivateKey::createNewCls();
    const auto chain = ClsCertChain::createNewCls();
    if (!jwk.emitToSb(text, log) || !key->loadJwk(text, log)) return refuse("Failed to load Nth JWK");
    if (!chain->loadX5C(jwk, log)) return refuse("Failed to load x5c cert chain");
    if (!addPrivateKey2(*key, *chain, alias, password, log)) return refuse("Failed to load EC or RSA private key.");
    addTrustedBySubject(chain->getCertPtr(0), log);
    return true;
}

bool ClsJavaKeyStore::LoadJwkSet(const XBurnAfterUsing& password, ClsJsonObject& jwkSet) {
    MethodFrame frame(*this, "LoadJwkSet");
    auto& log = frame.log();
    LogNull quiet;
    m_file.clearEntries();
    const int count = jwkSet.sizeOfArray("keys", quiet);
    for (int i = 0; i < count; ++i) {
        StringBuffer path("keys[");
        path.appendInt(i);
        path.appendChar(']');
        const auto jwk = jwkSet.objectOf(path, log);
        if (!jwk) {
            log.LogDataLong("index", i);
            return frame.finish(fail(log, "Failed to get key at index."));
        }
        if (!addJwk(*jwk, i, password, log)) return frame.finish(false);
    }
    return frame.finish(true);
}

}  // namespace quarvel
