#pragma once

#include "crypto/pk/Words.h"

namespace quarvel {

// The residues of an odd number of any size, for RSA, Diffie-Hellman and DSA. Times depend on the counts of words
// alone. For the small fixed sizes of elliptic curves there is MontgomeryField.h.
//
// A residue is kept in Montgomery's form, always reduced, in size() words. Only residues of the same object go
// together.
class Montgomery {
public:
    // False for an even number and for 1, which have no such residues.
    [[nodiscard]] bool setModulus(const mp_int& modulus);
    size_t size() const { return m_modulus.size(); }

    // A number of any size becomes its residue, and comes back reduced.
    Words enter(std::span<const uint64_t> number) const;
    Words enter(const mp_int& number) const;
    Words leave(const Words& a) const;
    void leave(const Words& a, mp_int& out) const;

    Words add(const Words& a, const Words& b) const;
    Words subtract(const Words& a, const Words& b) const;
    Words multiply(const Words& a, const Words& b) const;
    // The time depends on the exponent's count of words, and on nothing else of it.
    Words power(const Words& a, std::span<const uint64_t> exponent) const;
    // Two powers modulo two numbers of about one size, which some processors compute together.
    struct Power {
        const Montgomery& residues;
        const Words& base;
        std::span<const uint64_t> exponent;
    };
    static std::pair<Words, Words> powerOfBoth(const Power& a, const Power& b);
    // Quick for a short exponent, which is no secret.
    Words powerPublic(const Words& a, const mp_int& exponent) const;
    // 0 for 0, and for what shares a factor with the modulus.
    Words invert(const Words& a) const;

private:
    void multiply(const uint64_t* a, const uint64_t* b, uint64_t* out) const;
    Words powerPortable(const Words& a, std::span<const uint64_t> exponent) const;
    Words laneSquare(size_t digits) const;

    Words m_modulus, m_one, m_square;
    uint64_t m_negativeInverse = 0;
};

// The prime of a stranger's group may have any size. Beyond this it would take minutes to reckon with.
constexpr int maxGroupBits = 10000;
// base^exponent modulo an odd number, with a secret exponent of at most so many bits. False for an even modulus, or one
// beyond that limit.
[[nodiscard]] bool secretPowerMod(const mp_int& base, const mp_int& exponent, int exponentBits, const mp_int& modulus,
                                  mp_int& out);

}  // namespace quarvel
