#include "crypto/pk/UnshroudedKey.h"

#include "crypto/hash/Md5.h"

namespace quarvel {

std::unique_ptr<UnshroudedKey2> UnshroudedKey2::clone(LogBase& log) const {
    auto copy = std::make_unique<UnshroudedKey2>();
    return copy->key.copyFromPublicKey(key, log) ? std::move(copy) : nullptr;
}

bool UnshroudedKey2::setLocalKeyIdFromPublicKey(LogBase& log) {
    DataBuffer der;
    if (!key.toPubKeyDer(true, der, log)) return false;
    uint8_t digest[16];
    _qvMd5().digestData(der, digest);
    attributes().localKeyId.clear();
    return attributes().localKeyId.append(digest, sizeof digest);
}

}  // namespace quarvel
