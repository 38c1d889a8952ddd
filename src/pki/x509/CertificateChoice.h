#pragma once

#include "pki/x509/CertificateIndex.h"

namespace quarvel {

// Chooses one of several certificates as applications ask for it: by "SubjectDN", "SubjectDN_withTags", "IssuerCN" (the
// serial number, ":" and the issuer's name), "Serial", or else the common name. "PrivateKey", or no part, chooses the
// first one with a private key, and one for mere authentication only if there is no other.
Ref<Certificate> findCert(const CertificateIndex::List& certificates, TextView part, TextView value, LogBase& log);

}  // namespace quarvel
