#pragma once

#include "crypto/cipher/Crypt.h"

namespace quarvel {

// The tables of Blowfish, mixed with a key: P has 18 words, the S-boxes 256 each.
struct BlowfishTables {
    uint32_t p[18];
    uint32_t s[4][256];
};

// The words that every key starts from, from the digits of pi.
const uint32_t* blowfishInitialP();
const uint32_t* blowfishInitialS();

// Blowfish. The old form, which earlier files need, reads and writes the two words of a block with their lowest
// byte first; nothing else sets it apart.
class _qvCryptBlowfish : public _qvCrypt {
public:
    _qvCryptBlowfish() : _qvCryptBlowfish(CipherId::blowfish, "blowfish2") {}
    ~_qvCryptBlowfish() override;

    // A key that is too short is filled up with zeros, and repeated.
    bool initCrypt(bool encrypting, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) override;
    void encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;
    void decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) override;

protected:
    _qvCryptBlowfish(int id, const char* cipherName) : _qvCrypt(id, cipherName, 8, 8) {}

private:
    BlowfishTables m_tables = {};
};

class _qvCryptOldBlowfish final : public _qvCryptBlowfish {
public:
    _qvCryptOldBlowfish() : _qvCryptBlowfish(CipherId::oldBlowfish, "blowfish") {}
};

}  // namespace quarvel
