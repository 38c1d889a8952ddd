// Making, completing, checking and comparing RSA keys.

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "core/XString.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/Montgomery.h"
#include "crypto/pk/Primes.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

// A number minus one, for the orders of its group.
MpInt minusOne(const mp_int& number) {
    MpInt result(number);
    if (mp_decr(result) != MP_OKAY) throw std::bad_alloc();
    return result;
}

bool isCoprimeToOrder(const mp_int& prime, const mp_int& exponent) {
    MpInt divisor;
    return mp_gcd(minusOne(prime), &exponent, divisor) == MP_OKAY && mp_cmp_d(divisor, 1) == MP_EQ;
}

bool invertModulo(const mp_int& number, const mp_int& oddModulus, MpInt& out) {
    Montgomery residues;
    if (!residues.setModulus(oddModulus)) return false;
    residues.leave(residues.invert(residues.enter(number)), out);
    return !out.isZero();
}

// d = (1 + k order) / e, with the k that makes this whole. So only the public exponent serves as a divisor.
bool invertExponent(const mp_int& exponent, const mp_int& order, MpInt& d) {
    MpInt k, dividend;
    return invertModulo(order, exponent, k) && mp_sub(&exponent, k, k) == MP_OKAY &&
           mp_mul(k, &order, dividend) == MP_OKAY && mp_incr(dividend) == MP_OKAY &&
           mp_div(dividend, &exponent, d, nullptr) == MP_OKAY;
}

bool reduceExponent(const mp_int& d, const mp_int& prime, MpInt& out) {
    return mp_mod(&d, minusOne(prime), out) == MP_OKAY;
}

// Whether d undoes e modulo a prime, and is the CRT exponent's long form.
bool undoes(const rsa_key& key, const mp_int& prime, const mp_int& crtExponent) {
    MpInt product, reduced;
    return mp_mulmod(key.e, key.d, minusOne(prime), product) == MP_OKAY && mp_cmp_d(product, 1) == MP_EQ &&
           reduceExponent(key.d, prime, reduced) && mp_cmp(reduced, &crtExponent) == MP_EQ;
}

void appendSshMpint(const mp_int& value, DataBuffer& out) {
    DataBuffer bytes;
    mpIntToPositiveDb(value, bytes);
    out.appendUint32BE(uint32_t(bytes.getSize()));
    out.appendDb(bytes);
}

}  // namespace

bool Rsa2::rsaGenerateKey(uint32_t modulusBytes, uint32_t exponent, rsa_key& out, LogBase& log) {
    if (modulusBytes < 64 || modulusBytes > 1024) {
        log.LogDataUint32("modulusSize", modulusBytes);
        return fail(log, "invalid modulus size");
    }
    if (exponent < 3 || exponent % 2 == 0) {
        log.LogDataUint32("exponent", exponent);
        return fail(log, "invalid exponent");
    }
    const MpInt e(exponent);
    const auto findPrime = [&](uint32_t bytes, MpInt& prime, const char* failure) {
        do {
            if (randomPrime(int(bytes), prime, log)) continue;
            log.LogDataUint32("size", bytes);
            return fail(log, failure);
        } while (!isCoprimeToOrder(prime, e));
        return true;
    };
    MpInt p, q;
    return findPrime((modulusBytes + 1) / 2, p, "Failed to generate random prime (p)") &&
           findPrime(modulusBytes / 2, q, "Failed to generate random prime (q)") && rsaComputeKey(p, q, e, out, log);
}

bool Rsa2::randomPrime(int byteCount, mp_int& out, LogBase& log) {
    const size_t count = size_t(std::abs(byteCount));
    if (count < 2 || count > 512) return fail(log, "length in bytes must be between 2 and 512 inclusive.");
    SecretBytes bytes;
    MpInt start;
    do {
        bytes.clear();
        if (!appendRandomBytes(count, bytes)) return fail(log, "Failure in random number generation.");
        bytes.getData()[0] |= 0xC0;  // the product of two such primes has all their bits
        bytes.getData()[count - 1] |= byteCount < 0 ? 3 : 1;
        mpIntFromBytes(bytes.bytes(), start);
    } while (!nextPrime(start, byteCount < 0 ? 4 : 2, out));
    return true;
}

bool Rsa2::rsaComputeKey(const mp_int& p, const mp_int& q, const mp_int& exponent, rsa_key& out, LogBase& log) {
    MpInt order, d, qInv;
    if (mp_mul(minusOne(p), minusOne(q), order) != MP_OKAY || !invertExponent(exponent, order, d) ||
        !invertModulo(q, p, qInv) || !rsaKeyFromFactors(p, q, exponent, d, qInv, out))
        return fail(log, "These numbers make no RSA key.");
    return true;
}

bool Rsa2::rsaKeyFromFactors(const mp_int& p, const mp_int& q, const mp_int& exponent, const mp_int& d,
                             const mp_int& qInv, rsa_key& out) {
    rsa_key key;
    const auto set = [](MpInt& to, const mp_int& from) { return mp_copy(&from, to) == MP_OKAY; };
    if (!set(key.p, p) || !set(key.q, q) || !set(key.e, exponent) || !set(key.d, d) || !set(key.qInv, qInv) ||
        mp_mul(&p, &q, key.n) != MP_OKAY || !reduceExponent(d, p, key.dP) || !reduceExponent(d, q, key.dQ))
        return false;
    key.isPrivate = true;
    out = std::move(key);
    return true;
}

