#pragma once

#include <cstddef>
#include <cstdint>

namespace quarvel {

// Poly1305, RFC 8439: a tag of 16 bytes for one message, from a key of 32 bytes that serves no other message.
class _qvPoly1305 {
public:
    _qvPoly1305() = default;
    ~_qvPoly1305();
    _qvPoly1305(const _qvPoly1305&) = default;
    _qvPoly1305& operator=(const _qvPoly1305&) = default;

    // These fail where there is no key, and no place for the tag.
    bool initialize(const uint8_t* key);
    bool update(const void* data, size_t size);
    bool finish(uint8_t* tag);

    static bool poly1305(const uint8_t* key, const void* data, size_t size, uint8_t* tag);

private:
    void absorb(const uint8_t* blocks, size_t count, uint64_t top);
    void absorbMany(const uint8_t* blocks, size_t count);

    uint64_t m_factor[2] = {};  // the first half of the key
    uint64_t m_added[2] = {};   // the second
    uint64_t m_sum[3] = {};     // of the blocks so far, modulo 2^130 - 5, the last word nearly empty
    size_t m_held = 0;
    uint8_t m_block[16] = {};
};

// The same for a multiple of four blocks, or of eight, on processors with such vectors. The powers of the factor are as
// many as that, from the first on, and one twice as high as the last.
void poly1305Avx2(uint64_t* sum, const uint64_t (*powers)[3], const uint8_t* blocks, size_t count);
void poly1305Avx512(uint64_t* sum, const uint64_t (*powers)[3], const uint8_t* blocks, size_t count);

}  // namespace quarvel
