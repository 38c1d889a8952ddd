#pragma once

#include "crypto/cipher/Aes.h"
#include "crypto/cipher/Crypt.h"

namespace quarvel {

// AES (FIPS 197). A key that is too short is filled up with zeros, so its setup never fails.
class _qvCryptAes2 final : public _qvCrypt {
public:
    _qvCryptAes2() : _qvCrypt(CipherId::aes, "aes", 16, 16) {}

    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override { m_aes.encryptBlocks(in, out, count); }
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override { m_aes.decryptBlocks(in, out, count); }
    void encryptCbcBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count) override {
        m_aes.encryptCbc(chain, in, out, count);
    }

private:
    Aes m_aes;
};

// AES key wrap (RFC 3394). The output is replaced; it may be the input.
bool aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& out, LogBase& log);
// Fails, with an empty output, when the wrapped key does not belong to this KEK.
bool aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& out, LogBase& log);

}  // namespace quarvel
