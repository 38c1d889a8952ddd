#include "pki/api/Cert.h"

#include "bind/base.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCert::get_IssuerCN>("IssuerCN"),
    property<&ClsCert::get_Revoked>("Revoked"),
    property<&ClsCert::get_SerialDecimal>("SerialDecimal"),
    property<&ClsCert::get_SerialNumber>("SerialNumber"),
    property<&ClsCert::get_SmartCardNoDialog, &ClsCert::put_SmartCardNoDialog>("SmartCardNoDialog"),
    property<&ClsCert::get_SmartCardPin, &ClsCert::put_SmartCardPin>("SmartCardPin"),
    property<&ClsCert::get_SubjectCN>("SubjectCN"),
    property<&ClsCert::get_SubjectDN>("SubjectDN"),
    property<&ClsCert::get_SubjectE>("SubjectE"),
    property<&ClsCert::get_SubjectKeyId>("SubjectKeyId"),
    uncommonOptions,
    method<&ClsCert::CheckSmartCardPin>("CheckSmartCardPin", succeedsUnlessNegative),
    method<&ClsCert::ExportCertDer>("ExportCertDer"),
    method<&ClsCert::ExportPrivateKey>("ExportPrivateKey"),
    method<&ClsCert::ExportPublicKey>("ExportPublicKey"),
    method<&ClsCert::GetCertChain>("GetCertChain"),
    method<&ClsCert::GetEncoded>("GetEncoded"),
    method<&ClsCert::HasKeyContainer>("HasKeyContainer"),
    method<&ClsCert::HasPrivateKey>("HasPrivateKey"),
    method<&ClsCert::LoadBinary>("LoadBinary"),
    method<&ClsCert::LoadFromSmartcard>("LoadFromSmartcard"),
    method<&ClsCert::LoadPem>("LoadPem"),
    method<&ClsCert::LoadPfxData>("LoadPfxData"),
    method<&ClsCert::LoadPfxFile>("LoadPfxFile"),
    method<&ClsCert::SetPrivateKey>("SetPrivateKey"),
    method<&ClsCert::ToPfx>("ToPfx"),
    method<&ClsCert::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding certBinding = classBinding<ClsCert>("Cert", members, withTaskResult);

}  // namespace quarvel
