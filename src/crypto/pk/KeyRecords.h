#pragma once

#include "core/DataBuffer.h"
#include "crypto/pk/DsaKey.h"
#include "crypto/pk/EccKey.h"
#include "crypto/pk/KeyBase.h"
#include "crypto/pk/RsaKey.h"

namespace quarvel {

class _qvEd25519 : public _qvKeyBase {
public:
    DataBuffer publicKey, privateKey;  // 32 bytes each
    bool isX25519 = false;
};

}  // namespace quarvel
