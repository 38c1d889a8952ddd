#include "crypto/hash/Poly1305.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/ByteStore.h"
#include "core/Memory.h"
#include "platform/Cpu.h"

namespace quarvel {

namespace {

using Wide = unsigned __int128;

uint64_t word(const uint8_t* at) { return readUInt<uint64_t, std::endian::little>(at); }

}  // namespace

_qvPoly1305::~_qvPoly1305() { wipeMemory(this, sizeof *this); }

bool _qvPoly1305::initialize(const uint8_t* key) {
    if (!key) return false;
    m_factor[0] = word(key) & 0x0FFFFFFC0FFFFFFF;
    m_factor[1] = word(key + 8) & 0x0FFFFFFC0FFFFFFC;
    m_added[0] = word(key + 16);
    m_added[1] = word(key + 24);
    std::fill_n(m_sum, 3, 0);
    m_held = 0;
    return true;
}

// Many blocks, in the widest form that the processor has.
void _qvPoly1305::absorbMany(const uint8_t* blocks, size_t count) {
#ifdef __x86_64__
    // So many blocks at once, where there are enough of them to be worth the powers.
    const size_t lanes = platform::cpu().avx512 && count >= 128 ? 8 : platform::cpu().avx2 && count >= 32 ? 4 : 0;
    if (lanes) {
        static constexpr uint8_t zeros[16] = {};
        uint64_t powers[16][3] = {{m_factor[0], m_factor[1], 0}}, sum[3];
        std::copy_n(m_sum, 3, sum);
        std::copy_n(powers[0], 3, m_sum);
        for (size_t i = 1; i < 2 * lanes; ++i) {
            absorb(zeros, 1, 0);
            std::copy_n(m_sum, 3, powers[i]);
        }
        std::copy_n(powers[2 * lanes - 1], 3, powers[lanes]);
        const size_t taken = count / lanes * lanes;
        (lanes == 8 ? poly1305Avx512 : poly1305Avx2)(sum, powers, blocks, taken);
        std::copy_n(sum, 3, m_sum);
        wipeMemory(powers, sizeof powers);
        blocks += 16 * taken;
        count -= taken;
    }
#endif
    absorb(blocks, count, 1);
}

// sum = (sum + block + top * 2^128) * factor, for each block.
void _qvPoly1305::absorb(const uint8_t* blocks, size_t count, uint64_t top) {
    // 2^130 is 5 here, so what passes it comes back times 5/4: the factor's second word is a multiple of 4.
    const uint64_t r0 = m_factor[0], r1 = m_factor[1], folded = r1 + (r1 >> 2);
    uint64_t h0 = m_sum[0], h1 = m_sum[1], h2 = m_sum[2];
    for (; count; --count, blocks += 16) {
        Wide sum = Wide(h0) + word(blocks);
        h0 = uint64_t(sum);
        sum = Wide(h1) + word(blocks + 8) + uint64_t(sum >> 64);
        h1 = uint64_t(sum);
        h2 += uint64_t(sum >> 64) + top;

        const Wide low = Wide(h0) * r0 + Wide(h1) * folded;
        const Wide high = Wide(h0) * r1 + Wide(h1) * r0 + h2 * folded + uint64_t(low >> 64);
        h2 = h2 * r0 + uint64_t(high >> 64);

        sum = Wide(uint64_t(low)) + (h2 >> 2) + (h2 & ~uint64_t(3));
        h0 = uint64_t(sum);
        sum = Wide(uint64_t(high)) + uint64_t(sum >> 64);
        h1 = uint64_t(sum);
        h2 = (h2 & 3) + uint64_t(sum >> 64);
    }
    m_sum[0] = h0;
    m_sum[1] = h1;
    m_sum[2] = h2;
}

bool _qvPoly1305::update(const void* data, size_t size) {
    auto at = static_cast<const uint8_t*>(data);
    if (!at) return true;
    if (m_held) {
        const size_t taken = std::min(size, sizeof m_block - m_held);
        std::memcpy(m_block + m_held, at, taken);
        m_held += taken;
        if (m_held < sizeof m_block) return true;
        absorb(m_block, 1, 1);
        at += taken;
        size -= taken;
    }
    absorbMany(at, size / 16);
    m_held = size % 16;
    std::memcpy(m_block, at + size - m_held, m_held);
    return true;
}

bool _qvPoly1305::finish(uint8_t* tag) {
    if (!tag) return false;
    if (m_held) {
        m_block[m_held] = 1;
        std::fill(m_block + m_held + 1, std::end(m_block), 0);
        absorb(m_block, 1, 0);
    }
    // The sum less 2^130 - 5, if it is not below that. No branch tells which.
    Wide sum = Wide(m_sum[0]) + 5;
    const uint64_t low = uint64_t(sum);
    sum = Wide(m_sum[1]) + uint64_t(sum >> 64);
    const uint64_t high = uint64_t(sum), take = -((m_sum[2] + uint64_t(sum >> 64)) >> 2);
    sum = Wide((low & take) | (m_sum[0] & ~take)) + m_added[0];
    writeUInt<std::endian::little>(uint64_t(sum), tag);
    sum = Wide((high & take) | (m_sum[1] & ~take)) + m_added[1] + uint64_t(sum >> 64);
    writeUInt<std::endian::little>(uint64_t(sum), tag + 8);
    wipeMemory(this, sizeof *this);
    return true;
}

bool _qvPoly1305::poly1305(const uint8_t* key, const void* data, size_t size, uint8_t* tag) {
    _qvPoly1305 mac;
    return tag && mac.initialize(key) && mac.update(data, size) && mac.finish(tag);
}

}  // namespace quarvel
