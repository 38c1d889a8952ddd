#include "crypto/api/EdDSA.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/api/Prng.h"
#include "crypto/api/WholeText.h"
#include "crypto/pk/Ed25519.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

namespace {

bool encode(std::span<const uint8_t> bytes, const XString& encoding, XString& out) {
    StringBuffer text;
    text.setSecure(true);
    return DataBuffer::encodeByName(encoding, bytes.data(), bytes.size(), text) && out.setFromUtf8(text);
}

// The record, when the key is for signing.
const _qvEd25519* signingKey(const _qvPublicKey& key) {
    const _qvEd25519* record = key.ed25519Key();
    return record && !record->isX25519 ? record : nullptr;
}

}  // namespace

bool ClsEdDSA::GenEd25519Key(ClsPrng& prng, ClsPrivateKey& privateKey) {
    MethodFrame frame(*this, "GenEd25519Key");
    LogNull quiet;
    privateKey.setPrivateKey(_qvPublicKey(), quiet);  // the old key goes, whatever happens
    SecretBytes seed;
    _qvPublicKey key;
    if (!prng.generate(32, seed, frame.log()) || seed.getSize() != 32)
        return frame.finish(fail(frame.log(), "Failed to generate 32 random bytes."));
    return frame.finish(key.loadEd25519({}, seed.bytes(), frame.log()) && privateKey.setPrivateKey(key, frame.log()));
}

bool ClsEdDSA::SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding,
                               XString& out) {
    MethodFrame frame(*this, "SharedSecretENC");
    LogBase& log = frame.log();
    _qvPublicKey own, peer;
    if (!privateKey.copyPrivateKeyTo(own, log) || !own.isEd25519()) return fail(log, "Private key is not ed25519");
    if (!publicKey.copyPublicKeyTo(peer, log) || !peer.isEd25519()) return fail(log, "Public key is not ed25519");
    if (signingKey(own) || signingKey(peer))
        log.LogInfo("An Ed25519 key is taken as an X25519 key. The other side will find another secret.");
    uint8_t secret[32];
    const bool found =
        x25519SharedSecret(own.ed25519Key()->privateKey.bytes(), peer.ed25519Key()->publicKey.bytes(), secret);
    const bool success =
        found ? encode(secret, encoding, out) : fail(log, "The public key gives everybody the same secret.");
    wipeMemory(secret, sizeof secret);
    return success;
}

bool ClsEdDSA::SignBdENC(ClsBinData& data, const XString& encoding, ClsPrivateKey& privateKey, XString& out) {
    MethodFrame frame(*this, "SignBdENC");
    _qvPublicKey key;
    if (!privateKey.copyPrivateKeyTo(key, frame.log()) || !signingKey(key))
        return frame.finish(fail(frame.log(), "Private key is not ED25519"));
    uint8_t signature[64];
    const _qvEd25519& record = *key.ed25519Key();
    return frame.finish(data.read([&](const DataBuffer& bytes) {
        return ed25519Sign(bytes.bytes(), record.privateKey.bytes(), record.publicKey.bytes(), signature);
    }) && encode(signature, encoding, out));
}

bool ClsEdDSA::VerifyBdENC(ClsBinData& data, const XString& encodedSignature, const XString& encoding,
                           ClsPublicKey& publicKey) {
    MethodFrame frame(*this, "VerifyBdENC");
    LogBase& log = frame.log();
    DataBuffer signature;
    _qvPublicKey key;
    if (!decodeWholeText(encodedSignature, encoding, signature))
        return frame.finish(fail(log, "Signature is not encodeded as per the specified encoding."));
    if (!publicKey.copyPublicKeyTo(key, log) || !signingKey(key))
        return frame.finish(fail(log, "Public key is not ED25519"));
    if (signature.getSize() != 64) return frame.finish(fail(log, "Ed25519 signature should be 64 bytes."));
    return frame.finish(data.read([&](const DataBuffer& bytes) {
        return ed25519Verify(signature.bytes(), bytes.bytes(), key.ed25519Key()->publicKey.bytes());
    }) || fail(log, "Signature is not valid for the given data."));
}

}  // namespace quarvel
