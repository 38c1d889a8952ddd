#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

// MD2, RFC 1319: what the oldest certificates are signed with. Its state is 48 bytes and a check sum of 16.
class _qvMd2 final : public BlockDigest<uint8_t, 64, 16> {
public:
    _qvMd2();
    size_t digestSize() const override { return 16; }
    void initialize() override { start({}); }

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "Digest MD2 aborted by application"; }
};

}  // namespace quarvel
