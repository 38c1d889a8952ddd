#include "crypto/api/Ecc.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/api/Prng.h"
#include "crypto/api/WholeText.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

namespace {

Ref<ClsPrivateKey> finishKey(const _qvPublicKey& key, bool made, MethodFrame& frame) {
    auto object = ClsPrivateKey::createNewCls();
    if (!frame.finish(made && object->setPrivateKey(key, frame.log()))) return {};
    return object;
}

bool hashData(ClsBinData& data, const XString& hashName, DataBuffer& out, LogBase& log) {
    int hashId;
    if (!findHash(hashName, hashId, log)) return false;
    data.read([&](const DataBuffer& bytes) { return doHashToDb(bytes.getData(), bytes.getSize(), out, hashId); });
    return true;
}

bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
    StringBuffer text;
    return (bytes.encodeDB(encoding, text) && out.setFromUtf8(text)) || fail(log, "Failed to encode result.");
}

}  // namespace

Ref<ClsPrivateKey> ClsEcc::GenEccKey(const XString& curveName, ClsPrng& prng) {
    MethodFrame frame(*this, "GenEccKey");
    if (frame.log().isVerbose()) frame.log().LogDataX("curveName", curveName);
    _qvPublicKey key;
    key.initNewKey(_qvPublicKey::ecc);
    _qvPrng* generator = prng.generator(frame.log());
    return finishKey(key, generator && key.eccKey()->generateNewKey_ecc(curveName, *generator, frame.log()), frame);
}

Ref<ClsPrivateKey> ClsEcc::GenEccKey2(const XString& curveName, const XString& scalar, const XString& encoding) {
    MethodFrame frame(*this, "GenEccKey2");
    if (frame.log().isVerbose()) {
        frame.log().LogDataX("curveName", curveName);
        frame.log().LogDataX("encoding", encoding);
    }
    _qvPublicKey key;
    key.initNewKey(_qvPublicKey::ecc);
    return finishKey(key, key.eccKey()->generateNewKey2_ecc(curveName, scalar, encoding, frame.log()), frame);
}

bool ClsEcc::SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding,
                             XString& out) {
    MethodFrame frame(*this, "SharedSecretENC");
    LogBase& log = frame.log();
    _qvPublicKey own, peer;
    if (!privateKey.copyPrivateKeyTo(own, log)) return frame.finish(fail(log, "Private key is invalid."));
    if (!publicKey.copyPublicKeyTo(peer, log)) return frame.finish(fail(log, "Public key is invalid."));
    if (!own.isEcc() || !peer.isEcc()) return frame.finish(fail(log, "One or both keys are not ECC keys."));
    SecretBytes secret;
    return frame.finish(own.eccKey()->sharedSecret(*peer.eccKey(), secret, log) && encode(secret, encoding, out, log));
}

// Signing

bool ClsEcc::signHash(const DataBuffer& hash, const XString& encoding, ClsPrivateKey& privateKey, ClsPrng& prng,
                      XString& out, LogBase& log) {
    LogContextExitor context(log, "signHashENC");
    _qvPublicKey key;
    if (!privateKey.copyPrivateKeyTo(key, log)) return fail(log, "Private key is invalid.");
    if (!key.isEcc()) return fail(log, "The key is not an ECC key.");
    _qvPrng* generator = prng.generator(log);
    if (!generator) return fail(log, "Failed to generate random bytes.");
    DataBuffer signature;
    return key.eccKey()->eccSignHash(hash.bytes(), *generator, signature, _qvEccKey::Form::der, log) &&
           encode(signature, encoding, out, log);
}

bool ClsEcc::SignBd(ClsBinData& data, const XString& hashName, const XString& encoding, ClsPrivateKey& key,
                    ClsPrng& prng, XString& out) {
    MethodFrame frame(*this, "SignBd");
    DataBuffer hash;
    return frame.finish(hashData(data, hashName, hash, frame.log()) &&
                        signHash(hash, encoding, key, prng, out, frame.log()));
}

bool ClsEcc::SignHashENC(const XString& encodedHash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng,
                         XString& out) {
    MethodFrame frame(*this, "SignHashENC");
    DataBuffer hash;
    return frame.finish((decodeWholeText(encodedHash, encoding, hash) || fail(frame.log(), "Invalid encoded hash.")) &&
                        signHash(hash, encoding, key, prng, out, frame.log()));
}

// Checking

bool ClsEcc::verifyHash(const DataBuffer& hash, const XString& encodedSignature, const XString& encoding,
                        ClsPublicKey& publicKey, bool& valid, LogBase& log) {
    _qvPublicKey key;
    DataBuffer signature;
    if (!publicKey.copyPublicKeyTo(key, log)) return fail(log, "Public key is invalid.");
    if (!key.isEcc()) return fail(log, "The public key is not an ECC key.");
    if (!decodeWholeText(encodedSignature, encoding, signature)) return fail(log, "Invalid encoded signature.");
    if (!key.eccKey()->eccVerifyHash(signature.bytes(), hash.bytes(), valid, log))
        return fail(log, "Error in verifying hash.  Perhaps the signature is not a valid ECC signature.");
    log.LogInfo(valid ? "Signature is valid" : "Signature is invalid");
    return true;
}

int ClsEcc::VerifyBd(ClsBinData& data, const XString& hashName, const XString& signature, const XString& encoding,
                     ClsPublicKey& key) {
    MethodFrame frame(*this, "VerifyBd");
    DataBuffer hash;
    bool valid = false;
    const bool checked =
        hashData(data, hashName, hash, frame.log()) && verifyHash(hash, signature, encoding, key, valid, frame.log());
    return frame.finish(checked) ? valid : -1;
}

int ClsEcc::VerifyHashENC(const XString& encodedHash, const XString& signature, const XString& encoding,
                          ClsPublicKey& key) {
    MethodFrame frame(*this, "VerifyHashENC");
    DataBuffer hash;
    bool valid = false;
    const bool checked = (decodeWholeText(encodedHash, encoding, hash) || fail(frame.log(), "Invalid encoded hash.")) &&
                         verifyHash(hash, signature, encoding, key, valid, frame.log());
    return frame.finish(checked) ? valid : -1;
}

}  // namespace quarvel
