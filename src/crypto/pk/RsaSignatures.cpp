#include <algorithm>

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

namespace {

uint32_t modulusBits(const rsa_key& key) { return uint32_t(key.getModulusBitLen()); }

bool signBlock(const DataBuffer& block, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log) {
    return Rsa2::rsaExptMod(block.bytes(), key, half, true, out, log) || fail(log, "exptmod failed.");
}

// The digest in a PKCS#1 v1.5 signature.
bool openDigestInfo(Rsa2::Bytes block, size_t hashSize, const rsa_key& key, DataBuffer& signedHash, LogBase& log) {
    DataBuffer info;
    signedHash.clear();
    if (!Pkcs1_5_decode(block, 1, modulusBits(key), info, log)) return fail(log, "PKCS v1.5 decode failed");
    if (!unpackCertVerifyAsn(info.bytes(), signedHash, log)) return fail(log, "Failed to ASN.1 decode signature");
    return signedHash.getSize() == hashSize || fail(log, "ASN.1 structure is invalid (3)");
}

bool compareHashes(Rsa2::Bytes hash, const DataBuffer& signedHash, LogBase& log) {
    if (signedHash.equalsBytes(hash.data(), hash.size())) return true;
    log.LogDataHex("hash", hash.data(), hash.size());
    log.LogDataHexDb("asnHash", signedHash);
    return fail(log, "Hashes do not match!");
}

bool openPss(Rsa2::Bytes block, Rsa2::Bytes hash, const rsa_key& key, bool& valid, int hashId, int mgfHashId,
             LogBase& log) {
    // The block has a bit less than the modulus, and can be a byte shorter.
    if (modulusBits(key) % 8 == 1) {
        if (block[0] != 0) return fail(log, "Invalid PSS padding.");
        block = block.subspan(1);
    }
    return pss_verify(hash, hashId, block, mgfHashId, modulusBits(key), valid, log) || fail(log, "PSS decode failed");
}

// Signatures whose bytes are in reverse order: the number is often larger than the modulus, and gives no block then.
//
//     the signature as it is gives      a good block     a bad block               none
//     usually                           is checked       is turned round           is turned round
//     when asked to report only         is checked       retry advised, failure    is turned round; if that gives a
//                                                                                  bad block: retry advised, failure
//
// "read" takes a block and a log, and says whether the block is good.
template <class Read>
bool readEitherWay(Rsa2::Bytes signature, const rsa_key& key, RsaHalf half, bool* retryAdvised, LogBase& log,
                   const Read& read) {
    DataBuffer block;
    if (Rsa2::rsaExptMod(signature, key, half, true, block, log)) {
        LogNull silence;  // a reversed signature is no error yet
        if (read(block.bytes(), silence)) return true;
        if (retryAdvised) return ((*retryAdvised = true), false);
        log.LogInfo("Retry with reversed bytes to handle CryptoAPI produced signatures. (1)");
    }
    DataBuffer reversed(signature);
    reversed.reverseBytes();
    block.clear();
    if (!Rsa2::rsaExptMod(reversed.bytes(), key, half, true, block, log))
        return fail(log, "Modular exponentiation failed.");
    if (read(block.bytes(), log)) return true;
    if (retryAdvised) *retryAdvised = true;
    return false;
}

// What a signature without a DigestInfo holds.
bool openSigned(Rsa2::Bytes signature, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log) {
    return readEitherWay(signature, key, half, nullptr, log, [&](Rsa2::Bytes block, LogBase& readLog) {
        out.clear();
        return Pkcs1_5_decode(block, 1, modulusBits(key), out, readLog);
    });
}

bool verify(Rsa2::Bytes signature, Rsa2::Bytes hash, const rsa_key& key, RsaHalf half, bool& valid, bool* retryAdvised,
            const RsaSignature& settings, LogBase& log) {
    LogContextExitor context(log, "verifyHash");
    valid = false;
    if (signature.empty() || hash.empty()) return fail(log, "Null or zero-length input");
    if (log.isVerbose()) {
        log.LogData("keyType", half == RsaHalf::privateKey ? "Private" : "Public");
        log.LogDataInt64("hashInSize", int64_t(hash.size()));
        log.LogData("padding", settings.padding == RsaPadding::pkcs1 ? "PKCS v1.5" : "PSS");
    }
    if (settings.padding != RsaPadding::pkcs1 && settings.padding != RsaPadding::pss)
        return fail(log, "Invalid padding selector");
    if (settings.padding == RsaPadding::pss) {
        const auto read = [&](Rsa2::Bytes block, LogBase& readLog) {
            return openPss(block, hash, key, valid, settings.hashId, settings.mgfHash, readLog);
        };
        if (!readEitherWay(signature, key, half, retryAdvised, log, read)) return false;
        if (!valid) log.LogError("PSS encoding is OK, but hashes do not match");
        return true;
    }
    DataBuffer signedHash;
    const auto read = [&](Rsa2::Bytes block, LogBase& readLog) {
        return openDigestInfo(block, hash.size(), key, signedHash, readLog);
    };
    if (!readEitherWay(signature, key, half, retryAdvised, log, read)) return false;
    valid = compareHashes(hash, signedHash, log);
    return true;
}

}  // namespace

