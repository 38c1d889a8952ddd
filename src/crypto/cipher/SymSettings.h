#pragma once

#include <cstdint>

#include "core/TextView.h"
#include "crypto/Secrets.h"

namespace quarvel {

// The numbers by which settings, properties and files name ciphers, modes and paddings.
struct CipherId {
    enum : int {
        unknown = 0,
        pki = 1,
        aes = 2,
        oldBlowfish = 3,
        twofish = 4,
        none = 5,
        blowfish = 6,
        des = 7,
        rc2 = 8,
        arc4 = 9,
        pbes1 = 10,
        pbes2 = 11,
        chacha = 12,
        retiredBlowfish = 13,  // the name "blowfish", which no cipher serves any more
        sshChacha = 444,
        tripleDes = 777
    };
};
struct CipherMode {
    enum : int { unknown = -1, cbc, ecb, cfb, ctr, zipCtr, ofb, gcm, aead };
};
struct CipherPadding {
    enum : int { pkcs7, countAfterRandom, random, zeros, blanks };
};

// How to encrypt: what every symmetric operation is given beside the cipher. Its caller owns it and fills it in
// any order.
class _qvSymSettings {
public:
    _qvSymSettings() = default;
    virtual ~_qvSymSettings() = default;
    explicit _qvSymSettings(const _qvSymSettings& other);
    _qvSymSettings(_qvSymSettings&&) = default;
    _qvSymSettings& operator=(_qvSymSettings&&) = default;

    // The length that this cipher makes of one in bits, stored and returned.
    int setKeyLength(int bits, int cipherId) { return keyLength = usedKeyLength(bits, cipherId); }
    static int usedKeyLength(int bits, int cipherId);
    // Keeps 16 bytes, filled up with zeros, and the length as it was given.
    void setIV(const DataBuffer& iv) { setIvBytes(iv.getData(), iv.getSize()); }
    void setIvBytes(const void* bytes, size_t count);
    // 32 bytes: the MD5 of the password, then that of its base64 text.
    void setKeyFromPassword(TextView password);
    bool isGcmOrAead() const { return cipherMode == CipherMode::gcm || cipherMode == CipherMode::aead; }
    // An empty message has a tag, too. But there are empty files without one, for which none is expected.
    bool hasTag(bool encrypting) const { return isGcmOrAead() && (encrypting || !authTag.isEmpty()); }

    // The key as a cipher takes it: this many bytes, cut or filled up with zeros.
    void copyKey(uint8_t* out, size_t size) const;
    // What GCM starts from: all bytes that were given, where others make do with 16.
    std::span<const uint8_t> wholeIv() const;

    int cipherMode = CipherMode::cbc;
    int paddingScheme = CipherPadding::pkcs7;
    int keyLength = 256;  // in bits
    SecretBytes key;
    size_t ivLength = 0;
    SecretBytes iv;
    DataBuffer aad;
    DataBuffer authTag;    // expected before a decryption, computed after an encryption
    int initialCount = 0;  // the first block of ChaCha20
    int rc2EffectiveKeyLength = 128;
    bool arc4Drop1536 = false;

private:
    SecretBytes m_longIv;
};

}  // namespace quarvel
