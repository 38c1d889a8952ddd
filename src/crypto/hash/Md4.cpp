#include "crypto/hash/Md4.h"

#include "core/DataBuffer.h"
#include "core/XString.h"
#include "crypto/Secrets.h"

namespace quarvel {

namespace {

template <int round>
inline void sixteenSteps(uint32_t (&v)[4], const uint32_t (&x)[16]) {
    constexpr int turns[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
    constexpr int order[3][16] = {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
                                  {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
                                  {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}};
    constexpr uint32_t constants[3] = {0, 0x5A827999, 0x6ED9EBA1};
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        uint32_t &a = v[-i & 3], b = v[(1 - i) & 3], c = v[(2 - i) & 3], d = v[(3 - i) & 3];
        const uint32_t mixed = round == 0 ? d ^ (b & (c ^ d)) : round == 1 ? (b & c) | (d & (b | c)) : b ^ c ^ d;
        a = std::rotl(a + mixed + x[order[round][i]] + constants[round], turns[round][i & 3]);
    }
}

void compress(uint32_t* state, const uint8_t* blocks, size_t count) {
    uint32_t v[4], x[16];
    for (; count; --count, blocks += 64) {
        std::copy_n(state, 4, v);
        for (int i = 0; i < 16; ++i) x[i] = readUInt<uint32_t, std::endian::little>(blocks + 4 * i);
        sixteenSteps<0>(v, x);
        sixteenSteps<1>(v, x);
        sixteenSteps<2>(v, x);
        for (int i = 0; i < 4; ++i) state[i] += v[i];
    }
}

}  // namespace

_qvMd4::_qvMd4() : BlockDigest(compress) { initialize(); }

void _qvMd4::initialize() { start({0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}); }

void _qvMd4::finish(uint8_t* out) {
    padWithLength<std::endian::little>();
    writeState<std::endian::little>(out);
}

void _qvMd4::digestUtf16(const XString& text, DataBuffer& out) {
    SecretBytes units;
    text.getUtf16Db(false, units);
    uint8_t digest[16];
    digestData(units, digest);
    out.append(digest, sizeof digest);
    wipeMemory(digest, sizeof digest);  // as good as the password to those who have it
    wipeStack();
}

}  // namespace quarvel
