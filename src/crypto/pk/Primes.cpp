#include "crypto/pk/Primes.h"

#include <algorithm>
#include <array>
#include <new>
#include <vector>

#include "crypto/pk/Montgomery.h"

namespace quarvel {

namespace {

constexpr int rounds = 8;
constexpr uint32_t sieveLimit = 1 << 14;

constexpr std::array<bool, sieveLimit> findComposites() {
    std::array<bool, sieveLimit> composite{};
    for (uint32_t i = 2; i * i < sieveLimit; ++i)
        for (uint32_t j = i * i; !composite[i] && j < sieveLimit; j += i) composite[j] = true;
    return composite;
}
constexpr auto composite = findComposites();

// The inverse modulo a small prime, by Fermat.
uint32_t invertSmall(uint32_t value, uint32_t prime) {
    uint64_t result = 1, power = value % prime;
    for (uint32_t exponent = prime - 2; exponent > 0; exponent /= 2) {
        if (exponent % 2) result = result * power % prime;
        power = power * power % prime;
    }
    return uint32_t(result);
}

// Marks what has a small divisor among start + k step, and with "germain" among their doubles plus one.
std::vector<bool> sieve(const mp_int& start, uint32_t step, size_t count, uint32_t limit, bool germain) {
    std::vector<bool> marked(count);
    for (uint32_t prime = 3; prime < limit; prime += 2) {
        if (composite[prime] || step % prime == 0) continue;
        mp_digit rest;
        if (mp_mod_d(&start, prime, &rest) != MP_OKAY) throw std::bad_alloc();
        const uint64_t inverse = invertSmall(step, prime);
        const auto mark = [&](uint64_t remainder) {
            for (size_t k = (remainder + prime - rest) * inverse % prime; k < count; k += prime) marked[k] = true;
        };
        mark(0);
        if (germain) mark((prime - 1) / 2);
    }
    return marked;
}

// Whether 2^(n - 1) is 1 modulo n: nearly never so for other numbers than primes.
bool passesFermatTest(const mp_int& number) {
    Montgomery residues;
    MpInt exponent(number);
    if (!residues.setModulus(number) || mp_decr(exponent) != MP_OKAY) return false;
    const Words power = residues.power(residues.enter(MpInt(2)), wordsFromMpInt(exponent, residues.size()));
    return power == residues.enter(MpInt(1));
}

bool search(const mp_int& start, uint32_t step, bool germain, mp_int& out) {
    const int bits = mp_count_bits(&start);
    const size_t count = size_t(germain ? 1 << std::min(bits, 16) : 4 * bits);
    const uint32_t limit = bits > 28 ? (germain ? sieveLimit : sieveLimit / 8) : 1u << (bits / 2);
    const std::vector<bool> marked = sieve(start, step, count, limit, germain);
    MpInt doubled;
    for (size_t k = 0; k < count; ++k) {
        if (marked[k]) continue;
        if (mp_add_d(&start, mp_digit(k) * step, &out) != MP_OKAY || mp_mul_2(&out, doubled) != MP_OKAY ||
            mp_incr(doubled) != MP_OKAY)
            throw std::bad_alloc();
        if (mp_count_bits(&out) != bits) return false;
        if (passesFermatTest(out) && (!germain || passesFermatTest(doubled)) && isProbablePrime(out) &&
            (!germain || isProbablePrime(doubled)))
            return true;
    }
    return false;
}

}  // namespace

bool isProbablePrime(const mp_int& number) {
    mp_bool isPrime = MP_NO;
    return mp_prime_is_prime(&number, rounds, &isPrime) == MP_OKAY && isPrime;
}

bool nextPrime(const mp_int& start, uint32_t step, mp_int& out) { return search(start, step, false, out); }
bool nextSophieGermainPrime(const mp_int& start, uint32_t step, mp_int& out) { return search(start, step, true, out); }

}  // namespace quarvel
