#include "crypto/pk/RsaPadding.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr size_t minPadding = 8;  // bytes of a PKCS#1 v1.5 padding string

size_t blockBytes(uint32_t modulusBits) { return (size_t(modulusBits) + 7) / 8; }
// A PSS block is one bit shorter than the modulus, and so, now and then, one byte.
size_t pssBytes(uint32_t modulusBits) { return modulusBits ? (size_t(modulusBits) - 1 + 7) / 8 : 0; }
uint8_t pssTopMask(uint32_t modulusBits) { return uint8_t(0xFF >> (8 * pssBytes(modulusBits) - (modulusBits - 1))); }

// All ones where the bytes are equal, without a branch.
size_t maskIfEqual(uint8_t a, uint8_t b) { return size_t(int64_t(uint64_t(uint8_t(a ^ b)) - 1) >> 63); }

bool maskWithMgf1(std::span<const uint8_t> seed, int hashId, std::span<uint8_t> bytes, LogBase& log) {
    SecretBytes mask;
    if (!mgf1(seed, bytes.size(), hashId, mask, log)) return false;
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= mask.getData()[i];
    return true;
}

// The digest of eight zero bytes, the message's digest and the salt.
void pssHash(std::span<const uint8_t> hash, int hashId, std::span<const uint8_t> salt, DataBuffer& out) {
    DataBuffer message;
    message.appendCharN(0, 8);
    message.append(hash);
    message.append(salt);
    doHashToDb(message.getData(), message.getSize(), out, hashId);
}

}  // namespace

bool mgf1(std::span<const uint8_t> seed, size_t maskLen, int hashId, DataBuffer& out, LogBase& log) {
    out.clear();
    if (seed.empty() || maskLen == 0) return fail(log, "NULL input param in Mask Generation Function");
    if (hashId == HashId::none) hashId = HashId::sha256;
    SecretBytes input;
    input.append(seed);
    for (uint32_t counter = 0; out.getSize() < maskLen; ++counter) {
        input.setDataSize(seed.size());
        input.appendUint32BE(counter);
        doHashToDb(input.getData(), input.getSize(), out, hashId);
    }
    out.setDataSize(maskLen);
    return true;
}

// PKCS#1 v1.5: 0, the block type, at least eight padding bytes, 0, the message

bool Pkcs1_5_encode(std::span<const uint8_t> message, int blockType, uint32_t modulusBits, DataBuffer& out,
                    LogBase& log) {
    out.clear();
    const size_t size = blockBytes(modulusBits);
    if (message.size() + minPadding + 3 > size) {
        log.LogDataInt64("MessageLen", int64_t(message.size()));
        log.LogDataInt64("ModulusLen", int64_t(size));
        return fail(log, "PKCS v1.5 message length too large");
    }
    const size_t padding = size - 3 - message.size();
    out.appendChar(0);
    out.appendChar(uint8_t(blockType));
    if (blockType != 2) {
        out.appendCharN(0xFF, padding);
    } else if (!genRandomBytesNoZeros(padding, out, log)) {
        out.clear();
        return fail(log, "Failed to generate random bytes.");
    }
    out.appendChar(0);
    return out.append(message);
}

namespace {

// The start of the message in a block for signatures, or 0.
size_t findSigned(std::span<const uint8_t> block, LogBase& log) {
    size_t at = 2;
    while (at < block.size() && block[at] == 0xFF) ++at;
    if (block[0] != 0 || block[1] != 1 || at == block.size() || block[at] != 0)
        return fail(log, "Invalid PKCS v1.5 PS separator");
    if (at < 2 + minPadding) return fail(log, "ps_len is too short for PKCS1.5 padding.");
    return at + 1;
}

// The same for encryption, where nobody may learn how a block is wrong: no branch depends on its bytes. Data that were
// encrypted with a private key have block type 1.
size_t findEncrypted(std::span<const uint8_t> block, LogBase& log) {
    size_t separator = 0;
    for (size_t i = block.size() - 1; i >= 2; --i) {
        const size_t isZero = maskIfEqual(block[i], 0);
        separator = (i & isZero) | (separator & ~isZero);
    }
    const size_t typed = maskIfEqual(block[0], 0) & (maskIfEqual(block[1], 1) | maskIfEqual(block[1], 2));
    const size_t tooShort = size_t(int64_t(separator - (2 + minPadding)) >> 63);
    if (const size_t start = (separator + 1) & typed & ~tooShort) return start;
    return fail(log, "Invalid PKCS v1.5 PS length");
}

}  // namespace

