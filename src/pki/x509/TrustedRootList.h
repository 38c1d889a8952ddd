#pragma once

#include <vector>

#include "core/Guarded.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// The root certificates that the application trusts, for the whole process and at once. `TrustedRoots` fills the list.

struct TrustedRootSettings {
    bool rejectSelfSignedCerts = false;
    bool trustSystemCaRoots = true;
};
Guarded<TrustedRootSettings>& trustedRootSettings();

void addTrustedRoot(Ref<Certificate> root, LogBase& log);
// Whether this very certificate is in the list.
bool isTrustedRoot(const QuarvelX509& x509);
// The DER of the first one with that subject, which replaces the output.
bool findTrustedRootByDn(TextView name, DataBuffer& out);
// All with that subject: several roots may share a name.
std::vector<Ref<Certificate>> findTrustedRoots(const DistinguishedName& subject);

}  // namespace quarvel
