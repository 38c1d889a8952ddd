#include "crypto/hash/PasswordKeys.h"

#include "core/DataBufferView.h"
#include "core/LogBase.h"
#include "core/XString.h"
#include "crypto/Secrets.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/HmacKey.h"
#include "crypto/hash/WithDigest.h"

namespace quarvel {

namespace {

DataBuffer borrowed(TextView password) {
    DataBuffer bytes;
    bytes.borrowData(password.data(), password.size());
    return bytes;
}

}  // namespace

TextView upToZero(TextView password) { return password.view().substr(0, password.view().find('\0')); }

bool Pbkdf1(TextView password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
            size_t keyLength) {
    const int hashId = hashNameToIdLenient(hashName);
    uint8_t value[Digest::maxDigestSize];
    _qvBufferSet message;
    message.add(borrowed(password).bytes());
    message.add(salt.bytes());
    doHashBufferSet(message, value, hashId);
    for (int round = 1; round < rounds; ++round) doHash(value, hashLen(hashId), value, hashId);
    out.setSecure(true);
    out.clear();
    out.append(value, std::min(keyLength, hashLen(hashId)));
    wipeMemory(value, sizeof value);
    wipeStack();
    return true;
}

bool Pbkdf2(const DataBuffer& password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
            size_t keyLength, LogBase& log) {
    LogContextExitor context(log, "Pbkdf2");
    const int hashId = hashNameToIdLenient(hashName);
    const size_t length = hashLen(hashId);
    SecretBytes key;
    withDigest(hashId, [&](const auto& digest) {
        HmacKey hmac(digest, password.bytes(), length);
        uint8_t value[Digest::maxDigestSize], sum[Digest::maxDigestSize];
        for (uint32_t block = 1; key.getSize() < keyLength; ++block) {
            uint8_t number[4];
            writeUInt32(false, block, number);
            auto& first = hmac.begin();
            first.update(salt.bytes());
            first.update(number, sizeof number);
            hmac.end(value);
            std::copy_n(value, length, sum);
            for (int round = 1; round < rounds; ++round) {
                hmac.begin().update(value, length);
                hmac.end(value);
                for (size_t i = 0; i < length; ++i) sum[i] ^= value[i];
            }
            key.append(sum, std::min(length, keyLength - key.getSize()));
        }
        wipeMemory(value, sizeof value);
        wipeMemory(sum, sizeof sum);
    });
    out.takeDb(key);
    return true;
}

bool pbkdf2Str(TextView password, const DataBuffer& salt, DataBuffer& out, TextView hashName, int rounds,
               size_t keyLength, LogBase& log) {
    return Pbkdf2(borrowed(password), salt, out, hashName, rounds, keyLength, log);
}

void openSslDeriveKeyIv(int hashId, size_t keyLength, size_t ivLength, std::span<const uint8_t> salt,
                        std::span<const uint8_t> password, DataBuffer& key, DataBuffer& iv) {
    SecretBytes made;
    uint8_t digest[Digest::maxDigestSize];
    for (size_t before = 0; made.getSize() < keyLength + ivLength; before = hashLen(hashId)) {
        _qvBufferSet message;
        message.add(digest, before);
        message.add(password);
        message.add(salt);
        doHashBufferSet(message, digest, hashId);
        made.append(digest, hashLen(hashId));
    }
    wipeMemory(digest, sizeof digest);
    key.clear();
    key.append(made.bytes().first(keyLength));
    iv.clear();
    iv.append(made.bytes().subspan(keyLength, ivLength));
}

void md5KeyMaterial(const DataBuffer& secret, DataBuffer& out) {
    StringBuffer base64;
    base64.setSecure(true);
    base64.appendBase64(secret.getData(), secret.getSize());
    uint8_t material[32];
    _qvMd5().digestData(secret, material);
    _qvMd5().digestString(base64, material + 16);
    out.setSecure(true);
    out.clear();
    out.append(material, sizeof material);
    wipeMemory(material, sizeof material);
    wipeStack();
}

void md5KeyMaterialFromCStr(TextView secret, DataBuffer& out) { md5KeyMaterial(borrowed(upToZero(secret)), out); }

void md5KeyMaterialFromXString(const XString& secret, const _qvCharset& charset, DataBuffer& out) {
    SecretBytes bytes;
    secret.getConvertedCharset(charset, bytes);
    md5KeyMaterial(bytes, out);
}

}  // namespace quarvel
