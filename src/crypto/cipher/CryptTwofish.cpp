// Twofish, as its authors' paper of 1998 defines it.

#include "crypto/cipher/CryptTwofish.h"

#include <array>
#include <bit>

#include "core/Memory.h"

namespace quarvel {

namespace {

using Table = std::array<uint8_t, 256>;

// The fixed permutations q0 and q1, from their tables for half bytes.
constexpr Table makeQ(const uint8_t (&t)[4][16]) {
    // Each round mixes the two halves and sends them through two of the four tables. For q0 and x
    // = 0, the first round gives a = 8, b = 0xE; the second looks up entries 6 and 15 and gets 9
    // and 0xA, so q0[0] is 0xA9.
    Table q{};
    for (int x = 0; x < 256; ++x) {
        int a = x >> 4, b = x & 15;
        for (int step = 0; step < 4; step += 2) {
            const int mixedA = a ^ b, mixedB = a ^ (b >> 1 | (b & 1) << 3) ^ (8 * a & 15);
            a = t[step][mixedA];
            b = t[step + 1][mixedB];
        }
        q[x] = uint8_t(b << 4 | a);
    }
    return q;
}
constexpr Table q0 = makeQ({{0x8, 0x1, 0x7, 0xD, 0x6, 0xF, 0x3, 0x2, 0x0, 0xB, 0x5, 0x9, 0xE, 0xC, 0xA, 0x4},
                            {0xE, 0xC, 0xB, 0x8, 0x1, 0x2, 0x3, 0x5, 0xF, 0x4, 0xA, 0x6, 0x7, 0x0, 0x9, 0xD},
                            {0xB, 0xA, 0x5, 0xE, 0x6, 0xD, 0x9, 0x0, 0xC, 0x8, 0xF, 0x3, 0x2, 0x4, 0x7, 0x1},
                            {0xD, 0x7, 0xF, 0x4, 0x1, 0x2, 0x6, 0xE, 0x9, 0xB, 0x3, 0x0, 0x8, 0x5, 0xC, 0xA}});
constexpr Table q1 = makeQ({{0x2, 0x8, 0xB, 0xD, 0xF, 0x7, 0x6, 0xE, 0x3, 0x1, 0x9, 0x4, 0x0, 0xA, 0xC, 0x5},
                            {0x1, 0xE, 0x2, 0xB, 0x4, 0xC, 0x3, 0x7, 0x6, 0xD, 0xA, 0x5, 0xF, 0x9, 0x0, 0x8},
                            {0x4, 0xC, 0x7, 0x5, 0x1, 0x6, 0x9, 0xA, 0x0, 0xE, 0xD, 0x8, 0x2, 0xB, 0x3, 0xF},
                            {0xB, 0x9, 0x5, 0x1, 0xC, 0x3, 0xD, 0xE, 0x6, 0x4, 0x7, 0xF, 0x2, 0x0, 0x8, 0xA}});

// Multiplies in the field of 256 elements by shifting and adding. The polynomial must include its
// bit 8, which clears the bit shifted out: 0x80 times 2 with 0x169 is 0x100 ^ 0x169 = 0x69.
constexpr uint8_t multiply(unsigned a, unsigned b, unsigned polynomial) {
    unsigned product = 0;
    for (; b; b >>= 1) {
        if (b & 1) product ^= a;
        a = a << 1 ^ (a & 0x80 ? polynomial : 0);
    }
    return uint8_t(product);
}

// What a byte in each position contributes to the product with the MDS matrix.
constexpr auto mds = [] {
    constexpr uint8_t matrix[4][4] = {
        {0x01, 0xEF, 0x5B, 0x5B}, {0x5B, 0xEF, 0xEF, 0x01}, {0xEF, 0x5B, 0x01, 0xEF}, {0xEF, 0x01, 0xEF, 0x5B}};
    // Row 0 lands in the lowest byte. The product of the matrix with four bytes is then the XOR of
    // one entry from each column.
    std::array<std::array<uint32_t, 256>, 4> columns{};
    for (int column = 0; column < 4; ++column)
        for (unsigned x = 0; x < 256; ++x)
            for (int row = 0; row < 4; ++row)
                columns[column][x] |= uint32_t(multiply(x, matrix[row][column], 0x169)) << (8 * row);
    return columns;
}();

constexpr uint8_t reedSolomon[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                       {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                       {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                       {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};

// Byte i of the function h: through permutations and key bytes, the words of the key taken from the last on.
// Which permutation comes when differs from byte to byte.
uint32_t hByte(int i, uint8_t x, const uint8_t (*words)[4], int count) {
    static constexpr const Table* order[4][5] = {
        {&q1, &q0, &q0, &q1, &q1}, {&q0, &q0, &q1, &q1, &q0}, {&q1, &q1, &q0, &q0, &q0}, {&q0, &q1, &q1, &q0, &q1}};
    // The key words go in from words[count - 1] down to words[0], and order[i][0] is applied last,
    // with no key byte after it. The count must be 2, 3 or 4, since order has no permutation for
    // more.
    for (int k = count; k > 0; --k) x = (*order[i][k])[x] ^ words[k - 1][i];
    return mds[i][(*order[i][0])[x]];
}

uint32_t h(uint32_t x, const uint8_t (*words)[4], int count) {
    uint32_t out = 0;
    for (int i = 0; i < 4; ++i) out ^= hByte(i, uint8_t(x >> (8 * i)), words, count);
    return out;
}

}  // namespace

_qvCryptTwofish::~_qvCryptTwofish() {
    wipeMemory(m_boxes, sizeof m_boxes);
    wipeMemory(m_keys, sizeof m_keys);
}

bool _qvCryptTwofish::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    LogContextExitor scope(log, "initCrypt_twofish");
    const int asked = settings.keyLength / 8;
    if (asked < 0 || settings.key.getSize() < size_t(asked)) {
        log.LogError("Not enough key material for twofish.");
        return false;
    }
    // Lengths between the three that are defined are filled up with zeros, as the paper says.
    const int used = std::min(asked, 32), count = used <= 16 ? 2 : used <= 24 ? 3 : 4;
    uint8_t key[32] = {};
    settings.copyKey(key, size_t(used));

    uint8_t even[4][4], odd[4][4], sum[4][4] = {};
    for (int k = 0; k < count; ++k)
        for (int i = 0; i < 4; ++i) {
            // The key is split by turns into 4-byte words: the even ones make the a of each pair
            // of round keys, the odd ones the b.
            even[k][i] = key[8 * k + i];
            odd[k][i] = key[8 * k + 4 + i];
            // Each 8 bytes of key shrink to one word of 4 for the S-boxes. These words are stored
            // in reverse, because h wants the one from the last 8 bytes of key at index 0.
            for (int m = 0; m < 8; ++m) sum[count - 1 - k][i] ^= multiply(key[8 * k + m], reedSolomon[i][m], 0x14D);
        }
    for (uint32_t i = 0; i < 20; ++i) {
        // The factor 0x01010101 puts the same number into all four bytes: for i = 3, a comes from
        // 0x06060606 and b from 0x07070707. The sums below are meant to wrap at 32 bits.
        const uint32_t a = h(2 * i * 0x01010101, even, count);
        const uint32_t b = std::rotl(h((2 * i + 1) * 0x01010101, odd, count), 8);
        m_keys[2 * i] = a + b;
        m_keys[2 * i + 1] = std::rotl(a + 2 * b, 9);
    }
    // hByte already includes the matrix product, so g needs only four lookups and three XORs for
    // each word.
    for (int i = 0; i < 4; ++i)
        for (int x = 0; x < 256; ++x) m_boxes[i][x] = hByte(i, uint8_t(x), sum, count);

    // The word tables are 16 bytes each. The key is longer and gets its own call for all 32.
    for (auto secret : {&key[0], &even[0][0], &odd[0][0], &sum[0][0]}) wipeMemory(secret, 16);
    wipeMemory(key, sizeof key);
    initCounter(settings, context);
    return true;
}

void _qvCryptTwofish::encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    for (; count; --count, in += 16, out += 16) {
        uint32_t r[4];
        // Round keys 0 to 3 go onto the input, 4 to 7 onto the output, and 8 to 39 serve the 16
        // rounds, two each. The whole block is read before any of it is written, so in and out may
        // be the same memory.
        for (int i = 0; i < 4; ++i) r[i] = readUInt32(true, in + 4 * i) ^ m_keys[i];
        for (int round = 0; round < 16; round += 2)
            for (int half = 0; half < 2; ++half) {
                // The halves trade roles instead of places: in even rounds the first two words
                // change the last two, in odd rounds the other way round.
                uint32_t *const a = r + 2 * half, *const b = r + 2 - 2 * half;
                const uint32_t* key = m_keys + 8 + 2 * (round + half);
                const uint32_t t0 = g(a[0]), t1 = g(std::rotl(a[1], 8));
                b[0] = std::rotr(b[0] ^ (t0 + t1 + key[0]), 1);
                b[1] = std::rotl(b[1], 1) ^ (t0 + 2 * t1 + key[1]);
            }
        // The cipher ends without the swap of its last round. The words were never moved, so the
        // index is shifted by two here, and decryptBlocks loads them with the same shift.
        for (int i = 0; i < 4; ++i) writeUInt32(true, r[(i + 2) & 3] ^ m_keys[4 + i], out + 4 * i);
    }
}

void _qvCryptTwofish::decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    for (; count; --count, in += 16, out += 16) {
        uint32_t r[4];
        for (int i = 0; i < 4; ++i) r[(i + 2) & 3] = readUInt32(true, in + 4 * i) ^ m_keys[4 + i];
        // Rounds run from 15 down to 0. A round leaves a as it was, so g gives the same t0 and t1
        // as in encryption, and the XORs and rotations on b can be undone in opposite order.
        for (int round = 14; round >= 0; round -= 2)
            for (int half = 1; half >= 0; --half) {
                uint32_t *const a = r + 2 * half, *const b = r + 2 - 2 * half;
                const uint32_t* key = m_keys + 8 + 2 * (round + half);
                const uint32_t t0 = g(a[0]), t1 = g(std::rotl(a[1], 8));
                b[0] = std::rotl(b[0], 1) ^ (t0 + t1 + key[0]);
                b[1] = std::rotr(b[1] ^ (t0 + 2 * t1 + key[1]), 1);
            }
        for (int i = 0; i < 4; ++i) writeUInt32(true, r[i] ^ m_keys[i], out + 4 * i);
    }
}

}  // namespace quarvel
