#include "pki/api/TrustedRoots.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/JavaKeyStore.h"

namespace quarvel {

// Whom the whole program trusts beside the system's root certificates: AddCert or LoadPemFile. All objects show the
// same list. It is empty when the program starts, and what is added counts at once and until it ends.
static constexpr Member members[] = {
    // True refuses servers whose only certificate issued itself, also one that AddCert was given. False at first.
    property<&ClsTrustedRoots::get_RejectSelfSignedCerts, &ClsTrustedRoots::put_RejectSelfSignedCerts>(
        "RejectSelfSignedCerts"),
    // False trusts nobody but those that were added here. True at first.
    property<&ClsTrustedRoots::get_TrustSystemCaRoots, &ClsTrustedRoots::put_TrustSystemCaRoots>("TrustSystemCaRoots"),
    // A root, or the very certificate of a server of yours.
    method<&ClsTrustedRoots::AddCert>("AddCert"),
    // Its trusted certificates. False when it has none.
    method<&ClsTrustedRoots::AddJavaKeyStore>("AddJavaKeyStore"),
    // All certificates in the file.
    method<&ClsTrustedRoots::LoadPemFile>("LoadPemFile", withAsync),
};

extern constinit const ClassBinding trustedRootsBinding =
    classBinding<ClsTrustedRoots>("TrustedRoots", members, withEvents | withTaskCaller);

}  // namespace quarvel
