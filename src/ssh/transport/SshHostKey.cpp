/*
 * Checks that the server holds the private key to the host key it sent, by verifying its signature
 * over the hash of the key exchange. sshVerifyHostKey parses the key, insists on the agreed kind,
 * hands out the fingerprint and lets verify pick the check for that kind. Whether the key is a
 * known one is not decided here; the caller gets the fingerprint. No state is kept between calls.
 */
#include "ssh/transport/SshHostKey.h"

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshBlobs.h"
#include "ssh/transport/SshSessionLog.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;
using Kind = SshHostKeyType::Kind;

// The name of the algorithm and the signature proper.
bool readSignature(Bytes blob, std::string_view& name, Bytes& signature) {
    // Both parts have a 32-bit length in front: for ssh-ed25519 that is 4 + 11 + 4 + 64 = 83
    // bytes. The outputs point into the blob, which must outlive them.
    ByteReader in(blob), first, second;
    if (!in.prefixed32(first) || !in.prefixed32(second)) return false;
    name = {reinterpret_cast<const char*>(first.rest().data()), first.left()};
    signature = second.rest();
    return true;
}

DataBuffer digestOf(Bytes data, int hashId) {
    DataBuffer digest;
    doHashToDb(data.data(), data.size(), digest, hashId);
    return digest;
}

// Its name says how it was made, whatever was agreed on.
bool rsaHostKeyVerify(const rsa_key& key, Bytes blob, Bytes exchangeHash, LogBase& log) {
    std::string_view name;
    Bytes signature;
    bool valid = false;
    if (!readSignature(blob, name, signature)) return false;
    log.LogData("alg", name);
    if (log.isVerbose()) log.LogDataLong("hostKeyNumBits", MpInt(key.n).bitCount());
    // The name ssh-rsa, like any other not listed, means SHA-1. The exchange hash is itself the
    // signed message, so it is hashed once more.
    const int hashId = name == "rsa-sha2-256" ? HashId::sha256 : name == "rsa-sha2-512" ? HashId::sha512 : HashId::sha1;
    // The signature counts only if the call succeeds and also sets valid.
    return Rsa2::verifyHashSsh(signature, digestOf(exchangeHash, hashId).bytes(), key, valid, log) && valid;
}

bool eccVerifySig(const _qvEccKey& key, Bytes blob, Bytes exchangeHash, LogBase& log) {
    std::string_view name;
    Bytes numbers;
    ByteReader r, s;
    if (!readSignature(blob, name, numbers)) return false;
    ByteReader in(numbers);
    if (!in.prefixed32(r) || !in.prefixed32(s)) return false;
    if (log.isVerbose()) {
        log.LogDataLong("r_len", int64_t(r.left()));
        log.LogDataLong("s_len", int64_t(s.left()));
    }
    // A number with its top bit set has a zero in front.
    const size_t size = size_t(key.curve.size());
    // On P-256 size is 32, so an r of 33 bytes loses its zero. A shorter number stays short, which
    // is why the length of r goes along with the joined bytes.
    const auto number = [&](const ByteReader& part) {
        return part.left() == size + 1 ? part.rest().subspan(1) : part.rest();
    };
    DataBuffer both(number(r));
    both.append(number(s));
    // The curve decides: 48 bytes are P-384, 66 are P-521, and the rest take SHA-256.
    const int hashId = size == 48 ? HashId::sha384 : size == 66 ? HashId::sha512 : HashId::sha256;
    bool valid = false;
    if (!key.eccVerifyHash(both.bytes(), number(r).size(), digestOf(exchangeHash, hashId).bytes(), valid, log))
        return fail(log, "Failed to verify ECDSA signature hash.");
    log.LogDataBool("ecdsaSigValid", valid);
    return valid;
}

bool ed25519VerifyHostKey(const _qvEd25519& key, Bytes blob, Bytes exchangeHash, LogBase& log) {
    std::string_view name;
    Bytes signature;
    if (!readSignature(blob, name, signature)) return false;
    log.LogData("sigName", name);
    log.LogDataLong("sigLen", int64_t(signature.size()));
    // The exchange hash goes in as it is, since Ed25519 does its own hashing.
    return ed25519Verify(signature, exchangeHash, key.publicKey.bytes()) ||
           fail(log, "ed25519 host key failed to verify.");
}

bool verify(const _qvPublicKey& key, Kind kind, Bytes signature, Bytes exchangeHash, LogBase& log) {
    bool valid = false;
    switch (kind) {
        case Kind::rsa:
            return rsaHostKeyVerify(*key.rsaKey(), signature, exchangeHash, log);
        case Kind::dss:
            return dssVerifySig(signature, exchangeHash, DssData::message, *key.dsaKey(), valid, log) && valid;
        case Kind::ecdsa:
            return eccVerifySig(*key.eccKey(), signature, exchangeHash, log);
        default:
            return ed25519VerifyHostKey(*key.ed25519Key(), signature, exchangeHash, log);
    }
}

}  // namespace

bool sshVerifyHostKey(const SshHostKeyType& type, Bytes hostKey, Bytes signature, Bytes exchangeHash,
                      StringBuffer& fingerprint, SshSessionLog& sessionLog, LogBase& log) {
    LogContextExitor context(log, "verifyHostKey");
    // The kind is the index, so the titles must keep the order of SshHostKeyType::Kind.
    static constexpr const char* titles[] = {"RSA", "DSS", "ECDSA", "ED25519"};
    const std::string title = titles[int(type.kind)];
    log.updateLastJsonData("hostKeyAlg", type.kind == Kind::rsa ? "ssh-rsa" : type.name);

    _qvPublicKey key;
    fingerprint.clear();
    const bool isRead = puttyKeyBlobsToKey(hostKey, {}, true, key, log);
    // verify follows the pointer for this kind without a look, so a key of another kind must be
    // stopped here.
    const bool isKind = type.kind == Kind::rsa     ? key.rsaKey() != nullptr
                        : type.kind == Kind::dss   ? key.dsaKey() != nullptr
                        : type.kind == Kind::ecdsa ? key.eccKey() != nullptr
                                                   : key.ed25519Key() != nullptr;
    if (!isRead || !isKind) return fail(log, "Failed to parse " + title + " host key");
    // Set before the signature is checked, so the caller has it after a failed check, too; only a
    // true result says that the server holds this key.
    key.getSshFingerprint(fingerprint, log);
    const char* stop = type.kind == Kind::rsa ? "." : "";
    if (!verify(key, type.kind, signature, exchangeHash, log))
        return fail(log, title + " host key signature verification failure" + stop);
    if (log.isVerbose()) log.LogInfo(title + " host key signature verification success" + stop);
    sessionLog.event(title + " host key signature verified");
    return true;
}

}  // namespace quarvel
