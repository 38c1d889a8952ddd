#pragma once

#include <algorithm>

#include "core/ByteStore.h"
#include "crypto/Secrets.h"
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
            m_work.digestBytes(key.data(), key.size(), m_digest);
            std::copy_n(m_digest, std::min(length, blockSize), block);
        } else {
            std::copy_n(key.data(), key.size(), block);
        }
        for (uint8_t& byte : block) byte ^= 0x36;
        m_inner.update(block, blockSize);
        for (uint8_t& byte : block) byte ^= 0x36 ^ 0x5C;
        m_outer.update(block, blockSize);
        wipeMemory(block, sizeof block);
    }

    ~HmacKey() {
        wipeMemory(m_digest, sizeof m_digest);
        wipeStack();
    }
    HmacKey(const HmacKey&) = delete;
    HmacKey& operator=(const HmacKey&) = delete;

    // Start, feed the digest that it returns, and end.
    D& begin() { return m_work = m_inner; }
    void end(uint8_t* out) {
        m_work.final(m_digest);
        m_work = m_outer;
        m_work.update(m_digest, m_length);
        m_work.final(m_digest);
        std::copy_n(m_digest, m_length, out);
    }

private:
    D m_inner, m_outer, m_work;
    size_t m_length;
    uint8_t m_digest[Digest::maxDigestSize] = {};
};

}  // namespace quarvel
