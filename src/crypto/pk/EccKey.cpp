#include "crypto/pk/EccKey.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/EccArithmetic.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/SshWire.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

// Drawings fail about as often as they succeed, at worst. So many failures mean a generator that gives the same bytes
// forever.
constexpr int maxDrawings = 256;

// At the end of an operation with a secret, what its functions have left on the stack goes.
struct StackWipe {
    ~StackWipe() { wipeStack(); }
};

const EccArithmetic& arithmeticOf(const _qvEccCurve& curve) { return EccArithmetic::of(*curve.facts()); }

// From 1 to the order less 1, each as likely as any other.
bool drawScalar(const EccArithmetic& arithmetic, _qvPrng& prng, Words& out, LogBase& log) {
    const size_t size = size_t(arithmetic.orderBits + 7) / 8;
    SecretBytes bytes;
    for (int i = 0; i < maxDrawings; ++i) {
        bytes.clear();
        if (!prng.genRandom(size, bytes, log) || bytes.getSize() != size) return false;
        bytes.getData()[0] &= uint8_t(0xFF >> (-arithmetic.orderBits & 7));
        out = wordsFromBytes(bytes.bytes(), arithmetic.wordCount);
        if (arithmetic.isValidScalar(out)) return true;
    }
    return false;
}

// The first bits of a digest, as many as the order has.
Words digestNumber(const EccArithmetic& arithmetic, Bytes hash) {
    const size_t size = std::min(hash.size(), size_t(arithmetic.orderBits + 7) / 8);
    Words out = wordsFromBytes(hash.first(size), arithmetic.wordCount);
    if (const int excess = int(size * 8) - arithmetic.orderBits; excess > 0)
        for (size_t i = 0; i < out.size(); ++i)
            out[i] = out[i] >> excess | (i + 1 < out.size() ? out[i + 1] << (64 - excess) : 0);
    return out;
}

// False unless the numbers are a point of the curve.
bool readPoint(const EccArithmetic& arithmetic, const _qvEccPoint& point, EccArithmetic::Point& out) {
    const size_t size = arithmetic.wordCount * 8;
    if (point.x.byteCount() > size || point.y.byteCount() > size) return false;
    out = {wordsFromMpInt(point.x, arithmetic.wordCount), wordsFromMpInt(point.y, arithmetic.wordCount)};
    return arithmetic.isOnCurve(out);
}

bool startsWithSetBit(const MpInt& number) { return number.bitCount() % 8 == 0; }

enum class Wanted {
    any,
    withoutLeadingZeros,  // numbers that DER and others write without a zero in front
    smallS
};

bool signNumbers(const _qvEccKey& key, Bytes hash, _qvPrng& prng, MpInt& r, MpInt& s, Wanted wanted, LogBase& log) {
    const StackWipe wipe;
    const EccArithmetic& arithmetic = arithmeticOf(key.curve);
    const Words digest = digestNumber(arithmetic, hash), scalar = wordsFromMpInt(key.k, arithmetic.wordCount);
    if (key.k.byteCount() > arithmetic.wordCount * 8 || !arithmetic.isValidScalar(scalar))
        return fail(log, "The private key is not valid for its curve.");
    Words nonce, rWords, sWords;
    for (int i = 0; i < maxDrawings; ++i) {
        if (!drawScalar(arithmetic, prng, nonce, log)) return fail(log, "Failed to generate random nonce.");
        if (!arithmetic.sign(digest, scalar, nonce, rWords, sWords)) continue;
        wordsToMpInt(rWords, r);
        wordsToMpInt(sWords, s);
        if (wanted == Wanted::any) return true;
        MpInt other;  // signs as well
        wordsToMpInt(arithmetic.otherS(sWords), other);
        if (wanted == Wanted::smallS) {
            if (mp_cmp(s, other) == MP_GT) s = other;
            return true;
        }
        if (startsWithSetBit(s)) s = other;
        if (!startsWithSetBit(r) && !startsWithSetBit(s)) return true;
    }
    return fail(log, "No nonce gave a signature.");
}

