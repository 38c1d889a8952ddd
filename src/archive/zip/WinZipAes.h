#pragma once

#include <optional>
#include <span>

#include "core/XString.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/hash/HmacKey.h"
#include "crypto/hash/Sha1.h"
#include "io/IoParams.h"

namespace quarvel {

// The AES encryption of zip entries, as method 99 and the extra field 9901 announce it: salt, two bytes that tell most
// wrong passwords, the data in counter mode, and the first 10 bytes of their HMAC-SHA1.
class WinZipAes final : public _qvTransform {
public:
    static constexpr size_t verifierSize = 2, macSize = 10, largestSalt = 16;

    // By the number in the extra field: 1 to 3. Keys of 128, 192 and 256 bits; anything else means 128.
    static int strengthOfBits(int keyBits) { return keyBits == 192 ? 2 : keyBits == 256 ? 3 : 1; }
    static int bitsOfStrength(int strength) { return strength == 2 ? 192 : strength == 3 ? 256 : 128; }
    static size_t saltSize(int keyBits) { return size_t(strengthOfBits(keyBits)) * 4 + 4; }

    WinZipAes() = default;
    ~WinZipAes() override;

    // Sets the keys. The password is taken as UTF-8, and is not longer than 128 bytes.
    [[nodiscard]] bool fcrypt_init(int keyBits, const XString& password, std::span<const uint8_t> salt,
                                   uint8_t (&verifier)[verifierSize], LogBase& log);

    bool decryptInPlace(uint8_t* bytes, size_t count, LogBase& log) override;
    bool encryptInPlace(uint8_t* bytes, size_t count, LogBase& log) override;
    // Once, behind the last byte.
    void finishMac(uint8_t (&mac)[macSize]);

private:
    void crypt(uint8_t* bytes, size_t count);

    _qvCryptAes2 m_cipher;
    uint8_t m_counter[16] = {}, m_keystream[16] = {};
    size_t m_position = 16;  // in the key stream, which is used up
    std::optional<HmacKey<_qvSha1>> m_macKey;
    _qvSha1* m_mac = nullptr;
};

}  // namespace quarvel