bool Rsa2::makeDigestInfo(Bytes hash, int hashId, DataBuffer& out, LogBase& log) {
    Oid known;
    const bool isRipemd = hashId == HashId::ripemd160;
    if (!isRipemd && !hashIdToOidArcs(hashId, known)) {
        StringBuffer name;
        hashIdToDisplayName(hashId, name);
        log.LogDataSb("HashAlg", name);
        return fail(log, "No OID available for selected hash algorithm");
    }
    auto algorithm = Asn1::newSequence(), info = Asn1::newSequence();
    return algorithm->appendPart(isRipemd ? Asn1::newOid(ripemd160Oid) : Asn1::newOid(known)) &&
           algorithm->appendPart(Asn1::newNull()) && info->appendPart(std::move(algorithm)) &&
           info->appendPart(Asn1::newOctetString(hash)) && info->EncodeToDer(out, log);
}

// Signing

bool Rsa2::padAndSignHash(Bytes hash, const rsa_key& key, RsaHalf half, DataBuffer& out, const RsaSignature& settings,
                          LogBase& log) {
    LogContextExitor context(log, "padAndSignHash");
    out.clear();
    if (hash.empty()) return fail(log, "Null or empty input");
    if (log.isVerbose()) {
        log.LogData("keyType", half == RsaHalf::privateKey ? "Private" : "Public");
        log.LogDataInt64("hashInSize", int64_t(hash.size()));
        log.LogData("padding", settings.padding == RsaPadding::pkcs1 ? "PKCS v1.5" : "PSS");
    }
    DataBuffer info, block;
    if (settings.padding == RsaPadding::pss) {
        if (!pss_encode(hash, settings.hashId, settings.saltLen, modulusBits(key), block, log))
            return fail(log, "PSS encoding failed.");
    } else if (settings.padding == RsaPadding::pkcs1) {
        if (!makeDigestInfo(hash, settings.hashId, info, log)) return false;
        if (!Pkcs1_5_encode(info.bytes(), 1, modulusBits(key), block, log)) return fail(log, "PKCS_v1_5 failed.");
    } else {
        return fail(log, "Invalid padding selection");
    }
    return signBlock(block, key, half, out, log);
}

bool Rsa2::signPss(Bytes hash, const rsa_key& key, DataBuffer& out, int hashId, int saltLen, LogBase& log) {
    LogContextExitor context(log, "signPss");
    out.clear();
    DataBuffer block;
    if (hash.empty()) return fail(log, "Null or zero-length input");
    return pss_encode(hash, hashId, saltLen, modulusBits(key), block, log) &&
           signBlock(block, key, RsaHalf::privateKey, out, log);
}

bool Rsa2::signSslSig(Bytes data, const rsa_key& key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "signSslSig");
    return rsa_pad_and_sign(data, key, RsaHalf::privateKey, out, log);
}