// SEQUENCE { INTEGER r, INTEGER s }, and nothing else.
bool readDerSignature(Bytes signature, Bytes& r, Bytes& s) {
    ByteReader in(signature), numbers;
    const auto number = [&](Bytes& out) {
        ByteReader content;
        if (!numbers.expect({2}) || !numbers.prefixed8(content)) return false;
        out = content.rest();
        return true;
    };
    const bool isLong = signature.size() > 2 && signature[1] == 0x81;
    return signature.size() >= 6 && in.expect({0x30}) && (!isLong || in.skip(1)) && in.prefixed8(numbers) &&
           in.atEnd() && number(r) && number(s) && numbers.atEnd();
}

bool unpackDsaSig(Bytes signature, MpInt& r, MpInt& s, LogBase& log) {
    Bytes rBytes, sBytes;
    const bool isDer = readDerSignature(signature, rBytes, sBytes);
    if (log.isVerbose()) {
        log.LogDataLong("siglen", int64_t(signature.size()));
        log.LogDataBool("isAsnSig", isDer);
        if (signature.size() <= 600) log.LogDataHex("sig", signature.data(), signature.size());
    }
    if (!isDer) {
        static constexpr size_t sizes[] = {48, 64, 96, 128, 132};
        if (std::ranges::find(sizes, signature.size()) == std::end(sizes)) {
            log.LogDataHex("sig", signature.data(), signature.size());
            return fail(log, "Unexpected size for R,S signature.");
        }
        rBytes = signature.first(signature.size() / 2);
        sBytes = signature.subspan(signature.size() / 2);
    }
    mpIntFromBytes(rBytes, r);
    mpIntFromBytes(sBytes, s);
    return true;
}

bool verifyError(LogBase& log, int step) {
    log.LogError("The ECDSA signature cannot be checked.");
    log.LogDataLong("EccVerifyError", step);
    return false;
}

bool verifyNumbers(const _qvEccKey& key, const MpInt& r, const MpInt& s, Bytes hash, bool& valid, LogBase& log) {
    const EccArithmetic& arithmetic = arithmeticOf(key.curve);
    const bool isSecp256k1 = key.curve.isSecp256k1();
    const auto residue = [&](const MpInt& number, Words& out) {
        out = wordsFromMpInt(number, arithmetic.wordCount);
        return number.byteCount() <= arithmetic.wordCount * 8 && arithmetic.isValidScalar(out);
    };
    Words rWords, sWords;
    EccArithmetic::Point point;
    // For secp256k1 what cannot be right is a wrong signature, and no failure.
    if (!residue(r, rWords) || !residue(s, sWords)) return isSecp256k1 || verifyError(log, 1);
    if (!readPoint(arithmetic, key.publicPoint, point)) return isSecp256k1 || verifyError(log, 8);
    valid = arithmetic.verify(rWords, sWords, digestNumber(arithmetic, hash), point);
    if (isSecp256k1) log.LogDataBool("sigValid", valid);
    return true;
}

}  // namespace

// Points

void _qvEccPoint::clear() {
    x.clear();
    y.clear();
}

bool _qvEccPoint::loadEccPoint(Bytes x963, LogBase& log) {
    clear();
    if (x963.empty()) return fail(log, "dbX963 is empty.");
    Bytes bytes = x963;
    // The count of unused bits of a BIT STRING
    if (bytes.size() % 2 == 0 && bytes[0] == 0) bytes = bytes.subspan(1);
    const bool isKnown = bytes[0] == 4 || bytes[0] == 6 || bytes[0] == 7;
    if (!isKnown) log.LogError("First byte of ECC point is invalid.");
    if (!isKnown || bytes.size() % 2 == 0 || bytes.size() < 3) {
        log.LogDataHex("eccPoint", x963.data(), x963.size());
        return fail(log, "Invalid ANSI X9.63 ECC point.");
    }
    const size_t half = bytes.size() / 2;
    mpIntFromBytes(bytes.subspan(1, half), x);
    mpIntFromBytes(bytes.subspan(1 + half), y);
    return true;
}

