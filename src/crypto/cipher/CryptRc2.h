#pragma once

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// RC2 (RFC 2268). The settings limit the effective length of the key.
class _qvCryptRc2 final : public _qvCrypt {
public:
    _qvCryptRc2() : _qvCrypt(CipherId::rc2, "rc2", 8, 8) {}
    ~_qvCryptRc2() override;

    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;

private:
    uint16_t m_key[64] = {};
};

}  // namespace quarvel
