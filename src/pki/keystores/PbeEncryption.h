#pragma once

#include "crypto/asn1/Asn1.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "pki/keystores/Pkcs12.h"

namespace quarvel {

// One password-based encryption for all parts of a PKCS#12 file, with its salt and IV.
class PbeEncryption {
public:
    // Draws the random parts. "pbes2" takes the cipher and the PRF that are named; anything else is triple DES.
    bool choose(const Pkcs12Algorithms& names, LogBase& log);

    Asn1::Node algorithmAsn() const;  // the AlgorithmIdentifier
    bool passwordEncryptData(const DataBuffer& plain, TextView password, DataBuffer& out, LogBase& log) const;

private:
    bool m_isPbes2 = false;
    Pkcs12Encryption m_pkcs12;
    Pbes2Parameters m_pbes2;
};

// A ContentInfo with EncryptedData; none on failure.
Asn1::Node createPbeEncryptedData(const DataBuffer& plain, TextView password, const PbeEncryption& encryption,
                                  LogBase& log);

}  // namespace quarvel
