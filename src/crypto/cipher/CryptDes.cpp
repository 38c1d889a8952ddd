/*
 * Encrypts and decrypts 8-byte blocks with DES or triple DES. Tables built at compile time join
 * each S-box with the permutation after it, so a round is eight lookups. initCrypt must run first:
 * it turns the key into round keys and stores them twice, in the order for encryption and in the
 * order for decryption. cryptBlocks then serves both directions, which differ only in the list of
 * round keys they hand it.
 */
#include "crypto/cipher/CryptDes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "core/Memory.h"

namespace quarvel {

namespace {

// The tables of FIPS 46-3. Each S-box is its four rows, digit by digit; bits count from 1, the highest.
constexpr char sBoxes[8][65] = {
    "E4D12FB83A6C59070F74E2D1A6CB953841E8D62BFC973A50FC8249175B3EA06D",
    "F18E6B34972DC05A3D47F28EC01A69B50E7BA4D158C6932FD8A13F42B67C05E9",
    "A09E63F51DC7B428D709346A285ECBF1D6498F30B12C5AE71AD069874FE3B52C",
    "7DE3069A1285BC4FD8B56F03472C1AE9A690CB7DF13E52843F06A1D8945BC72E",
    "2C417AB6853FD0E9EB2C47D150FA3986421BAD78F9C5630EB8C71E2D6F09A453",
    "C1AF92680D34E75BAF427C9561DE0B389EF528C3704A1DB6432C95FABE17608D",
    "4B2EF08D3C975A61D0B7491AE35C2F8614BDC37EAF6805926BD814A7950FE23C",
    "D2846FB1A93E50C71FD8A374C56B0E927B419CE206ADF35821E74A8DFC90356B",
};
constexpr uint8_t permutationP[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                      2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr uint8_t choice1[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                 35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                 46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr uint8_t choice2[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                 26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// Builds the result from its highest bit down. An entry of 16 with a width of 32 shifts by 16 and
// so picks the sixteenth bit from the top.
template <size_t count>
constexpr uint64_t permute(uint64_t bits, int width, const uint8_t (&from)[count]) {
    uint64_t out = 0;
    for (uint8_t bit : from) out = out << 1 | (bits >> (width - bit) & 1);
    return out;
}

// What an S-box gives for each of its inputs, already put where P wants it.
constexpr auto boxes = [] {
    std::array<std::array<uint32_t, 64>, 8> all{};
    for (int box = 0; box < 8; ++box)
        for (int in = 0; in < 64; ++in) {
            // The outer two bits of the input give the row, the inner four the column. For the
            // first box, input 27 (011011) is row 1, column 13, and the digit there is 5.
            const int row = (in >> 4 & 2) | (in & 1), column = in >> 1 & 15;
            const char digit = sBoxes[box][16 * row + column];
            const uint32_t value = uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10);
            all[box][in] = uint32_t(permute(value << (28 - 4 * box), 32, permutationP));
        }
    return all;
}();

// Exchanges the bits of a under mask << shift with those of b under mask. With a = 0x12, b = 0x34,
// shift 4 and mask 0x0F, moved is 5, which gives a = 0x42 and b = 0x31. A second call with the
// same arguments undoes the first.
void swapBits(uint32_t& a, uint32_t& b, int shift, uint32_t mask) {
    const uint32_t moved = ((a >> shift) ^ b) & mask;
    b ^= moved;
    a ^= moved << shift;
}

}  // namespace

_qvCryptDes::~_qvCryptDes() {
    wipeMemory(m_encrypt, sizeof m_encrypt);
    wipeMemory(m_decrypt, sizeof m_decrypt);
}

void _qvCryptDes::schedule(const uint8_t* key, RoundKey* out) {
    // The parity bits 8, 16 and so on up to 64 do not occur in choice1, so a key that differs only
    // there gives the same round keys.
    const uint64_t halves = permute(readUInt64(false, key), 64, choice1);
    uint32_t c = uint32_t(halves >> 28), d = uint32_t(halves & 0xFFFFFFF);
    for (int round = 1; round <= 16; ++round) {
        // The turns of 16 rounds add up to 28, the width of each half, so c and d end where they
        // started.
        const int turn = round == 1 || round == 2 || round == 9 || round == 16 ? 1 : 2;
        c = (c << turn | c >> (28 - turn)) & 0xFFFFFFF;
        d = (d << turn | d >> (28 - turn)) & 0xFFFFFFF;
        const uint64_t bits = permute(uint64_t(c) << 28 | d, 56, choice2);
        *out = {};
        // Six bits per S-box, laid out so that cryptBlocks can XOR them onto the rotated half in
        // one step: boxes 0 and 1 start at bit 26, boxes 2 and 3 at bit 18.
        for (int box = 0; box < 8; ++box)
            (box % 2 ? out->even : out->odd) |= uint32_t(bits >> (42 - 6 * box) & 63) << (26 - box / 2 * 8);
        ++out;
    }
}

bool _qvCryptDes::initCrypt(bool, _qvSymSettings& settings, _qvCryptContext* context, LogBase& log) {
    LogContextExitor scope(log, "initCrypt_des");
    uint8_t key[24];
    const int keys = settings.keyLength < 112 ? 1 : settings.keyLength < 168 ? 2 : 3;
    settings.copyKey(key, size_t(8 * keys));
    m_triple = keys > 1;
    // With two keys the third pass uses the first key again.
    if (keys == 2) std::copy_n(key, 8, key + 16);
    for (int i = 0; i < (m_triple ? 3 : 1); ++i) schedule(key + 8 * i, m_encrypt + 16 * i);
    if (m_triple) std::reverse(m_encrypt + 16, m_encrypt + 32);  // encrypt, decrypt, encrypt
    // The direction is not asked for, because both lists are filled. Reversing the whole list also
    // reverses the order of the passes: the third key decrypts, the second encrypts, the first
    // decrypts.
    std::reverse_copy(m_encrypt, m_encrypt + (m_triple ? 48 : 16), m_decrypt);
    wipeMemory(key, sizeof key);
    initCounter(settings, context);
    return true;
}

void _qvCryptDes::cryptBlocks(const RoundKey* keys, const uint8_t* in, uint8_t* out, size_t count) const {
    const int passes = m_triple ? 3 : 1;
    for (; count; --count, in += 8, out += 8) {
        uint32_t left = readUInt32(false, in), right = readUInt32(false, in + 4);
        swapBits(left, right, 4, 0x0F0F0F0F);
        swapBits(left, right, 16, 0x0000FFFF);
        swapBits(right, left, 2, 0x33333333);
        swapBits(right, left, 8, 0x00FF00FF);
        swapBits(left, right, 1, 0x55555555);
        const RoundKey* key = keys;
        for (int pass = 0; pass < passes; ++pass) {
            for (int round = 0; round < 16; ++round, ++key) {
                // The rotations replace the expansion to 48 bits. Turned right by 1, the top six
                // bits are 32, 1, 2, 3, 4, 5, the input of the first box; turned left by 3, they
                // are 4 to 9, that of the second.
                const uint32_t odd = std::rotr(right, 1) ^ key->odd, even = std::rotl(right, 3) ^ key->even;
                const uint32_t mixed = boxes[0][odd >> 26] ^ boxes[2][odd >> 18 & 63] ^ boxes[4][odd >> 10 & 63] ^
                                       boxes[6][odd >> 2 & 63] ^ boxes[1][even >> 26] ^ boxes[3][even >> 18 & 63] ^
                                       boxes[5][even >> 10 & 63] ^ boxes[7][even >> 2 & 63];
                left ^= mixed;
                std::swap(left, right);
            }
            // Takes back the swap of the last round. Between the passes of triple DES the final
            // and the initial permutation would cancel out, so they are done just once, outside
            // this loop.
            std::swap(left, right);
        }
        // The initial permutation undone: the same exchanges in reverse order.
        swapBits(left, right, 1, 0x55555555);
        swapBits(right, left, 8, 0x00FF00FF);
        swapBits(right, left, 2, 0x33333333);
        swapBits(left, right, 16, 0x0000FFFF);
        swapBits(left, right, 4, 0x0F0F0F0F);
        writeUInt32(false, left, out);
        writeUInt32(false, right, out + 4);
    }
}

void _qvCryptDes::encryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    cryptBlocks(m_encrypt, in, out, count);
}

void _qvCryptDes::decryptBlocks(const uint8_t* in, uint8_t* out, size_t count) {
    cryptBlocks(m_decrypt, in, out, count);
}

}  // namespace quarvel
