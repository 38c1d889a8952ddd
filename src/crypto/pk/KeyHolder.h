#pragma once

#include <variant>

#include "core/XString.h"
#include "crypto/pk/BagAttributes.h"
#include "crypto/pk/KeyRecords.h"

namespace quarvel {

class ClsJsonObject;
class ClsXml;
class PemCoder;

// How a key file is encrypted.
struct KeyEncryption {
    int cipherId = 7;  // triple DES
    int keyBits = 192;
    int ivSize = 8;
};
// "aes128", "aes192" or "aes256"; any other name is triple DES.
KeyEncryption keyEncryptionByName(TextView name);

// The one holder of keys: none or one, of any kind, public or private, with the attributes that a PKCS#12 file gave it.
// It reads every format that the module knows and writes them.
//
// A load replaces what was held, and leaves nothing when it fails. Outputs are replaced, save where "appends" is said,
// and are marked to be wiped when they take a private key.
class _qvPublicKey {
public:
    using Bytes = std::span<const uint8_t>;
    enum Kind : int { none = 0, rsa = 1, dsa = 2, ecc = 3, ed25519 = 5 };  // ed25519 is X25519, too

    _qvPublicKey() = default;
    _qvPublicKey(_qvPublicKey&&) = default;
    _qvPublicKey& operator=(_qvPublicKey&&) = default;

    int getKeyType() const;
    bool isRsa() const { return rsaKey() != nullptr; }
    bool isDsa() const { return dsaKey() != nullptr; }
    bool isEcc() const { return eccKey() != nullptr; }
    bool isEd25519() const { return ed25519Key() != nullptr; }
    bool isEmpty() const { return m_key.index() == 0; }
    bool isPrivateKey() const;
    int getBitLength() const;
    void logKeyType(LogBase& log) const;

    // None when another kind is held.
    rsa_key* rsaKey() { return std::get_if<rsa_key>(&m_key); }
    dsa_key* dsaKey() { return std::get_if<dsa_key>(&m_key); }
    _qvEccKey* eccKey() { return std::get_if<_qvEccKey>(&m_key); }
    _qvEd25519* ed25519Key() { return std::get_if<_qvEd25519>(&m_key); }
    const rsa_key* rsaKey() const { return std::get_if<rsa_key>(&m_key); }
    const dsa_key* dsaKey() const { return std::get_if<dsa_key>(&m_key); }
    const _qvEccKey* eccKey() const { return std::get_if<_qvEccKey>(&m_key); }
    const _qvEd25519* ed25519Key() const { return std::get_if<_qvEd25519>(&m_key); }
    SafeBagAttributes& bagAttributes() { return m_attributes; }
    const SafeBagAttributes& bagAttributes() const { return m_attributes; }

    // Empties it and holds an empty record of that kind.
    bool initNewKey(int kind);
    void clearPublicKey();
    bool copyFromPublicKey(const _qvPublicKey& other, LogBase& log);

    // Reading binary forms. Without a private key the result is public; one whose public half does not belong to it is
    // refused.
    bool loadEd25519(Bytes publicKey, Bytes privateKey, LogBase& log);
    bool loadEccPublicRaw(Bytes point, LogBase& log);  // 0x04, x, y: the length tells the curve
    bool loadAnyDer(Bytes der, LogBase& log);
    bool loadAnyDer(const DataBuffer& der, LogBase& log) { return loadAnyDer(der.bytes(), log); }
    bool loadAnyAsn(const Asn1& root, LogBase& log);
    // The same, and an EncryptedPrivateKeyInfo, which needs the password.
    bool loadProtectedDer(Bytes der, TextView password, LogBase& log);
    // DER, PVK, or any text.
    bool loadAnyFormat(const DataBuffer& data, TextView password, LogBase& log);
    bool loadAnyFormat(const DataBuffer& data, LogBase& log) { return loadAnyFormat(data, nullptr, log); }

    // Reading texts
    // Takes the first private key when one is wanted; else the first public key, or the first private one.
    bool loadPem(TextView text, TextView password, bool wantPrivate, LogBase& log);
    // The block that was read last, and the attributes in front of it.
    bool loadPemBlock(const PemCoder& pem, TextView password, LogBase& log);
    bool loadAnyXml(ClsXml& xml, LogBase& log);
    bool loadAnyJwk(ClsJsonObject& jwk, LogBase& log);
    bool loadAnyString(bool wantPrivate, TextView text, TextView password, LogBase& log);
    bool loadOpenSshPublicKey(TextView text, XString& comment, LogBase& log);
    bool loadRfc4716PublicKey(TextView textOrPath, XString& comment, LogBase& log);

    // Writing. The traditional forms are PKCS#1, the DSA sequence and SEC 1; a public key has one when it is RSA.
    bool toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const;
    bool toPubKeyDer(bool traditional, DataBuffer& out, LogBase& log) const;
    bool toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const;  // appends
    bool toPublicKeyPem(StringBuffer& out, LogBase& log) const;                     // appends
    bool toPrivateKeyEncryptedPem(bool traditional, TextView password, const KeyEncryption& encryption,
                                  StringBuffer& out, LogBase& log) const;  // appends
    bool toPrivKeyXml(StringBuffer& out, LogBase& log) const;
    bool toPubKeyXml(StringBuffer& out, LogBase& log) const;
    bool toPrivKeyJwk(StringBuffer& out, LogBase& log) const;
    bool toOpenSshKeyV1(TextView cipherName, TextView password, DataBuffer& out, LogBase& log) const;
    void appendKeyAttributeLines(StringBuffer& out) const;

    // The modulus, y, the point or the 32 bytes in base64: equal texts mean one key pair.
    void getKeyModulus(StringBuffer& out) const;
    bool matches(const _qvPublicKey& other, LogBase& log) const;
    // Type, size, and the MD5 of the public key.
    bool getSshFingerprint(StringBuffer& out, LogBase& log) const;

    // The signature of a TLS 1.3 peer, with padding 1 (PKCS#1 v1.5) or 3 (PSS) of RSA. False when it could not be
    // checked; "valid" is the answer.
    bool verifyTls13Signature(int padding, int hashId, Bytes content, Bytes signature, bool& valid, LogBase& log) const;

private:
    const _qvKeyBase* keyBase() const;
    const char* privateKeyLabel(bool traditional) const;
    bool loadCurve25519(Bytes publicKey, Bytes privateKey, bool isX25519, LogBase& log);
    bool loadRfc8410(const Asn1& root, bool isX25519, LogBase& log);
    bool loadPvk(Bytes file, LogBase& log);
    bool loadRsaXml(ClsXml& xml, LogBase& log);
    bool loadRsaJwk(ClsJsonObject& jwk, LogBase& log);

    std::variant<std::monostate, rsa_key, dsa_key, _qvEccKey, _qvEd25519> m_key;
    SafeBagAttributes m_attributes;
};

// Helpers for the key records.
// A member in base64url.
bool jwkGetMpInt(ClsJsonObject& jwk, TextView member, mp_int& out, LogBase& log);
// The base64 of the child with that tag, whatever its prefix.
bool readKeyXmlNumber(ClsXml& xml, TextView tag, mp_int& out, LogBase& log);
// A PRIVATEKEYBLOB as PKCS#1.
bool rsaPrivateKeyBlobToDer(std::span<const uint8_t> blob, DataBuffer& out, LogBase& log);

}  // namespace quarvel
