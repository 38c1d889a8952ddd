#pragma once

#include "crypto/pk/Bignum.h"

namespace quarvel {

class LogBase;

// Diffie-Hellman in the numbers modulo a prime. Choose a group, create_E, send E, receive the peer's value, find_K.
// One caller uses it at a time.
class QuarvelDh {
public:
    // Groups. The first three forget E, K and x.
    // RFC 2409 and 3526, from 768 to 8192 bits: 1 to 8, any other index means the 1024-bit group.
    bool useKnownPrime(int index, LogBase& log);
    // 14, or for any other number group 2.
    bool useModpGroup(int group, LogBase& log);
    // A new safe prime. The generator is 5 or, for any other wish, 2. Takes its time.
    bool genPG(int bits, int generator);
    bool setPG(const QuarvelBignum& p, const QuarvelBignum& g);
    bool setPGBytes(const DataBuffer& p, const DataBuffer& g);

    // Draws x, with one bit more than asked but never as long as p allows, and computes E = g^x mod p.
    bool create_E(uint32_t xBits, LogBase& log);
    // K = F^x mod p, for the peer's F. Values that would give the secret away are refused: 0, 1, p - 1 and more.
    bool find_K(const QuarvelBignum& F);

    // Replaces the outputs by p, g and E.
    bool getPGE(DataBuffer& p, DataBuffer& g, DataBuffer& e) const;

    QuarvelBignum g, p, q, xMask, x, E, K;  // q = p >> 1; xMask has as many bits, all set

private:
    bool deriveBounds();
};

}  // namespace quarvel
