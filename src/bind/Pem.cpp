#include "pki/api/Pem.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// Certificates and private keys in one PEM text, in any order: LoadPem, then GetCert and GetPrivateKey.
static constexpr Member members[] = {
    property<&ClsPem::get_NumCerts>("NumCerts"),
    property<&ClsPem::get_NumPrivateKeys>("NumPrivateKeys"),
    // The first is 0. Null when there is none. It has its private key if that is here, too.
    method<&ClsPem::GetCert>("GetCert"),
    // The first is 0. Null when there is none.
    method<&ClsPem::GetPrivateKey>("GetPrivateKey"),
    // The text, not a path, in place of what the object has. The password is '' when no key is encrypted.
    method<&ClsPem::LoadPem>("LoadPem"),
    // As LoadPem, from a file.
    method<&ClsPem::LoadPemFile>("LoadPemFile", withAsync),
    // The first key has this alias, the others the names of their certificates. The password protects them.
    method<&ClsPem::ToJks>("ToJks"),
    // The keys are in the clear.
    method<&ClsPem::ToPem>("ToPem"),
    method<&ClsPem::ToPfx>("ToPfx"),
};

extern constinit const ClassBinding pemBinding = classBinding<ClsPem>("Pem", members, withEvents | withTaskCaller);

}  // namespace quarvel