bool _qvEccPoint::exportEccPoint(size_t fieldSize, DataBuffer& out, LogBase& log) const {
    if (x.byteCount() > fieldSize || y.byteCount() > fieldSize || (x.isZero() && y.isZero()))
        return fail(log, "The ECC point does not belong to its curve.");
    return out.appendChar(4) && mpIntToDbPadded(x, fieldSize, out) && mpIntToDbPadded(y, fieldSize, out);
}

// Keys

void _qvEccKey::clearKey() {
    isPrivate = false;
    curve.clear();
    publicPoint.clear();
    k = MpInt();
    pkcs8Attributes.clear();
}

bool _qvEccKey::copyFromEccKey(const _qvEccKey& other) {
    isPrivate = other.isPrivate;
    curve = other.curve;
    publicPoint = other.publicPoint;
    k = other.k;
    return pkcs8Attributes.setString(other.pkcs8Attributes);
}

void _qvEccKey::getCurveOid(StringBuffer& out) const { out.setString(curve.oid()); }

bool _qvEccKey::exportPublicPoint(DataBuffer& out, LogBase& log) const {
    return publicPoint.exportEccPoint(size_t(curve.size()), out, log);
}

bool _qvEccKey::findCurveOfPoint(size_t fieldSize) {
    return curve.findCurve([&](const EccCurveFacts& facts) {
        EccArithmetic::Point point;
        return size_t(facts.size) == fieldSize && readPoint(EccArithmetic::of(facts), publicPoint, point);
    });
}

bool _qvEccKey::generateNewKey_ecc(TextView curveName, _qvPrng& prng, LogBase& log) {
    clearKey();
    if (!curve.loadCurveByName(curveName, log)) return fail(log, "Failed to load curve by name.");
    Words scalar;
    if (!drawScalar(arithmeticOf(curve), prng, scalar, log)) {
        clearKey();
        return fail(log, "Failed to generate random private key.");
    }
    wordsToMpInt(scalar, k);
    isPrivate = true;
    return genPubKey(log);
}

bool _qvEccKey::generateNewKey2_ecc(TextView curveName, TextView scalar, TextView encoding, LogBase& log) {
    clearKey();
    if (!curve.loadCurveByName(curveName, log)) return false;
    SecretBytes bytes;
    if (!bytes.appendEncoded(scalar, encoding) || bytes.isEmpty()) {
        clearKey();
        return fail(log, "Failed to decode K.");
    }
    mpIntFromBytes(bytes.bytes(), k);
    isPrivate = true;
    if (genPubKey(log)) return true;
    clearKey();
    return false;
}

bool _qvEccKey::genPubKey(LogBase& log) {
    const StackWipe wipe;
    if (!curve.facts()) return fail(log, "The key has no curve.");
    const EccArithmetic& arithmetic = arithmeticOf(curve);
    MpInt order;
    if (!mpIntFromHex(curve.facts()->order, order)) return fail(log, "Big integer calculations failed.");
    if (mp_cmp(k, order) != MP_LT && !curve.isSecp256k1() && mp_mod(k, order, k) != MP_OKAY)
        return fail(log, "Big integer calculations failed.");
    if (k.isZero() || mp_cmp(k, order) != MP_LT) return fail(log, "The private key is not valid for its curve.");

    EccArithmetic::Point point;
    if (!arithmetic.multiplyGenerator(wordsFromMpInt(k, arithmetic.wordCount), point))
        return fail(log, "point multiply failed.");
    wordsToMpInt(point.x, publicPoint.x);
    wordsToMpInt(point.y, publicPoint.y);
    return true;
}

// Signatures