bool Rsa2::rsa_pad_and_sign(Bytes data, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "rsa_pad_and_sign");
    out.clear();
    DataBuffer block;
    if (data.empty()) return fail(log, "Null or empty input");
    return Pkcs1_5_encode(data, 1, modulusBits(key), block, log) && signBlock(block, key, half, out, log);
}

// Checking

bool Rsa2::verifyHash(Bytes signature, Bytes hash, const rsa_key& key, RsaHalf half, bool& valid,
                      const RsaSignature& settings, LogBase& log) {
    return verify(signature, hash, key, half, valid, nullptr, settings, log);
}

bool Rsa2::verifyHashReportOnly(Bytes signature, Bytes hash, const rsa_key& key, RsaHalf half, bool& valid,
                                bool& retryAdvised, const RsaSignature& settings, LogBase& log) {
    retryAdvised = false;
    return verify(signature, hash, key, half, valid, &retryAdvised, settings, log);
}

bool Rsa2::verifyHashSsh(Bytes signature, Bytes hash, const rsa_key& key, bool& valid, LogBase& log) {
    LogContextExitor context(log, "verifyHashSsh");
    valid = false;
    DataBuffer block, signedHash;
    if (signature.empty() || hash.empty()) return fail(log, "Null or zero-length input");
    if (!rsaExptMod(signature, key, RsaHalf::publicKey, true, block, log)) return fail(log, "exptMod failed.");
    if (!openDigestInfo(block.bytes(), hash.size(), key, signedHash, log)) return false;
    valid = compareHashes(hash, signedHash, log);
    return true;
}

bool Rsa2::verifySslSig(Bytes signature, Bytes data, const rsa_key& key, bool& valid, LogBase& log) {
    LogContextExitor context(log, "verifySslSig");
    valid = false;
    DataBuffer content;
    if (signature.empty() || data.empty()) return fail(log, "Null or zero-length input");
    if (!openSigned(signature, key, RsaHalf::publicKey, content, log)) return fail(log, "PKCS v1.5 decoding failed");
    if (content.getSize() != data.size()) {
        log.LogDataInt64("decodedLength", int64_t(content.getSize()));
        log.LogDataInt64("originalLength", int64_t(data.size()));
        return fail(log, "Decoded length is incorrect.");
    }
    valid = content.equalsBytes(data.data(), data.size());
    if (!valid) log.LogError("Decoded result does not match!");
    return true;
}

bool Rsa2::verifyRsaPss(Bytes signature, Bytes hash, const rsa_key& key, int hashId, int mgfHashId, LogBase& log) {
    LogContextExitor context(log, "verifyRsaPss");
    DataBuffer block;
    if (signature.empty() || hash.empty()) return fail(log, "Null or zero-length input");
    if (!rsaExptMod(signature, key, RsaHalf::publicKey, true, block, log)) return fail(log, "exptmod failed.");
    bool valid = false;
    return openPss(block.bytes(), hash, key, valid, hashId, mgfHashId, log) && valid;
}

bool Rsa2::unsignSslSig(Bytes signature, Bytes hash, const rsa_key& key, int padding, int hashId, DataBuffer& out,
                        LogBase& log) {
    LogContextExitor context(log, "unsignSslSig");
    out.clear();
    if (padding != RsaPadding::pkcs1) return verifyRsaPss(signature, hash, key, hashId, hashId, log);
    DataBuffer block;
    if (signature.empty()) return fail(log, "Null or zero-length input");
    if (!rsaExptMod(signature, key, RsaHalf::publicKey, true, block, log)) return fail(log, "exptmod failed.");
    return Pkcs1_5_decode(block.bytes(), 1, modulusBits(key), out, log) || fail(log, "Failed to PKCS 1.5 decode.");
}

bool Rsa2::rsa_unsign(Bytes signature, const rsa_key& key, RsaHalf half, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "rsa_unsign");
    out.clear();
    if (signature.empty()) return fail(log, "Null or zero-length input");
    log.LogData("KeyType", half == RsaHalf::privateKey ? "Private" : "Public");
    return openSigned(signature, key, half, out, log) || fail(log, "PKCS v1.5 decode failed");
}

}  // namespace quarvel