bool Rsa2::rsaCheckPrimes(const rsa_key& key, LogBase& log) {
    if (!isProbablePrime(key.p)) return fail(log, "P is not prime.");
    if (!isProbablePrime(key.q)) return fail(log, "Q is not prime.");
    return true;
}

// d may have been taken modulo the least common multiple of p - 1 and q - 1, or any other that works.
bool Rsa2::rsaVerifyKey(const rsa_key& key, LogBase& log) {
    if (!key.isPrivate) return true;
    if (!rsaCheckPrimes(key, log)) return false;
    MpInt product, inverse;
    if (mp_mul(key.p, key.q, product) != MP_OKAY || !invertModulo(key.q, key.p, inverse))
        return fail(log, "RSA key verification failed (1)");
    if (mp_cmp(product, key.n) != MP_EQ || mp_cmp(inverse, key.qInv) != MP_EQ || !undoes(key, key.p, key.dP) ||
        !undoes(key, key.q, key.dQ))
        return fail(log, "RSA key verification failed (2)");
    return true;
}

bool Rsa2::rsaKeysEqual(const rsa_key& a, const rsa_key& b, LogBase& log) {
    static constexpr std::pair<MpInt rsa_key::*, const char*> numbers[] = {
        {&rsa_key::d, "D is different."},           {&rsa_key::n, "N is different."},
        {&rsa_key::dP, "DP is different."},         {&rsa_key::dQ, "DQ is different."},
        {&rsa_key::qInv, "InverseQ is different."}, {&rsa_key::p, "P is different."},
        {&rsa_key::q, "Q is different."},           {&rsa_key::e, "Exponent is different."}};
    bool equal = true;
    for (const auto& [number, difference] : numbers)
        if (mp_cmp(a.*number, b.*number) != MP_EQ) equal = fail(log, difference);
    return equal;
}

bool Rsa2::rsaSshFingerprint(const rsa_key& key, StringBuffer& out) {
    DataBuffer blob;
    blob.appendUint32BE(7);
    blob.appendStr("ssh-rsa");
    appendSshMpint(key.e, blob);
    appendSshMpint(key.n, blob);
    uint8_t digest[16];
    doHash(blob.getData(), blob.getSize(), digest, HashId::md5);
    out.setString("ssh-rsa ");
    out.appendInt(key.getModulusBitLen());
    out.appendChar(' ');
    DataBuffer::encodeHex(digest, sizeof digest, true, out);
    out.toLowerCase();
    return true;
}

namespace {

// The little-endian numbers of a CryptoAPI key blob as children of RSAKeyValue.
bool keyBlobToXml(ByteReader in, StringBuffer& out, LogBase& log) {
    uint32_t magic, bits, exponent;
    constexpr uint32_t publicMagic = 0x31415352, privateMagic = 0x32415352;  // "RSA1", "RSA2"
    if (!in.u32le(magic) || (magic != publicMagic && magic != privateMagic) || !in.u32le(bits) || !in.u32le(exponent))
        return fail(log, "This is not a key file.");
    const auto append = [&](const char* tag, std::span<const uint8_t> bytes) {
        out.append3("<", tag, ">");
        out.appendBase64(bytes.data(), bytes.size());
        out.append3("</", tag, ">");
    };
    const auto appendNext = [&](const char* tag, uint32_t size) {
        std::span<const uint8_t> field;
        if (size == 0 || !in.bytes(size, field)) return fail(log, "The key file is cut off.");
        SecretBytes number;
        number.append(field);
        number.reverseBytes();
        append(tag, number.bytes());
        return true;
    };
    DataBuffer e;
    mpIntToDb(MpInt(exponent), e);
    out.append("<RSAKeyValue>");
    if (!appendNext("Modulus", bits / 8)) return false;
    append("Exponent", e.bytes());
    if (magic == privateMagic) {
        for (const char* tag : {"P", "Q", "DP", "DQ", "InverseQ"})
            if (!appendNext(tag, bits / 16)) return false;
        if (!appendNext("D", bits / 8)) return false;
    }
    return out.append("</RSAKeyValue>");
}

}  // namespace

bool Rsa2::snkToXml(const XString& path, StringBuffer& out, LogBase& log) {
    out.clear();
    if (path.endsWithUtf8(".pem", true)) return fail(log, "This is a PEM file, not a .snk file.");
    SecretBytes file;
    if (!file.loadFileX(path, log)) return fail(log, "Failed to get data from file");
    // A public key has twelve more bytes in front.
    ByteReader in(file.bytes());
    if (!in.skip(8) || in.left() < 4) return fail(log, "failed to get magic");
    const bool atOnce = in.rest()[0] == 'R' && in.rest()[1] == 'S' && in.rest()[2] == 'A';
    if (!atOnce && !in.skip(12)) return fail(log, "failed to get magic");
    out.setSecure(true);
    if (keyBlobToXml(in, out, log)) return true;
    out.secureClear();
    return false;
}

}  // namespace quarvel
