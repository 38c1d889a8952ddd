/*
 * Creates, imports, reads and deletes the keys in containers, and translates between key objects
 * and the blobs of minidrivers. generateKey and importPrivateKey both describe the key in a NewKey
 * and end in createContainer, which makes the call. importPrivateKey also encodes the private key
 * with rsaToBlob or eccToBlob; it takes no lock, so its caller must hold it, as importKey does. In
 * the other direction getContainerKeys passes the public blobs to loadPublicKey, which recognises
 * their kind by the first eight bytes.
 */
#include "core/ByteReader.h"
#include "crypto/Secrets.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

// One row for each curve that can be used. The bytes are those of one coordinate: 521 bits need
// 66, as 65 bytes hold only 520.
struct CardCurve {
    uint32_t bits;
    size_t bytes;
    const char* oid;
    char digit;  // the last one in the marks of its private keys; public ones have the digit before
    const char* name;
};
// The order counts: curveOfSize picks rows by index, and keySpecOf adds the index to the value for
// P-256.
constexpr CardCurve curves[] = {{256, 32, "1.2.840.10045.3.1.7", '2', "p256"},
                                {384, 48, "1.3.132.0.34", '4', "p384"},
                                {521, 66, "1.3.132.0.35", '6', "p521"}};

// Sizes that no curve has mean the smallest one.
const CardCurve& curveOfSize(int bits) { return curves[bits == 384 ? 1 : bits >= 500 ? 2 : 0]; }
// Takes the row's index from its address, so the argument must be an element of curves and not a
// copy. The row p384 with signature gives cardKeyEcdsaP256 + 1.
uint32_t keySpecOf(const CardCurve& curve, bool signature) {
    return (signature ? cardKeyEcdsaP256 : cardKeyEcdhP256) + uint32_t(&curve - curves);
}

// " Sig" is for signatures; "kex" and an empty text are not.
bool isForSignatures(TextView keySpec) {
    StringBuffer word(keySpec);
    word.trim();
    return word.beginsWithNoCase("s");
}

// These stand in bytes 4 to 7 of an RSA blob. rsaToBlob writes them, and loadPublicKey knows RSA
// keys by them.
constexpr uint32_t rsaExchange = 0xA400, rsaSignature = 0x2400;

// Private keys as minidrivers take them.

bool appendLittleEndian(const MpInt& number, size_t size, DataBuffer& out, LogBase& log) {
    // The number is first padded in front to its full size and then turned round: 65537 in 4 bytes
    // is 00 01 00 01 and goes out as 01 00 01 00.
    SecretBytes digits;
    if (!mpIntToDbPadded(number, size, digits)) return fail(log, "The numbers of this key do not fit.");
    digits.reverseBytes();
    return out.appendDb(digits);
}

bool rsaToBlob(const rsa_key& key, bool signature, DataBuffer& out, LogBase& log) {
    // The primes and what belongs to them take half the modulus, rounded up: 128 bytes for a
    // modulus of 256, but 65 for one of 129.
    const size_t size = key.getModulusByteLen(), half = (size + 1) / 2;
    log.LogDataLong("modulusBitLen", key.getModulusBitLen());
    out.append(std::span<const uint8_t>({7, 2, 0, 0}));
    out.appendUint32LE(signature ? rsaSignature : rsaExchange);
    out.appendStr("RSA2");
    // Counted in whole bytes, so that it agrees with the padded modulus that follows.
    out.appendUint32LE(uint32_t(8 * size));
    // No lengths stand between the numbers; their places follow from the bit length alone, so
    // order and padding must be exact. With 2048 bits that is 16 bytes of header, 4 + 256 + 5 *
    // 128 + 256 of numbers, 1172 in all.
    return appendLittleEndian(key.e, 4, out, log) && appendLittleEndian(key.n, size, out, log) &&
           appendLittleEndian(key.p, half, out, log) && appendLittleEndian(key.q, half, out, log) &&
           appendLittleEndian(key.dP, half, out, log) && appendLittleEndian(key.dQ, half, out, log) &&
           appendLittleEndian(key.qInv, half, out, log) && appendLittleEndian(key.d, size, out, log);
}

// A P-256 key for signatures begins with "ECS2" and the length 32, then come x, y and the private
// number with 32 bytes each: 104 bytes. Unlike those of RSA, these numbers are not turned round.
bool eccToBlob(const _qvEccKey& key, const CardCurve& curve, bool signature, DataBuffer& out) {
    out.appendStr(signature ? "ECS" : "ECK");
    out.appendChar(uint8_t(curve.digit));
    out.appendUint32LE(uint32_t(curve.bytes));
    return mpIntToDbPadded(key.publicPoint.x, curve.bytes, out) &&
           mpIntToDbPadded(key.publicPoint.y, curve.bytes, out) && mpIntToDbPadded(key.k, curve.bytes, out);
}

