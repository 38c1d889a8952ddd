#pragma once

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// Twofish, with its S-boxes worked out for the key.
class _qvCryptTwofish final : public _qvCrypt {
public:
    _qvCryptTwofish() : _qvCrypt(CipherId::twofish, "twofish", 16, 16) {}
    ~_qvCryptTwofish() override;

    // Fails when there are fewer key bytes than the key length says.
    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;

private:
    uint32_t g(uint32_t x) const {
        return m_boxes[0][x & 255] ^ m_boxes[1][x >> 8 & 255] ^ m_boxes[2][x >> 16 & 255] ^ m_boxes[3][x >> 24];
    }

    uint32_t m_boxes[4][256] = {};
    uint32_t m_keys[40] = {};
};

}  // namespace quarvel
