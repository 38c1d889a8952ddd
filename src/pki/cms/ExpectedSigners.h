#pragma once

#include "pki/x509/SystemCerts.h"

namespace quarvel {

class Pkcs7;

// Whether somebody whose signature was found to be good has one of these certificates, or one that they stand behind.
// Of a time stamp, only the very one counts: who names an authority above means no stamps. With none to expect, anybody
// will do.
bool isByExpectedSigner(const Pkcs7& message, const CertificateIndex::List& expected, LogBase& log);

}  // namespace quarvel
