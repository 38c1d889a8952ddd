#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// RIPEMD in four sizes. Those of 256 and 320 bits are the smaller ones with both of their lines kept.
template <int bits>
class Ripemd final : public BlockDigest<uint32_t, bits / 32, 64> {
public:
    Ripemd();
    size_t digestSize() const override { return bits / 8; }
    void initialize() override;

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override;
};

extern template class Ripemd<128>;
extern template class Ripemd<160>;
extern template class Ripemd<256>;
extern template class Ripemd<320>;

using Ripemd128 = Ripemd<128>;
using Ripemd160 = Ripemd<160>;
using Ripemd256 = Ripemd<256>;
using Ripemd320 = Ripemd<320>;

}  // namespace quarvel
