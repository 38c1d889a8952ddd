#pragma once

#include <span>

#include "crypto/pk/KeyBase.h"

namespace quarvel {

class ClsXml;

// A DSA key with its forms. What it computes is in DsaEngine.h.
class dsa_key : public _qvKeyBase {
public:
    bool isPrivate = false;
    int groupSize = 20;  // bytes of q
    MpInt p, q, g, y;
    MpInt x;  // 0 in a public key

    void clear();
    bool copyFrom(const dsa_key& other);
    int getBitLength() const { return p.bitCount(); }
    // Larger numbers, from a stranger, would only cost time.
    bool hasUsualSizes() const;

    // A key that fails to load is empty.
    bool loadAnyXml(ClsXml& xml, LogBase& log);            // DSAKeyValue, DSAPublicKey
    bool loadDsaPkcs1Asn(const Asn1& root, LogBase& log);  // the sequence of six numbers
    bool loadDsaPkcs8Asn(const Asn1& root, LogBase& log);  // PKCS#8, SubjectPublicKeyInfo

    // Outputs are replaced.
    bool toDsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;
    bool toDsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
    bool toDsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const;  // SubjectPublicKeyInfo
    // DSAKeyValue or DSAPublicKey, with numbers as DER has them.
    bool toDsaKeyXml(bool wantPrivate, StringBuffer& out, LogBase& log) const;

private:
    bool finishLoading(bool loaded);
};

// DSAKeyValue with minimal numbers, as XML signatures want them.
bool dsaKeyToXml(const dsa_key& key, bool publicOnly, StringBuffer& out, LogBase& log);

}  // namespace quarvel
