#include "pki/x509/CertRequest.h"

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/x509/SignatureAlgorithm.h"

namespace quarvel {

namespace {

// RSA's identifiers have the parameter NULL, the others none.
Asn1::Node algorithmAsn(const char* oid, bool isRsa = false) {
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid(oid));
    if (isRsa) algorithm->appendPart(Asn1::newNull());
    return algorithm;
}

// Gives the algorithm's identifier, which says how the signature was made; none on failure.
Asn1::Node sign(std::span<const uint8_t> data, const _qvPublicKey& key, DataBuffer& out, LogBase& log) {
    DataBuffer hash;
    doHashToDb(data.data(), data.size(), hash, HashId::sha256);
    if (const rsa_key* rsa = key.rsaKey()) {
        const RsaSignature how{.padding = rsa->isForPss ? RsaPadding::pss : RsaPadding::pkcs1};
        if (!Rsa2::padAndSignHash(hash.bytes(), *rsa, RsaHalf::privateKey, out, how, log)) return nullptr;
        return rsa->isForPss ? pssAlgorithmAsn(how.hashId, pssMaxSaltLen(how.hashId, uint32_t(rsa->n.bitCount())))
                             : algorithmAsn("1.2.840.113549.1.1.11", true);
    }
    if (key.isEcc()) {
        _qvPrngR250 random;
        const bool ok = key.eccKey()->eccSignHash(hash.bytes(), random, out, _qvEccKey::Form::der, log);
        return ok ? algorithmAsn("1.2.840.10045.4.3.2") : nullptr;
    }
    if (key.isDsa()) {
        const bool ok = dsaSignHashDer(hash.bytes(), *key.dsaKey(), out, log);
        return ok ? algorithmAsn("2.16.840.1.101.3.4.3.2") : nullptr;
    }
    uint8_t signature[64];
    const _qvEd25519* ed25519 = key.ed25519Key();
    if (!ed25519 || ed25519->isX25519) return (log.LogError("This key cannot sign."), nullptr);
    if (!ed25519Sign(data, ed25519->privateKey.bytes(), ed25519->publicKey.bytes(), signature)) return nullptr;
    out.append(signature, sizeof signature);
    return algorithmAsn("1.3.101.112");
}

struct Request {
    DerElement info, subject, publicKey, algorithm, signature;

    bool read(std::span<const uint8_t> der) {
        DerReader parts, body;
        DerElement version;
        if (!DerReader(der).enter(DerTag::sequence, parts) || !parts.next(DerTag::sequence, info)) return false;
        body = DerReader(info.content);
        return body.next(DerTag::integer, version) && body.next(DerTag::sequence, subject) &&
               body.next(DerTag::sequence, publicKey) && parts.next(DerTag::sequence, algorithm) &&
               parts.next(DerTag::bitString, signature) && !signature.content.empty();
    }
};

bool readRequest(std::span<const uint8_t> der, Request& out, LogBase& log) {
    return out.read(der) || fail(log, "This is no certificate request.");
}

}  // namespace

bool createCertRequest(TextView subject, const _qvPublicKey& privateKey, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createCertRequest");
    DataBuffer name, key, body, signature;
    out.clear();
    if (!privateKey.isPrivateKey()) return fail(log, "No private key.");
    if (!dnStringToDer(subject, name, log) || !privateKey.toPubKeyDer(false, key, log)) return false;

    auto info = Asn1::newSequence();
    info->appendPart(Asn1::newInteger(0));
    info->appendPart(DecodeToAsn(name.bytes(), nullptr, log));
    info->appendPart(DecodeToAsn(key.bytes(), nullptr, log));
    info->appendPart(Asn1::newContextConstructed(0));  // no attributes
    if (!info->EncodeToDer(body, log)) return false;
    auto algorithm = sign(body.bytes(), privateKey, signature, log);
    if (!algorithm) return false;

    auto request = Asn1::newSequence();
    request->appendPart(std::move(info));
    request->appendPart(std::move(algorithm));
    request->appendPart(Asn1::newBitString(signature.bytes()));
    return request->EncodeToDer(out, log);
}

bool verifyCertRequest(std::span<const uint8_t> der, LogBase& log) {
    LogContextExitor context(log, "verifyCertRequest");
    Request request;
    SignatureAlgorithm algorithm;
    _qvPublicKey key;
    if (!readRequest(der, request, log) || !algorithm.load(request.algorithm.whole) ||
        !key.loadAnyDer(request.publicKey.whole, log))
        return false;
    return algorithm.verify(request.info.whole, request.signature.content.subspan(1), key, log) ||
           fail(log, "The request's signature is not that of its key.");
}

bool getCertRequestSubject(std::span<const uint8_t> der, DistinguishedName& out, LogBase& log) {
    Request request;
    return readRequest(der, request, log) && out.loadDer(request.subject.whole, log);
}

}  // namespace quarvel
