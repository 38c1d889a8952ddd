#include "crypto/pk/SshBlobs.h"
#include "crypto/Secrets.h"

#include "core/LogBase.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshWire.h"

namespace quarvel {

namespace {

constexpr size_t curve25519Size = 32;

// SSH knows three curves, by their size.
const char* sshCurve(const _qvPublicKey& key) {
    const int bits = key.getBitLength();
    return bits <= 256 ? "nistp256" : bits <= 384 ? "nistp384" : "nistp521";
}

void packNumbers(std::initializer_list<const MpInt*> numbers, DataBuffer& out) {
    for (const MpInt* number : numbers) packSshMpint(number->get(), out);
}
bool parseNumbers(ByteReader& in, std::initializer_list<MpInt*> numbers, LogBase& log) {
    for (MpInt* number : numbers)
        if (!parseSshMpint(in, *number, log)) return false;
    return true;
}

bool isMissing(std::initializer_list<const MpInt*> numbers, LogBase& log) {
    for (const MpInt* number : numbers)
        if (number->isZero()) return (log.LogError("A part of the key is missing."), true);
    return false;
}

// Reads the type at the start of a blob and makes an empty key of its kind.
bool beginKey(ByteReader& in, _qvPublicKey& key, LogBase& log) {
    StringBuffer type;
    key.clearPublicKey();
    if (!parseSshString(in, type)) return fail(log, "Parse failure.");
    log.LogDataSb("keyType", type);
    if (type.contains("-cert-v")) return fail(log, "This is an SSH certificate, not a key.");
    return key.initNewKey(type.containsNoCase("rsa")   ? _qvPublicKey::rsa
                          : type.beginsWith("ecdsa-")  ? _qvPublicKey::ecc
                          : type.equals("ssh-ed25519") ? _qvPublicKey::ed25519
                                                       : _qvPublicKey::dsa);
}

// What SSH files keep of a private RSA key; the rest is computed.
bool completeRsa(const MpInt& e, const MpInt& d, const MpInt& p, const MpInt& q, const MpInt& qInv, rsa_key& key,
                 LogBase& log) {
    if (!isMissing({&e, &d, &p, &q, &qInv}, log) && Rsa2::rsaKeyFromFactors(p, q, e, d, qInv, key)) return true;
    return fail(log, "The parts of the RSA key do not belong together.");
}

bool finishDsa(ByteReader* privatePart, dsa_key& key, LogBase& log) {
    key.groupSize = 20;
    key.isPrivate = privatePart != nullptr;
    return !privatePart || parseSshMpint(*privatePart, key.x, log);
}

// The private half: the seed, or the seed and the public key.
bool readEd25519(ByteReader& in, ByteReader* privatePart, _qvPublicKey& key, LogBase& log) {
    DataBuffer publicKey;
    SecretBytes seed;
    if (!parseSshBinaryString(in, publicKey, log) || (privatePart && !parseSshBinaryString(*privatePart, seed, log)))
        return false;
    if (publicKey.getSize() != curve25519Size) return fail(log, "ed25519 public key size not equal to 32.");
    if (seed.getSize() == 2 * curve25519Size) seed.shorten(curve25519Size);
    if (privatePart && seed.getSize() != curve25519Size) {
        log.LogDataLong("ed25519_priv_key_size", int64_t(seed.getSize()));
        return fail(log, "ed25519 private key size not equal to 32.");
    }
    return key.loadEd25519(publicKey.bytes(), seed.bytes(), log);
}

bool readEcc(ByteReader& in, std::span<const uint8_t> privateBytes, _qvEccKey::SshPrivateForm form, _qvEccKey& key,
             LogBase& log) {
    StringBuffer curve;
    DataBuffer point;
    if (!parseSshString(in, curve)) return fail(log, "Failed to parse PuTTY key type.");
    log.LogDataSb("puttyKeyType", curve);
    return parseSshBinaryString(in, point, log) &&
           key.loadPrivateFromPuttySsh(curve, point.bytes(), privateBytes, form, log);
}

// Leaves no half of a key behind.
bool finish(bool loaded, _qvPublicKey& key) {
    if (!loaded) key.clearPublicKey();
    return loaded;
}

}  // namespace

bool keyToPublicKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "keyToPublicKeyBlob");
    if (const rsa_key* rsa = key.rsaKey()) {
        if (isMissing({&rsa->e, &rsa->n}, log)) return false;
        packSshCString("ssh-rsa", out);
        packNumbers({&rsa->e, &rsa->n}, out);
    } else if (const dsa_key* dsa = key.dsaKey()) {
        if (isMissing({&dsa->p, &dsa->q, &dsa->g, &dsa->y}, log)) return false;
        packSshCString("ssh-dss", out);
        packNumbers({&dsa->p, &dsa->q, &dsa->g, &dsa->y}, out);
    } else if (const _qvEd25519* ed = key.ed25519Key()) {
        if (ed->isX25519) return fail(log, "SSH has no keys for X25519.");
        packSshCString("ssh-ed25519", out);
        packSshString(ed->publicKey, out);
    } else if (const _qvEccKey* ecc = key.eccKey()) {
        DataBuffer point;
        StringBuffer type("ecdsa-sha2-");
        type.append(sshCurve(key));
        if (!ecc->exportPublicPoint(point, log)) return false;
        packSshStringSb(type, out);
        packSshCString(sshCurve(key), out);
        packSshString(point, out);
    } else {
        return fail(log, "Must be a DSA, Ed25519, ECDSA, or RSA key.");
    }
    return true;
}