bool Pkcs1_5_decode(std::span<const uint8_t> encoded, int blockType, uint32_t modulusBits, DataBuffer& out,
                    LogBase& log) {
    LogContextExitor context(log, "Pkcs1_5_decode");
    const size_t size = blockBytes(modulusBits);
    if (encoded.empty()) return fail(log, "PKCS v1.5 decode NULL input.");
    if (encoded.size() > size || size < minPadding + 3) {
        log.LogDataInt64("messageLen", int64_t(encoded.size()));
        log.LogDataInt64("modulusLen", int64_t(size));
        return fail(log, "Invalid PKCS v1.5 decode length");
    }
    if (blockType != 1 && blockType != 2) return fail(log, "Invalid PKCS v1.5 block type.");

    SecretBytes block;
    block.appendCharN(0, size - encoded.size());
    block.append(encoded);
    const size_t start = blockType == 1 ? findSigned(block.bytes(), log) : findEncrypted(block.bytes(), log);
    if (start == 0) return false;
    if (start == size) log.LogInfo("PKCS1.5 contains no data.");
    return out.append(block.bytes().subspan(start));
}

// OAEP: 0, the masked seed, and masked: the label's digest, zeros, 1, the message

bool oaep_encode(std::span<const uint8_t> message, std::span<const uint8_t> label, uint32_t modulusBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log) {
    out.clear();
    const size_t size = blockBytes(modulusBits), hLen = hashLen(hashId);
    if (2 * hLen + 2 >= size || message.size() > size - 2 * hLen - 2) {
        log.LogDataInt64("EncodedLen", int64_t(size));
        log.LogDataInt64("HashLen", int64_t(hLen));
        if (2 * hLen + 2 >= size) return fail(log, "Encoded message size too small given hash size in OAEP");
        log.LogDataInt64("MessageLen", int64_t(message.size()));
        return fail(log, "Message length too large for OAEP");
    }
    SecretBytes seed, db;
    if (!genRandomBytes(hLen, seed, log)) return fail(log, "Failed to generate random bytes.");
    doHashToDb(label.data(), label.size(), db, hashId);
    db.appendCharN(0, size - 2 * hLen - 2 - message.size());
    db.appendChar(1);
    db.append(message);
    if (!maskWithMgf1(seed.bytes(), mgfHashId, db.bytesRw(), log) ||
        !maskWithMgf1(db.bytes(), mgfHashId, seed.bytesRw(), log))
        return false;
    return out.appendChar(0) && out.appendDb(seed) && out.appendDb(db);
}

bool oaep_decode(std::span<const uint8_t> encoded, std::span<const uint8_t> label, uint32_t modulusBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "oaep_decode");
    const size_t size = blockBytes(modulusBits), hLen = hashLen(hashId);
    if (2 * hLen + 2 >= size || encoded.size() != size) {
        log.LogDataInt64("messageLen", int64_t(encoded.size()));
        log.LogDataInt64("hashLen", int64_t(hLen));
        log.LogDataInt64("modulusLen", int64_t(size));
        return fail(log, "Invalid OAEP hash / message size");
    }
    SecretBytes seed, db;
    seed.append(encoded.subspan(1, hLen));
    db.append(encoded.subspan(1 + hLen));
    if (!maskWithMgf1(db.bytes(), mgfHashId, seed.bytesRw(), log) ||
        !maskWithMgf1(seed.bytes(), mgfHashId, db.bytesRw(), log))
        return false;

    // Who learns how a block is wrong can decrypt with that (Manger): every byte is read, and all faults look alike.
    uint8_t labelHash[64];
    doHash(label.data(), label.size(), labelHash, hashId);
    size_t good = maskIfEqual(encoded[0], 0), searching = ~size_t(0), start = 0;
    for (size_t i = 0; i < hLen; ++i) good &= maskIfEqual(db.getData()[i], labelHash[i]);
    for (size_t i = hLen; i < db.getSize(); ++i) {
        const size_t isZero = maskIfEqual(db.getData()[i], 0), isOne = maskIfEqual(db.getData()[i], 1);
        start |= (i + 1) & searching & isOne;
        good &= ~searching | isZero | isOne;
        searching &= isZero;
    }
    good &= ~searching;
    return good && out.append(db.bytes().subspan(start));
}

// PSS: masked: zeros, 1, the salt; then the digest, 0xBC

