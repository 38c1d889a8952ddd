#pragma once

#include "core/Guarded.h"
#include "pki/x509/CertificateIndex.h"

namespace quarvel {

// The root certificates that count for the whole process: those that the application names, by `TrustedRoots`, and the
// system's own. A change acts at once.

struct TrustedRootSettings {
    bool rejectSelfSignedCerts = false;
    bool trustSystemCaRoots = true;
};
Guarded<TrustedRootSettings>& trustedRootSettings();

void addTrustedRoot(Ref<Certificate> root, LogBase& log);
// Whether the application named this very certificate.
bool isTrustedRoot(const QuarvelX509& x509);
// The DER of the first one with that subject, which replaces the output.
bool findTrustedRootByDn(TextView name, DataBuffer& out);
// Appends. Several roots may share a name.
void findTrustedRoots(CertificateIndex::Key key, const std::string& value, CertificateIndex::List& out);

// The system's, read on first use. Where there are none, the log says what is missing.
const CertificateIndex& systemRoots(LogBase& log);

}  // namespace quarvel
