#include "pki/x509/SignatureAlgorithm.h"

#include "core/LogBase.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

namespace {

using Kind = SignatureAlgorithm::Kind;

constexpr struct {
    const char* oid;
    Kind kind;
    int hashId;
} algorithms[] = {{"1.2.840.113549.1.1.11", Kind::rsa, HashId::sha256},
                  {"1.2.840.113549.1.1.12", Kind::rsa, HashId::sha384},
                  {"1.2.840.113549.1.1.13", Kind::rsa, HashId::sha512},
                  {"1.2.840.113549.1.1.5", Kind::rsa, HashId::sha1},
                  {"1.3.14.3.2.29", Kind::rsa, HashId::sha1},
                  {"1.2.840.113549.1.1.4", Kind::rsa, HashId::md5},
                  {"1.2.840.113549.1.1.2", Kind::rsa, HashId::md2},
                  {"2.16.840.1.101.3.4.3.14", Kind::rsa, HashId::sha3_256},
                  {"2.16.840.1.101.3.4.3.15", Kind::rsa, HashId::sha3_384},
                  {"2.16.840.1.101.3.4.3.16", Kind::rsa, HashId::sha3_512},
                  {"1.2.840.10045.4.3.2", Kind::ecdsa, HashId::sha256},
                  {"1.2.840.10045.4.3.3", Kind::ecdsa, HashId::sha384},
                  {"1.2.840.10045.4.3.4", Kind::ecdsa, HashId::sha512},
                  {"1.2.840.10045.4.1", Kind::ecdsa, HashId::sha1},
                  {"2.16.840.1.101.3.4.3.10", Kind::ecdsa, HashId::sha3_256},
                  {"2.16.840.1.101.3.4.3.11", Kind::ecdsa, HashId::sha3_384},
                  {"2.16.840.1.101.3.4.3.12", Kind::ecdsa, HashId::sha3_512},
                  {"1.2.840.10040.4.3", Kind::dsa, HashId::sha1},
                  {"2.16.840.1.101.3.4.3.2", Kind::dsa, HashId::sha256},
                  {"2.16.840.1.101.3.4.3.3", Kind::dsa, HashId::sha384},
                  {"2.16.840.1.101.3.4.3.4", Kind::dsa, HashId::sha512},
                  {"1.3.101.112", Kind::ed25519, HashId::none}};

constexpr const char* pssOid = "1.2.840.113549.1.1.10";

bool readHash(DerReader algorithm, int& hashId) {
    DerElement oid;
    StringBuffer dotted;
    return algorithm.next(DerTag::oid, oid) && oidToDotted(oid.content, dotted) && (hashId = hashOidToId(dotted)) != 0;
}

// { [0] hash, [1] { mgf1, hash }, [2] salt length }; what is absent means SHA-1 and 20 bytes.
bool readPss(DerReader parameters, SignatureAlgorithm& out) {
    out.hashId = out.mgfHashId = HashId::sha1;
    DerReader tagged, algorithm;
    DerElement type, length;
    if (parameters.enter(DerTag::contextConstructed(0), tagged) &&
        !(tagged.enter(DerTag::sequence, algorithm) && readHash(algorithm, out.hashId)))
        return false;
    if (parameters.enter(DerTag::contextConstructed(1), tagged)) {
        DerReader hash;
        if (!tagged.enter(DerTag::sequence, algorithm) || !algorithm.next(DerTag::oid, type) ||
            !algorithm.enter(DerTag::sequence, hash) || !readHash(hash, out.mgfHashId))
            return false;
    }
    if (parameters.enter(DerTag::contextConstructed(2), tagged)) {
        if (!tagged.next(DerTag::integer, length) || length.content.size() > 2) return false;
        out.saltLength = 0;
        for (uint8_t octet : length.content) out.saltLength = out.saltLength << 8 | octet;
    }
    return true;
}

}  // namespace

bool SignatureAlgorithm::load(Bytes algorithmIdentifier) {
    *this = {};
    DerReader parts, parameters;
    DerElement type;
    if (!DerReader(algorithmIdentifier).enter(DerTag::sequence, parts) || !parts.next(DerTag::oid, type) ||
        !oidToDotted(type.content, oid))
        return false;
    for (auto& row : algorithms)
        if (oid.equals(row.oid)) {
            kind = row.kind;
            hashId = row.hashId;
        }
    if (!oid.equals(pssOid)) return true;
    kind = Kind::rsaPss;
    parts.enter(DerTag::sequence, parameters);
    return readPss(parameters, *this);
}

bool SignatureAlgorithm::verify(Bytes data, Bytes signature, const _qvPublicKey& key, LogBase& log) const {
    DataBuffer hash;
    if (hashId) doHashToDb(data.data(), data.size(), hash, hashId);
    bool valid = false;
    if ((kind == Kind::rsa || kind == Kind::rsaPss) && key.isRsa()) {
        RsaSignature settings;
        settings.padding = kind == Kind::rsa ? RsaPadding::pkcs1 : RsaPadding::pss;
        settings.hashId = hashId;
        settings.mgfHash = mgfHashId;
        settings.saltLen = saltLength;
        return Rsa2::verifyHash(signature, hash.bytes(), *key.rsaKey(), RsaHalf::publicKey, valid, settings, log) &&
               valid;
    }
    if (kind == Kind::ecdsa && key.isEcc())
        return key.eccKey()->eccVerifyHash(signature, hash.bytes(), valid, log) && valid;
    if (kind == Kind::dsa && key.isDsa())
        return dsaVerifyDerSig(signature, hash.bytes(), *key.dsaKey(), valid, log) && valid;
    if (kind == Kind::ed25519 && key.isEd25519())
        return ed25519Verify(signature, data, key.ed25519Key()->publicKey.bytes());
    log.LogError("The signature's algorithm is unknown, or not the key's.");
    log.LogDataSb("signatureAlgorithm", oid);
    key.logKeyType(log);
    return false;
}

}  // namespace quarvel
