/*
 * Derives the keys from password and salt, then encrypts or decrypts in place while an HMAC runs
 * over the encrypted bytes. fcrypt_init must succeed first, since it creates the HMAC state that
 * the other methods use. Counter, key stream and position are kept between calls, so the data may
 * come in several pieces, but in their order.
 */
#include "archive/zip/WinZipAes.h"

#include <algorithm>

#include "crypto/Secrets.h"
#include "crypto/hash/PasswordKeys.h"

namespace quarvel {

WinZipAes::~WinZipAes() { wipeMemory(m_keystream, sizeof m_keystream); }

bool WinZipAes::fcrypt_init(int keyBits, const XString& password, std::span<const uint8_t> salt,
                            uint8_t (&verifier)[verifierSize], LogBase& log) {
    if (password.getSizeUtf8() > 128) return fail(log, "Password too long");
    const size_t keySize = size_t(bitsOfStrength(strengthOfBits(keyBits))) / 8;
    SecretBytes material;
    // One derivation yields everything: for 256 bits 2 * 32 + 2 = 66 bytes, of which 0 to 31 are
    // the cipher key, 32 to 63 the HMAC key and the last two the verifier.
    if (!pbkdf2Str(upToZero(password), DataBuffer(salt), material, "sha1", 1000, 2 * keySize + verifierSize, log))
        return false;

    const auto bytes = std::as_const(material).bytes();
    _qvSymSettings settings;
    settings.setKeyLength(int(keySize) * 8, CipherId::aes);
    settings.key.append(bytes.first(keySize));
    if (!m_cipher.initCrypt(true, settings, nullptr, log)) return false;
    std::ranges::fill(m_counter, uint8_t(0));
    m_position = sizeof m_keystream;
    m_macKey.emplace(_qvSha1(), bytes.subspan(keySize, keySize), 20);
    m_mac = &m_macKey->begin();
    std::ranges::copy(bytes.last(verifierSize), verifier);
    return true;
}

void WinZipAes::crypt(uint8_t* bytes, size_t count) {
    m_cipher.cryptCtrLittleEndian({bytes, count}, m_counter, 8, m_keystream, m_position);
}

bool WinZipAes::decryptInPlace(uint8_t* bytes, size_t count, LogBase&) {
    // The HMAC must see the bytes before they are decrypted in place; encryptInPlace has the
    // reverse order for the same reason.
    m_mac->update(bytes, count);
    crypt(bytes, count);
    return true;
}

bool WinZipAes::encryptInPlace(uint8_t* bytes, size_t count, LogBase&) {
    crypt(bytes, count);
    m_mac->update(bytes, count);
    return true;
}

void WinZipAes::finishMac(uint8_t (&mac)[macSize]) {
    uint8_t whole[20];
    m_macKey->end(whole);
    std::copy_n(whole, macSize, mac);
}

}  // namespace quarvel
