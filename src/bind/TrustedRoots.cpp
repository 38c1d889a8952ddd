#include "pki/api/TrustedRoots.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/JavaKeyStore.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsTrustedRoots::get_RejectSelfSignedCerts, &ClsTrustedRoots::put_RejectSelfSignedCerts>(
        "RejectSelfSignedCerts"),
    property<&ClsTrustedRoots::get_TrustSystemCaRoots, &ClsTrustedRoots::put_TrustSystemCaRoots>("TrustSystemCaRoots"),
    method<&ClsTrustedRoots::AddCert>("AddCert"),
    method<&ClsTrustedRoots::AddJavaKeyStore>("AddJavaKeyStore"),
    method<&ClsTrustedRoots::LoadPemFile>("LoadPemFile", withAsync),
};

extern constinit const ClassBinding trustedRootsBinding =
    classBinding<ClsTrustedRoots>("TrustedRoots", members, withEvents | withTaskCaller);

}  // namespace quarvel
