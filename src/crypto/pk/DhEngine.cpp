#include "crypto/pk/DhEngine.h"

#include <new>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/PiDigits.h"
#include "crypto/pk/Montgomery.h"
#include "crypto/pk/MpInt.h"
#include "crypto/pk/Primes.h"

namespace quarvel {

namespace {

// The groups of RFC 2409 and 3526: pi between 64 ones at either end, and the smallest addend that gives a safe prime
// with the generator 2.
struct ModpGroup {
    uint32_t bits, addend;
};
constexpr ModpGroup modpGroups[] = {{768, 149686},   {1024, 129093}, {1536, 741804}, {2048, 124476},
                                    {3072, 1690314}, {4096, 240904}, {6144, 929484}, {8192, 4743158}};

void modpPrime(const ModpGroup& group, QuarvelBignum& out) {
    DataBuffer piBits;
    uint32_t before = 3;
    for (uint32_t i = 0; i < (group.bits - 128) / 32; before = piDigits[i++])
        piBits.appendUint32BE(before << 30 | piDigits[i] >> 2);
    MpInt middle;
    mpIntFromBytes(piBits.bytes(), middle);
    if (mp_add_d(middle, group.addend - 1, middle) != MP_OKAY) throw std::bad_alloc();
    DataBuffer bytes;
    bytes.appendCharN(0xFF, 8);
    mpIntToDb(middle, bytes);
    bytes.appendCharN(0xFF, 8);
    out.loadBigEndian(bytes.bytes());
}

}  // namespace

// Groups

bool QuarvelDh::deriveBounds() { return p.shiftRightInto(1, q) && xMask.setAllOnesMask(q); }

bool QuarvelDh::useKnownPrime(int index, LogBase&) {
    *this = QuarvelDh();
    modpPrime(modpGroups[index >= 1 && index <= 8 ? index - 1 : 1], p);
    return g.setUInt32(2) && deriveBounds();
}

bool QuarvelDh::useModpGroup(int group, LogBase& log) { return useKnownPrime(group == 14 ? 4 : 2, log); }

bool QuarvelDh::setPG(const QuarvelBignum& newP, const QuarvelBignum& newG) {
    return p.copyFrom(newP) && g.copyFrom(newG) && deriveBounds();
}

bool QuarvelDh::setPGBytes(const DataBuffer& newP, const DataBuffer& newG) {
    return p.loadBigEndian(newP.bytes()) && g.loadBigEndian(newG.bytes()) && deriveBounds();
}

bool QuarvelDh::genPG(int bits, int generator) {
    if (bits < 8 || bits > maxGroupBits) return false;
    *this = QuarvelDh();
    // With these remainders of p, the generator makes all the numbers whose square root exists, or all.
    const uint32_t wanted = generator == 5 ? 5 : 2, step = wanted == 5 ? 10 : 24, remainder = wanted == 5 ? 3 : 11;
    constexpr int maxTries = 10000;  // small sizes may have no such prime
    for (int i = 0; i < maxTries; ++i) {
        MpInt start, prime;
        mp_digit rest;
        if (!mpIntRandomBits(uint32_t(bits) - 1, start)) return false;
        if (mp_mod_d(start, step / 2, &rest) != MP_OKAY || mp_sub_d(start, rest, start) != MP_OKAY ||
            mp_add_d(start, remainder / 2 + step / 2, start) != MP_OKAY)
            return false;
        if (start.bitCount() == bits - 1 && nextSophieGermainPrime(start, step / 2, prime))
            return mp_mul_2(prime, prime) == MP_OKAY && mp_incr(prime) == MP_OKAY && p.fromMpInt(prime) &&
                   g.setUInt32(wanted) && deriveBounds();
    }
    return false;
}

// Keys

bool QuarvelDh::create_E(uint32_t xBits, LogBase& log) {
    LogContextExitor context(log, "create_E", log.isVerbose());
    E.clear();
    x.clear();
    if (xBits == 0 || xBits > 60000) return false;
    if (p.bitLength() > maxGroupBits) {
        log.LogDataLong("dh_p_bits", p.bitLength());
        return fail(log, "The Diffie-Hellman prime is too large.");
    }
    MpInt limit, exponent, base, prime, result;
    if (!q.toMpInt(limit) || !g.toMpInt(base) || !p.toMpInt(prime)) return false;
    if (mp_cmp_d(limit, 2) != MP_GT) return fail(log, "The group has no room for a private key.");
    do {
        if (xBits + 1 < q.bitLength() ? !mpIntRandomBits(xBits + 1, exponent) : !mpIntRandomBelow(limit, exponent))
            return fail(log, "Failed to get random bytes.");
    } while (mp_cmp_d(exponent, 1) != MP_GT);
    if (!secretPowerMod(base, exponent, int(q.bitLength()), prime, result))
        return fail(log, "The modulus of the group is even.");
    return x.fromMpInt(exponent) && E.fromMpInt(result);
}

bool QuarvelDh::find_K(const QuarvelBignum& F) {
    K.clear();
    MpInt peer, exponent, prime, last, result;
    if (!F.toMpInt(peer) || !x.toMpInt(exponent) || !p.toMpInt(prime) || exponent.isZero() || prime.isZero())
        return false;
    if (mp_sub_d(prime, 1, last) != MP_OKAY || mp_cmp_d(peer, 1) != MP_GT || mp_cmp(peer, last) != MP_LT) return false;
    return secretPowerMod(peer, exponent, int(q.bitLength()), prime, result) && mp_cmp_d(result, 1) == MP_GT &&
           K.fromMpInt(result);
}

bool QuarvelDh::getPGE(DataBuffer& outP, DataBuffer& outG, DataBuffer& outE) const {
    outP.clear();
    outG.clear();
    outE.clear();
    return p.appendBigEndian(outP) && g.appendBigEndian(outG) && E.appendBigEndian(outE);
}

}  // namespace quarvel
