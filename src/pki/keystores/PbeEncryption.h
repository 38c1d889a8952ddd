#pragma once

#include "crypto/pk/EncryptedPkcs8.h"
#include "pki/keystores/Pkcs12.h"

namespace quarvel {

// The encryption under a password that all parts of a PKCS#12 file share, with its salt and IV.
class PbeEncryption {
public:
    static constexpr uint32_t rounds = 2000;

    // Draws what is random. "pbes2" takes the cipher and the PRF that are named, or AES with 256 bits and SHA-256 where
    // the names say nothing; everything else is triple DES.
    bool choose(const Pkcs12Algorithms& names, LogBase& log);

    Asn1::Node algorithmAsn() const;  // the AlgorithmIdentifier
    bool passwordEncryptData(const DataBuffer& plain, TextView password, DataBuffer& out, LogBase& log) const;

private:
    bool setPbes2(const Pkcs12Algorithms& names, LogBase& log);

    bool m_isPbes2 = false;
    Pkcs12Encryption m_pkcs12;
    Pbes2Parameters m_pbes2;
};

// A message of type EncryptedData; none on failure.
Asn1::Node createPbeEncryptedData(const DataBuffer& plain, TextView password, const PbeEncryption& how, LogBase& log);

}  // namespace quarvel
