#include "pki/cms/SignerKey.h"

#include "core/LogBase.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/cms/AlgorithmIdentifier.h"
#include "pki/cms/AsnParts.h"
#include "pki/x509/DeviceSigning.h"

namespace quarvel {

namespace {

// The identifiers that name a digest with each kind of key. Null: the kind's older form, which leaves it to the
// SignerInfo.
struct SignatureName {
    int hashId;
    const char *rsa, *ecc, *dsa;
};
constexpr SignatureName signatureNames[] = {
    {HashId::sha256, "1.2.840.113549.1.1.11", "1.2.840.10045.4.3.2", "2.16.840.1.101.3.4.3.2"},
    {HashId::sha384, "1.2.840.113549.1.1.12", "1.2.840.10045.4.3.3", "2.16.840.1.101.3.4.3.3"},
    {HashId::sha512, "1.2.840.113549.1.1.13", "1.2.840.10045.4.3.4", "2.16.840.1.101.3.4.3.4"},
    {HashId::sha3_224, nullptr, "2.16.840.1.101.3.4.3.9", "2.16.840.1.101.3.4.3.5"},
    {HashId::sha3_256, nullptr, "2.16.840.1.101.3.4.3.10", "2.16.840.1.101.3.4.3.6"},
    {HashId::sha3_384, nullptr, "2.16.840.1.101.3.4.3.11", "2.16.840.1.101.3.4.3.7"},
    {HashId::sha3_512, nullptr, "2.16.840.1.101.3.4.3.12", "2.16.840.1.101.3.4.3.8"},
};

Asn1::Node algId(const char* oid, bool withNull) {
    auto node = sequenceOf(Asn1::newOid(oid));
    if (withNull) node->appendPart(Asn1::newNull());
    return node;
}

Asn1::Node hashAlgId(int hashId, bool withNull) {
    AlgorithmIdentifier algorithm;
    algorithm.setHashOid(hashId);
    return algorithm.hashAlgIdToAsn(withNull);
}

std::string failureText(const _qvPublicKey& key, const char* ending) {
    const std::string kind = key.isRsa() ? "RSA" : key.isEcc() ? "ECC" : "DSA";
    return "Failed to " + kind + " sign digest of authenticated attributes" + ending;
}

}  // namespace

Asn1::Node createSignerAlgId(const _qvPublicKey& key, const SignerAlgorithm& how, LogBase& log) {
    const SignatureName* name = nullptr;
    for (const auto& row : signatureNames)
        if (row.hashId == how.hashId) name = &row;
    if (const rsa_key* rsa = key.rsaKey()) {
        if (how.pss || rsa->isForPss)
            return pssAlgorithmAsn(how.hashId, pssMaxSaltLen(how.hashId, uint32_t(rsa->getModulusBitLen())));
        return algId(name && name->rsa && !how.plainRsa ? name->rsa : "1.2.840.113549.1.1.1", how.withNull);
    }
    if (key.isEcc()) return algId(name ? name->ecc : "1.2.840.10045.4.1", false);
    if (key.isDsa()) return algId(name ? name->dsa : "1.2.840.10040.4.3", false);
    key.logKeyType(log);
    return nullptr;
}

bool SignerKey::find(LogBase& log) {
    if (!m_certificate.hasPrivateKey(log)) return fail(log, "Certificate does not have the associated private key.");
    const bool onCard = bool(m_certificate.minidriverLink().session);
    if (!onCard && m_certificate.copyPrivateKeyTo(m_key, log)) return true;
    LogContextExitor context(log, onCard ? "scmdGetPublicKey" : "pkcs11GetPublicKey");
    if (log.isVerbose()) log.LogInfo("The private key is not exportable.");
    return m_certificate.getCertPublicKey(m_key, log) || fail(log, "Unable to load public key DER.");
}

bool SignerKey::signHash(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how,
                         LogBase& log) const {
    signature.clear();
    if (!(m_key.isPrivateKey() ? signInMemory(hash, signature, how, log) : signOnDevice(hash, signature, how, log)))
        return false;
    log.LogDataInt64(m_key.isRsa()   ? "rsaSigLen"
                     : m_key.isEcc() ? "eccSigLen"
                                     : "dsaSigLen",
                     int64_t(signature.getSize()));
    return true;
}

bool SignerKey::signInMemory(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how,
                             LogBase& log) const {
    bool ok = false;
    if (const rsa_key* rsa = m_key.rsaKey(); rsa && (how.pss || rsa->isForPss)) {
        ok = Rsa2::signPss(hash.bytes(), *rsa, signature, how.hashId, -1, log);
    } else if (rsa) {
        // Here the NULL always stands (RFC 8017, 9.2), whatever the identifiers of the message have.
        const auto digestInfo = sequenceOf(hashAlgId(how.hashId, true), Asn1::newOctetString(hash.bytes()));
        DataBuffer der;
        ok = digestInfo->EncodeToDer(der, log) && Rsa2::signSslSig(der.bytes(), *rsa, signature, log);
    } else if (const _qvEccKey* ecc = m_key.eccKey()) {
        _qvPrngR250 random;
        ok = ecc->eccSignHash(hash.bytes(), random, signature, _qvEccKey::Form::der, log);
    } else if (const dsa_key* dsa = m_key.dsaKey()) {
        ok = dsaSignHashDer(hash.bytes(), *dsa, signature, log);
    }
    return ok || fail(log, failureText(m_key, "."));
}

bool SignerKey::signOnDevice(const DataBuffer& hash, DataBuffer& signature, const SignerAlgorithm& how,
                             LogBase& log) const {
    const DeviceSignature device{.pss = m_key.isRsa() && (how.pss || m_key.rsaKey()->isForPss),
                                 .hashId = how.hashId,
                                 .tokenContext = "pkcs7_pkcs11_sign"};
    if (signWithDevice(m_certificate, hash, signature, device, log))
        return m_key.isRsa() || signaturePairToDer(signature, log);
    const bool onCard = bool(m_certificate.minidriverLink().session);
    return fail(log, failureText(m_key, onCard ? " using ScMinidriver session." : " using CNG."));
}

}  // namespace quarvel
