#include "crypto/hash/Blake2b.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/DataBuffer.h"
#include "core/Memory.h"

namespace quarvel {

namespace {

constexpr uint64_t initial[8] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
                                 0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
constexpr uint8_t order[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4}, {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13}, {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11}, {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5}, {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0}};

inline void mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d, uint64_t x, uint64_t y) {
    a += b + x;
    d = std::rotr(d ^ a, 32);
    c += d;
    b = std::rotr(b ^ c, 24);
    a += b + y;
    d = std::rotr(d ^ a, 16);
    c += d;
    b = std::rotr(b ^ c, 63);
}

}  // namespace

void _qvBlake2b::compress(const uint8_t* blocks, size_t count, size_t blockLength, bool last) {
    for (; count; --count, blocks += 128) {
        uint64_t v[16];
        auto word = [blocks](int i) { return readUInt<uint64_t, std::endian::little>(blocks + 8 * i); };
        m_count += blockLength;
        std::copy_n(m_state, 8, v);
        std::copy_n(initial, 8, v + 8);
        v[12] ^= m_count;
        if (last) v[14] = ~v[14];
#pragma GCC unroll 12
        for (int round = 0; round < 12; ++round) {
            const uint8_t(&s)[16] = order[round % 10];
#pragma GCC unroll 8
            for (int i = 0; i < 8; ++i) {
                const int turn = i / 4, column = i % 4;  // columns first, then diagonals
                mix(v[column], v[4 + (column + turn) % 4], v[8 + (column + 2 * turn) % 4],
                    v[12 + (column + 3 * turn) % 4], word(s[2 * i]), word(s[2 * i + 1]));
            }
        }
        for (int i = 0; i < 8; ++i) m_state[i] ^= v[i] ^ v[i + 8];
    }
}

void _qvBlake2b::wipe() {
    wipeMemory(m_state, sizeof m_state);
    wipeMemory(m_key, sizeof m_key);
    wipeMemory(m_block, sizeof m_block);
    m_digestSize = m_keySize = m_held = 0;
}

bool _qvBlake2b::initialize(size_t digestSize, const void* key, size_t keySize) {
    wipe();
    if (digestSize < 1 || digestSize > 64 || keySize > sizeof m_key || (!key && keySize)) return false;
    m_digestSize = digestSize;
    m_keySize = keySize;
    if (keySize) std::memcpy(m_key, key, keySize);
    initialize();
    return true;
}

void _qvBlake2b::initialize() {
    std::copy_n(initial, 8, m_state);
    m_state[0] ^= 0x01010000 ^ (m_keySize << 8) ^ m_digestSize;
    m_count = m_held = 0;
    if (m_keySize == 0) return;
    // The key is the first block.
    std::memset(m_block, 0, sizeof m_block);
    std::memcpy(m_block, m_key, m_keySize);
    m_held = sizeof m_block;
}

void _qvBlake2b::absorb(Bytes bytes) {
    const size_t taken = std::min(bytes.size(), sizeof m_block - m_held);
    std::memcpy(m_block + m_held, bytes.data(), taken);
    m_held += taken;
    bytes = bytes.subspan(taken);
    if (bytes.empty()) return;
    compress(m_block, 1, 128, false);
    const size_t whole = (bytes.size() - 1) / 128;
    compress(bytes.data(), whole, 128, false);
    bytes = bytes.subspan(128 * whole);
    std::memcpy(m_block, bytes.data(), bytes.size());
    m_held = bytes.size();
}

void _qvBlake2b::finish(uint8_t* out) {
    if (m_digestSize == 0) return;
    std::memset(m_block + m_held, 0, sizeof m_block - m_held);
    compress(m_block, 1, m_held, true);
    for (size_t i = 0; i < m_digestSize; ++i) out[i] = uint8_t(m_state[i / 8] >> (i % 8 * 8));
}

void _qvBlake2b::finalToBuffer(DataBuffer& out) {
    const size_t size = m_digestSize;
    final(out.getAppendPtr(size));
    out.addToSize(size);
}

bool _qvBlake2b::blake2b(const void* data, size_t size, const void* key, size_t keySize, size_t digestSize,
                         DataBuffer& out) {
    _qvBlake2b digest;
    if (!digest.initialize(digestSize, key, keySize)) return false;
    digest.update(data, size);
    digest.finalToBuffer(out);
    return true;
}

}  // namespace quarvel