// Public keys as minidrivers give them.

bool loadRsa(ByteReader blob, _qvPublicKey& out, LogBase& log) {
    uint32_t bits = 0;
    std::span<const uint8_t> exponent, modulus;
    // The bit length stands at byte 12, so the reader must begin at the start of the blob. 2048
    // bits mean that 256 bytes of modulus follow the 4 of the exponent.
    if (!blob.skip(12) || !blob.u32le(bits) || !blob.bytes(4, exponent) || !blob.bytes(bits / 8, modulus))
        return fail(log, "The card's public key is cut off.");
    const auto number = [](std::span<const uint8_t> littleEndian) {
        // ASN.1 has the highest byte first, the blob the lowest.
        const std::vector<uint8_t> digits(littleEndian.rbegin(), littleEndian.rend());
        return Asn1::newUnsignedInteger(digits);
    };
    // Modulus and then exponent in a sequence is the PKCS #1 form of an RSA public key.
    const auto sequence = Asn1::newSequence();
    sequence->appendPart(number(modulus));
    sequence->appendPart(number(exponent));
    DataBuffer der;
    return sequence->EncodeToDer(der, log) && out.loadAnyDer(der, log);
}

bool loadPublicKey(std::span<const uint8_t> bytes, _qvPublicKey& out, LogBase& log) {
    // A container may lack this key. That is no failure, and the output stays as the caller left
    // it.
    if (bytes.empty()) return true;
    ByteReader reader(bytes);
    uint32_t mark = 0, second = 0;
    // This also makes sure of the four bytes that memcmp compares below.
    if (!reader.u32le(mark) || !reader.u32le(second)) return fail(log, "The card's public key is cut off.");
    // In an EC blob this word is the length of a coordinate, 32, 48 or 66, so it cannot be
    // mistaken for one of the RSA values.
    if (second == rsaExchange || second == rsaSignature) return loadRsa(ByteReader(bytes), out, log);
    for (const CardCurve& curve : curves)
        for (const bool signature : {true, false}) {
            // Public marks have the digit below the private one: "ECS1" for P-256, "ECK5" for
            // P-521.
            const char known[] = {'E', 'C', signature ? 'S' : 'K', char(curve.digit - 1)};
            if (std::memcmp(known, bytes.data(), sizeof known) != 0) continue;
            log.LogData("keyType", std::string(signature ? "ecdsa_" : "ecdhe_") + curve.name);
            // Mark and length are already read, so just x and y may be left: 64 bytes for P-256,
            // 132 for P-521.
            if (reader.left() != 2 * curve.bytes) {
                log.LogDataInt64("keyDataLen", int64_t(bytes.size()));
                return fail(log, "unexpected key data len");
            }
            // A leading 4 marks an uncompressed point, x and y in full.
            std::vector<uint8_t> point{4};
            point.insert(point.end(), reader.rest().begin(), reader.rest().end());
            return out.loadEccPublicRaw(point, log);
        }
    log.LogHex("dwMagic", mark);
    return fail(log, "unknown key type");
}

}  // namespace

bool CardContext::createContainer(int index, uint32_t flags, const NewKey& key, const uint8_t* keyData, TextView pinId,
                                  LogBase& log) {
    log.LogDataUint32("dwKeySpec", key.spec);
    log.LogDataUint32("dwKeySize", key.size);
    log.LogDataLong("containerIndex", index);
    // Callers must have asked isContainer before, or the cast would turn 256 into 0.
    const auto number = uint8_t(index);
    const uint32_t pin = cardPinId(pinId, log);
    if (!pin) return false;
    // The newer function is preferred because it can tie the container to a PIN. The older one has
    // no place for it, though an unknown PIN name is refused in both cases.
    const uint32_t result = m_data.pfnCardCreateContainerEx
                                ? call(m_data.pfnCardCreateContainerEx, number, flags, key.spec, key.size, keyData, pin)
                                : call(m_data.pfnCardCreateContainer, number, flags, key.spec, key.size, keyData);
    return !result || failed(result, log);
}

