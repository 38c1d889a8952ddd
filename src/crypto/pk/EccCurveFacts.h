#pragma once

#include <string_view>

namespace quarvel {

// What makes a curve y^2 = x^3 + ax + b over the residues modulo p: SEC 2, FIPS 186 and RFC 5639. Its points are
// multiples of the generator, and their count, the order, is a prime.
struct EccCurveFacts {
    const char* name;
    const char* otherNames;  // in lower case, between blanks
    int size;                // of p, in bytes
    const char* oid;
    const char* jwkName;
    const char* sshName;
    const char* sshKeyType;
    // In hexadecimal, all of that size
    std::string_view p, a, b, generatorX, generatorY, order;
    std::string_view seed;  // from which b was made, where old formats want it
};

}  // namespace quarvel
