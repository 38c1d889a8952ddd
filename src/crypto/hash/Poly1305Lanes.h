// The code of Poly1305 on several blocks at once, for vectors of the width that the including file has. Numbers are
// five limbs of 26 bits, with a lane for each of the blocks. In the end the lanes are multiplied by the factor's
// powers, from the highest for the first block down to the first, and added up.
//
// Included after all other headers, inside an anonymous namespace.

constexpr int lanes = sizeof(Lanes) / 8;
constexpr uint64_t limbMask = 0x3FFFFFF;
constexpr std::make_integer_sequence<int, lanes> everyLane;

// The vectors' halves are taken in turns, because that is quick: so the lanes hold the blocks in this order.
constexpr int blockOf(int lane) { return lane % 2 * lanes / 2 + lane / 2; }

void splitLimbs(const uint64_t* number, uint64_t* limbs) {
    limbs[0] = number[0] & limbMask;
    limbs[1] = number[0] >> 26 & limbMask;
    limbs[2] = (number[0] >> 52 | number[1] << 12) & limbMask;
    limbs[3] = number[1] >> 14 & limbMask;
    limbs[4] = number[1] >> 40 | number[2] << 24;
}

// A factor, and five times its limbs for what passes 2^130.
struct Factor {
    Lanes limb[5], folded[5];

    LANES_TARGET void set(int i, Lanes value) {
        limb[i] = value;
        folded[i] = 5 * value;
    }
};

// sum += h * r, without carries.
LANES_TARGET inline __attribute__((always_inline)) void addProduct(Lanes* sum, const Lanes* h, const Factor& r) {
#pragma GCC unroll 5
    for (int i = 0; i < 5; ++i) {
#pragma GCC unroll 5
        for (int k = 0; k < 5; ++k) sum[i] += multiply(h[k], k <= i ? r.limb[i - k] : r.folded[5 + i - k]);
    }
}

// Moves what passes 26 bits on to the next limb, and from the last, five times, to the first.
LANES_TARGET inline __attribute__((always_inline)) void carry(Lanes* h, int from) {
    const Lanes over = h[from] >> 26;
    h[from] &= limbMask;
    if (from < 4)
        h[from + 1] += over;
    else
        h[0] += over + (over << 2);
}

// Two chains side by side, so that neither waits long.
LANES_TARGET inline __attribute__((always_inline)) void carryAll(Lanes* h) {
    carry(h, 0);
    carry(h, 3);
    carry(h, 1);
    carry(h, 4);
    carry(h, 2);
    carry(h, 0);
    carry(h, 3);
}

template <int... i>
LANES_TARGET inline __attribute__((always_inline)) void addBlocks(Lanes* h, const uint8_t* blocks,
                                                                  std::integer_sequence<int, i...>) {
    Lanes a, b;
    std::memcpy(&a, blocks, sizeof a);
    std::memcpy(&b, blocks + sizeof a, sizeof b);
    const Lanes low = __builtin_shufflevector(a, b, (i % 2 ? lanes + i - 1 : i)...),
                high = __builtin_shufflevector(a, b, (i % 2 ? lanes + i : i + 1)...);
    h[0] += low & limbMask;
    h[1] += low >> 26 & limbMask;
    h[2] += (low >> 52 | high << 12) & limbMask;
    h[3] += high >> 14 & limbMask;
    h[4] += high >> 40 | 1 << 24;
}

LANES_TARGET void absorbLanes(uint64_t* sum, const uint64_t (*powers)[3], const uint8_t* blocks, size_t count) {
    uint64_t limbs[5], power[lanes + 1][5];
    for (int i = 0; i <= lanes; ++i) splitLimbs(powers[i], power[i]);
    Factor twice, once, last;  // how far a sum moves on: by two vectors of blocks, by one, or to the end
    for (int i = 0; i < 5; ++i) {
        Lanes ends;
        for (int lane = 0; lane < lanes; ++lane) ends[lane] = power[lanes - 1 - blockOf(lane)][i];
        twice.set(i, Lanes{} + power[lanes][i]);
        once.set(i, Lanes{} + power[lanes - 1][i]);
        last.set(i, ends);
    }
    splitLimbs(sum, limbs);
    Lanes h[5] = {};
    for (int i = 0; i < 5; ++i) h[i][0] = limbs[i];
    for (; count > 2 * lanes; count -= 2 * lanes, blocks += 32 * lanes) {
        Lanes next[5] = {}, product[5] = {};
        addBlocks(h, blocks, everyLane);
        addBlocks(next, blocks + 16 * lanes, everyLane);
        addProduct(product, next, once);
        addProduct(product, h, twice);
        carryAll(product);
        std::copy_n(product, 5, h);
    }
    for (; count; count -= lanes, blocks += 16 * lanes) {
        Lanes product[5] = {};
        addBlocks(h, blocks, everyLane);
        addProduct(product, h, count > lanes ? once : last);
        carryAll(product);
        std::copy_n(product, 5, h);
    }

    for (int i = 0; i < 5; ++i) {
        limbs[i] = 0;
        for (int lane = 0; lane < lanes; ++lane) limbs[i] += h[i][lane];
    }
    // Back to words. What passes 2^130 comes back five times.
    for (int i = 0; i < 4; ++i) {
        limbs[i + 1] += limbs[i] >> 26;
        limbs[i] &= limbMask;
    }
    limbs[0] += (limbs[4] >> 26) * 5;
    limbs[4] &= limbMask;
    using Wide = unsigned __int128;
    const Wide low = limbs[0] + (Wide(limbs[1]) << 26) + (Wide(limbs[2]) << 52);
    const Wide high = (limbs[3] << 14) + (Wide(limbs[4]) << 40) + uint64_t(low >> 64);
    sum[0] = uint64_t(low);
    sum[1] = uint64_t(high);
    sum[2] = uint64_t(high >> 64);
    wipeMemory(power, sizeof power);
}