bool _qvEccKey::eccSignHash(Bytes hash, _qvPrng& prng, DataBuffer& out, Form form, LogBase& log) const {
    out.clear();
    if (log.isVerbose()) {
        log.LogDataBool("bAsn", form == Form::der);
        log.LogDataLong("inlen", int64_t(hash.size()));
    }
    if (!isPrivate || !curve.facts()) return fail(log, "Must be a private key.");
    if (hash.empty()) return fail(log, "null inputs.");
    const bool isSecp256k1 = curve.isSecp256k1();
    if (isSecp256k1 && hash.size() < 32) return fail(log, "secp256k1 must use SHA256");

    MpInt r, s;
    if (!signNumbers(*this, hash, prng, r, s, isSecp256k1 ? Wanted::smallS : Wanted::withoutLeadingZeros, log))
        return false;
    if (form == Form::raw)
        return mpIntToDbPadded(r, size_t(curve.size()), out) && mpIntToDbPadded(s, size_t(curve.size()), out);
    const auto numbers = Asn1::newSequence();
    numbers->appendPart(Asn1::newMpInt(r, log));
    numbers->appendPart(Asn1::newMpInt(s, log));
    if (!numbers->EncodeToDer(out, log)) return fail(log, "Failed to encode final ASN.1");
    if (log.isVerbose()) log.LogDataLong("eccAsnSigLen", int64_t(out.getSize()));
    return true;
}

bool _qvEccKey::eccSignHash_forSsh(Bytes hash, _qvPrng& prng, DataBuffer& out, LogBase& log) const {
    if (!isPrivate || !curve.facts()) return fail(log, "Must be a private key.");
    if (hash.empty()) return fail(log, "null inputs.");
    MpInt r, s;
    if (!signNumbers(*this, hash, prng, r, s, Wanted::any, log)) return false;
    packSshMpint(r, out);
    packSshMpint(s, out);
    return true;
}

bool _qvEccKey::eccVerifyHash(Bytes signature, Bytes hash, bool& valid, LogBase& log) const {
    valid = false;
    if (signature.empty() || hash.empty() || !curve.facts()) return fail(log, "null inputs.");
    if (curve.isSecp256k1() && hash.size() < 32) return fail(log, "hash length must be 32");
    MpInt r, s;
    if (!unpackDsaSig(signature, r, s, log)) return fail(log, "Failed to unpack ASN.1 DSA/ECDSA signature.");
    return verifyNumbers(*this, r, s, hash, valid, log);
}

bool _qvEccKey::eccVerifyHash(Bytes signature, size_t rSize, Bytes hash, bool& valid, LogBase& log) const {
    valid = false;
    if (signature.size() <= rSize || !rSize || hash.empty() || !curve.facts()) return fail(log, "null inputs.");
    MpInt r, s;
    mpIntFromBytes(signature.first(rSize), r);
    mpIntFromBytes(signature.subspan(rSize), s);
    return verifyNumbers(*this, r, s, hash, valid, log);
}

// Key agreement

bool _qvEccKey::sharedSecret(const _qvEccKey& peer, DataBuffer& out, LogBase& log) const {
    const StackWipe wipe;
    out.secureClear();
    if (!isPrivate || !curve.facts()) return fail(log, "Must be a private key.");
    if (curve != peer.curve) {
        log.LogData("privKeyCurve", curve.name());
        log.LogData("pubKeyCurve", peer.curve.name());
        return fail(log, "ECC curves are different");
    }
    const EccArithmetic& arithmetic = arithmeticOf(curve);
    EccArithmetic::Point point;
    if (!readPoint(arithmetic, peer.publicPoint, point))
        return fail(log, "The public key is not a point of its curve.");
    Words x;
    if (k.byteCount() > arithmetic.wordCount * 8 ||
        !arithmetic.agree(wordsFromMpInt(k, arithmetic.wordCount), point, x))
        return fail(log, "Point multiply failed.");
    out.setSecure(true);
    wordsToBytes(x, size_t(curve.size()), out);
    return true;
}

}  // namespace quarvel
