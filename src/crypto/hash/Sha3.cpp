#include "crypto/hash/Sha3.h"

#include "core/ByteStore.h"
#include "crypto/hash/Keccak.h"

namespace quarvel {

void keccakPortable(uint64_t* state, const uint8_t* blocks, size_t count, size_t blockSize) {
    keccakBlocks(state, blocks, count, blockSize);
}

_qvSha3::_qvSha3(int bits) : m_digestSize(size_t(bits) / 8), m_mix(keccakNative() ? keccakNative() : keccakPortable) {}

_qvSha3::~_qvSha3() { wipeMemory(m_state, sizeof m_state); }

void _qvSha3::initialize() {
    std::fill_n(m_state, 25, 0);
    m_held = 0;
}

void _qvSha3::absorb(Bytes bytes) {
    const size_t block = blockSize();
    while (!bytes.empty()) {
        size_t taken = bytes.size() - bytes.size() % block;
        if (m_held == 0 && taken) {
            m_mix(m_state, bytes.data(), taken / block, block);
        } else {
            taken = std::min(bytes.size(), block - m_held);
            for (size_t i = 0; i < taken; ++i) addByte(m_held + i, bytes[i]);
            m_held += taken;
            if (m_held == block) {
                m_mix(m_state, nullptr, 1, 0);
                m_held = 0;
            }
        }
        bytes = bytes.subspan(taken);
    }
}

void _qvSha3::finish(uint8_t* out) {
    addByte(m_held, 0x06);
    addByte(blockSize() - 1, 0x80);
    m_mix(m_state, nullptr, 1, 0);
    for (size_t i = 0; i < m_digestSize; ++i) out[i] = uint8_t(m_state[i / 8] >> (i % 8 * 8));
}

}  // namespace quarvel
