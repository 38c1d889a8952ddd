// Keys as DER, PEM, XML and JWK, and what tells them apart.

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Md5.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/EncryptedPem.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshWire.h"

namespace quarvel {

namespace {

// Keys on Curve25519, by RFC 8410.

Asn1::Node curve25519Algorithm(const _qvEd25519& key) {
    auto algorithm = Asn1::newSequence();
    algorithm->appendPart(Asn1::newOid(key.isX25519 ? "1.3.101.110" : "1.3.101.112"));
    return algorithm;
}

bool writePkcs8(const _qvEd25519& key, DataBuffer& out, LogBase& log) {
    SecretBytes inner;
    auto info = Asn1::newSequence();
    return Asn1::newOctetString(key.privateKey.bytes())->EncodeToDer(inner, log) &&
           info->appendPart(Asn1::newInteger(0)) && info->appendPart(curve25519Algorithm(key)) &&
           info->appendPart(Asn1::newOctetString(inner.bytes())) && key.appendPkcs8Attributes(*info, log) &&
           info->EncodeToDer(out, log);
}

bool writeSpki(const _qvEd25519& key, DataBuffer& out, LogBase& log) {
    auto info = Asn1::newSequence();
    return info->appendPart(curve25519Algorithm(key)) && info->appendPart(Asn1::newBitString(key.publicKey.bytes())) &&
           info->EncodeToDer(out, log);
}

bool appendJwkNumber(TextView name, const MpInt& number, StringBuffer& out) {
    return out.append3(",\"", name, "\":\"") && mpIntToBase64Url(number, out) && out.appendChar('"');
}

bool writeRsaJwk(const rsa_key& key, StringBuffer& out) {
    const std::pair<const char*, const MpInt*> numbers[] = {{"n", &key.n},   {"e", &key.e},    {"d", &key.d},
                                                            {"p", &key.p},   {"q", &key.q},    {"dp", &key.dP},
                                                            {"dq", &key.dQ}, {"qi", &key.qInv}};
    out.append("{\"kty\":\"RSA\"");
    for (auto& [name, number] : numbers)
        if (!appendJwkNumber(name, *number, out)) return (out.secureClear(), false);
    return out.appendChar('}');
}

}  // namespace

// DER and PEM

bool _qvPublicKey::toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(true);
    if (!isPrivateKey()) return fail(log, "No private key.");
    if (const rsa_key* key = rsaKey())
        return traditional ? key->toRsaPkcs1PrivateKeyDer(out, log) : key->toRsaPkcs8PrivateKeyDer(out, log);
    if (const dsa_key* key = dsaKey())
        return traditional ? key->toDsaPkcs1PrivateKeyDer(out, log) : key->toDsaPkcs8PrivateKeyDer(out, log);
    if (const _qvEccKey* key = eccKey())
        return traditional ? key->toEccPkcs1PrivateKeyDer(out, log) : key->toEccPkcs8PrivateKeyDer(out, log);
    return writePkcs8(*ed25519Key(), out, log);
}

bool _qvPublicKey::toPubKeyDer(bool traditional, DataBuffer& out, LogBase& log) const {
    out.clear();
    if (const rsa_key* key = rsaKey())
        return traditional ? key->toRsaPkcs1PublicKeyDer(out, log) : key->toRsaPkcs8PublicKeyDer(out, log);
    if (const dsa_key* key = dsaKey()) return key->toDsaPkcs8PublicKeyDer(out, log);
    if (const _qvEccKey* key = eccKey()) return key->toPublicKeyDer_shortFmt(out, log);
    return isEd25519() ? writeSpki(*ed25519Key(), out, log) : fail(log, "No public key.");
}

const char* _qvPublicKey::privateKeyLabel(bool traditional) const {
    return !traditional || isEd25519() ? "PRIVATE KEY"
           : isRsa()                   ? "RSA PRIVATE KEY"
           : isEcc()                   ? "EC PRIVATE KEY"
                                       : "DSA PRIVATE KEY";
}

bool _qvPublicKey::toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const {
    SecretBytes der;
    if (!toPrivKeyDer(traditional, der, log)) return false;
    out.setSecure(true);
    writePemBlock(privateKeyLabel(traditional), der.bytes(), out);
    return true;
}

bool _qvPublicKey::toPublicKeyPem(StringBuffer& out, LogBase& log) const {
    DataBuffer der;
    if (!toPubKeyDer(false, der, log)) return false;
    writePemBlock("PUBLIC KEY", der.bytes(), out);
    return true;
}

bool _qvPublicKey::toPrivateKeyEncryptedPem(bool traditional, TextView password, const KeyEncryption& encryption,
                                            StringBuffer& out, LogBase& log) const {
    SecretBytes der;
    DataBuffer encrypted;
    traditional = traditional && !isEd25519();
    if (!toPrivKeyDer(traditional, der, log)) return false;
    if (traditional) return writeEncryptedPemBlock(privateKeyLabel(true), der, password, encryption, out, log);
    if (!getPkcs8Encrypted(der, password, encrypted, encryption, log)) return false;
    writePemBlock("ENCRYPTED PRIVATE KEY", encrypted.bytes(), out);
    return true;
}

