// GHASH for every processor, without tables that secrets would choose from.

#include "core/ByteStore.h"
#include "core/Memory.h"
#include "crypto/cipher/Ghash.h"

namespace quarvel {

namespace {

struct Field {
    uint64_t low, high;
};

// The low half of a carry-less product. Each factor is cut into four that hold every fourth bit: the sums of
// ordinary multiplication then carry into bits that are masked away.
uint64_t multiplyLow(uint64_t x, uint64_t y) {
    constexpr uint64_t every4th = 0x1111111111111111;
    uint64_t product = 0;
    for (int i = 0; i < 4; ++i) {
        uint64_t sum = 0;
        for (int k = 0; k < 4; ++k) sum ^= (x & every4th << k) * (y & every4th << ((i - k) & 3));
        product |= sum & every4th << i;
    }
    return product;
}

uint64_t reverseBits(uint64_t x) {
    x = (x >> 1 & 0x5555555555555555) | (x & 0x5555555555555555) << 1;
    x = (x >> 2 & 0x3333333333333333) | (x & 0x3333333333333333) << 2;
    x = (x >> 4 & 0x0F0F0F0F0F0F0F0F) | (x & 0x0F0F0F0F0F0F0F0F) << 4;
    return __builtin_bswap64(x);
}

Field multiplyHalves(uint64_t x, uint64_t y) {
    return {multiplyLow(x, y), reverseBits(multiplyLow(reverseBits(x), reverseBits(y))) >> 1};
}

// Folds 64 bits of the product's low half into the two words above them.
void fold(uint64_t word, uint64_t& next, uint64_t& afterNext) {
    next ^= word << 63 ^ word << 62 ^ word << 57;
    afterNext ^= word ^ word >> 1 ^ word >> 2 ^ word >> 7;
}

Field multiply(Field a, Field b) {
    const Field low = multiplyHalves(a.low, b.low), high = multiplyHalves(a.high, b.high);
    const Field cross = multiplyHalves(a.low ^ a.high, b.low ^ b.high);
    uint64_t words[4] = {low.low, low.high ^ cross.low ^ low.low ^ high.low,
                         high.low ^ cross.high ^ low.high ^ high.high, high.high};
    fold(words[0], words[1], words[2]);
    fold(words[1], words[2], words[3]);
    return {words[2], words[3]};
}

void expandKey(GhashKey& key, const uint8_t* hashKey) { loadGhashKey(hashKey, key.powers[15]); }

void absorb(const GhashKey& key, uint8_t* sum, const uint8_t* blocks, size_t count) {
    const Field h = {key.powers[15][0], key.powers[15][1]};
    Field s = {readUInt64(false, sum + 8), readUInt64(false, sum)};
    for (; count; --count, blocks += 16)
        s = multiply({s.low ^ readUInt64(false, blocks + 8), s.high ^ readUInt64(false, blocks)}, h);
    writeUInt64(false, s.high, sum);
    writeUInt64(false, s.low, sum + 8);
}

}  // namespace

constexpr GhashCode portableGhash = {expandKey, absorb};

Ghash::~Ghash() { wipeMemory(&m_key, sizeof m_key); }

}  // namespace quarvel
