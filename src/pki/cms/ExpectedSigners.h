#pragma once

#include "pki/x509/SystemCerts.h"

namespace quarvel {

class Pkcs7;

// Whether somebody whose signature was found to be good has one of these certificates, or one that they stand behind if
// that counts, too. With none to expect, anybody will do.
bool isByExpectedSigner(const Pkcs7& message, const CertificateIndex::List& expected, LogBase& log,
                        bool orIssuedByThem = true);

}  // namespace quarvel
