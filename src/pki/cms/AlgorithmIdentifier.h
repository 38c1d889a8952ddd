#pragma once

#include "core/StringBuffer.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

// An algorithm and those of its parameters that messages and key stores need, as it was read or is to be written.
struct AlgorithmIdentifier {
    using Bytes = std::span<const uint8_t>;

    StringBuffer oid;
    DataBuffer salt;  // of passwords, as the rounds
    uint32_t iterations = 0;
    StringBuffer encryptionOid, prfOid;  // of PBES2, when writing
    DataBuffer iv;
    int keyLength = 0;  // in bits; the effective ones of RC2
    // Of RSAES-OAEP and RSASSA-PSS. What isn't given means SHA-1.
    int hashId = HashId::sha1, mgfHashId = HashId::sha1;
    DataBuffer oaepLabel;
    bool parametersAreNull = false;

    // Replaces everything.
    bool loadAsn(const Asn1& identifier, LogBase& log);
    void logAlgorithmIdentifier(LogBase& log) const;

    bool isRsa() const;  // rsaEncryption
    bool isOaep() const;

    void setHashOid(int id);  // empty for a digest without one
    void setPbeParams(TextView pbeOid, Bytes newSalt, uint32_t rounds);
    // By the names or identifiers of AES-CBC and triple DES, and of HMAC with SHA-1, 256, 384 or 512. Other names mean
    // AES with 256 bits and SHA-256; other identifiers are refused, since nothing here would encrypt by them.
    bool setPbes2(TextView encryption, TextView prf, Bytes newIv, Bytes newSalt, uint32_t rounds, LogBase& log);
    // A cipher for content, by its number in CipherId, with a new IV. The key's length is rounded up to one that the
    // cipher has.
    bool setContentEncryption(int cipherId, int keyBits, LogBase& log);

    // None for an algorithm that isn't known with its parameters.
    Asn1::Node generateEncryptAsn(LogBase& log) const;
    // A digest; SHA-1 when nothing is set.
    Asn1::Node hashAlgIdToAsn(bool includeNull) const;
};

}  // namespace quarvel
