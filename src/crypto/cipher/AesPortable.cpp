// AES for every processor, eight blocks at a time. Bit i of all their bytes stands in plane i, and the S-box is
// a circuit over the planes: there are no tables, whose look-ups would tell other programs about the key by way
// of the cache.
//
// A plane has two lanes of four blocks. In a lane, the byte in row r and column c of block b has its bit at
// 16r + 4c + b, which makes ShiftRows and MixColumns rotations.

#include <cstring>

#include "core/ByteStore.h"
#include "crypto/cipher/Aes.h"

namespace quarvel {

namespace {

constexpr size_t batch = 8;
using Plane = uint64_t __attribute__((vector_size(16)));

template <class Word>
void swapBits(Word& a, Word& b, uint64_t mask, int shift) {
    Word moved = ((a >> shift) ^ b) & mask;
    b ^= moved;
    a ^= moved << shift;
}

// Turns eight words round so that bit i of every byte comes to stand in word i. It is its own inverse.
template <class Word>
void transpose(Word* w) {
    for (int i = 0; i < 8; i += 2) swapBits(w[i], w[i + 1], 0x5555555555555555, 1);
    for (int i : {0, 1, 4, 5}) swapBits(w[i], w[i + 2], 0x3333333333333333, 2);
    for (int i = 0; i < 4; ++i) swapBits(w[i], w[i + 4], 0x0F0F0F0F0F0F0F0F, 4);
}

// Puts the four bytes of a column into every second byte, and takes them back.
uint64_t spread(uint32_t column) {
    uint64_t x = column;
    x = (x | x << 16) & 0x0000FFFF0000FFFF;
    return (x | x << 8) & 0x00FF00FF00FF00FF;
}
uint32_t gather(uint64_t x) {
    x &= 0x00FF00FF00FF00FF;
    x = (x | x >> 8) & 0x0000FFFF0000FFFF;
    return uint32_t(x | x >> 16);
}

uint64_t loadWord(const uint8_t* blocks, int k) {
    uint32_t column[4];
    std::memcpy(column, blocks + 16 * (k & 3), 16);
    return spread(column[k >> 2]) | spread(column[(k >> 2) + 2]) << 8;
}

void load(const uint8_t* blocks, Plane* s) {
    for (int k = 0; k < 8; ++k) s[k] = Plane{loadWord(blocks, k), loadWord(blocks + 64, k)};
    transpose(s);
}

void store(Plane* s, uint8_t* blocks) {
    transpose(s);
    for (int k = 0; k < 8; ++k)
        for (int lane = 0; lane < 2; ++lane) {
            uint32_t low = gather(s[k][lane]), high = gather(s[k][lane] >> 8);
            uint8_t* block = blocks + 64 * lane + 16 * (k & 3) + 4 * (k >> 2);
            std::memcpy(block, &low, 4);
            std::memcpy(block + 8, &high, 4);
        }
}

// The S-box as the circuit of Boyar and Peralta: linear maps around an inversion in GF(2^4)^2.
void subBytes(Plane* s) {
    const Plane x0 = s[7], x1 = s[6], x2 = s[5], x3 = s[4], x4 = s[3], x5 = s[2], x6 = s[1], x7 = s[0];

    const Plane y14 = x3 ^ x5, y13 = x0 ^ x6, y9 = x0 ^ x3, y8 = x0 ^ x5, t0 = x1 ^ x2;
    const Plane y1 = t0 ^ x7, y4 = y1 ^ x3, y12 = y13 ^ y14, y2 = y1 ^ x0, y5 = y1 ^ x6, y3 = y5 ^ y8;
    const Plane t1 = x4 ^ y12, y15 = t1 ^ x5, y20 = t1 ^ x1, y6 = y15 ^ x7, y10 = y15 ^ t0, y11 = y20 ^ y9;
    const Plane y7 = x7 ^ y11, y17 = y10 ^ y11, y19 = y10 ^ y8, y16 = t0 ^ y11, y21 = y13 ^ y16, y18 = x0 ^ y16;

    const Plane t2 = y12 & y15, t4 = (y3 & y6) ^ t2, t6 = (y4 & x7) ^ t2;
    const Plane t7 = y13 & y16, t9 = (y5 & y1) ^ t7, t11 = (y2 & y7) ^ t7;
    const Plane t12 = y9 & y11, t14 = (y14 & y17) ^ t12, t16 = (y8 & y10) ^ t12;
    const Plane t21 = t4 ^ t14 ^ y20, t22 = t6 ^ t16 ^ y19, t23 = t9 ^ t14 ^ y21, t24 = t11 ^ t16 ^ y18;
    const Plane t25 = t21 ^ t22, t26 = t21 & t23, t27 = t24 ^ t26, t29 = (t25 & t27) ^ t22;
    const Plane t30 = t23 ^ t24, t31 = t22 ^ t26, t33 = (t31 & t30) ^ t24;
    const Plane t34 = t23 ^ t33, t35 = t27 ^ t33, t36 = t24 & t35, t37 = t36 ^ t34, t38 = t27 ^ t36;
    const Plane t40 = t25 ^ (t29 & t38);
    const Plane t41 = t40 ^ t37, t42 = t29 ^ t33, t43 = t29 ^ t40, t44 = t33 ^ t37, t45 = t42 ^ t41;

    const Plane z0 = t44 & y15, z1 = t37 & y6, z2 = t33 & x7, z3 = t43 & y16, z4 = t40 & y1, z5 = t29 & y7;
    const Plane z6 = t42 & y11, z7 = t45 & y17, z8 = t41 & y10, z9 = t44 & y12, z10 = t37 & y3, z11 = t33 & y4;
    const Plane z12 = t43 & y13, z13 = t40 & y5, z14 = t29 & y2, z15 = t42 & y9, z16 = t45 & y14, z17 = t41 & y8;

    const Plane t46 = z15 ^ z16, t47 = z10 ^ z11, t48 = z5 ^ z13, t49 = z9 ^ z10, t50 = z2 ^ z12, t51 = z2 ^ z5;
    const Plane t52 = z7 ^ z8, t53 = z0 ^ z3, t54 = z6 ^ z7, t55 = z16 ^ z17, t56 = z12 ^ t48, t57 = t50 ^ t53;
    const Plane t58 = z4 ^ t46, t59 = z3 ^ t54, t60 = t46 ^ t57, t61 = z14 ^ t57, t62 = t52 ^ t58, t63 = t49 ^ t58;
    const Plane t64 = z4 ^ t59, t65 = t61 ^ t62, t66 = z1 ^ t63, t67 = t64 ^ t65;
    s[7] = t59 ^ t63;
    s[1] = ~(t56 ^ t62);
    s[0] = ~(t48 ^ t60);
    s[4] = t53 ^ t66;
    s[3] = t51 ^ t66;
    s[2] = t47 ^ t65;
    s[6] = ~(t64 ^ s[4]);
    s[5] = ~(t55 ^ t67);
}

// The inverse of the S-box's affine map, which is all that sets its inverse apart from it.
void undoAffine(Plane* s) {
    const Plane q[8] = {~s[0], ~s[1], s[2], s[3], s[4], ~s[5], ~s[6], s[7]};
    for (int i = 0; i < 8; ++i) s[i] = q[(i + 2) & 7] ^ q[(i + 5) & 7] ^ q[(i + 7) & 7];
}

void undoSubBytes(Plane* s) {
    undoAffine(s);
    subBytes(s);
    undoAffine(s);
}

// Rotates row r of every block by r columns, or back.
template <bool back>
void shiftRows(Plane* s) {
    for (int i = 0; i < 8; ++i) {
        const Plane x = s[i];
        const Plane middle = (x >> 8 & 0x000000FF00000000) | (x << 8 & 0x0000FF0000000000);
        constexpr int row1 = back ? 12 : 4, row3 = 16 - row1;
        constexpr uint64_t low1 = 0xFFFFu >> row1, low3 = 0xFFFFu >> row3;
        s[i] = (x & 0xFFFF) | middle | (x >> row1 & (low1 << 16)) | (x << row3 & ((low1 ^ 0xFFFF) << 16)) |
               (x >> row3 & (low3 << 48)) | (x << row1 & ((low3 ^ 0xFFFF) << 48));
    }
}

// Each byte of a column becomes 2a + 3b + c + d of itself and the three below.
void mixColumns(Plane* s) {
    Plane below[8], sum[8];
    for (int i = 0; i < 8; ++i) {
        below[i] = s[i] >> 16 | s[i] << 48;
        sum[i] = s[i] ^ below[i];
    }
    for (int i = 0; i < 8; ++i) {
        Plane doubled = sum[(i + 7) & 7];
        if (i == 1 || i == 3 || i == 4) doubled ^= sum[7];
        s[i] = doubled ^ below[i] ^ (sum[i] >> 32 | sum[i] << 32);
    }
}

// The inverse matrix is the matrix itself times 5 on the diagonal and 4 two rows below.
void undoMixColumns(Plane* s) {
    Plane sum[8];
    for (int i = 0; i < 8; ++i) sum[i] = s[i] ^ (s[i] >> 32 | s[i] << 32);
    for (int i = 0; i < 8; ++i) {
        s[i] ^= sum[(i + 6) & 7];
        if (i == 1 || i == 3 || i == 4) s[i] ^= sum[6];
        if (i == 2 || i == 4 || i == 5) s[i] ^= sum[7];
    }
    mixColumns(s);
}

void addKey(Plane* s, const uint64_t* key) {
    for (int i = 0; i < 8; ++i) s[i] ^= key[i];
}

uint32_t subWord(uint32_t word) {
    uint8_t blocks[16 * batch] = {};
    std::memcpy(blocks, &word, 4);
    Plane s[8];
    load(blocks, s);
    subBytes(s);
    store(s, blocks);
    std::memcpy(&word, blocks, 4);
    return word;
}

void expandKey(AesKey& key, std::span<const uint8_t> bytes) {
    uint8_t rows[15][16];
    key.rounds = expandAesKey(bytes, rows, subWord);
    for (int round = 0; round <= key.rounds; ++round) {
        uint8_t copies[4][16];
        for (auto& copy : copies) std::memcpy(copy, rows[round], 16);
        uint64_t* planes = key.planes[round];
        for (int k = 0; k < 8; ++k) planes[k] = loadWord(copies[0], k);
        transpose(planes);
    }
    wipeMemory(rows, sizeof rows);
}

void encryptBatch(const AesKey& key, const uint8_t* in, uint8_t* out) {
    Plane s[8];
    load(in, s);
    addKey(s, key.planes[0]);
    for (int round = 1; round <= key.rounds; ++round) {
        subBytes(s);
        shiftRows<false>(s);
        if (round < key.rounds) mixColumns(s);
        addKey(s, key.planes[round]);
    }
    store(s, out);
}

void decryptBatch(const AesKey& key, const uint8_t* in, uint8_t* out) {
    Plane s[8];
    load(in, s);
    for (int round = key.rounds; round > 0; --round) {
        addKey(s, key.planes[round]);
        if (round < key.rounds) undoMixColumns(s);
        shiftRows<true>(s);
        undoSubBytes(s);
    }
    addKey(s, key.planes[0]);
    store(s, out);
}

template <auto cryptBatch>
void cryptBlocks(const AesKey& key, const uint8_t* in, uint8_t* out, size_t count) {
    for (; count >= batch; count -= batch, in += 16 * batch, out += 16 * batch) cryptBatch(key, in, out);
    if (count == 0) return;
    uint8_t rest[16 * batch] = {};
    std::memcpy(rest, in, 16 * count);
    cryptBatch(key, rest, rest);
    std::memcpy(out, rest, 16 * count);
}

void encryptCbc(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t count) {
    for (; count; --count, in += 16, out += 16) {
        for (int i = 0; i < 16; ++i) chain[i] ^= in[i];
        cryptBlocks<encryptBatch>(key, chain, chain, 1);
        std::memcpy(out, chain, 16);
    }
}

}  // namespace

constexpr AesCode portableAes = {expandKey, cryptBlocks<encryptBatch>, cryptBlocks<decryptBatch>, encryptCbc};

Aes::~Aes() { wipeMemory(&m_key, sizeof m_key); }

}  // namespace quarvel
