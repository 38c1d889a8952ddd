#include "crypto/pk/DsaEngine.h"

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/Sha1.h"
#include "crypto/pk/Montgomery.h"
#include "crypto/pk/Primes.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshWire.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t sshNumberSize = 20;
// With any group that deserves the name the first try gives a signature.
constexpr int maxTries = 100;

// The numbers of a key, ready to compute.
class Group {
public:
    bool open(const dsa_key& key, LogBase& log) {
        return (key.hasUsualSizes() && mp_cmp(key.q, key.p) == MP_LT && p.setModulus(key.p) && q.setModulus(key.q)) ||
               fail(log, "The numbers of the DSA key are not valid.");
    }
    // g^exponent, in a time that does not tell the exponent.
    Words powerOfG(const dsa_key& key, const Words& exponent) const { return p.power(p.enter(key.g), exponent); }
    // A residue modulo p, modulo q.
    Words reduce(const Words& a) const { return q.enter(p.leave(a)); }

    Montgomery p, q;
};

// a^x b^y with one row of squarings for both. The exponents are no secrets.
Words publicPowers(const Montgomery& p, const Words& a, const Words& x, const Words& b, const Words& y) {
    Words products[4][4];  // a^i b^j
    products[0][0] = p.enter(MpInt(1));
    for (int i = 0; i < 4; ++i) {
        if (i) products[i][0] = p.multiply(products[i - 1][0], a);
        for (int j = 1; j < 4; ++j) products[i][j] = p.multiply(products[i][j - 1], b);
    }
    Words result = products[0][0];
    bool started = false;
    for (size_t bit = 64 * x.size(); bit > 0;) {
        bit -= 2;
        const size_t i = x[bit / 64] >> (bit % 64) & 3, j = y[bit / 64] >> (bit % 64) & 3;
        if (started) result = p.multiply(result, result);
        if (started) result = p.multiply(result, result);
        if (i || j) result = p.multiply(result, products[i][j]);
        started = started || i || j;
    }
    return result;
}

// From 2 to q - 1, each as likely as any other.
bool drawSecret(const dsa_key& key, mp_int& out) {
    if (mp_cmp_d(key.q, 3) != MP_GT) return false;
    do {
        if (!mpIntRandomBelow(key.q, out)) return false;
    } while (mp_cmp_d(&out, 1) == MP_EQ);
    return true;
}

bool makeKeyPair(dsa_key& key, LogBase& log) {
    key.x.reserve(key.q.bitCount());
    if (!drawSecret(key, key.x)) return fail(log, "Failed to generate random x");
    if (!secretPowerMod(key.g, key.x, key.q.bitCount(), key.p, key.y))
        return fail(log, "The numbers of the DSA key are not valid.");
    key.isPrivate = true;
    return true;
}

// The first bits of a hash, as many as q has.
MpInt firstBits(Bytes hash, const dsa_key& key) {
    MpInt number;
    const size_t bits = size_t(key.q.bitCount()), size = std::min(hash.size(), (bits + 7) / 8);
    mpIntFromBytes(hash.first(size), number);
    if (size * 8 > bits && mp_div_2d(number, int(size * 8 - bits), number, nullptr) != MP_OKAY) throw std::bad_alloc();
    return number;
}

bool readHexNumbers(std::initializer_list<std::pair<TextView, MpInt*>> numbers, LogBase& log) {
    for (auto& [text, number] : numbers)
        if (!mpIntFromHex(text, *number)) return fail(log, "A number of the key is no hexadecimal text.");
    return true;
}

}  // namespace

// Keys

