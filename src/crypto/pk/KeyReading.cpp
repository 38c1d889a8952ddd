// Keys from DER and other binary forms.

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/pk/KeyFileCipher.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

namespace {

enum class Curve25519 { none, ed25519, x25519 };

// The kind of key that an AlgorithmIdentifier announces.
int kindOfAlgorithm(const Asn1& algorithm, Curve25519& curve, LogBase& log) {
    StringBuffer oid;
    if (!algorithm.getAsnPart(0) || !algorithm.getAsnPart(0)->getOid(oid))
        return (log.LogError("Invalid ASN.1: no algorithm identifier."), _qvPublicKey::none);
    curve = oid.equals("1.3.101.112")   ? Curve25519::ed25519
            : oid.equals("1.3.101.110") ? Curve25519::x25519
                                        : Curve25519::none;
    if (curve != Curve25519::none) return _qvPublicKey::ed25519;
    if (oid.equals("1.2.840.10045.2.1")) return _qvPublicKey::ecc;
    if (oid.equals("1.2.840.10040.4.1")) return _qvPublicKey::dsa;
    if (oid.beginsWith("1.2.840.113549.1.1.") || oid.equals("2.5.8.1.1")) return _qvPublicKey::rsa;
    log.LogError("Unsupported key algorithm.");
    log.LogDataSb("oid", oid);
    return _qvPublicKey::none;
}

// The traditional forms are told apart by the number and kind of their parts.
int kindOfSequence(const Asn1& root) {
    const int count = root.numAsnParts();
    if (count >= 2 && root.getAsnPart(1)->isOctetString()) return _qvPublicKey::ecc;
    for (int i = 0; i < std::min(count, 9); ++i)
        if (!root.getAsnPart(i)->isInteger()) return _qvPublicKey::none;
    return count == 6 ? _qvPublicKey::dsa : count == 2 || count >= 9 ? _qvPublicKey::rsa : _qvPublicKey::none;
}

}  // namespace

bool _qvPublicKey::loadAnyDer(Bytes der, LogBase& log) {
    clearPublicKey();
    auto root = DecodeToAsn(der, nullptr, log);
    return root && loadAnyAsn(*root, log);
}

bool _qvPublicKey::loadAnyAsn(const Asn1& root, LogBase& log) {
    clearPublicKey();
    if (isPkcs8Encrypted(root)) return fail(log, "This private key is encrypted: it needs a password.");
    const Asn1 *first = root.getAsnPart(0), *second = root.getAsnPart(1);
    const bool isSpki = first && first->isSequence(), isPkcs8 = !isSpki && second && second->isSequence();
    Curve25519 curve = Curve25519::none;
    const int kind = !root.isSequence() || !second ? none
                     : isSpki || isPkcs8           ? kindOfAlgorithm(isSpki ? *first : *second, curve, log)
                                                   : kindOfSequence(root);
    bool loaded = false;
    if (kind == ed25519) {
        loaded = loadRfc8410(root, curve == Curve25519::x25519, log);
    } else if (initNewKey(kind)) {
        loaded = kind == rsa         ? rsaKey()->loadRsaAsn(root, log)
                 : kind == ecc       ? eccKey()->loadAnyEccAsn(root, log)
                 : isSpki || isPkcs8 ? dsaKey()->loadDsaPkcs8Asn(root, log)
                                     : dsaKey()->loadDsaPkcs1Asn(root, log);
    } else {
        log.LogError("This ASN.1 is no key.");
    }
    if (!loaded) return (clearPublicKey(), false);
    if (isPkcs8) const_cast<_qvKeyBase*>(keyBase())->takePkcs8Attributes(root);
    return true;
}

bool _qvPublicKey::loadProtectedDer(Bytes der, TextView password, LogBase& log) {
    clearPublicKey();
    auto root = DecodeToAsn(der, nullptr, log);
    if (!root || !isPkcs8Encrypted(*root)) return root && loadAnyAsn(*root, log);
    return tryTextForms(password, [&](TextView form) {
        SecretBytes opened;
        return pkcs8_decrypt(*root, form, opened, this, nullptr, log);
    });
}

