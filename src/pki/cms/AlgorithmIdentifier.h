#pragma once

#include "core/StringBuffer.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

// An algorithm with those of its parameters that messages need, as it was read or is to be written.
struct AlgorithmIdentifier {
    StringBuffer oid;
    DataBuffer iv;      // of a cipher
    int keyLength = 0;  // in bits, where the identifier doesn't fix it; the effective ones of RC2
    // Of RSAES-OAEP and RSASSA-PSS. What isn't given means SHA-1.
    int hashId = HashId::sha1, mgfHashId = HashId::sha1;
    DataBuffer oaepLabel;
    bool parametersAreNull = false;

    // Replaces everything.
    bool loadAsn(const Asn1& identifier, LogBase& log);
    void logAlgorithmIdentifier(LogBase& log) const;

    void setHashOid(int id);  // empty for a digest without one
    // A cipher for content, by its number in CipherId, with a new IV. Lengths that the cipher doesn't have become the
    // next longer one.
    bool setContentEncryption(int cipherId, int keyBits, LogBase& log);

    // None for an algorithm that isn't known with its parameters.
    Asn1::Node generateEncryptAsn(LogBase& log) const;
    // As that of a digest; SHA-1 when nothing is set.
    Asn1::Node hashAlgIdToAsn(bool includeNull) const;
};

// The identifiers that readers and writers of messages share.
struct CmsOid {
    static constexpr const char *data = "1.2.840.113549.1.7.1", *signedData = "1.2.840.113549.1.7.2",
                                *envelopedData = "1.2.840.113549.1.7.3", *tstInfo = "1.2.840.113549.1.9.16.1.4",
                                *rsa = "1.2.840.113549.1.1.1", *rsaOaep = "1.2.840.113549.1.1.7",
                                *mgf1 = "1.2.840.113549.1.1.8", *rsaPss = "1.2.840.113549.1.1.10",
                                *rc2 = "1.2.840.113549.3.2", *rc4 = "1.2.840.113549.3.4", *des = "1.3.14.3.2.7",
                                *tripleDes = "1.2.840.113549.3.7", *aes128 = "2.16.840.1.101.3.4.1.2",
                                *aes192 = "2.16.840.1.101.3.4.1.22", *aes256 = "2.16.840.1.101.3.4.1.42",
                                *contentType = "1.2.840.113549.1.9.3", *messageDigest = "1.2.840.113549.1.9.4",
                                *signingTime = "1.2.840.113549.1.9.5", *timestampToken = "1.2.840.113549.1.9.16.2.14";
};

}  // namespace quarvel
