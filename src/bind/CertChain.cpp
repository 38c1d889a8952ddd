#include "pki/api/CertChain.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"

namespace quarvel {

// A certificate and its issuers, each behind the one that it issued: Cert.GetCertChain makes it. Who wants to know
// whether to trust the first one asks IsRootTrusted and VerifyCertSignatures.
static constexpr Member members[] = {
    property<&ClsCertChain::get_NumCerts>("NumCerts"),
    // Whether the last one issued itself. Anybody can make such a root: see IsRootTrusted.
    property<&ClsCertChain::get_ReachesRoot>("ReachesRoot"),
    // 0 is the certificate itself, 1 its issuer.
    method<&ClsCertChain::GetCert>("GetCert"),
    // Whether TrustedRoots was told of the last certificate, and all signatures are right. The system's roots count
    // only after new TrustedRoots().LoadPemFile('/etc/ssl/certs/ca-certificates.crt'). Expired certificates count, too:
    // VerifyCertSignatures refuses them.
    method<&ClsCertChain::IsRootTrusted>("IsRootTrusted"),
    // Replaces the chain by the one in "x5c" of a JSON web key. Without "x5c" it is empty, and that is no failure.
    method<&ClsCertChain::LoadX5C>("LoadX5C"),
    // Whether each certificate was issued by the next one, and is valid today. It says nothing of trust, and where the
    // chain doesn't reach a root, nobody has checked its last certificate.
    method<&ClsCertChain::VerifyCertSignatures>("VerifyCertSignatures"),
};

extern constinit const ClassBinding certChainBinding = classBinding<ClsCertChain>("CertChain", members);

}  // namespace quarvel
