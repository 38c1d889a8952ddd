// Powers by the processor's own multiplication of 52-bit numbers, eight at once.

#include <algorithm>
#include <cstring>

#include "crypto/pk/MontgomeryLanes.h"
#include "platform/Cpu.h"

#include <immintrin.h>

#define IFMA_TARGET __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma")))

namespace quarvel {

namespace {

constexpr int digitBits = 52;
constexpr uint64_t digitMask = (uint64_t(1) << digitBits) - 1;
constexpr size_t windowBits = 5, powers = 1 << windowBits;

// A number in digits of 52 bits, the least significant first.
template <int vectors>
struct alignas(64) Digits {
    __m512i at[vectors];

    uint64_t digit(size_t i) const {
        uint64_t value;
        std::memcpy(&value, reinterpret_cast<const char*>(at) + 8 * i, sizeof value);
        return value;
    }
    void load(std::span<const uint64_t> words) {
        uint64_t digits[8 * vectors] = {};
        for (size_t i = 0; i < 8 * vectors; ++i) {
            const size_t bit = i * digitBits, word = bit / 64, shift = bit % 64;
            if (word >= words.size()) break;
            uint64_t value = words[word] >> shift;
            if (shift > 64 - digitBits && word + 1 < words.size()) value |= words[word + 1] << (64 - shift);
            digits[i] = value & digitMask;
        }
        std::memcpy(at, digits, sizeof digits);
        wipeMemory(digits, sizeof digits);
    }
    void store(std::span<uint64_t> words) const {
        std::fill(words.begin(), words.end(), 0);
        for (size_t i = 0; i < 8 * vectors; ++i) {
            const size_t bit = i * digitBits, word = bit / 64, shift = bit % 64;
            const uint64_t value = digit(i);
            if (word < words.size()) words[word] |= value << shift;
            if (shift > 64 - digitBits && word + 1 < words.size()) words[word + 1] |= value >> (64 - shift);
        }
    }
};

// Some powers at once, each with its modulus: while one waits for its digit, the others multiply.
template <int vectors, int count>
class LanePowers {
public:
    using Number = Digits<vectors>;
    struct alignas(64) Set {
        Number of[count];
    };

    IFMA_TARGET explicit LanePowers(const LanePower* jobs) {
        size_t bits = 0;
        for (int j = 0; j < count; ++j) {
            m_modulus.of[j].load(jobs[j].modulus);
            m_inverse[j] = jobs[j].negativeInverse & digitMask;
            bits = std::max(bits, jobs[j].modulus.size() * 64);
        }
        m_digits = laneDigits(bits);
    }

    IFMA_TARGET void run(LanePower* jobs) {
        std::vector<Set, WipingAllocator<Set>> table(powers + 3);
        Set &square = table[powers], &result = table[powers + 1], &factor = table[powers + 2];
        Set one = {};
        for (int j = 0; j < count; ++j) {
            const uint64_t word[] = {1};
            one.of[j].load(word);
            square.of[j].load(jobs[j].square);
            result.of[j].load(jobs[j].base);
        }
        multiply(one, square, table[0]);
        multiply(result, square, table[1]);
        for (size_t i = 2; i < powers; ++i) multiply(table[i - 1], table[1], table[i]);

        result = table[0];
        const size_t bits = 64 * jobs[0].exponent.size();
        for (size_t start = (bits + windowBits - 1) / windowBits * windowBits; start > 0;) {
            start -= windowBits;
            for (size_t i = 0; i < windowBits; ++i) multiply(result, result, result);
            for (int j = 0; j < count; ++j) select(table.data(), j, window(jobs[j].exponent, start), factor.of[j]);
            multiply(result, factor, result);
        }
        multiply(result, one, result);
        for (int j = 0; j < count; ++j) result.of[j].store(jobs[j].result);
    }

private:
    static uint64_t window(std::span<const uint64_t> exponent, size_t start) {
        const size_t word = start / 64, shift = start % 64;
        uint64_t bits = exponent[word] >> shift;
        if (shift + windowBits > 64 && word + 1 < exponent.size()) bits |= exponent[word + 1] << (64 - shift);
        return bits & (powers - 1);
    }

    // The whole table is read, so that no cache tells which part was needed.
    IFMA_TARGET static void select(const Set* table, int job, uint64_t wanted, Number& out) {
        __m512i chosen[vectors] = {};
        const __m512i index = _mm512_set1_epi64(int64_t(wanted)), one = _mm512_set1_epi64(1);
        __m512i current = _mm512_setzero_si512();
#pragma GCC unroll 4
        for (size_t i = 0; i < powers; ++i) {
            const __mmask8 isIt = _mm512_cmpeq_epi64_mask(index, current);
            current = _mm512_add_epi64(current, one);
#pragma GCC unroll 8
            for (int v = 0; v < vectors; ++v)
                chosen[v] = _mm512_mask_mov_epi64(chosen[v], isIt, table[i].of[job].at[v]);
        }
#pragma GCC unroll 8
        for (int v = 0; v < vectors; ++v) out.at[v] = chosen[v];
    }

