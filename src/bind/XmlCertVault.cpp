#include "pki/api/XmlCertVault.h"

#include "bind/binding.h"
#include "pki/api/Pfx.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsXmlCertVault::get_MasterPassword, &ClsXmlCertVault::put_MasterPassword>("MasterPassword"),
    method<&ClsXmlCertVault::AddPemFile>("AddPemFile"),
    method<&ClsXmlCertVault::AddPfx>("AddPfx"),
    method<&ClsXmlCertVault::LoadXmlFile>("LoadXmlFile"),
    method<&ClsXmlCertVault::SaveXmlFile>("SaveXmlFile"),
};

extern constinit const ClassBinding xmlCertVaultBinding = classBinding<ClsXmlCertVault>("XmlCertVault", members);

}  // namespace quarvel
