#pragma once

#include "crypto/hash/Digest.h"

namespace quarvel {

// BLAKE2b, RFC 7693, with a digest of 1 to 64 bytes and, to make it a MAC, a key of up to 64.
class _qvBlake2b final : public Digest {
public:
    // Of no use before it has a length.
    _qvBlake2b() = default;
    explicit _qvBlake2b(size_t digestSize) { initialize(digestSize, nullptr, 0); }
    ~_qvBlake2b() override { wipe(); }
    _qvBlake2b(const _qvBlake2b&) = default;
    _qvBlake2b& operator=(const _qvBlake2b&) = default;

    size_t blockSize() const override { return 128; }
    size_t digestSize() const override { return m_digestSize; }
    // False, and no use again, when a length is not allowed.
    bool initialize(size_t digestSize, const void* key, size_t keySize);
    // Starts anew with the length and the key that it has.
    void initialize() override;
    // Appends the digest.
    void finalToBuffer(DataBuffer& out);

    // Appends the digest of some bytes; false when a length is not allowed.
    static bool blake2b(const void* data, size_t size, const void* key, size_t keySize, size_t digestSize,
                        DataBuffer& out);

protected:
    void absorb(Bytes bytes) override;
    void finish(uint8_t* out) override;
    const char* abortMessage() const override { return "BLAKE2b aborted by application"; }

private:
    void wipe();
    void compress(const uint8_t* blocks, size_t count, size_t blockLength, bool last);

    size_t m_digestSize = 0, m_keySize = 0;
    size_t m_held = 0;  // a full block waits until more follows, since the last one is treated apart
    uint64_t m_count = 0;
    uint64_t m_state[8] = {};
    uint8_t m_key[64] = {};
    uint8_t m_block[128] = {};
};

}  // namespace quarvel
