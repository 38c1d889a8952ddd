#pragma once

#include "crypto/pk/Jose.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// The UTF-8 bytes of a text, which must outlive it, as a secret.
inline JoseKey secretKey(const XString& secret) {
    return {.secret = {reinterpret_cast<const uint8_t*>(secret.getUtf8()), secret.getSizeUtf8()}};
}

}  // namespace quarvel