bool dsaGenerateKey(int groupSize, int modulusSize, dsa_key& out, LogBase& log) {
    out.clear();
    if (groupSize < 16 || groupSize > 64 || groupSize >= modulusSize || modulusSize - groupSize >= 512) {
        log.LogDataLong("GroupSize", groupSize);
        log.LogDataLong("ModulusSize", modulusSize);
        return fail(log, "Invalid group size / modulus size");
    }
    // p = q c + 1, with the first even c from a random one on that makes it a prime of the right size.
    const size_t cofactorSize = size_t(modulusSize - groupSize);
    MpInt cofactor, twiceQ;
    bool found = false;
    while (!found) {
        DataBuffer bytes;
        if (!Rsa2::randomPrime(groupSize, out.q, log)) return fail(log, "Failed to generate prime (Q)");
        if (mp_mul_2(out.q, twiceQ) != MP_OKAY) return fail(log, "MP Error 1");
        if (!genRandomBytes(cofactorSize, bytes, log)) return false;
        bytes.getData()[0] |= 0xC0;
        bytes.getData()[cofactorSize - 1] &= 0xFE;
        mpIntFromBytes(bytes.bytes(), cofactor);
        if (mp_mul(out.q, cofactor, out.p) != MP_OKAY || mp_incr(out.p) != MP_OKAY) return fail(log, "MP Error 2");
        while (out.p.byteCount() == size_t(modulusSize) && !(found = isProbablePrime(out.p)))
            if (mp_add(out.p, twiceQ, out.p) != MP_OKAY || mp_add_d(cofactor, 2, cofactor) != MP_OKAY)
                return fail(log, "MP Error 2");
    }
    Montgomery residues;
    if (!residues.setModulus(out.p)) return false;
    for (uint32_t base = 2; out.g.isZero() || mp_cmp_d(out.g, 1) == MP_EQ; ++base)
        residues.leave(residues.powerPublic(residues.enter(MpInt(base)), cofactor), out.g);
    out.groupSize = groupSize;
    return makeKeyPair(out, log);
}

bool dsaGenerateKeyFromParams(const DataBuffer& paramsDer, int groupSize, dsa_key& out, LogBase& log) {
    out.clear();
    if (!DsaDerToKeyParams(paramsDer, out, log)) return false;
    out.groupSize = groupSize;
    return makeKeyPair(out, log);
}

bool DsaDerToKeyParams(const DataBuffer& paramsDer, dsa_key& out, LogBase& log) {
    LogContextExitor context(log, "DsaDerToKeyParams");
    const auto root = DecodeToAsn(paramsDer.bytes(), nullptr, log);
    if (!root) return false;
    if (!root->isSequence()) return fail(log, "Invalid ASN.1 for DSA key params");
    if (root->numAsnParts() == 0) return fail(log, "Invalid ASN.1 for DSA key params.");
    return (root->numAsnParts() == 3 && root->getAsnPart(0)->getMpInt(out.p) && root->getAsnPart(1)->getMpInt(out.q) &&
            root->getAsnPart(2)->getMpInt(out.g)) ||
           fail(log, "Invalid ASN.1 for DSA key params..");
}

bool dsaSetKeyExplicit(int groupSize, TextView p, TextView q, TextView g, TextView x, dsa_key& out, LogBase& log) {
    out.clear();
    if (!readHexNumbers({{p, &out.p}, {q, &out.q}, {g, &out.g}, {x, &out.x}}, log)) return false;
    out.isPrivate = true;
    out.groupSize = groupSize;
    return ((out.hasUsualSizes() &&
             secretPowerMod(out.g, out.x, std::max(out.x.bitCount(), out.q.bitCount()), out.p, out.y)) ||
            fail(log, "The numbers of the DSA key are not valid.")) &&
           dsaVerifyKey(out, log);
}

bool dsaSetPubKeyExplicit(int groupSize, TextView p, TextView q, TextView g, TextView y, dsa_key& out, LogBase& log) {
    out.clear();
    if (!readHexNumbers({{p, &out.p}, {q, &out.q}, {g, &out.g}, {y, &out.y}}, log)) return false;
    out.groupSize = groupSize;
    return dsaVerifyKey(out, log);
}

