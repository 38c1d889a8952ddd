/*
 * Encrypts and decrypts with RSA, using PKCS #1 v1.5 or OAEP padding. Encryption pads the message
 * to a block, raises it to the key's exponent and appends the result; decryption brings the input
 * to the length of the modulus, does the same with the chosen half of the key and takes the
 * padding off. The simple variants first load the key from DER and then use the same two methods.
 * For callers with the other byte order, the bytes in each group of four are reversed on the
 * encrypted side only.
 */
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaEngine.h"

namespace quarvel {

namespace {

void logSettings(const rsa_key& key, bool bigEndian, LogBase& log) {
    if (!log.isVerbose()) return;
    log.LogDataLong("modulus_bitlen", key.getModulusBitLen());
    log.LogDataBool("bigEndian", bigEndian);
}

void logHashName(TextView tag, int hashId, LogBase& log) {
    StringBuffer name;
    hashIdToName(hashId, name);
    log.LogDataSb(tag, name);
}

// Makes the block as long as the modulus.
bool decryptBlock(Rsa2::Bytes encrypted, const rsa_key& key, RsaHalf half, bool bigEndian, bool zeroExtend,
                  DataBuffer& out, LogBase& log) {
    const size_t size = key.getModulusByteLen();
    logSettings(key, bigEndian, log);
    // Some write the number without its leading zero bytes.
    if (encrypted.size() > size || encrypted.size() + 2 < size) {
        log.LogDataInt64("ModulusLen", int64_t(size));
        log.LogDataInt64("InputLen", int64_t(encrypted.size()));
        return fail(log, "Input length not equal to modulus length");
    }
    DataBuffer input;
    // The zeros go in front, where they don't change the big-endian number. The swap comes after
    // them, so its groups of four are counted over the full length.
    input.appendCharN(0, size - encrypted.size());
    input.append(encrypted);
    if (!bigEndian) input.byteSwap32();
    return Rsa2::rsaExptMod(input.bytes(), key, half, zeroExtend, out, log);
}

bool decodeOaep(const DataBuffer& block, const rsa_key& key, DataBuffer& out, const RsaEncryption& settings,
                LogBase& log) {
    const auto decode = [&](int oaepHash, int mgfHash) {
        return oaep_decode(block.bytes(), settings.label, uint32_t(key.getModulusBitLen()), oaepHash, mgfHash, out,
                           log);
    };
    // The caller's digests go first, so the search costs nothing when they are right. After that
    // come the 4 x 4 pairs of the list, less the one already tried.
    if (decode(settings.oaepHash, settings.mgfHash)) return true;
    constexpr int others[] = {HashId::sha256, HashId::sha1, HashId::sha512, HashId::sha384};
    for (int oaepHash : others)
        for (int mgfHash : others) {
            if (oaepHash == settings.oaepHash && mgfHash == settings.mgfHash) continue;
            if (log.isVerbose()) {
                logHashName("try_oaepHash", oaepHash, log);
                logHashName("try_oaepMgfHash", mgfHash, log);
            }
            if (decode(oaepHash, mgfHash)) return true;
        }
    return fail(log, "OAEP decoding failed.");
}

}  // namespace

bool Rsa2::rsaEncrypt(Bytes message, const rsa_key& key, RsaHalf half, DataBuffer& out, const RsaEncryption& settings,
                      LogBase& log) {
    const bool oaep = settings.padding == RsaPadding::oaep;
    const auto modulusBits = uint32_t(key.getModulusBitLen());
    logSettings(key, settings.bigEndian, log);
    if (log.isVerbose()) log.LogData("padding", oaep ? "OAEP" : "PKCS 1.5");
    SecretBytes block;
    // Block type 2 is the one for encryption, with random filler. A padding value other than OAEP
    // means PKCS #1 v1.5 here.
    if (oaep ? !oaep_encode(message, settings.label, modulusBits, settings.oaepHash, settings.mgfHash, block, log)
             : !Pkcs1_5_encode(message, 2, modulusBits, block, log))
        return false;
    // A buffer of its own, so that the swap leaves alone what the output already held.
    DataBuffer encrypted;
    if (!rsaExptMod(block.bytes(), key, half, true, encrypted, log)) return false;
    if (!settings.bigEndian) encrypted.byteSwap32();
    return out.appendDb(encrypted);
}

bool Rsa2::rsaDecrypt(Bytes encrypted, const rsa_key& key, RsaHalf half, DataBuffer& out, const RsaEncryption& settings,
                      LogBase& log) {
    // Empty input is a success that appends nothing, and it is settled before the padding value is
    // checked.
    if (encrypted.empty()) {
        if (log.isVerbose()) log.LogInfo("Nothing to RSA decrypt.");
        return true;
    }
    if (settings.padding != RsaPadding::pkcs1 && settings.padding != RsaPadding::oaep) {
        log.LogDataLong("padding", settings.padding);
        return fail(log, "Invalid padding selection.");
    }
    SecretBytes block;
    // The block keeps its leading zero byte, since both paddings begin with one and the decoders
    // work on the full length.
    if (!decryptBlock(encrypted, key, half, settings.bigEndian, true, block, log)) return false;
    if (settings.padding == RsaPadding::oaep) return decodeOaep(block, key, out, settings, log);
    // The output may already hold bytes, so the length of the message is the difference.
    const size_t before = out.getSize();
    if (!Pkcs1_5_decode(block.bytes(), 2, uint32_t(key.getModulusBitLen()), out, log)) return false;
    if (log.isVerbose()) log.LogDataInt64("sizeAfterPkcs15_decode", int64_t(out.getSize() - before));
    return true;
}

bool Rsa2::rsaDecryptRaw(Bytes encrypted, const rsa_key& key, RsaHalf half, bool bigEndian, DataBuffer& out,
                         LogBase& log) {
    // Here leading zeros are dropped: a PKCS #1 v1.5 block of 00 02 and so on comes out beginning
    // with 02.
    return encrypted.empty() || decryptBlock(encrypted, key, half, bigEndian, false, out, log);
}

bool Rsa2::simpleEncrypt(const DataBuffer& publicKeyDer, const DataBuffer& data, DataBuffer& out,
                         const RsaEncryption& settings, LogBase& log) {
    LogContextExitor context(log, "simpleEncrypt");
    _qvPublicKey holder;
    if (!holder.loadAnyDer(publicKeyDer, log)) return fail(log, "Invalid public key.");
    // The loader takes other kinds of key as well, so a null pointer here means that the DER was
    // valid but not RSA.
    const rsa_key* key = holder.rsaKey();
    if (!key) return fail(log, "Not an RSA key.");
    if (log.isVerbose() && settings.padding == RsaPadding::oaep) {
        logHashName("oaepHashAlg", settings.oaepHash, log);
        logHashName("oaepMgfHashAlg", settings.mgfHash, log);
    }
    return rsaEncrypt(data.bytes(), *key, RsaHalf::publicKey, out, settings, log);
}

bool Rsa2::simpleDecrypt(const DataBuffer& privateKeyDer, const DataBuffer& encrypted, DataBuffer& out,
                         const RsaEncryption& settings, LogBase& log) {
    rsa_key key;
    // Nothing is decrypted unless the key loads; the private half is used.
    return key.loadRsaDer(privateKeyDer, log) &&
           rsaDecrypt(encrypted.bytes(), key, RsaHalf::privateKey, out, settings, log);
}

}  // namespace quarvel
