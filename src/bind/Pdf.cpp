#include "pdf/api/Pdf.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "http/api/Http.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// Signatures of PDF documents: LoadFile, then VerifySignature for each of NumSignatures; or SetSigningCert and SignPdf.
// What else is on a page can neither be read nor changed.
static constexpr Member members[] = {
    property<&ClsPdf::get_NumPages>("NumPages"),
    // Signed ones; empty signature fields don't count.
    property<&ClsPdf::get_NumSignatures>("NumSignatures"),
    uncommonOptions,
    // One more signer beside that of SetSigningCert, in the same signature.
    method<&ClsPdf::AddSigningCert>("AddSigningCert"),
    // What the document brings along for checks in later years: certificates, and what authorities said of them.
    // Replaces what the object has; it is empty when there is nothing of it.
    method<&ClsPdf::GetDss>("GetDss"),
    // VerifySignature with that index comes first.
    method<&ClsPdf::GetSignerCert>("GetSignerCert"),
    // What the last method has to tell beside its result; after VerifySignature more on its signers.
    method<&ClsPdf::LastJsonData>("LastJsonData"),
    method<&ClsPdf::LoadBd>("LoadBd"),
    method<&ClsPdf::LoadFile>("LoadFile"),
    // Asks authorities through this one for the option "ltvOcsp", with its proxy and timeouts.
    method<&ClsPdf::SetHttpObj>("SetHttpObj"),
    // The picture of signatures. It is shown, and written, where the option "appearance.image" is a text that names
    // none of the built-in pictures.
    method<&ClsPdf::SetSignatureJpeg>("SetSignatureJpeg"),
    // With its private key, as from Cert.LoadPfxFile. Its key may stay on a card or a token.
    method<&ClsPdf::SetSigningCert>("SetSigningCert"),
    // For a certificate without its key.
    method<&ClsPdf::SetSigningCert2>("SetSigningCert2"),
    // Signs into a new file, and leaves the loaded document as it is. Options: "reason", "location", "contactInfo";
    // "page" (the first is 1) or "appearance.fillUnsignedSignatureField"; "appearance.text", an array of lines such as
    // "cert_cn", "current_dt" or your own; "appearance.image", such as "signature" or "approved"; "appearance.x"
    // ("left", "middle", "right") and "appearance.y" ("top", "bottom"), or points from the lower left corner;
    // "appearance.width", "appearance.height"; or "invisibleSignature". "hashAlgorithm" is "sha256" at first,
    // "signingAlgorithm" may be "pss". "ltvOcsp" adds what authorities say of the certificate, "timestampToken.enabled"
    // with "timestampToken.tsaUrl" a time stamp. "docMDP.add" certifies the document, "lockAfterSigning" locks its
    // fields.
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