KeyEncryption keyEncryptionByName(TextView name) {
    StringBuffer cipher(name);
    cipher.trim();
    for (int bits : {128, 192, 256}) {
        StringBuffer aes("aes");
        aes.appendInt(bits);
        if (cipher.equalsNoCase(aes)) return {CipherId::aes, bits, 16};
    }
    return {};
}

void _qvPublicKey::appendKeyAttributeLines(StringBuffer& out) const {
    // Their tree: [0] { SEQUENCE { OID, SET { BIT STRING } } … }
    const _qvKeyBase* key = keyBase();
    auto attributes = key ? key->pkcs8AttributesAsn() : nullptr;
    for (int i = 0; attributes && i < attributes->numAsnParts(); ++i) {
        const Asn1* attribute = attributes->getAsnPart(i);
        const Asn1* bits = attribute->getAsnPartByPath("21");
        StringBuffer oid;
        if (!bits || !bits->isBitString() || bits->content().size() < 2 || !attribute->getAsnPart(0)->getOid(oid) ||
            !oid.equals("2.5.29.15"))
            continue;
        out.append("Key Attributes\r\n    X509v3 Key Usage: ");
        out.appendHexBytes(bits->content().data() + 1, bits->content().size() - 1, false);
        out.appendCrlf();
        return;
    }
}

// XML and JWK

bool _qvPublicKey::toPrivKeyXml(StringBuffer& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(true);
    if (!isPrivateKey()) return fail(log, "No private key.");
    if (isRsa()) return rsaKey()->toRsaPrivateKeyXml(out, log);
    if (isDsa()) return dsaKey()->toDsaKeyXml(true, out, log);
    return isEcc() ? eccKey()->toEccPrivateKeyXml(out, log) : fail(log, "Ed25519 keys have no XML form.");
}

bool _qvPublicKey::toPubKeyXml(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (isRsa()) {
        if (!rsaKey()->toRsaPublicKeyXml(out, log)) return false;
        out.replaceAllOccurrences("RSAKeyValue>", "RSAPublicKey>");
        return true;
    }
    if (isDsa()) return dsaKey()->toDsaKeyXml(false, out, log);
    if (isEcc()) return eccKey()->toEccPublicKeyXml(out, log);
    return fail(log, isEmpty() ? "No public key." : "Ed25519 keys have no XML form.");
}

bool _qvPublicKey::toPrivKeyJwk(StringBuffer& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(true);
    if (!isPrivateKey()) return fail(log, "No private key.");
    if (isRsa()) return writeRsaJwk(*rsaKey(), out);
    return isEcc() ? eccKey()->toEccPrivateKeyJwk(out, log) : fail(log, "Only RSA and EC keys are written as JWK.");
}

// What tells keys apart

void _qvPublicKey::getKeyModulus(StringBuffer& out) const {
    out.clear();
    LogNull log;
    DataBuffer value;
    if (isRsa()) mpIntToDb(rsaKey()->n, value);
    if (isDsa()) mpIntToDb(dsaKey()->y, value);
    if (isEcc()) eccKey()->exportPublicPoint(value, log);
    if (isEd25519()) value.appendDb(ed25519Key()->publicKey);
    out.appendBase64(value.getData(), value.getSize());
}

bool _qvPublicKey::getSshFingerprint(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (isRsa()) return Rsa2::rsaSshFingerprint(*rsaKey(), out);
    if (isDsa()) return dsaKeyFingerprint(*dsaKey(), out);
    if (isEcc()) return eccKey()->getSshFingerprint(out, log);
    if (isEmpty()) return fail(log, "No public key.");
    out.setString("ssh-ed25519  ");
    return appendMd5Fingerprint(ed25519Key()->publicKey.bytes(), out);
}

bool _qvPublicKey::verifyTls13Signature(int padding, int hashId, Bytes content, Bytes signature, bool& valid,
                                        LogBase& log) const {
    valid = false;
    DataBuffer hash;
    doHashToDb(content.data(), content.size(), hash, hashId);
    if (isEcc()) return eccKey()->eccVerifyHash(signature, hash.bytes(), valid, log);
    if (!isRsa()) return fail(log, "Need to support non-RSA/EC keys...");
    if (padding == RsaPadding::pss) {
        valid = Rsa2::verifyRsaPss(signature, hash.bytes(), *rsaKey(), hashId, hashId, log);
        return true;
    }
    DataBuffer digestInfo, digest;
    if (!Rsa2::rsa_unsign(signature, *rsaKey(), RsaHalf::publicKey, digestInfo, log))
        return fail(log, "Failed to unsign TLS 1.3 signature.");
    if (!unpackCertVerifyAsn(digestInfo.bytes(), digest, log)) return fail(log, "Failed to unpack cert verify ASN.1");
    valid = digest.equals(hash);
    return true;
}

}  // namespace quarvel
