#include "pki/api/CertStore.h"

#include "bind/binding.h"
#include "pki/api/Cert.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCertStore::get_NumCerts>("NumCerts"),     method<&ClsCertStore::AddCert>("AddCert"),
    method<&ClsCertStore::FindCert>("FindCert"),           method<&ClsCertStore::GetCert>("GetCert"),
    method<&ClsCertStore::OpenSmartcard>("OpenSmartcard"), method<&ClsCertStore::RemoveCert>("RemoveCert"),
};

extern constinit const ClassBinding certStoreBinding = classBinding<ClsCertStore>("CertStore", members);

}  // namespace quarvel
