#pragma once

#include <algorithm>

#include "core/ByteStore.h"
#include "crypto/hash/Digest.h"

namespace quarvel {

// An HMAC key in the form in which it is used over and over: both digests, with the padded key taken in already.
template <class D>
class HmacKey {
public:
    // A MAC has this many bytes. A shorter one than the digest also shortens what is digested on the way.
    HmacKey(const D& digest, Digest::Bytes key, size_t length)
        : m_inner(digest), m_outer(digest), m_work(digest), m_length(length) {
        uint8_t block[Digest::maxBlockSize] = {};
        const size_t blockSize = digest.blockSize();
        if (key.size() > blockSize) {
            uint8_t hashed[Digest::maxDigestSize];
            m_work.digestBytes(key.data(), key.size(), hashed);
            std::copy_n(hashed, std::min(length, blockSize), block);
            wipeMemory(hashed, sizeof hashed);
        } else {
            std::copy_n(key.data(), key.size(), block);
        }
        for (uint8_t& byte : block) byte ^= 0x36;
        m_inner.update(block, blockSize);
        for (uint8_t& byte : block) byte ^= 0x36 ^ 0x5C;
        m_outer.update(block, blockSize);
        wipeMemory(block, sizeof block);
    }

    // Start, feed the digest that it returns, and end.
    D& begin() { return m_work = m_inner; }
    void end(uint8_t* out) {
        uint8_t digest[Digest::maxDigestSize];
        m_work.final(digest);
        m_work = m_outer;
        m_work.update(digest, m_length);
        m_work.final(digest);
        std::copy_n(digest, m_length, out);
    }

private:
    D m_inner, m_outer, m_work;
    size_t m_length;
};

}  // namespace quarvel
