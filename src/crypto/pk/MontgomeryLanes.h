#pragma once

#include "crypto/pk/Words.h"

namespace quarvel {

// Powers with a secret exponent on processors that multiply eight 52-bit numbers at once. Montgomery.h uses them; they
// know nothing of its residues.

// How many digits of 52 bits a modulus takes, with room for twice its size.
constexpr size_t laneDigits(size_t bits) { return (bits + 2 + 51) / 52; }

struct LanePower {
    std::span<const uint64_t> modulus;
    uint64_t negativeInverse;          // of the modulus, modulo 2^64
    std::span<const uint64_t> square;  // 2^(104 digits) modulo the modulus
    std::span<const uint64_t> base;    // reduced
    std::span<const uint64_t> exponent;
    std::span<uint64_t> result;  // at most the modulus itself, which stands for 0
};

// For a modulus of so many words, here and now.
bool canPowerInLanes(size_t words);
// One power or two; those of two have exponents of one length, and moduli of which the larger gives the digits.
void powerInLanes(LanePower* jobs, int count);

}  // namespace quarvel
