#pragma once

#include <immintrin.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

namespace quarvel {

// Words of 64 bits, the least significant first, in a time that does not depend on their values. A condition is a
// mask: all ones or zero.
namespace words {

using Double = unsigned __int128;

constexpr uint64_t addCarry(uint64_t a, uint64_t b, uint8_t& carry) {
    if (!std::is_constant_evaluated()) {
        unsigned long long sum;
        carry = _addcarry_u64(carry, a, b, &sum);
        return sum;
    }
    const Double sum = Double(a) + b + carry;
    carry = uint8_t(sum >> 64);
    return uint64_t(sum);
}
constexpr uint64_t subBorrow(uint64_t a, uint64_t b, uint8_t& borrow) {
    if (!std::is_constant_evaluated()) {
        unsigned long long difference;
        borrow = _subborrow_u64(borrow, a, b, &difference);
        return difference;
    }
    const Double difference = Double(a) - b - borrow;
    borrow = uint8_t(difference >> 64) & 1;
    return uint64_t(difference);
}
// a * b + c + carry, whose upper half becomes the carry.
constexpr uint64_t multiplyAdd(uint64_t a, uint64_t b, uint64_t c, uint64_t& carry) {
    const Double sum = Double(a) * b + c + carry;
    carry = uint64_t(sum >> 64);
    return uint64_t(sum);
}
constexpr uint64_t maskIfZero(uint64_t value) { return uint64_t((Double(value) - 1) >> 64); }
constexpr uint64_t choose(uint64_t mask, uint64_t yes, uint64_t no) { return no ^ (mask & (yes ^ no)); }
// The inverse of an odd word modulo 2^64.
constexpr uint64_t invertWord(uint64_t odd) {
    uint64_t inverse = odd;  // right in 3 bits, then in twice as many each time
    for (int i = 0; i < 5; ++i) inverse *= 2 - odd * inverse;
    return inverse;
}

// The inverse of a number modulo an odd one, or 0 where there is none (0 in, or a common factor). All spans have the
// same size; the number may be any.
void invert(std::span<const uint64_t> number, std::span<const uint64_t> modulus, std::span<uint64_t> out);

}  // namespace words

// The residues of an odd modulus of N words, below 2^64N, for computing with secrets: every operation takes the time
// that N says, whatever the values. A residue a is kept in Montgomery's form, as a * 2^64N modulo the modulus, always
// reduced, so equal residues have equal words. enter and leave convert.
//
// A field for a prime of a special form can offer the same operations and stand in its place. The loops over the words
// are unrolled: that halves the time.
template <size_t N>
class MontgomeryField {
public:
    using Element = std::array<uint64_t, N>;

    constexpr explicit MontgomeryField(const Element& modulus)
        : m_modulus(modulus), m_negativeInverse(-words::invertWord(modulus[0])) {
        // 2^64N and then 2^128N, by doubling 1. The modulus may be short.
        Element power{1};
        power = subtractOnce(power, 0);
        for (size_t i = 0; i < 64 * N; ++i) power = add(power, power);
        m_one = power;
        for (size_t i = 0; i < 64 * N; ++i) power = add(power, power);
        m_square = power;
    }

    constexpr const Element& modulus() const { return m_modulus; }
    constexpr const Element& one() const { return m_one; }

    // Any number of N words becomes its residue, and comes back reduced.
    constexpr Element enter(const Element& number) const { return multiply(number, m_square); }
    constexpr Element leave(const Element& a) const { return multiply(a, Element{1}); }

    constexpr Element add(const Element& a, const Element& b) const {
        Element sum;
        uint8_t carry = 0;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) sum[i] = words::addCarry(a[i], b[i], carry);
        return subtractOnce(sum, carry);
    }
    constexpr Element subtract(const Element& a, const Element& b) const {
        Element difference;
        uint8_t borrow = 0, carry = 0;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) difference[i] = words::subBorrow(a[i], b[i], borrow);
        const uint64_t mask = -uint64_t(borrow);
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) difference[i] = words::addCarry(difference[i], m_modulus[i] & mask, carry);
        return difference;
    }
    constexpr Element negate(const Element& a) const { return subtract(Element{}, a); }

    constexpr Element multiply(const Element& a, const Element& b) const {
        uint64_t t[N + 1] = {};
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) {
            uint64_t carry = 0;
#pragma GCC unroll 9
            for (size_t j = 0; j < N; ++j) t[j] = words::multiplyAdd(a[j], b[i], t[j], carry);
            uint8_t top = 0;
            t[N] = words::addCarry(t[N], carry, top);

            const uint64_t factor = t[0] * m_negativeInverse;
            carry = 0;
            words::multiplyAdd(factor, m_modulus[0], t[0], carry);
#pragma GCC unroll 9
            for (size_t j = 1; j < N; ++j) t[j - 1] = words::multiplyAdd(factor, m_modulus[j], t[j], carry);
            uint8_t more = 0;
            t[N - 1] = words::addCarry(t[N], carry, more);
            t[N] = uint64_t(top) + more;
        }
        Element product;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) product[i] = t[i];
        return subtractOnce(product, t[N]);
    }
    constexpr Element square(const Element& a) const { return multiply(a, a); }
    constexpr Element square(Element a, int times) const {
        while (times-- > 0) a = square(a);
        return a;
    }

    // The exponent is public: its bits decide what happens.
    constexpr Element power(const Element& a, const Element& exponent) const {
        Element result = m_one;
        for (size_t bit = 64 * N; bit-- > 0;) {
            result = square(result);
            if (exponent[bit / 64] >> (bit % 64) & 1) result = multiply(result, a);
        }
        return result;
    }
    // 0 for 0, and for what shares a factor with the modulus.
    Element invert(const Element& a) const {
        Element inverse;
        words::invert(leave(a), m_modulus, inverse);
        return enter(inverse);
    }

    static constexpr uint64_t maskIfZero(const Element& a) {
        uint64_t bits = 0;
        for (uint64_t word : a) bits |= word;
        return words::maskIfZero(bits);
    }
    static constexpr uint64_t maskIfEqual(const Element& a, const Element& b) {
        uint64_t bits = 0;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) bits |= a[i] ^ b[i];
        return words::maskIfZero(bits);
    }
    static constexpr Element choose(uint64_t mask, const Element& yes, const Element& no) {
        Element out;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) out[i] = words::choose(mask, yes[i], no[i]);
        return out;
    }

private:
    // A number below twice the modulus, reduced. The top is its word N.
    constexpr Element subtractOnce(const Element& a, uint64_t top) const {
        Element difference;
        uint8_t borrow = 0;
#pragma GCC unroll 9
        for (size_t i = 0; i < N; ++i) difference[i] = words::subBorrow(a[i], m_modulus[i], borrow);
        words::subBorrow(top, 0, borrow);
        return choose(-uint64_t(borrow), a, difference);
    }

    Element m_modulus;
    uint64_t m_negativeInverse;
    Element m_one{};     // 2^64N
    Element m_square{};  // 2^128N
};

}  // namespace quarvel
