#pragma once

#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// A private key in a list of keys, with the attributes of its PKCS#12 bag: what key stores, PEM containers and vaults
// hold.
class UnshroudedKey2 {
public:
    _qvPublicKey key;

    SafeBagAttributes& attributes() { return key.bagAttributes(); }
    const SafeBagAttributes& attributes() const { return key.bagAttributes(); }

    std::unique_ptr<UnshroudedKey2> clone(LogBase& log) const;  // none when it holds no key
    // The MD5 of the public key: what tells the key's certificate in a PKCS#12 file.
    bool setLocalKeyIdFromPublicKey(LogBase& log);
};

}  // namespace quarvel
