// The bare operation of RSA: a number to the power of an exponent, modulo n.

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/pk/Montgomery.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

// A stranger's key may have numbers of any size. The time grows with the square of the modulus, and with the exponent:
// of a large modulus an exponent of any size would take minutes.
bool isTooCostly(const rsa_key& key) {
    constexpr int maxModulusBits = 16384, anyExponentBits = 3072, maxExponentBits = 64;
    const int modulusBits = key.n.bitCount();
    return modulusBits > maxModulusBits ||
           key.e.bitCount() > (modulusBits > anyExponentBits ? maxExponentBits : modulusBits);
}

// One prime's part of the private operation, on a number multiplied by blind^e, which hides it from whoever measures.
struct PrimePart {
    Montgomery residues;
    Words blind;

    bool prepare(const mp_int& prime, const mp_int& exponent, const Words& blindNumber, const Words& x) {
        if (!residues.setModulus(prime)) return false;
        blind = residues.enter(blindNumber);
        input = residues.multiply(residues.enter(x), residues.powerPublic(blind, exponent));
        return true;
    }
    Words unblind(const Words& power) const { return residues.multiply(power, residues.invert(blind)); }

    Words input;
};

// By the Chinese remainder theorem: modulo p and modulo q, then x = b + q (a - b) / q modulo p.
bool privatePower(const Montgomery& modulus, const Words& x, const rsa_key& key, Words& out, LogBase& log) {
    PrimePart p, q;
    DataBuffer random;
    if (!appendRandomBytes(modulus.size() * 8, random)) return fail(log, "Failed to generate random bytes.");
    const Words blind = wordsFromBytes(random.bytes(), modulus.size());
    if (!p.prepare(key.p, key.e, blind, x) || !q.prepare(key.q, key.e, blind, x))
        return fail(log, "The private key has no valid primes.");

    const size_t size = std::max(p.residues.size(), q.residues.size());
    const Words dP = wordsFromMpInt(key.dP, size), dQ = wordsFromMpInt(key.dQ, size);
    const auto [powerP, powerQ] = Montgomery::powerOfBoth({p.residues, p.input, dP}, {q.residues, q.input, dQ});
    const Words a = p.unblind(powerP), b = q.residues.leave(q.unblind(powerQ));
    const Words h = p.residues.multiply(p.residues.subtract(a, p.residues.enter(b)), p.residues.enter(key.qInv));
    out = modulus.add(modulus.enter(b), modulus.multiply(modulus.enter(p.residues.leave(h)), modulus.enter(key.q)));

    // One wrong result would give the primes away.
    if (modulus.leave(modulus.powerPublic(out, key.e)) != modulus.leave(modulus.enter(x)))
        return fail(log, "The private key does not belong to its public key.");
    return true;
}

}  // namespace

bool Rsa2::rsaExptMod(Bytes input, const rsa_key& key, RsaHalf half, bool zeroExtend, DataBuffer& out, LogBase& log) {
    if (half == RsaHalf::privateKey && !key.isPrivate) return fail(log, "Private key required, but not provided");
    if (isTooCostly(key)) return fail(log, "The modulus or the exponent of the key is too large.");
    Montgomery modulus;
    if (!modulus.setModulus(key.n)) return fail(log, "The modulus of the key is even.");
    MpInt number;
    mpIntFromBytes(input, number);
    if (mp_cmp(number, key.n) == MP_GT) return false;

    const Words x = wordsFromMpInt(number, modulus.size());
    Words result;
    if (half == RsaHalf::publicKey)
        result = modulus.powerPublic(modulus.enter(x), key.e);
    else if (!privatePower(modulus, x, key, result, log))
        return false;
    SecretBytes bytes;
    wordsToBytes(modulus.leave(result), key.getModulusByteLen(), bytes);
    size_t leadingZeros = 0;
    while (!zeroExtend && leadingZeros < bytes.getSize() && bytes.getData()[leadingZeros] == 0) ++leadingZeros;
    return out.append(bytes.bytes().subspan(leadingZeros));
}

}  // namespace quarvel
