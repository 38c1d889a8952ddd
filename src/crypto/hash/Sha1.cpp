#include "crypto/hash/Sha1.h"

#include "core/DataBuffer.h"
#include "crypto/hash/BlockFunctions.h"

namespace quarvel {

namespace {

template <int part>
inline void twentyRounds(uint32_t (&v)[5], uint32_t (&w)[16]) {
    constexpr uint32_t constants[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
#pragma GCC unroll 20
    for (int i = 0; i < 20; ++i) {
        const int t = 20 * part + i;
        uint32_t a = v[(100 - t) % 5], &b = v[(101 - t) % 5], c = v[(102 - t) % 5], d = v[(103 - t) % 5],
                 &e = v[(104 - t) % 5];
        if (t >= 16) w[t & 15] = std::rotl(w[(t + 13) & 15] ^ w[(t + 8) & 15] ^ w[(t + 2) & 15] ^ w[t & 15], 1);
        const uint32_t mixed = part == 0 ? d ^ (b & (c ^ d)) : part == 2 ? (b & c) + (d & (b ^ c)) : b ^ c ^ d;
        e += std::rotl(a, 5) + mixed + constants[part] + w[t & 15];
        b = std::rotl(b, 30);
    }
}

}  // namespace

void sha1Portable(uint32_t* state, const uint8_t* blocks, size_t count) {
    uint32_t v[5], w[16];
    for (; count; --count, blocks += 64) {
        std::copy_n(state, 5, v);
        for (int i = 0; i < 16; ++i) w[i] = readUInt<uint32_t, std::endian::big>(blocks + 4 * i);
        twentyRounds<0>(v, w);
        twentyRounds<1>(v, w);
        twentyRounds<2>(v, w);
        twentyRounds<3>(v, w);
        for (int i = 0; i < 5; ++i) state[i] += v[i];
    }
}

_qvSha1::_qvSha1() : BlockDigest(sha1Native() ? sha1Native() : sha1Portable) { initialize(); }

void _qvSha1::initialize() { start({0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}); }

void _qvSha1::finish(uint8_t* out) {
    padWithLength<std::endian::big>();
    writeState<std::endian::big>(out);
}

void _qvSha1::finalDigest(uint8_t* out, bool fold) {
    if (!fold || !out) return final(out);
    padWithLength<std::endian::big>();
    m_state[0] ^= m_state[2] ^ m_state[4];
    m_state[1] ^= m_state[3];
    writeState<std::endian::little>(out, 2);
}

void _qvSha1::digestData(const DataBuffer& data, DataBuffer& out) {
    uint8_t digest[20];
    _qvSha1().digestData(data, digest);
    out.append(digest, sizeof digest);
}

}  // namespace quarvel
