#include "xmldsig/api/XmlDSig.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"
#include "pki/api/PublicKey.h"
#include "pki/api/XmlCertVault.h"
#include "xml/api/Xml.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsXmlDSig::get_ExternalRefDirs, &ClsXmlDSig::put_ExternalRefDirs>("ExternalRefDirs"),
    property<&ClsXmlDSig::get_IgnoreExternalRefs, &ClsXmlDSig::put_IgnoreExternalRefs>("IgnoreExternalRefs"),
    property<&ClsXmlDSig::get_NumReferences>("NumReferences"),
    property<&ClsXmlDSig::get_NumSignatures>("NumSignatures"),
    property<&ClsXmlDSig::get_RefFailReason>("RefFailReason"),
    property<&ClsXmlDSig::get_Selector, &ClsXmlDSig::put_Selector>("Selector"),
    method<&ClsXmlDSig::CanonicalizeFragment>("CanonicalizeFragment"),
    method<&ClsXmlDSig::CanonicalizeXml>("CanonicalizeXml"),
    // In base64. The first is that of who signed, where the signature is valid.
    method<&ClsXmlDSig::GetCerts>("GetCerts"),
    method<&ClsXmlDSig::GetKeyInfo>("GetKeyInfo"),
    // The one that the signature is valid with, else the first that the document brings along.
    method<&ClsXmlDSig::GetPublicKey>("GetPublicKey"),
    method<&ClsXmlDSig::IsReferenceExternal>("IsReferenceExternal"),
    // Takes any document with signatures in it. Keys that were set stay, but not what was given for the references of
    // another document.
    method<&ClsXmlDSig::LoadSignature>("LoadSignature"),
    method<&ClsXmlDSig::LoadSignatureBd>("LoadSignatureBd"),
    method<&ClsXmlDSig::LoadSignatureSb>("LoadSignatureSb"),
    method<&ClsXmlDSig::ReferenceUri>("ReferenceUri"),
    method<&ClsXmlDSig::SetHmacKey>("SetHmacKey"),
    method<&ClsXmlDSig::SetPublicKey>("SetPublicKey"),
    // What a reference to something outside of the document covers. It counts for this document, or for the first one
    // when there is none yet.
    method<&ClsXmlDSig::SetRefDataBd>("SetRefDataBd"),
    method<&ClsXmlDSig::SetRefDataFile>("SetRefDataFile"),
    method<&ClsXmlDSig::SetRefDataSb>("SetRefDataSb"),
    method<&ClsXmlDSig::UseCertVault>("UseCertVault"),
    method<&ClsXmlDSig::VerifyReferenceDigest>("VerifyReferenceDigest"),
    // A valid signature says only that the document is as it was signed: look at GetCerts for whom to trust. Where a
    // DTD gives attributes or text to what is signed, no signature is valid.
    method<&ClsXmlDSig::VerifySignature>("VerifySignature"),
};

extern constinit const ClassBinding xmlDSigBinding = classBinding<ClsXmlDSig>("XmlDSig", members);

}  // namespace quarvel
