// The inverse by division steps (Bernstein and Yang, "Fast constant-time gcd computation and modular inversion",
// 2019): a fixed number of small steps, each without a branch, takes the greatest common divisor out of two numbers.
// 62 steps at a time look at the lowest words alone and give a matrix, which is then applied to the whole numbers.

#include <algorithm>
#include <vector>

#include "core/ByteStore.h"
#include "crypto/pk/MontgomeryField.h"

namespace quarvel::words {

namespace {

// Signed numbers in limbs of 62 bits; the last limb has the sign.
constexpr int limbBits = 62;
constexpr int64_t limbMask = (int64_t(1) << limbBits) - 1;

using Signed = __int128;

struct Matrix {
    int64_t u, v, q, r;
};

// The last argument is the state that goes from one batch to the next.
Matrix divisionSteps(uint64_t f, uint64_t g, int64_t& delta) {
    uint64_t u = 1, v = 0, q = 0, r = 1;
    for (int i = 0; i < limbBits; ++i) {
        uint64_t swap = uint64_t(-delta >> 63);  // delta > 0
        const uint64_t odd = -(g & 1);
        g += ((f ^ swap) - swap) & odd;
        q += ((u ^ swap) - swap) & odd;
        r += ((v ^ swap) - swap) & odd;
        swap &= odd;
        delta = int64_t((uint64_t(delta) ^ swap) - swap) + 1;
        f += g & swap;
        u = (u + (q & swap)) << 1;
        v = (v + (r & swap)) << 1;
        g >>= 1;
    }
    return {int64_t(u), int64_t(v), int64_t(q), int64_t(r)};
}

// f and g become (u f + v g) / 2^62 and (q f + r g) / 2^62, which are whole.
void apply(const Matrix& m, int64_t* f, int64_t* g, size_t limbs) {
    Signed sumF = 0, sumG = 0;
    for (size_t i = 0; i < limbs; ++i) {
        sumF += Signed(m.u) * f[i] + Signed(m.v) * g[i];
        sumG += Signed(m.q) * f[i] + Signed(m.r) * g[i];
        if (i > 0) {
            f[i - 1] = int64_t(sumF) & limbMask;
            g[i - 1] = int64_t(sumG) & limbMask;
        }
        sumF >>= limbBits;
        sumG >>= limbBits;
    }
    f[limbs - 1] = int64_t(sumF);
    g[limbs - 1] = int64_t(sumG);
}

// The same modulo the modulus: multiples of it make the sums divisible. Both stay above -2 times the modulus and
// below it.
void applyModulo(const Matrix& m, int64_t* d, int64_t* e, const int64_t* modulus, uint64_t inverse, size_t limbs) {
    const int64_t signD = d[limbs - 1] >> 63, signE = e[limbs - 1] >> 63;
    int64_t timesD = (m.u & signD) + (m.v & signE), timesE = (m.q & signD) + (m.r & signE);
    Signed sumD = Signed(m.u) * d[0] + Signed(m.v) * e[0];
    Signed sumE = Signed(m.q) * d[0] + Signed(m.r) * e[0];
    timesD -= int64_t((inverse * uint64_t(sumD) + uint64_t(timesD)) & limbMask);
    timesE -= int64_t((inverse * uint64_t(sumE) + uint64_t(timesE)) & limbMask);
    sumD = (sumD + Signed(modulus[0]) * timesD) >> limbBits;
    sumE = (sumE + Signed(modulus[0]) * timesE) >> limbBits;
    for (size_t i = 1; i < limbs; ++i) {
        sumD += Signed(m.u) * d[i] + Signed(m.v) * e[i] + Signed(modulus[i]) * timesD;
        sumE += Signed(m.q) * d[i] + Signed(m.r) * e[i] + Signed(modulus[i]) * timesE;
        d[i - 1] = int64_t(sumD) & limbMask;
        e[i - 1] = int64_t(sumE) & limbMask;
        sumD >>= limbBits;
        sumE >>= limbBits;
    }
    d[limbs - 1] = int64_t(sumD);
    e[limbs - 1] = int64_t(sumE);
}

void split(std::span<const uint64_t> number, int64_t* out, size_t limbs) {
    for (size_t i = 0; i < limbs; ++i) {
        const size_t word = i * limbBits / 64, shift = i * limbBits % 64;
        uint64_t limb = word < number.size() ? number[word] >> shift : 0;
        if (shift > 2 && word + 1 < number.size()) limb |= number[word + 1] << (64 - shift);
        out[i] = int64_t(limb) & limbMask;
    }
}

void join(const int64_t* limbs, size_t count, std::span<uint64_t> out) {
    std::fill(out.begin(), out.end(), 0);
    for (size_t i = 0; i < count; ++i) {
        const size_t word = i * limbBits / 64, shift = i * limbBits % 64;
        if (word < out.size()) out[word] |= uint64_t(limbs[i]) << shift;
        if (shift > 2 && word + 1 < out.size()) out[word + 1] |= uint64_t(limbs[i]) >> (64 - shift);
    }
}

// Turns the sign of a number where the mask says so, and adds the modulus where it is then negative.
void normalize(int64_t* number, int64_t negate, const int64_t* modulus, size_t limbs) {
    for (int round = 0; round < 2; ++round) {
        const int64_t add = number[limbs - 1] >> 63, turn = round == 0 ? negate : 0;
        int64_t carry = 0;
        for (size_t i = 0; i < limbs; ++i) {
            const int64_t limb = number[i] + (modulus[i] & add);
            carry += (limb ^ turn) - turn;
            number[i] = i + 1 < limbs ? carry & limbMask : carry;
            carry >>= limbBits;
        }
    }
}

// Division steps that suffice for numbers of so many bits (theorem 11.2).
size_t stepsFor(size_t bits) { return bits < 46 ? (49 * bits + 80) / 17 : (49 * bits + 57) / 17; }

void invert(std::span<const uint64_t> number, std::span<const uint64_t> modulus, std::span<uint64_t> out,
            int64_t* memory, size_t limbs) {
    int64_t *m = memory, *f = m + limbs, *g = f + limbs, *d = g + limbs, *e = d + limbs;
    split(modulus, m, limbs);
    split(modulus, f, limbs);
    split(number, g, limbs);
    std::fill_n(d, 2 * limbs, 0);
    e[0] = 1;

    size_t top = modulus.size() - 1;
    while (top > 0 && modulus[top] == 0) --top;
    const size_t bits = 64 * top + 64 - size_t(__builtin_clzll(modulus[top]));
    const uint64_t inverse = invertWord(modulus[0]);
    int64_t delta = 1;
    for (size_t steps = 0; steps < stepsFor(bits); steps += limbBits) {
        const Matrix matrix = divisionSteps(uint64_t(f[0]) | uint64_t(f[1]) << limbBits,
                                            uint64_t(g[0]) | uint64_t(g[1]) << limbBits, delta);
        applyModulo(matrix, d, e, m, inverse, limbs);
        apply(matrix, f, g, limbs);
    }

    // f is now the greatest common divisor or its negative, and d belongs to it.
    const int64_t negative = f[limbs - 1] >> 63;
    uint64_t notOne = uint64_t((f[0] ^ negative) - negative) ^ 1;
    for (size_t i = 1; i < limbs; ++i) notOne |= uint64_t(f[i] ^ (i + 1 < limbs ? negative & limbMask : negative));
    normalize(d, negative, m, limbs);
    join(d, limbs, out);
    const uint64_t isOne = maskIfZero(notOne & limbMask);
    for (uint64_t& word : out) word &= isOne;
}

}  // namespace

void invert(std::span<const uint64_t> number, std::span<const uint64_t> modulus, std::span<uint64_t> out) {
    constexpr size_t numbers = 5, smallLimbs = 11;
    const size_t limbs = (64 * modulus.size() + 2) / limbBits + 1;
    if (limbs <= smallLimbs) {
        int64_t memory[numbers * smallLimbs];
        invert(number, modulus, out, memory, limbs);
        wipeMemory(memory, sizeof memory);
    } else {
        std::vector<int64_t> memory(numbers * limbs);
        invert(number, modulus, out, memory.data(), limbs);
        wipeMemory(memory.data(), memory.size() * sizeof(int64_t));
    }
}

}  // namespace quarvel::words
