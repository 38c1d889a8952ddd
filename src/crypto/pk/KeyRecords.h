#pragma once

#include "core/DataBuffer.h"
#include "crypto/pk/KeyBase.h"
#include "crypto/pk/RsaKey.h"

namespace quarvel {

class dsa_key : public _qvKeyBase {
public:
    bool isPrivate = false;
    int groupSize = 0;
    MpInt p, q, g, y, x;
};

struct EccCurve;
class _qvEccKey : public _qvKeyBase {
public:
    bool isPrivate = false;
    const EccCurve* curve = nullptr;
    MpInt x, y, k;
};

class _qvEd25519 : public _qvKeyBase {
public:
    DataBuffer publicKey, privateKey;
    bool isX25519 = false;
};

}  // namespace quarvel
