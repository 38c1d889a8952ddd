#include "pki/api/CertChain.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCertChain::get_NumCerts>("NumCerts"),
    property<&ClsCertChain::get_ReachesRoot>("ReachesRoot"),
    method<&ClsCertChain::GetCert>("GetCert"),
    method<&ClsCertChain::IsRootTrusted>("IsRootTrusted"),
    method<&ClsCertChain::LoadX5C>("LoadX5C"),
    method<&ClsCertChain::VerifyCertSignatures>("VerifyCertSignatures"),
};

extern constinit const ClassBinding certChainBinding = classBinding<ClsCertChain>("CertChain", members);

}  // namespace quarvel
