#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// HAVAL, with 3, 4 or 5 passes over each block and a digest of 128, 160, 192, 224 or 256 bits. Settings come before
// the first data. One that HAVAL does not have means the nearest that it has.
class Haval2 final : public BlockDigest<uint32_t, 8, 128> {
public:
    explicit Haval2(int bits = 256, int passes = 3);
    size_t digestSize() const override { return size_t(m_bits) / 8; }
    void initialize() override;

    void setOutputBits(int bits);
    int getOutputBits() const { return m_bits; }

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "Haval hash aborted by application"; }

private:
    int m_bits = 0, m_passes = 0;
};

}  // namespace quarvel