bool CardContext::generateKey(int index, TextView keySpec, TextView keyType, int keySize, TextView pinId,
                              LogBase& log) {
    CritSecExitor lock(this);
    // createContainer calls one of the two without another test, so at least one must be there.
    if (!m_data.pfnCardCreateContainerEx && !m_data.pfnCardCreateContainer) return failWithoutContext(log);
    if (!isContainer(index, log)) return false;
    StringBuffer type(keyType);
    type.trim();
    NewKey key;
    key.signature = isForSignatures(keySpec);
    if (type.beginsWithNoCase("e")) {
        // A keySize of 384 gives P-384, 521 gives P-521, and 256 or 400 gives P-256. The spec
        // already names the curve, so key.size stays 0.
        key.spec = keySpecOf(curveOfSize(keySize), key.signature);
    } else {
        key.spec = key.signature ? cardKeyRsaSignature : cardKeyRsaExchange;
        key.size = uint32_t(keySize);
    }
    constexpr uint32_t generate = 1;
    return createContainer(index, generate, key, nullptr, pinId, log);
}

// The description of the key goes back through made, for callers that need it after the import.
bool CardContext::importPrivateKey(int index, TextView keySpec, const _qvPublicKey& key, TextView pinId, NewKey& made,
                                   LogBase& log) {
    if (!m_data.pfnCardCreateContainerEx && !m_data.pfnCardCreateContainer) return failWithoutContext(log);
    if (!isContainer(index, log)) return false;
    made.signature = isForSignatures(keySpec);
    SecretBytes blob;
    LogContextExitor context(log, "encodeToMsPrivateKeyBlob");
    if (const rsa_key* rsa = key.rsaKey()) {
        made.spec = made.signature ? cardKeyRsaSignature : cardKeyRsaExchange;
        made.size = made.bits = uint32_t(rsa->getModulusBitLen());
        log.LogDataUint32("rsaKeySize", made.size);
        if (!rsaToBlob(*rsa, made.signature, blob, log)) return false;
    } else if (const _qvEccKey* ecc = key.eccKey()) {
        log.LogDataLong("eccKeySize", ecc->getBitLength());
        StringBuffer oid;
        ecc->getCurveOid(oid);
        // Compared by OID and not by size, since there are other curves of 256 bits that the card
        // would take for P-256.
        const auto curve = std::find_if(std::begin(curves), std::end(curves),
                                        [&](const CardCurve& one) { return oid.equals(one.oid); });
        if (curve == std::end(curves)) {
            log.LogDataLong("curveSize", ecc->curve.size());
            return fail(log, "Invalid ECC curve size");
        }
        made.spec = keySpecOf(*curve, made.signature);
        // made.size stays 0 for EC keys, so the real length is given here.
        made.bits = curve->bits;
        if (!eccToBlob(*ecc, *curve, made.signature, blob)) return false;
    } else {
        return fail(log, "Only ECC and RSA keys are supported for import to a smart card.");
    }
    log.LogDataInt64("blobSize", int64_t(blob.getSize()));
    constexpr uint32_t import = 2;
    return createContainer(index, import, made, blob.getData(), pinId, log);
}

bool CardContext::importKey(int index, TextView keySpec, const _qvPublicKey& key, TextView pinId, LogBase& log) {
    CritSecExitor lock(this);
    if (key.isEmpty()) return fail(log, "The passed in private key object is empty.");
    NewKey made;
    return importPrivateKey(index, keySpec, key, pinId, made, log);
}

bool CardContext::getContainerKeys(int index, _qvPublicKey& signatureKey, _qvPublicKey& exchangeKey, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getContainerKeys");
    // Emptied first, so that no key of an earlier call remains after a failure.
    signatureKey.clearPublicKey();
    exchangeKey.clearPublicKey();
    if (!m_data.pfnCardGetContainerInfo) return failWithoutContext(log);
    if (!isContainer(index, log)) return false;
    CONTAINER_INFO info{};
    info.dwVersion = 1;
    const uint32_t result = call(m_data.pfnCardGetContainerInfo, uint8_t(index), 0u, &info);
    // The blocks get their owners before the result is looked at, so they are freed after a failed
    // call too.
    const Given<uint8_t> signature{info.pbSigPublicKey, info.cbSigPublicKey};
    const Given<uint8_t> exchange{info.pbKeyExPublicKey, info.cbKeyExPublicKey};
    if (result) return failed(result, log);
    const bool success = loadPublicKey(signature.bytes(), signatureKey, log);
    // The exchange key is loaded even if the signature key could not be read: the call stands
    // before "success" so that && does not skip it.
    return loadPublicKey(exchange.bytes(), exchangeKey, log) && success;
}

// Removes the container alone; the map and the certificate files in "mscp" are not changed here.
bool CardContext::deleteKeyContainer(int index, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "deleteKeyContainer");
    if (!m_data.pfnCardDeleteContainer) return failWithoutContext(log);
    if (!isContainer(index, log)) return false;
    const uint32_t result = call(m_data.pfnCardDeleteContainer, uint8_t(index), 0u);
    return !result || failed(result, log);
}

}  // namespace quarvel
