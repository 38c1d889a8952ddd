#pragma once

#include <vector>

#include "crypto/asn1/Asn1.h"
#include "crypto/pk/KeyBase.h"

namespace quarvel {

// An RSA key with its forms. A public one has n and e alone.
class rsa_key : public _qvKeyBase {
public:
    int getModulusBitLen() const { return n.bitCount(); }
    size_t getModulusByteLen() const { return n.byteCount(); }
    void clear();
    bool copyFrom(const rsa_key& other);

    // PKCS#1, private and public, PKCS#8 and SubjectPublicKeyInfo. A key that fails to load is empty.
    bool loadRsaDer(const DataBuffer& der, LogBase& log);
    bool loadRsaAsn(const Asn1& root, LogBase& log);
    // Whether all numbers are there, and the primes are those of the modulus.
    bool isSound(LogBase& log) const;

    // These append.
    bool toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;
    bool toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const;
    bool toRsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const;
    bool toRsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const;  // SubjectPublicKeyInfo
    // RSAKeyValue
    bool toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const;
    bool toRsaPublicKeyXml(StringBuffer& out, LogBase& log) const;

    bool isPrivate = false;
    // A key that was made for RSASSA-PSS signs in no other way. What its file said about digests goes with it (DER).
    bool isForPss = false;
    std::vector<uint8_t> pssParameters;
    MpInt n, e;
    MpInt d, p, q, dP, dQ, qInv;
};

// The AlgorithmIdentifier of RSASSA-PSS signatures whose digest is also that of the mask.
Asn1::Node pssAlgorithmAsn(int hashId, uint32_t saltLength);

}  // namespace quarvel
