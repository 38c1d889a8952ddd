// The container itself: what it holds, and how two compare. Its formats are in KeyReading.cpp, KeyTexts.cpp and
// KeyWriting.cpp.

#include "crypto/pk/KeyHolder.h"

#include "core/LogBase.h"
#include "crypto/pk/Ed25519.h"

namespace quarvel {

int _qvPublicKey::getKeyType() const {
    static constexpr int kinds[] = {none, rsa, dsa, ecc, ed25519};
    return kinds[m_key.index()];
}

bool _qvPublicKey::isPrivateKey() const {
    if (const _qvEd25519* key = ed25519Key()) return !key->privateKey.isEmpty();
    return (isRsa() && rsaKey()->isPrivate) || (isDsa() && dsaKey()->isPrivate) || (isEcc() && eccKey()->isPrivate);
}

int _qvPublicKey::getBitLength() const {
    if (isRsa()) return rsaKey()->getModulusBitLen();
    if (isDsa()) return dsaKey()->getBitLength();
    if (isEcc()) return eccKey()->getBitLength();
    return isEd25519() ? 256 : 0;
}

void _qvPublicKey::logKeyType(LogBase& log) const {
    static constexpr const char* names[] = {"None", "RSA", "DSA", "ECDSA", "EDDSA"};
    log.LogData("keyType", names[m_key.index()]);
}

const _qvKeyBase* _qvPublicKey::keyBase() const {
    if (isRsa()) return rsaKey();
    if (isDsa()) return dsaKey();
    return isEcc() ? static_cast<const _qvKeyBase*>(eccKey()) : ed25519Key();
}

void _qvPublicKey::clearPublicKey() {
    m_key.emplace<std::monostate>();
    m_attributes.clear();
}

bool _qvPublicKey::initNewKey(int kind) {
    clearPublicKey();
    switch (kind) {
        case rsa:
            return (m_key.emplace<rsa_key>(), true);
        case dsa:
            return (m_key.emplace<dsa_key>(), true);
        case ecc:
            return (m_key.emplace<_qvEccKey>(), true);
        case ed25519:
            return (m_key.emplace<_qvEd25519>(), true);
        default:
            return false;
    }
}

bool _qvPublicKey::copyFromPublicKey(const _qvPublicKey& other, LogBase& log) {
    if (this == &other) return !isEmpty();
    clearPublicKey();
    if (other.isEmpty()) return fail(log, "Not a recognized key type...");
    std::visit([&]<class Key>(const Key& key) { m_key.emplace<Key>(key); }, other.m_key);
    return m_attributes.copyFrom(other.m_attributes);
}

bool _qvPublicKey::loadEd25519(Bytes publicKey, Bytes privateKey, LogBase& log) {
    return loadCurve25519(publicKey, privateKey, false, log);
}

bool _qvPublicKey::loadCurve25519(Bytes publicKey, Bytes privateKey, bool isX25519, LogBase& log) {
    clearPublicKey();
    uint8_t own[32];
    if ((publicKey.size() != 32 && !publicKey.empty()) || (privateKey.size() != 32 && !privateKey.empty()))
        return fail(log, "Keys on this curve have 32 bytes.");
    if (!privateKey.empty()) {
        if (!(isX25519 ? x25519PublicKey(privateKey, own) : ed25519KeyPairFromSeed(privateKey, own))) return false;
        // Signing with another public key gives the private one away.
        if (!publicKey.empty() && !std::equal(publicKey.begin(), publicKey.end(), own))
            return fail(log, "The public key does not belong to the private key.");
        publicKey = own;
    }
    if (publicKey.empty()) return fail(log, "There is no key.");
    _qvEd25519& key = m_key.emplace<_qvEd25519>();
    key.isX25519 = isX25519;
    key.publicKey.append(publicKey);
    key.privateKey.setSecure(true);
    key.privateKey.append(privateKey);
    return true;
}

bool _qvPublicKey::loadEccPublicRaw(Bytes point, LogBase& log) {
    initNewKey(ecc);
    if (eccKey()->_loadEccPublicRaw(point, log)) return true;
    clearPublicKey();
    return false;
}

bool _qvPublicKey::matches(const _qvPublicKey& other, LogBase& log) const {
    DataBuffer mine, theirs;
    const bool numbersAlone = isRsa();  // only some forms of a key say that it is for PSS
    return getKeyType() == other.getKeyType() && toPubKeyDer(numbersAlone, mine, log) &&
           other.toPubKeyDer(numbersAlone, theirs, log) && mine.equals(theirs);
}

}  // namespace quarvel
