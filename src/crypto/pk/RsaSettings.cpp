#include "crypto/pk/RsaSettings.h"

#include <algorithm>

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"

namespace quarvel {

namespace {

void logSettings(const DataBuffer& data, const rsa_key& key, RsaHalf half, const RsaSettings& settings, LogBase& log) {
    if (!log.isVerbose()) return;
    StringBuffer name;
    log.LogData("KeyType", half == RsaHalf::privateKey ? "Private" : "Public");
    log.LogDataInt64("InputSize", int64_t(data.getSize()));
    log.LogData("Padding", settings.oaepPadding ? "OAEP" : "PKCS v1.5");
    if (settings.oaepPadding) {
        hashIdToDisplayName(settings.oaepHash, name);
        log.LogDataSb("OaepHashAlg", name);
        hashIdToDisplayName(settings.oaepMgfHash, name);
        log.LogDataSb("MgfHashAlg", name);
        log.LogDataLong("ParamLen", 0);
    }
    log.LogDataLong("ModulusBitLen", key.getModulusBitLen());
}

RsaEncryption blockSettings(const RsaSettings& settings) {
    return {.padding = settings.oaepPadding ? RsaPadding::oaep : RsaPadding::pkcs1,
            .oaepHash = settings.oaepHash,
            .mgfHash = settings.oaepMgfHash,
            .bigEndian = !settings.littleEndian};
}

// How much of a message one block takes; 0 when the key is too small.
size_t roomInBlock(const rsa_key& key, const RsaSettings& settings, LogBase& log) {
    const size_t block = key.getModulusByteLen(), hash = hashLen(settings.oaepHash);
    const size_t padding = settings.oaepPadding ? 2 * hash + 2 : 11;
    if (block > padding) return block - padding;
    log.LogError(settings.oaepPadding ? "key size (modulus) too small for OAEP padding"
                                      : "key size (modulus) too small for PKCS v1.5 padding");
    log.LogDataInt64("ModulusSizeInBytes", int64_t(block));
    if (settings.oaepPadding) log.LogDataInt64("HashSizeInBytes", int64_t(hash));
    return 0;
}

// Checks a digest, and once more with the other padding when the first check cannot be made.
bool verifyEither(const DataBuffer& hash, const DataBuffer& signature, int hashId, const rsa_key& key,
                  const RsaSettings& settings, TextView retryName, LogBase& log) {
    int padding = settings.signaturePadding();
    bool valid = false;
    auto check = [&] {
        return Rsa2::verifyHash(signature.bytes(), hash.bytes(), key, RsaHalf::publicKey, valid,
                                {.padding = padding, .hashId = hashId, .mgfHash = hashId}, log);
    };
    if (check()) return valid;
    StringBuffer retry;
    retry.append3("Retry with ", padding == RsaPadding::pss ? "PKCS v1.5 " : "PSS ", retryName);
    log.LogInfo(retry);
    padding = padding == RsaPadding::pss ? RsaPadding::pkcs1 : RsaPadding::pss;
    return check() && valid;
}

bool verifyData(const DataBuffer& data, const DataBuffer& signature, int hashId, const rsa_key& key,
                const RsaSettings& settings, LogBase& log) {
    LogContextExitor context(log, "rsaVerifyBytes");
    log.LogDataInt64("dataSize", int64_t(data.getSize()));
    log.LogDataInt64("signatureSize", int64_t(signature.getSize()));
    DataBuffer hash;
    appendSignedHash(data, hashId, hash);
    log.LogDataInt64("hashSize", int64_t(hash.getSize()));
    log.LogInfo(settings.oaepPadding ? "Using PSS decoding" : "Using PKCS 1.5 decoding");
    return verifyEither(hash, signature, hashId, key, settings, "decoding...", log);
}

}  // namespace

void appendSignedHash(const DataBuffer& data, int hashId, DataBuffer& out) {
    if (hashId == HashId::none)
        out.append(data.bytes());
    else
        doHashToDb(data.getData(), data.getSize(), out, hashId);
}

void reverseBytes(DataBuffer& bytes) { std::reverse(bytes.getData(), bytes.getData() + bytes.getSize()); }

bool rsaSignHash(const DataBuffer& hash, int hashId, const rsa_key& key, DataBuffer& signature,
                 const RsaSettings& settings, LogBase& log) {
    LogContextExitor context(log, "rsa_sign");
    if (key.getModulusBitLen() == 0) return fail(log, "No signature key.");
    if (log.isVerbose()) {
        log.LogDataLong("modulus_bitlen", key.getModulusBitLen());
        log.LogData("byteOrder", settings.littleEndian ? "LittleEndian" : "BigEndian");
    }
    if (!Rsa2::padAndSignHash(hash.bytes(), key, RsaHalf::privateKey, signature,
                              {.padding = key.isForPss ? RsaPadding::pss : settings.signaturePadding(),
                               .hashId = hashId,
                               .mgfHash = hashId,
                               .saltLen = settings.pssSaltLen},
                              log))
        return false;
    if (settings.littleEndian) reverseBytes(signature);
    return true;
}

bool rsaSignData(const DataBuffer& data, TextView hashName, const rsa_key& key, DataBuffer& signature,
                 const RsaSettings& settings, LogBase& log) {
    int hashId;
    if (!findHashOrNone(hashName, hashId, log)) return false;
    DataBuffer hash;
    appendSignedHash(data, hashId, hash);
    return rsaSignHash(hash, hashId, key, signature, settings, log);
}

bool rsaVerifyHash(const DataBuffer& hash, const DataBuffer& signature, TextView hashName, const rsa_key& key,
                   const RsaSettings& settings, LogBase& log) {
    LogContextExitor context(log, "rsaVerifyHash");
    log.LogDataInt64("HashSize", int64_t(hash.getSize()));
    log.LogDataInt64("SignatureSize", int64_t(signature.getSize()));
    log.LogData("HashAlg", hashName);
    int hashId;
    return findHashOrNone(hashName, hashId, log) &&
           verifyEither(hash, signature, hashId, key, settings, "padding...", log);
}

bool rsaVerifyData(const DataBuffer& data, const DataBuffer& signature, TextView hashName, const rsa_key& key,
                   const RsaSettings& settings, LogBase& log) {
    int named;
    const bool isKnown = findHashOrNone(hashName, named, log);
    if (log.isVerbose()) log.LogDataLong("hashAlg", named);
    if (isKnown && verifyData(data, signature, named, key, settings, log)) return true;
    // Not without one: a signature of a text would then be one of the text's digest, too. And not by those of which
    // others can make texts with the same digest: who wants them names them.
    for (int hashId : {HashId::sha256, HashId::sha512, HashId::sha384}) {
        LogNull quiet;
        if ((isKnown && hashId == named) || !verifyData(data, signature, hashId, key, settings, quiet)) continue;
        StringBuffer name;
        hashIdToDisplayName(hashId, name);
        log.LogInfo("Discovered the needed hash to be the following:");
        log.LogDataSb("correctHashAlgorithm", name);
        return true;
    }
    return false;
}

bool rsaEncryptMessage(const DataBuffer& data, const rsa_key& key, RsaHalf half, DataBuffer& out,
                       const RsaSettings& settings, LogBase& log) {
    LogContextExitor context(log, "rsa_encrypt");
    logSettings(data, key, half, settings, log);
    out.clear();
    const size_t room = roomInBlock(key, settings, log);
    if (room == 0) return false;
    const RsaEncryption block = blockSettings(settings);
    for (std::span<const uint8_t> left = data.bytes(); !left.empty();) {
        const auto part = left.first(std::min(room, left.size()));
        if (!Rsa2::rsaEncrypt(part, key, half, out, block, log)) return (out.clear(), false);
        left = left.subspan(part.size());
    }
    if (log.isVerbose()) log.LogDataInt64("OutputSize", int64_t(out.getSize()));
    return true;
}

bool rsaDecryptMessage(const DataBuffer& data, const rsa_key& key, RsaHalf half, DataBuffer& out,
                       const RsaSettings& settings, LogBase& log, const RsaBlockDecryptor& decryptor) {
    LogContextExitor context(log, "rsa_decrypt");
    logSettings(data, key, half, settings, log);
    out.secureClear();
    out.setSecure(true);
    const size_t block = key.getModulusByteLen();
    if (block == 0) return fail(log, "Invalid modulus length");
    DataBuffer input;
    if (data.getSize() % block == block - 1) {
        if (log.isVerbose()) log.LogInfo("Adding leading zero...");
        input.appendChar(0);
    } else if (data.getSize() % block) {
        log.LogDataInt64("ModulusByteLen", int64_t(block));
        return fail(log, "Input size must be a multiple of modulus length");
    }
    input.append(data.bytes());
    const RsaEncryption how = blockSettings(settings);
    const auto decryptElsewhere = [&](std::span<const uint8_t> part) {
        if (settings.noUnpad) return fail(log, "Who keeps this private key gives no blocks with their padding.");
        DataBuffer encrypted(part);
        SecretBytes plain;
        if (!how.bigEndian) encrypted.byteSwap32();
        return decryptor(encrypted, plain, how) && out.appendDb(plain);
    };
    for (std::span<const uint8_t> left = input.bytes(); !left.empty(); left = left.subspan(block)) {
        const auto part = left.first(block);
        const bool done = decryptor          ? decryptElsewhere(part)
                          : settings.noUnpad ? Rsa2::rsaDecryptRaw(part, key, half, how.bigEndian, out, log)
                                             : Rsa2::rsaDecrypt(part, key, half, out, how, log);
        if (!done) return (out.secureClear(), false);
    }
    if (log.isVerbose()) log.LogDataInt64("OutputSize", int64_t(out.getSize()));
    return true;
}

}  // namespace quarvel