uint32_t pssMaxSaltLen(int hashId, uint32_t modulusBits) {
    const size_t size = pssBytes(modulusBits), hLen = hashLen(hashId);
    return uint32_t(size < hLen + 2 ? 0 : std::min(hLen, size - hLen - 2));
}

bool pss_encode(std::span<const uint8_t> hash, int hashId, int saltLen, uint32_t modulusBits, DataBuffer& out,
                LogBase& log) {
    LogContextExitor context(log, "pss_encode");
    out.clear();
    if (hash.empty()) return fail(log, "Null or zero-length input to PSS encoder");
    const size_t size = pssBytes(modulusBits), hLen = hashLen(hashId);
    if (size < hLen + 2) {
        log.LogDataInt64("emLen", int64_t(size));
        log.LogDataInt64("hLen", int64_t(hLen));
        return fail(log, "Invalid size(s) in PSS encoding");
    }
    const size_t saltBytes = std::min(saltLen < 0 ? hLen : size_t(saltLen), size - hLen - 2);
    if (log.isVerbose()) log.LogDataInt64("pssSaltLen", int64_t(saltBytes));
    DataBuffer salt, digest;
    if (saltBytes && !genRandomBytes(saltBytes, salt, log)) return fail(log, "Failed to generate random bytes.");
    pssHash(hash, hashId, salt.bytes(), digest);

    out.appendCharN(0, size - hLen - saltBytes - 2);
    out.appendChar(1);
    out.appendDb(salt);
    if (!maskWithMgf1(digest.bytes(), hashId, out.bytesRw(), log)) return false;
    out.getData()[0] &= pssTopMask(modulusBits);
    return out.appendDb(digest) && out.appendChar(0xBC);
}

bool pss_decode(std::span<const uint8_t> hash, int hashId, std::span<const uint8_t> encoded, int mgfHashId,
                uint32_t modulusBits, bool& valid, LogBase& log) {
    valid = false;
    if (hash.empty()) return fail(log, "mHash is null");
    if (encoded.empty()) return fail(log, "EM is null");
    const size_t hLen = hashLen(hashId);
    if (encoded.size() < hLen + 2 || encoded.size() != pssBytes(modulusBits)) {
        log.LogDataInt64("emLen", int64_t(encoded.size()));
        log.LogDataInt64("mHashLen", int64_t(hLen));
        return fail(log, "Inconsistent PSS verify params.");
    }
    // A signature in reverse order is the caller's to turn round, and no error yet.
    if (encoded.back() != 0xBC) return encoded.front() != 0xBC && fail(log, "Invalid PSS encoded message content (1)");
    const uint8_t topMask = pssTopMask(modulusBits);
    if (encoded[0] & ~topMask) return fail(log, "Invalid PSS encoded message content (2)");

    const auto digest = encoded.subspan(encoded.size() - hLen - 1, hLen);
    DataBuffer db(encoded.first(encoded.size() - hLen - 1));
    if (!maskWithMgf1(digest, mgfHashId, db.bytesRw(), log)) return false;
    db.getData()[0] &= topMask;
    size_t at = 0;
    while (at < db.getSize() && db.getData()[at] == 0) ++at;
    if (at == db.getSize()) return fail(log, "Invalid PSS encoded message content (3)");
    if (db.getData()[at] != 1) return fail(log, "Invalid PSS encoded message content (4)");

    DataBuffer expected;
    pssHash(hash, hashId, db.bytes().subspan(at + 1), expected);
    valid = expected.equalsBytes(digest.data(), digest.size());
    if (!valid) {
        log.LogInfo("PSS encoding is OK, but hashes do not match");
        log.LogDataHexDb("Hprime", expected);
        log.LogDataHex("H", digest.data(), digest.size());
    } else if (log.isVerbose()) {
        log.LogInfo("Success: PSS encoding is OK and hashes match.");
    }
    return true;
}

bool pss_verify(std::span<const uint8_t> hash, int hashId, std::span<const uint8_t> encoded, int mgfHashId,
                uint32_t modulusBits, bool& valid, LogBase& log) {
    LogNull silence;
    bool readable = false;
    for (int mgf : {mgfHashId, hashId, int(HashId::sha256), int(HashId::sha1)}) {
        readable |= pss_decode(hash, hashId, encoded, mgf, modulusBits, valid, silence);
        if (valid) return true;
    }
    return pss_decode(hash, hashId, encoded, mgfHashId, modulusBits, valid, log) || readable;
}

}  // namespace quarvel
