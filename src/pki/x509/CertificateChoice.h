#pragma once

#include "pki/x509/CertificateIndex.h"

namespace quarvel {

// Chooses one of several certificates as applications ask for it: by "SubjectDN", "SubjectDN_withTags", "IssuerCN" (the
// serial number, ":" and the issuer's name), "Serial", or else the common name. "PrivateKey", or no part, chooses the
// first one with a private key, and one for mere authentication only if there is no other.
// Letter case does not matter in the name of a part, nor in a serial number.
Ref<Certificate> findCert(const CertificateIndex::List& certificates, TextView part, TextView value, LogBase& log);

// The same for one certificate: the text of that part, and whether it is the value.
bool getCertificatePart(const Certificate& certificate, TextView part, XString& out, LogBase& log);
bool matchesCertificatePart(const Certificate& certificate, TextView part, TextView value, LogBase& log);

}  // namespace quarvel
