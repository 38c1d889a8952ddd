#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// SHA-1, FIPS 180-4.
class _qvSha1 final : public BlockDigest<uint32_t, 5, 64> {
public:
    _qvSha1();
    size_t digestSize() const override { return 20; }
    void initialize() override;

    void process(const void* data, size_t size) { update(data, size); }
    // Folded, as one-time passwords want it, the digest has 8 bytes.
    void finalDigest(uint8_t* out, bool fold = false);
    void copyFrom(const _qvSha1& other) { *this = other; }

    using Digest::digestData;
    // Appends the digest.
    static void digestData(const DataBuffer& data, DataBuffer& out);

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "Digest SHA1 aborted by application"; }
};

}  // namespace quarvel
