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
    method<&ClsXmlDSig::GetCerts>("GetCerts"),
    method<&ClsXmlDSig::GetKeyInfo>("GetKeyInfo"),
    method<&ClsXmlDSig::GetPublicKey>("GetPublicKey"),
    method<&ClsXmlDSig::IsReferenceExternal>("IsReferenceExternal"),
    method<&ClsXmlDSig::LoadSignature>("LoadSignature"),
    method<&ClsXmlDSig::LoadSignatureBd>("LoadSignatureBd"),
    method<&ClsXmlDSig::LoadSignatureSb>("LoadSignatureSb"),
    method<&ClsXmlDSig::ReferenceUri>("ReferenceUri"),
    method<&ClsXmlDSig::SetHmacKey>("SetHmacKey"),
    method<&ClsXmlDSig::SetPublicKey>("SetPublicKey"),
    method<&ClsXmlDSig::SetRefDataBd>("SetRefDataBd"),
    method<&ClsXmlDSig::SetRefDataFile>("SetRefDataFile"),
    method<&ClsXmlDSig::SetRefDataSb>("SetRefDataSb"),
    method<&ClsXmlDSig::UseCertVault>("UseCertVault"),
    method<&ClsXmlDSig::VerifyReferenceDigest>("VerifyReferenceDigest"),
    method<&ClsXmlDSig::VerifySignature>("VerifySignature"),
};

extern constinit const ClassBinding xmlDSigBinding = classBinding<ClsXmlDSig>("XmlDSig", members);

}  // namespace quarvel