    // Products stay below twice the modulus, which the next multiplication can take.
    IFMA_TARGET void multiply(const Set& a, const Set& b, Set& out) const {
        // What waits for the factor is kept short: the products of a with this digit's upper halves and the next one's
        // lower halves are there before it.
        __m512i sum[count][vectors];
#pragma GCC unroll 8
        for (int j = 0; j < count; ++j) {
            const __m512i digit = _mm512_set1_epi64(int64_t(b.of[j].digit(0)));
#pragma GCC unroll 8
            for (int v = 0; v < vectors; ++v)
                sum[j][v] = _mm512_madd52lo_epu64(_mm512_setzero_si512(), a.of[j].at[v], digit);
        }
        for (size_t i = 0; i < m_digits; ++i) {
#pragma GCC unroll 8
            for (int j = 0; j < count; ++j) {
                const auto lowest = uint64_t(sum[j][0][0]);
                const __m512i factor = _mm512_set1_epi64(int64_t(lowest * m_inverse[j] & digitMask));
                const __m512i digit = _mm512_set1_epi64(int64_t(b.of[j].digit(i)));
                const __m512i after =
                    i + 1 < m_digits ? _mm512_set1_epi64(int64_t(b.of[j].digit(i + 1))) : _mm512_setzero_si512();
                __m512i next[vectors];
#pragma GCC unroll 8
                for (int v = 0; v < vectors; ++v) {
                    next[v] = _mm512_madd52hi_epu64(_mm512_setzero_si512(), a.of[j].at[v], digit);
                    next[v] = _mm512_madd52lo_epu64(next[v], a.of[j].at[v], after);
                    next[v] = _mm512_madd52hi_epu64(next[v], m_modulus.of[j].at[v], factor);
                    sum[j][v] = _mm512_madd52lo_epu64(sum[j][v], m_modulus.of[j].at[v], factor);
                }
                // The lowest digit is zero now, but for what it carries into the next one.
                next[0] = _mm512_add_epi64(next[0], _mm512_maskz_srli_epi64(1, sum[j][0], digitBits));
#pragma GCC unroll 8
                for (int v = 0; v < vectors; ++v)
                    sum[j][v] = _mm512_add_epi64(
                        next[v],
                        _mm512_maskz_alignr_epi64(
                            0xFF, v + 1 < vectors ? sum[j][v + 1 < vectors ? v + 1 : v] : _mm512_setzero_si512(),
                            sum[j][v], 1));
            }
        }
#pragma GCC unroll 8
        for (int j = 0; j < count; ++j) carryOver(sum[j], out.of[j]);
    }

    // Brings all digits back to 52 bits.
    IFMA_TARGET static void carryOver(__m512i* sum, Number& out) {
        const __m512i mask = _mm512_set1_epi64(int64_t(digitMask));
        __m512i below = _mm512_setzero_si512();
        uint64_t generates = 0, passesOn = 0;
#pragma GCC unroll 8
        for (int v = 0; v < vectors; ++v) {
            const __m512i carry = _mm512_maskz_srli_epi64(0xFF, sum[v], digitBits);
            sum[v] = _mm512_add_epi64(_mm512_and_epi64(sum[v], mask), _mm512_maskz_alignr_epi64(0xFF, carry, below, 7));
            below = carry;
            generates |= uint64_t(_mm512_cmpgt_epu64_mask(sum[v], mask)) << (8 * v);
            passesOn |= uint64_t(_mm512_cmpeq_epu64_mask(sum[v], mask)) << (8 * v);
        }
        // What is left are carries of one; an addition lets them run through the digits that are full.
        const uint64_t gets = ((generates << 1) + passesOn) ^ passesOn;
        const __m512i one = _mm512_set1_epi64(1);
#pragma GCC unroll 8
        for (int v = 0; v < vectors; ++v) {
            sum[v] = _mm512_mask_add_epi64(sum[v], __mmask8(gets >> (8 * v)), sum[v], one);
            out.at[v] = _mm512_and_epi64(sum[v], mask);
        }
    }

    Set m_modulus;
    uint64_t m_inverse[count];
    size_t m_digits;
};

template <int count>
void runSized(LanePower* jobs, size_t vectors) {
    switch (vectors) {
        case 2:
            return LanePowers<2, count>(jobs).run(jobs);
        case 3:
            return LanePowers<3, count>(jobs).run(jobs);
        case 4:
            return LanePowers<4, count>(jobs).run(jobs);
        case 5:
            return LanePowers<5, count>(jobs).run(jobs);
        case 6:
            return LanePowers<6, count>(jobs).run(jobs);
        default:
            return LanePowers<8, count>(jobs).run(jobs);
    }
}

}  // namespace

bool canPowerInLanes(size_t words) { return platform::cpu().avx512Ifma && words >= 8 && laneDigits(64 * words) <= 64; }

void powerInLanes(LanePower* jobs, int count) {
    size_t words = 0;
    for (int i = 0; i < count; ++i) words = std::max(words, jobs[i].modulus.size());
    const size_t vectors = (laneDigits(64 * words) + 7) / 8;
    count == 2 ? runSized<2>(jobs, vectors) : runSized<1>(jobs, vectors);
}

}  // namespace quarvel
