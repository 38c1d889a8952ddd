#include "crypto/pk/Montgomery.h"

#include <algorithm>

#include "crypto/pk/MontgomeryField.h"
#include "crypto/pk/MontgomeryLanes.h"
#include "platform/Cpu.h"

namespace quarvel {

namespace {

// Where a number that may pass the modulus once is reduced. The top is the word above it.
void subtractOnce(const uint64_t* a, uint64_t top, const Words& modulus, uint64_t* out) {
    uint8_t borrow = 0;
    for (size_t i = 0; i < modulus.size(); ++i) out[i] = words::subBorrow(a[i], modulus[i], borrow);
    words::subBorrow(top, 0, borrow);
    const uint64_t keep = -uint64_t(borrow);
    for (size_t i = 0; i < modulus.size(); ++i) out[i] = words::choose(keep, a[i], out[i]);
}

// sum += a * b, for eight words at a time on processors with BMI2 and ADX, whose two chains of carries take the halves
// of the products and the sum. Returns the word that goes above.
constexpr size_t chainWords = 8;
uint64_t addProduct(uint64_t* sum, const uint64_t* a, size_t size, uint64_t b) {
    uint64_t low, high, carry;
    size_t blocks = size / chainWords;
#define WORD(at, from, to)                                \
    "mulx " at "(%[a]), %[low], %[" to "]\n adcx %[" from \
    "], %[low]\n"                                         \
    "adox " at "(%[sum]), %[low]\n movq %[low], " at "(%[sum])\n"
    asm volatile("xorl %k[carry], %k[carry]\n"
                 "1:\n" WORD("0", "carry", "high") WORD("8", "high", "carry") WORD("16", "carry", "high")
                     WORD("24", "high", "carry") WORD("32", "carry", "high") WORD("40", "high", "carry")
                         WORD("48", "carry", "high") WORD("56", "high", "carry")
                 "leaq 64(%[a]), %[a]\n leaq 64(%[sum]), %[sum]\n leaq -1(%[blocks]), %[blocks]\n"
                 "jrcxz 2f\n jmp 1b\n"
                 "2:\n movl $0, %k[low]\n adcx %[low], %[carry]\n adox %[low], %[carry]\n"
                 : [sum] "+r"(sum), [a] "+r"(a), [blocks] "+c"(blocks), [low] "=&r"(low), [high] "=&r"(high),
                   [carry] "=&r"(carry)
                 : "d"(b)
                 : "cc", "memory");
#undef WORD
    return carry;
}

}  // namespace

bool Montgomery::setModulus(const mp_int& modulus) {
    if (mp_iseven(&modulus) || mp_isneg(&modulus) || mp_cmp_d(&modulus, 1) != MP_GT) return false;
    const size_t bits = size_t(mp_count_bits(&modulus)), size = wordsForBits(bits);
    m_modulus = wordsFromMpInt(modulus, size);
    m_negativeInverse = -words::invertWord(m_modulus[0]);

    // 2^(bits - 1) is below the modulus. Doubling it leads to R = 2^(64 size), and on to R * 2^size; squaring that in
    // Montgomery's form doubles the second exponent each time, and stops at R * R.
    Words power(size);
    power[(bits - 1) / 64] = uint64_t(1) << ((bits - 1) % 64);
    for (size_t i = bits - 1; i < 64 * size; ++i) power = add(power, power);
    m_one = power;
    for (size_t i = 0; i < size; ++i) power = add(power, power);
    for (int i = 0; i < 6; ++i) power = multiply(power, power);
    m_square = power;
    return true;
}

Words Montgomery::enter(std::span<const uint64_t> number) const {
    // By pieces as long as the modulus, from the most significant one down.
    Words sum(size()), piece(size());
    for (size_t end = (number.size() + size() - 1) / size() * size(); end > 0; end -= size()) {
        const size_t start = end - size(), count = std::min(size(), number.size() - start);
        std::fill(std::copy_n(number.begin() + start, count, piece.begin()), piece.end(), 0);
        sum = multiply(add(sum, multiply(piece, m_one)), m_square);
    }
    return sum;
}

Words Montgomery::enter(const mp_int& number) const {
    return enter(wordsFromMpInt(number, std::max(size(), wordsForBits(size_t(mp_count_bits(&number))))));
}

Words Montgomery::leave(const Words& a) const {
    Words one(size());
    one[0] = 1;
    return multiply(a, one);
}

void Montgomery::leave(const Words& a, mp_int& out) const { wordsToMpInt(leave(a), out); }

Words Montgomery::add(const Words& a, const Words& b) const {
    Words sum(size()), out(size());
    uint8_t carry = 0;
    for (size_t i = 0; i < size(); ++i) sum[i] = words::addCarry(a[i], b[i], carry);
    subtractOnce(sum.data(), carry, m_modulus, out.data());
    return out;
}

Words Montgomery::subtract(const Words& a, const Words& b) const {
    Words out(size());
    uint8_t borrow = 0, carry = 0;
    for (size_t i = 0; i < size(); ++i) out[i] = words::subBorrow(a[i], b[i], borrow);
    const uint64_t mask = -uint64_t(borrow);
    for (size_t i = 0; i < size(); ++i) out[i] = words::addCarry(out[i], m_modulus[i] & mask, carry);
    return out;
}

Words Montgomery::multiply(const Words& a, const Words& b) const {
    Words out(size());
    multiply(a.data(), b.data(), out.data());
    return out;
}

// The product and the multiples of the modulus that clear its lower half are added up in turns, a word at a time.
void Montgomery::multiply(const uint64_t* a, const uint64_t* b, uint64_t* out) const {
    const size_t n = size();
    if (n % chainWords == 0 && platform::cpu().adx && platform::cpu().bmi2) {
        Words sum(2 * n);
        uint64_t top = 0;
        for (size_t i = 0; i < n; ++i) {
            uint8_t carry = 0, more = 0;
            const uint64_t aboveA = addProduct(&sum[i], a, n, b[i]);
            const uint64_t aboveM = addProduct(&sum[i], m_modulus.data(), n, sum[i] * m_negativeInverse);
            sum[i + n] = words::addCarry(words::addCarry(aboveA, aboveM, carry), top, more);
            top = uint64_t(carry) + more;
        }
        return subtractOnce(&sum[n], top, m_modulus, out);
    }
    Words sum(n + 1);
    uint64_t* t = sum.data();
    for (size_t i = 0; i < n; ++i) {
        const uint64_t factor = (t[0] + a[0] * b[i]) * m_negativeInverse;
        uint64_t carryA = 0, carryM = 0;
        words::multiplyAdd(factor, m_modulus[0], words::multiplyAdd(a[0], b[i], t[0], carryA), carryM);
        for (size_t j = 1; j < n; ++j)
            t[j - 1] = words::multiplyAdd(factor, m_modulus[j], words::multiplyAdd(a[j], b[i], t[j], carryA), carryM);
        uint8_t carry = 0, more = 0;
        t[n - 1] = words::addCarry(words::addCarry(t[n], carryA, carry), carryM, more);
        t[n] = uint64_t(carry) + more;
    }
    subtractOnce(t, t[n], m_modulus, out);
}

// The square holds 2^(128 size); what is missing comes by doubling.
Words Montgomery::laneSquare(size_t digits) const {
    Words power = m_square;
    for (size_t i = 128 * size(); i < 104 * digits; ++i) power = add(power, power);
    return power;
}

Words Montgomery::power(const Words& a, std::span<const uint64_t> exponent) const {
    if (exponent.empty() || !canPowerInLanes(size())) return powerPortable(a, exponent);
    const Words square = laneSquare(laneDigits(64 * size())), base = leave(a);
    Words result(size());
    LanePower job{m_modulus, m_negativeInverse, square, base, exponent, result};
    powerInLanes(&job, 1);
    return enter(result);
}

std::pair<Words, Words> Montgomery::powerOfBoth(const Power& a, const Power& b) {
    const size_t size = std::max(a.residues.size(), b.residues.size());
    if (a.exponent.empty() || a.exponent.size() != b.exponent.size() || !canPowerInLanes(size))
        return {a.residues.power(a.base, a.exponent), b.residues.power(b.base, b.exponent)};
    const Power* both[] = {&a, &b};
    Words square[2], base[2], result[2];
    LanePower jobs[2];
    for (int i = 0; i < 2; ++i) {
        const Montgomery& residues = both[i]->residues;
        square[i] = residues.laneSquare(laneDigits(64 * size));
        base[i] = residues.leave(both[i]->base);
        result[i].resize(residues.size());
        jobs[i] = {residues.m_modulus, residues.m_negativeInverse, square[i], base[i], both[i]->exponent, result[i]};
    }
    powerInLanes(jobs, 2);
    return {a.residues.enter(result[0]), b.residues.enter(result[1])};
}

Words Montgomery::powerPortable(const Words& a, std::span<const uint64_t> exponent) const {
    constexpr size_t windowBits = 5, powers = 1 << windowBits;
    const size_t n = size(), bits = 64 * exponent.size();
    Words table(powers * n), result = m_one, factor(n);
    std::copy(m_one.begin(), m_one.end(), table.begin());
    for (size_t i = 1; i < powers; ++i) multiply(&table[(i - 1) * n], a.data(), &table[i * n]);

    for (size_t start = (bits + windowBits - 1) / windowBits * windowBits; start > 0;) {
        start -= windowBits;
        for (size_t i = 0; i < windowBits; ++i) multiply(result.data(), result.data(), result.data());
        const size_t word = start / 64, shift = start % 64;
        uint64_t window = exponent[word] >> shift;
        if (shift + windowBits > 64 && word + 1 < exponent.size()) window |= exponent[word + 1] << (64 - shift);
        // The whole table is read, so that no cache tells which part was needed.
        std::fill(factor.begin(), factor.end(), 0);
        for (size_t i = 0; i < powers; ++i) {
            const uint64_t mask = words::maskIfZero(i ^ (window & (powers - 1)));
            for (size_t j = 0; j < n; ++j) factor[j] |= table[i * n + j] & mask;
        }
        multiply(result.data(), factor.data(), result.data());
    }
    return result;
}

Words Montgomery::powerPublic(const Words& a, const mp_int& exponent) const {
    const size_t bits = size_t(mp_count_bits(&exponent));
    const Words words = wordsFromMpInt(exponent, wordsForBits(bits));
    if (words.size() > 1) return power(a, words);
    Words result = bits ? a : m_one;
    for (size_t bit = bits - 1; bits && bit-- > 0;) {
        multiply(result.data(), result.data(), result.data());
        if (words[bit / 64] >> (bit % 64) & 1) multiply(result.data(), a.data(), result.data());
    }
    return result;
}

Words Montgomery::invert(const Words& a) const {
    Words inverse(size());
    words::invert(leave(a), m_modulus, inverse);
    return enter(inverse);
}

bool secretPowerMod(const mp_int& base, const mp_int& exponent, int exponentBits, const mp_int& modulus, mp_int& out) {
    Montgomery residues;
    if (mp_count_bits(&modulus) > maxGroupBits || !residues.setModulus(modulus) ||
        mp_count_bits(&exponent) > exponentBits)
        return false;
    residues.leave(residues.power(residues.enter(base), wordsFromMpInt(exponent, wordsForBits(size_t(exponentBits)))),
                   out);
    return true;
}

}  // namespace quarvel
