#include "pdf/api/Pdf.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "http/api/Http.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPdf::get_NumPages>("NumPages"),
    property<&ClsPdf::get_NumSignatures>("NumSignatures"),
    uncommonOptions,
    method<&ClsPdf::AddSigningCert>("AddSigningCert"),
    method<&ClsPdf::GetDss>("GetDss"),
    method<&ClsPdf::GetSignerCert>("GetSignerCert"),
    method<&ClsPdf::LastJsonData>("LastJsonData"),
    method<&ClsPdf::LoadBd>("LoadBd"),
    method<&ClsPdf::LoadFile>("LoadFile"),
    method<&ClsPdf::SetHttpObj>("SetHttpObj"),
    method<&ClsPdf::SetSignatureJpeg>("SetSignatureJpeg"),
    method<&ClsPdf::SetSigningCert>("SetSigningCert"),
    method<&ClsPdf::SetSigningCert2>("SetSigningCert2"),
    method<&ClsPdf::SignPdf>("SignPdf", withAsync),
    method<&ClsPdf::VerifySignature>("VerifySignature"),
};

extern constinit const ClassBinding pdfBinding = classBinding<ClsPdf>("Pdf", members, withEvents);

}  // namespace quarvel