bool dsaVerifyKey(const dsa_key& key, LogBase& log) {
    const auto failed = [&](int test) {
        log.LogDataLong("TestFailed", test);
        return fail(log, "The DSA key is not valid.");
    };
    log.LogInfo("Verifying key...");
    if (!key.hasUsualSizes()) return fail(log, "The numbers of the DSA key are too large.");
    if (!isProbablePrime(key.q)) return fail(log, "q is not prime");
    log.LogInfo("Good, Q is prime as expected.");
    if (!isProbablePrime(key.p)) return fail(log, "p is not prime");
    log.LogInfo("Good, P is prime as expected.");

    Group group;
    MpInt less(key.p), remainder, power;
    if (!group.open(key, log) || mp_decr(less) != MP_OKAY) return false;
    const auto isInside = [&](const MpInt& number) {
        return mp_cmp_d(number, 1) == MP_GT && mp_cmp(number, less) == MP_LT;
    };
    const auto hasOrderQ = [&](const MpInt& number) {
        group.p.leave(group.p.powerPublic(group.p.enter(number), key.q), power);
        return mp_cmp_d(power, 1) == MP_EQ;
    };
    if (mp_cmp_d(key.g, 1) != MP_GT) return failed(1);
    if (!isInside(key.g)) return failed(2);
    log.LogInfo("Good, G is not -1, 0, or 1, and is less than P");
    if (!key.isPrivate) {
        if (!isInside(key.y)) return failed(3);
        log.LogInfo("Good, Y is between 1 and P-1");
    }
    if (mp_mod(less, key.q, remainder) != MP_OKAY || !remainder.isZero()) return failed(4);
    log.LogInfo("Good, P-1/Q has 0 remainder.");
    if (!hasOrderQ(key.g)) return failed(5);
    log.LogInfo("Good, G^Q = 1");
    if (!key.isPrivate) {
        if (!hasOrderQ(key.y)) return failed(6);
        log.LogInfo("Good, Y^Q = 1");
    }
    log.LogInfo("Key is valid.");
    return true;
}

bool dsaKeyFingerprint(const dsa_key& key, StringBuffer& out) {
    DataBuffer blob;
    packSshCString("ssh-dss", blob);
    for (const MpInt* number : {&key.p, &key.q, &key.g, &key.y}) packSshMpint(*number, blob);
    out.setString("ssh-dss ");
    out.appendInt(key.getBitLength());
    out.appendChar(' ');
    return appendMd5Fingerprint(blob.bytes(), out);
}

// Signing

bool dsaSignHashRaw(Bytes hash, const dsa_key& key, mp_int& r, mp_int& s, LogBase& log) {
    if (hash.empty()) return fail(log, "null input for DSA sign hash raw");
    if (!key.isPrivate) return fail(log, "Must use a private key to create DSA signature.");
    if (key.groupSize >= 512 || mp_cmp_d(key.q, 1) != MP_GT) return fail(log, "DSA group order size out of range");
    Group group;
    if (!group.open(key, log)) return false;
    const Montgomery& q = group.q;
    const Words x = q.enter(key.x), digest = q.enter(firstBits(hash, key));
    MpInt k;
    k.reserve(key.q.bitCount());
    for (int i = 0; i < maxTries; ++i) {
        if (!drawSecret(key, k)) return fail(log, "Failed to generate random k");
        const Words nonce = wordsFromMpInt(k, q.size()), first = group.reduce(group.powerOfG(key, nonce));
        q.leave(first, r);
        q.leave(q.multiply(q.add(q.multiply(x, first), digest), q.invert(q.enter(nonce))), s);
        if (!mp_iszero(&r) && !mp_iszero(&s)) return true;
    }
    return fail(log, "The numbers of the DSA key are not valid.");
}

bool dsaSignHashDer(Bytes hash, const dsa_key& key, DataBuffer& out, LogBase& log) {
    out.clear();
    MpInt r, s;
    if (!dsaSignHashRaw(hash, key, r, s, log)) return false;
    const auto numbers = Asn1::newSequence();
    numbers->appendPart(Asn1::newMpInt(r, log));
    numbers->appendPart(Asn1::newMpInt(s, log));
    return numbers->EncodeToDer(out, log);
}

bool dsaSignHashSsh(Bytes hash, const dsa_key& key, DataBuffer& out, LogBase& log) {
    out.clear();
    if (key.q.byteCount() > sshNumberSize) return fail(log, "SSH has no signatures for DSA groups of over 160 bits.");
    MpInt r, s;
    return dsaSignHashRaw(hash, key, r, s, log) && mpIntToDbPadded(r, sshNumberSize, out) &&
           mpIntToDbPadded(s, sshNumberSize, out);
}

