#include "pki/api/Pem.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPem::get_NumCerts>("NumCerts"),
    property<&ClsPem::get_NumPrivateKeys>("NumPrivateKeys"),
    method<&ClsPem::GetCert>("GetCert"),
    method<&ClsPem::GetPrivateKey>("GetPrivateKey"),
    method<&ClsPem::LoadPem>("LoadPem"),
    method<&ClsPem::LoadPemFile>("LoadPemFile", withAsync),
    method<&ClsPem::ToJks>("ToJks"),
    method<&ClsPem::ToPem>("ToPem"),
    method<&ClsPem::ToPfx>("ToPfx"),
};

extern constinit const ClassBinding pemBinding = classBinding<ClsPem>("Pem", members, withEvents | withTaskCaller);

}  // namespace quarvel
