#include "pki/api/XmlCertVault.h"

#include "bind/binding.h"
#include "pki/api/Pfx.h"

namespace quarvel {

// Certificates with their private keys in one XML file. Other classes take what they need from it by UseCertVault.
static constexpr Member members[] = {
    // Encrypts the private keys in the file. Set it before LoadXmlFile and SaveXmlFile, which fail without it when
    // there are private keys.
    property<&ClsXmlCertVault::get_MasterPassword, &ClsXmlCertVault::put_MasterPassword>("MasterPassword"),
    // The path of a file, or its text. A private key counts only together with its certificate. The password is for an
    // encrypted one.
    method<&ClsXmlCertVault::AddPemFile>("AddPemFile"),
    method<&ClsXmlCertVault::AddPfx>("AddPfx"),
    // Adds to what is there.
    method<&ClsXmlCertVault::LoadXmlFile>("LoadXmlFile"),
    // Replaces a file that is there, unless LoadXmlFile could not read it.
    method<&ClsXmlCertVault::SaveXmlFile>("SaveXmlFile"),
};

extern constinit const ClassBinding xmlCertVaultBinding = classBinding<ClsXmlCertVault>("XmlCertVault", members);

}  // namespace quarvel
