#include "pki/api/Pfx.h"

#include "bind/base.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPfx::get_AlgorithmId, &ClsPfx::put_AlgorithmId>("AlgorithmId"),
    property<&ClsPfx::get_NumCerts>("NumCerts"),
    property<&ClsPfx::get_NumPrivateKeys>("NumPrivateKeys"),
    property<&ClsPfx::get_Pbes2CryptAlg, &ClsPfx::put_Pbes2CryptAlg>("Pbes2CryptAlg"),
    property<&ClsPfx::get_Pbes2HmacAlg, &ClsPfx::put_Pbes2HmacAlg>("Pbes2HmacAlg"),
    uncommonOptions,
    method<&ClsPfx::AddCert>("AddCert"),
    method<&ClsPfx::AddPrivateKey>("AddPrivateKey"),
    method<&ClsPfx::FindCertByLocalKeyId>("FindCertByLocalKeyId"),
    method<&ClsPfx::GetCert>("GetCert"),
    method<&ClsPfx::GetPrivateKey>("GetPrivateKey"),
    method<&ClsPfx::GetSafeBagAttr>("GetSafeBagAttr"),
    method<&ClsPfx::ImportToWindows>("ImportToWindows"),
    method<&ClsPfx::LastJsonData>("LastJsonData"),
    method<&ClsPfx::LoadPem>("LoadPem"),
    method<&ClsPfx::LoadPfxBytes>("LoadPfxBytes"),
    method<&ClsPfx::LoadPfxEncoded>("LoadPfxEncoded"),
    method<&ClsPfx::LoadPfxFile>("LoadPfxFile"),
    method<&ClsPfx::SetSafeBagAttr>("SetSafeBagAttr"),
    method<&ClsPfx::ToBinary>("ToBinary"),
    method<&ClsPfx::ToEncodedString>("ToEncodedString"),
    method<&ClsPfx::ToFile>("ToFile"),
    method<&ClsPfx::ToJavaKeyStore>("ToJavaKeyStore"),
    method<&ClsPfx::ToPem>("ToPem"),
    method<&ClsPfx::ToPemEx>("ToPemEx"),
    method<&ClsPfx::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding pfxBinding = classBinding<ClsPfx>("Pfx", members);

}  // namespace quarvel
