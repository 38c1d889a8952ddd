/*
 * Empties an RSA key or copies it whole, by plain assignment.
 */
#include "crypto/pk/RsaKey.h"

namespace quarvel {

void rsa_key::clear() { *this = rsa_key(); }

bool rsa_key::copyFrom(const rsa_key& other) {
    *this = other;
    return true;
}

}  // namespace quarvel
