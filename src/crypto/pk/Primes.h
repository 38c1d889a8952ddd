#pragma once

#include "crypto/pk/MpInt.h"

namespace quarvel {

// The search for primes. Most candidates fall to small primes, most others to one quick test; libtommath has the last
// word.

bool isProbablePrime(const mp_int& number);

// The first prime among start, start + step, start + 2 step … within a window; false when there is none. The start is
// larger than its small divisors, and has no divisor in common with the step.
bool nextPrime(const mp_int& start, uint32_t step, mp_int& out);
// The same for a prime q whose double plus one is prime, too.
bool nextSophieGermainPrime(const mp_int& start, uint32_t step, mp_int& out);

}  // namespace quarvel