// Checking

bool dsaVerifyHashRaw(const mp_int& r, const mp_int& s, Bytes hash, const dsa_key& key, bool& valid, LogBase& log) {
    valid = false;
    if (hash.empty()) return fail(log, "null hash input in DSA verify");
    if (mp_iszero(&r) || mp_iszero(&s) || mp_cmp(&r, key.q) != MP_LT || mp_cmp(&s, key.q) != MP_LT)
        return fail(log, "Invalid r/s in DSA signature validation");
    Group group;
    if (!group.open(key, log)) return false;
    const Montgomery &p = group.p, &q = group.q;
    const Words inverse = q.invert(q.enter(s)), first = q.enter(r);
    const Words g = p.enter(key.g), y = p.enter(key.y), forY = q.leave(q.multiply(first, inverse));
    const auto holds = [&](const MpInt& digest) {
        return group.reduce(publicPowers(p, g, q.leave(q.multiply(q.enter(digest), inverse)), y, forY)) == first;
    };
    valid = holds(firstBits(hash, key));
    if (!valid && hash.size() * 8 > size_t(key.q.bitCount())) {
        MpInt whole;  // as old signatures have it
        mpIntFromBytes(hash, whole);
        valid = holds(whole);
    }
    return true;
}

bool dsaVerifyDerSig(Bytes signature, Bytes hash, const dsa_key& key, bool& valid, LogBase& log) {
    valid = false;
    if (signature.empty() || hash.empty()) return fail(log, "null input to DSA verify");
    size_t size = 0;
    const auto root = DecodeToAsn(signature, &size, log);
    if (!root) return fail(log, "Failed to ASN.1 decode DSA signature");
    const Asn1 *first = root->getAsnPart(0), *second = root->getAsnPart(1);
    if (!first) return fail(log, "ASN.1 structure is invalid (1)");
    if (!first->isInteger()) return fail(log, "ASN.1 structure is invalid (2)");
    if (!second) return fail(log, "ASN.1 structure is invalid (3)");
    if (!second->isInteger()) return fail(log, "ASN.1 structure is invalid (4)");
    if (!root->isSequence() || root->numAsnParts() != 2 || size != signature.size())
        return fail(log, "The DSA signature holds more than its two numbers.");
    MpInt r, s;
    mpIntFromBytes(first->content(), r);
    mpIntFromBytes(second->content(), s);
    return dsaVerifyHashRaw(r, s, hash, key, valid, log);
}

bool dssVerifySig(Bytes signature, Bytes data, DssData kind, const dsa_key& key, bool& valid, LogBase& log) {
    LogContextExitor context(log, "dssVerifySig");
    valid = false;
    if (log.isVerbose()) {
        log.LogDataLong("siglen", int64_t(signature.size()));
        log.LogDataLong("datalen", int64_t(data.size()));
    }
    ByteReader in(signature);
    if (signature.size() != 2 * sshNumberSize) {
        if (!in.expect({0, 0, 0, 7, 's', 's', 'h', '-', 'd', 's', 's'})) return fail(log, "Expected ssh-dss");
        if (!in.skip(4)) return fail(log, "Failed to get r/s");
    }
    Bytes rBytes, sBytes;
    if (!in.bytes(sshNumberSize, rBytes) || !in.bytes(sshNumberSize, sBytes)) return fail(log, "Failed to get r/s");
    MpInt r, s;
    mpIntFromBytes(rBytes, r);
    mpIntFromBytes(sBytes, s);

    uint8_t digest[20];
    if (kind == DssData::message) {
        _qvSha1 sha;
        sha.update(data.data(), data.size());
        sha.final(digest);
        data = digest;
    }
    if (!dsaVerifyHashRaw(r, s, data, key, valid, log)) return fail(log, "Failed to verify DSS signature hash.");
    if (log.isVerbose()) log.LogDataBool("dsaSigValid", valid);
    return true;
}

}  // namespace quarvel