bool keyToPuttyPrivateKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "keyToPuttyPrivateKeyBlob");
    out.setSecure(true);
    if (const rsa_key* rsa = key.rsaKey()) {
        if (isMissing({&rsa->d, &rsa->p, &rsa->q, &rsa->qInv}, log)) return false;
        packNumbers({&rsa->d, &rsa->p, &rsa->q, &rsa->qInv}, out);
    } else if (const dsa_key* dsa = key.dsaKey()) {
        if (isMissing({&dsa->x}, log)) return false;
        packNumbers({&dsa->x}, out);
    } else if (const _qvEd25519* ed = key.ed25519Key()) {
        packSshString(ed->privateKey, out);
        return !ed->privateKey.isEmpty();
    } else if (const _qvEccKey* ecc = key.eccKey()) {
        if (isMissing({&ecc->k}, log)) return false;
        packNumbers({&ecc->k}, out);
    } else {
        return fail(log, "Must be a DSA, Ed25519, ECDSA, or RSA key...");
    }
    return true;
}

bool openSshKeyToPrivateKeyBlob(const _qvPublicKey& key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "openSshKeyToPrivateKeyBlob");
    out.setSecure(true);
    const _qvEd25519* ed = key.ed25519Key();
    if (!ed || ed->isX25519 || ed->privateKey.isEmpty())
        return fail(log, "Only private Ed25519 keys are written in this form.");
    SecretBytes both;
    both.appendDb(ed->privateKey);
    both.appendDb(ed->publicKey);
    packSshCString("ssh-ed25519", out);
    packSshString(ed->publicKey, out);
    packSshString(both, out);
    return true;
}

bool openSShPrivKeyBlobToKey(std::span<const uint8_t> entry, _qvPublicKey& key, LogBase& log) {
    LogContextExitor context(log, "openSShPrivKeyBlobToKey");
    ByteReader in(entry);
    if (!beginKey(in, key, log)) return false;
    if (rsa_key* rsa = key.rsaKey()) {
        MpInt n, e, d, qInv, p, q;
        return finish(parseNumbers(in, {&n, &e, &d, &qInv, &p, &q}, log) && completeRsa(e, d, p, q, qInv, *rsa, log),
                      key);
    }
    if (dsa_key* dsa = key.dsaKey())
        return finish(parseNumbers(in, {&dsa->p, &dsa->q, &dsa->g, &dsa->y}, log) && finishDsa(&in, *dsa, log), key);
    if (_qvEccKey* ecc = key.eccKey())
        return finish(readEcc(in, entry, _qvEccKey::SshPrivateForm::openSsh, *ecc, log), key);
    return finish(readEd25519(in, &in, key, log), key);
}

bool puttyKeyBlobsToKey(std::span<const uint8_t> publicBlob, std::span<const uint8_t> privateBlob, bool publicOnly,
                        _qvPublicKey& key, LogBase& log) {
    LogContextExitor context(log, "puttyKeyBlobsToKey");
    ByteReader in(publicBlob), secrets(privateBlob);
    ByteReader* privatePart = publicOnly ? nullptr : &secrets;
    if (!beginKey(in, key, log)) return false;
    if (rsa_key* rsa = key.rsaKey()) {
        if (!parseNumbers(in, {&rsa->e, &rsa->n}, log) || isMissing({&rsa->e, &rsa->n}, log)) return finish(false, key);
        rsa->isPrivate = false;
        if (publicOnly) return true;
        const MpInt e = rsa->e;
        MpInt d, p, q, qInv;
        return finish(parseNumbers(secrets, {&d, &p, &q, &qInv}, log) && completeRsa(e, d, p, q, qInv, *rsa, log), key);
    }
    if (dsa_key* dsa = key.dsaKey())
        return finish(parseNumbers(in, {&dsa->p, &dsa->q, &dsa->g, &dsa->y}, log) &&
                          !isMissing({&dsa->p, &dsa->q, &dsa->g, &dsa->y}, log) && finishDsa(privatePart, *dsa, log),
                      key);
    if (_qvEccKey* ecc = key.eccKey())
        return finish(readEcc(in, publicOnly ? std::span<const uint8_t>() : privateBlob,
                              _qvEccKey::SshPrivateForm::putty, *ecc, log),
                      key);
    return finish(readEd25519(in, privatePart, key, log), key);
}

}  // namespace quarvel
