#pragma once

#include <tommath.h>

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "crypto/asn1/Asn1.h"

namespace quarvel {

// An owned big number, wiped when it goes.
class MpInt {
public:
    MpInt();
    ~MpInt();
    MpInt(const MpInt&);
    MpInt& operator=(const MpInt&);
    mp_int& get() { return m_value; }

private:
    mp_int m_value;
};

class _qvKeyBase {
public:
    bool appendPkcs8Attributes(Asn1& sequence, LogBase& log) const;
    StringBuffer pkcs8Attributes;  // DER in XML
};

class rsa_key : public _qvKeyBase {
public:
    bool isPrivate = false;
    MpInt n, e, d, p, q, dP, dQ, qInv;
    int getModulusBitLen() const;
    void clear();
    bool copyFrom(const rsa_key& other);
    bool loadRsaDer(const DataBuffer& der, LogBase& log);
};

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
