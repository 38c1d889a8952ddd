#pragma once

#include "crypto/hash/BlockFunctions.h"
#include "crypto/hash/Digest.h"

namespace quarvel {

// SHA-3, FIPS 202, of 224, 256, 384 or 512 bits.
class _qvSha3 final : public Digest {
public:
    explicit _qvSha3(int bits);
    ~_qvSha3() override;
    _qvSha3(const _qvSha3&) = default;
    _qvSha3& operator=(const _qvSha3&) = default;

    size_t blockSize() const override { return 200 - 2 * m_digestSize; }
    size_t digestSize() const override { return m_digestSize; }
    void initialize() override;

protected:
    void absorb(Bytes bytes) override;
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "SHA3 aborted by application"; }

private:
    void addByte(size_t at, uint8_t byte) { m_state[at / 8] ^= uint64_t(byte) << (at % 8 * 8); }

    size_t m_digestSize;
    Keccak m_mix;
    size_t m_held = 0;  // bytes that went into the state since it was last mixed
    uint64_t m_state[25] = {};
};

}  // namespace quarvel
