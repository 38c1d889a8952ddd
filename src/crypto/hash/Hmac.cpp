#include "crypto/hash/Hmac.h"

#include "core/DataBufferView.h"
#include "crypto/hash/HmacKey.h"
#include "crypto/hash/WithDigest.h"

namespace quarvel {

bool Hmac::doHmacBufferSet(const _qvBufferSet& message, const void* key, size_t keySize, int hashId, uint8_t* out) {
    if (!out) return false;
    const Digest::Bytes keyBytes(static_cast<const uint8_t*>(key), key ? keySize : 0);
    withDigest(hashId, [&](const auto& digest) {
        HmacKey hmac(digest, keyBytes, hashLen(hashId));
        Digest& inner = hmac.begin();
        for (Digest::Bytes range : message) inner.update(range);
        hmac.end(out);
    });
    return true;
}

bool Hmac::doHmac(const void* message, size_t size, const void* key, size_t keySize, int hashId, uint8_t* out) {
    _qvBufferSet set;
    set.add(message, size);
    return doHmacBufferSet(set, key, keySize, hashId, out);
}

bool Hmac::doHmacBufferSetToDb(const _qvBufferSet& message, const void* key, size_t keySize, int hashId,
                               DataBuffer& out) {
    uint8_t mac[Digest::maxDigestSize];
    doHmacBufferSet(message, key, keySize, hashId, mac);
    out.append(mac, hashLen(hashId));
    wipeMemory(mac, sizeof mac);  // it may serve as the next key
    return true;
}

bool Hmac::doHmacToDb(const void* message, size_t size, const void* key, size_t keySize, int hashId, DataBuffer& out) {
    _qvBufferSet set;
    set.add(message, size);
    return doHmacBufferSetToDb(set, key, keySize, hashId, out);
}

bool Hmac::hmacMd5(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out) {
    return doHmac(message, size, key, keySize, HashId::md5, out);
}
bool Hmac::hmacSha1(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out) {
    return doHmac(message, size, key, keySize, HashId::sha1, out);
}
bool Hmac::hmacSha256(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out) {
    return doHmac(message, size, key, keySize, HashId::sha256, out);
}
bool Hmac::hmacSha384(const void* key, size_t keySize, const void* message, size_t size, uint8_t* out) {
    return doHmac(message, size, key, keySize, HashId::sha384, out);
}

}  // namespace quarvel
