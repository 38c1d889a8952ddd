#include "net/transport/tls/TlsSignatures.h"

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/x509/DeviceSigning.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// Since TLS 1.3 the first byte may say that the second names padding and digest together.
constexpr uint8_t namedBySecond = 8;
constexpr uint8_t rsaSignature = 1, dsaSignature = 2, ecdsaSignature = 3;

constexpr struct {
    uint8_t code;
    int hashId;
} hashCodes[] = {{2, HashId::sha1}, {4, HashId::sha256}, {5, HashId::sha384}, {6, HashId::sha512}};

Bytes sha1Part(TlsVersion version, Bytes hash) { return version < TlsVersion::tls12 ? hash.last(20) : hash; }

// A signed digest is compared with all that stands around it: whoever reads it instead can be given other bytes.
bool verifyRsaDigestInfo(int hashId, Bytes hash, Bytes signature, const rsa_key& key, bool& valid, LogBase& log) {
    for (const bool withNull : {true, false}) {
        StringBuffer oid;
        DataBuffer expected;
        auto algorithm = Asn1::newSequence(), info = Asn1::newSequence();
        if (!hashAlgToOid(hashId, oid)) return false;
        algorithm->appendPart(Asn1::newOid(oid));
        if (withNull) algorithm->appendPart(Asn1::newNull());
        info->appendPart(std::move(algorithm));
        info->appendPart(Asn1::newOctetString(hash));
        LogNull quiet;
        if (!info->EncodeToDer(expected, log)) return false;
        if (Rsa2::verifySslSig(signature, expected.bytes(), key, valid, quiet) && valid) return true;
    }
    return true;
}

}  // namespace

int tlsSchemeHash(TlsSignatureScheme scheme) {
    if (scheme.hash == namedBySecond) {
        if (scheme.signature == 5 || scheme.signature == 10) return HashId::sha384;
        return scheme.signature == 6 || scheme.signature == 11 ? HashId::sha512 : HashId::sha256;
    }
    for (const auto& [code, hashId] : hashCodes)
        if (code == scheme.hash) return hashId;
    return HashId::none;
}

TlsSignatureScheme tlsSignatureScheme(int hashId, const _qvPublicKey& key) {
    const uint8_t signature = key.isRsa()   ? rsaSignature
                              : key.isDsa() ? dsaSignature
                              : key.isEcc() ? ecdsaSignature
                                            : 0;
    if (key.isRsa() && key.rsaKey()->isForPss)
        return hashId == HashId::sha256   ? TlsSignatureScheme{namedBySecond, 9}
               : hashId == HashId::sha384 ? TlsSignatureScheme{namedBySecond, 10}
               : hashId == HashId::sha512 ? TlsSignatureScheme{namedBySecond, 11}
                                          : TlsSignatureScheme{};
    for (const auto& row : hashCodes)
        if (row.hashId == hashId && signature) return {row.code, signature};
    return {};
}

bool signTlsHash(TlsVersion version, int hashId, Bytes hash, const _qvPublicKey& key, DataBuffer& signature,
                 LogBase& log) {
    _qvPrngR250 random;
    if (const rsa_key* rsa = key.rsaKey()) {
        if (version < TlsVersion::tls12) return Rsa2::signSslSig(hash, *rsa, signature, log);
        const int padding = rsa->isForPss ? RsaPadding::pss : RsaPadding::pkcs1;
        return Rsa2::padAndSignHash(hash, *rsa, RsaHalf::privateKey, signature, {.padding = padding, .hashId = hashId},
                                    log);
    }
    signature.clear();
    if (const _qvEccKey* ecc = key.eccKey())
        return ecc->eccSignHash(sha1Part(version, hash), random, signature, _qvEccKey::Form::der, log);
    return fail(log, "Not a supported private key type.");
}

bool signTlsHashOnDevice(TlsVersion version, int hashId, Bytes hash, const Certificate& certificate,
                         const _qvPublicKey& publicKey, DataBuffer& signature, LogBase& log) {
    if (!publicKey.isRsa() && !publicKey.isEcc()) return fail(log, "Not a supported private key type.");
    const bool isOld = version < TlsVersion::tls12;
    const DataBuffer data(publicKey.isRsa() ? hash : sha1Part(version, hash));
    DeviceSignature how{.pss = publicKey.isRsa() && publicKey.rsaKey()->isForPss && !isOld,
                        .hashId = !isOld              ? hashId
                                  : publicKey.isRsa() ? HashId::none
                                                      : HashId::sha1,
                        .cardContext = "scMinidriver_sign",
                        .tokenContext = "certVerify_pkcs11"};
    if (!signWithDevice(certificate, data, signature, how, log)) return false;
    return publicKey.isRsa() || signaturePairToDer(signature, log);
}

bool verifyTlsHash(TlsVersion version, TlsSignatureScheme scheme, Bytes hash, Bytes signature, const _qvPublicKey& key,
                   bool& valid, LogBase& log) {
    valid = false;
    const int hashId = tlsSchemeHash(scheme);
    if (version == TlsVersion::tls12) {
        const uint8_t kind = scheme.hash == namedBySecond ? rsaSignature : scheme.signature;
        if (kind == rsaSignature && !key.isRsa()) return fail(log, "Unable to parse RSA public key.");
        if (kind == dsaSignature && !key.isDsa()) return fail(log, "Unable to parse DSA public key.");
        if (kind == ecdsaSignature && !key.isEcc()) return fail(log, "Unable to parse ECC public key.");
    }
    if (const rsa_key* rsa = key.rsaKey()) {
        if (version < TlsVersion::tls12) return Rsa2::verifySslSig(signature, hash, *rsa, valid, log);
        if (scheme.hash == namedBySecond) {
            const RsaSignature pss{.padding = RsaPadding::pss, .hashId = hashId, .mgfHash = hashId};
            return Rsa2::verifyHash(signature, hash, *rsa, RsaHalf::publicKey, valid, pss, log);
        }
        return verifyRsaDigestInfo(hashId, hash, signature, *rsa, valid, log);
    }
    if (const _qvEccKey* ecc = key.eccKey()) return ecc->eccVerifyHash(signature, sha1Part(version, hash), valid, log);
    if (const dsa_key* dsa = key.dsaKey()) return dsaVerifyDerSig(signature, sha1Part(version, hash), *dsa, valid, log);
    log.LogDataLong("sigAlg", scheme.signature);
    return fail(log, "Unsupported kex signature algorithm.");
}

}  // namespace quarvel