// PKCS#8, whose string holds another one, and SubjectPublicKeyInfo. Version 1 of PKCS#8 may also have the public key.
bool _qvPublicKey::loadRfc8410(const Asn1& root, bool isX25519, LogBase& log) {
    if (root.getAsnPart(0)->isSequence()) {
        const Asn1& bits = *root.getAsnPart(1);
        if (bits.contentSize() == 33 && !bits.isConstructed())
            return loadCurve25519(bits.content().subspan(1), {}, isX25519, log);
    } else if (const Asn1* octets = root.getAsnPart(2)) {
        auto inner = DecodeToAsn(octets->content(), nullptr, log);
        Bytes publicKey;
        for (int i = 3; i < root.numAsnParts(); ++i) {
            const Asn1& part = *root.getAsnPart(i);
            if (part.tagNumber() == 1 && part.content().size() == 33) publicKey = part.content().subspan(1);
        }
        if (inner && inner->isOctetString() && inner->contentSize() == 32)
            return loadCurve25519(publicKey, inner->content(), isX25519, log);
    }
    return fail(log, "Invalid ASN.1 for a key on Curve25519.");
}

bool rsaPrivateKeyBlobToDer(std::span<const uint8_t> blob, DataBuffer& out, LogBase& log) {
    constexpr uint8_t privateKeyBlob = 7;
    constexpr uint32_t rsa2 = 0x32415352, mostBits = 16384;
    ByteReader in(blob);
    uint8_t type = 0, version = 0;
    uint32_t magic = 0, bits = 0, exponent = 0;
    if (!in.u8(type) || !in.u8(version) || !in.skip(6) || !in.u32le(magic) || !in.u32le(bits) || !in.u32le(exponent) ||
        type != privateKeyBlob || magic != rsa2 || bits > mostBits)
        return fail(log, "This is no private RSA key of Windows.");

    rsa_key key;
    key.isPrivate = true;
    mp_set_u32(key.e, exponent);
    const size_t whole = (bits + 7) / 8, half = (bits + 15) / 16;
    const std::pair<MpInt*, size_t> numbers[] = {{&key.n, whole}, {&key.p, half},    {&key.q, half}, {&key.dP, half},
                                                 {&key.dQ, half}, {&key.qInv, half}, {&key.d, whole}};
    for (auto& [number, size] : numbers) {
        ByteReader::Bytes lowestFirst;
        if (!in.bytes(size, lowestFirst)) return fail(log, "The key ends too early.");
        SecretBytes bytes;
        bytes.append(lowestFirst);
        bytes.reverseBytes();
        mpIntFromBytes(bytes.bytes(), *number);
    }
    out.secureClear();
    return key.isSound(log) && key.toRsaPkcs1PrivateKeyDer(out, log);
}

// A PVK file: a header and the blob above.
bool _qvPublicKey::loadPvk(Bytes file, LogBase& log) {
    ByteReader in(file);
    uint32_t encrypted = 0, saltSize = 0, keySize = 0;
    ByteReader::Bytes key;
    if (!in.skip(12) || !in.u32le(encrypted) || !in.u32le(saltSize) || !in.u32le(keySize) || !in.skip(saltSize) ||
        !in.bytes(keySize, key))
        return fail(log, "The PVK file ends too early.");
    if (encrypted || saltSize) return fail(log, "PVK files with a password are not supported.");
    SecretBytes der;
    return rsaPrivateKeyBlobToDer(key, der, log) && loadAnyDer(der.bytes(), log);
}

bool _qvPublicKey::loadAnyFormat(const DataBuffer& data, TextView password, LogBase& log) {
    static constexpr uint8_t pvkStart[] = {0x1E, 0xF1, 0xB5, 0xB0};
    clearPublicKey();
    if (data.beginsWith(pvkStart, sizeof pvkStart)) return loadPvk(data.bytes(), log);
    constexpr uint8_t sequence = 0x30;  // no text of a key begins with this digit
    if (data.firstByte() == sequence) return loadProtectedDer(data.bytes(), password, log);
    XString text;
    text.setSecure(true);
    const int codePage = data.detectObviousCodePage();
    codePage > 0 ? text.setFromEncoded(codePage, data, &log) : text.setFromAnsi(data.text());
    return loadAnyString(false, text, password, log);
}

}  // namespace quarvel
