#pragma once

#include "crypto/hash/BlockDigest.h"

namespace quarvel {

class XString;

// MD4, RFC 1320: what NTLM makes of a password.
class _qvMd4 final : public BlockDigest<uint32_t, 4, 64> {
public:
    _qvMd4();
    size_t digestSize() const override { return 16; }
    void initialize() override;

    // Appends the digest of a text's UTF-16 form, least significant bytes first.
    void digestUtf16(const XString& text, DataBuffer& out);

protected:
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "MD4 aborted by application"; }
};

}  // namespace quarvel
