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
    // The picture of signatures. It is shown, and written, where the option "appearance.image" is a text that names
    // none of the built-in pictures.
    method<&ClsPdf::SetSignatureJpeg>("SetSignatureJpeg"),
    method<&ClsPdf::SetSigningCert>("SetSigningCert"),
    method<&ClsPdf::SetSigningCert2>("SetSigningCert2"),
    method<&ClsPdf::SignPdf>("SignPdf", withAsync),
    // True when the bytes that the signature covers are as they were signed, and the first one has the index 0. Whom to
    // trust, GetSignerCert tells. What was added behind those bytes may show other contents: the signature covers the
    // whole file when the last two numbers of "/ByteRange", in the report's "signatureDictionary", add up to its size.
    // A time stamp counts where "/SubFilter" is "/ETSI.RFC3161": it tells when the document was there, not who stands
    // for it.
    method<&ClsPdf::VerifySignature>("VerifySignature"),
};

extern constinit const ClassBinding pdfBinding = classBinding<ClsPdf>("Pdf", members, withEvents);

}  // namespace quarvel
