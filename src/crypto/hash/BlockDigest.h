#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "core/ByteStore.h"
#include "core/Memory.h"
#include "crypto/hash/Digest.h"

namespace quarvel {

// A digest that mixes blocks of one size into a few chaining values, and at the end fills its last block up with
// the message's length.
template <class Word, size_t words, size_t blockBytes>
class BlockDigest : public Digest {
public:
    ~BlockDigest() override {
        wipeMemory(m_state.data(), sizeof m_state);
        wipeMemory(m_block, sizeof m_block);
    }
    size_t blockSize() const final { return blockBytes; }

protected:
    using State = std::array<Word, words>;
    // Mixes this many blocks into the chaining values.
    using Compress = void (*)(Word* state, const uint8_t* blocks, size_t count);

    explicit BlockDigest(Compress compress) : m_compress(compress) {}
    BlockDigest(const BlockDigest&) = default;
    BlockDigest& operator=(const BlockDigest&) = default;

    void start(const State& state) {
        m_state = state;
        m_size = 0;
    }

    void absorb(Bytes bytes) final {
        const size_t held = m_size % blockBytes;
        m_size += bytes.size();
        if (held) {
            const size_t taken = std::min(bytes.size(), blockBytes - held);
            std::memcpy(m_block + held, bytes.data(), taken);
            if (held + taken < blockBytes) return;
            m_compress(m_state.data(), m_block, 1);
            bytes = bytes.subspan(taken);
        }
        const size_t whole = bytes.size() / blockBytes;
        if (whole) m_compress(m_state.data(), bytes.data(), whole);
        bytes = bytes.subspan(whole * blockBytes);
        if (!bytes.empty()) std::memcpy(m_block, bytes.data(), bytes.size());
    }

    // The last block: what is held, a mark, zeros, and the trailer at the end. It may take two blocks.
    void pad(uint8_t mark, Bytes trailer) {
        size_t held = m_size % blockBytes;
        m_block[held++] = mark;
        if (held + trailer.size() > blockBytes) {
            std::memset(m_block + held, 0, blockBytes - held);
            m_compress(m_state.data(), m_block, 1);
            held = 0;
        }
        std::memset(m_block + held, 0, blockBytes - trailer.size() - held);
        std::memcpy(m_block + blockBytes - trailer.size(), trailer.data(), trailer.size());
        m_compress(m_state.data(), m_block, 1);
    }
    // The usual one: the length in bits, as two words, in the order of bytes that the algorithm has for everything.
    template <std::endian order>
    void padWithLength() {
        uint8_t length[2 * sizeof(Word)] = {};
        writeUInt<order>(m_size << 3, length + (order == std::endian::little ? 0 : sizeof length - 8));
        pad(0x80, length);
    }
    template <std::endian order>
    void writeState(uint8_t* out, size_t count = words) const {
        for (size_t i = 0; i < count; ++i) writeUInt<order>(m_state[i], out + sizeof(Word) * i);
    }
    uint64_t sizeSoFar() const { return m_size; }

    State m_state{};

private:
    Compress m_compress;
    uint64_t m_size = 0;  // of the message, in bytes
    uint8_t m_block[blockBytes] = {};
};

}  // namespace quarvel
