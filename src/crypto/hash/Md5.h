#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// MD5, RFC 1321. For old formats and protocols, and for check sums: no protection against forgers.
class _qvMd5 final : public BlockDigest<uint32_t, 4, 64> {
public:
    _qvMd5();
    size_t digestSize() const override { return 16; }
    void initialize() override;

    // Appends bytes as lower-case hexadecimal text.
    static void toHexLower(const void* bytes, size_t count, StringBuffer& out);

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "Digest MD5 aborted by application"; }
};

}  // namespace quarvel
