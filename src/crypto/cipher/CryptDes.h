#pragma once

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// DES (FIPS 46-3), and triple DES with two or three keys. The key length decides: under 112 bits one key, under
// 168 two, else three. A key that is too short is filled up with zeros.
class _qvCryptDes final : public _qvCrypt {
public:
    explicit _qvCryptDes(int id = CipherId::des) : _qvCrypt(id, "des", 8, 8) {}
    ~_qvCryptDes() override;

    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;

private:
    // A round key's 48 bits, for the odd S-boxes and for the even ones: six bits at the top of each byte.
    struct RoundKey {
        uint32_t odd, even;
    };

    void cryptBlocks(const RoundKey* keys, const uint8_t* in, uint8_t* out, size_t count) const;
    static void schedule(const uint8_t* key, RoundKey* out);

    RoundKey m_encrypt[48] = {};
    RoundKey m_decrypt[48] = {};
    bool m_triple = false;
};

}  // namespace quarvel
