#include "xmldsig/api/XmlDSigGen.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

using Settings = ClsXmlDSigGen::Settings;

static constexpr Member members[] = {
    property<&ClsXmlDSigGen::get_Text<&Settings::behaviors>, &ClsXmlDSigGen::put_Text<&Settings::behaviors>>(
        "Behaviors"),
    property<&ClsXmlDSigGen::get_Text<&Settings::customKeyInfoXml>, &ClsXmlDSigGen::put_CustomKeyInfoXml>(
        "CustomKeyInfoXml"),
    property<&ClsXmlDSigGen::get_Text<&Settings::incNamespacePrefix>,
             &ClsXmlDSigGen::put_Text<&Settings::incNamespacePrefix>>("IncNamespacePrefix"),
    property<&ClsXmlDSigGen::get_Text<&Settings::incNamespaceUri>,
             &ClsXmlDSigGen::put_Text<&Settings::incNamespaceUri>>("IncNamespaceUri"),
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoId>, &ClsXmlDSigGen::put_Trimmed<&Settings::keyInfoId>>(
        "KeyInfoId"),
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoKeyName>,
             &ClsXmlDSigGen::put_Trimmed<&Settings::keyInfoKeyName>>("KeyInfoKeyName"),
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoType>, &ClsXmlDSigGen::put_Text<&Settings::keyInfoType>>(
        "KeyInfoType"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigId>, &ClsXmlDSigGen::put_Trimmed<&Settings::sigId>>("SigId"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigLocation>, &ClsXmlDSigGen::put_Text<&Settings::sigLocation>>(
        "SigLocation"),
    property<&ClsXmlDSigGen::get_SigLocationMod, &ClsXmlDSigGen::put_SigLocationMod>("SigLocationMod"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigNamespacePrefix>,
             &ClsXmlDSigGen::put_Text<&Settings::sigNamespacePrefix>>("SigNamespacePrefix"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigNamespaceUri>,
             &ClsXmlDSigGen::put_Text<&Settings::sigNamespaceUri>>("SigNamespaceUri"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigValueId>, &ClsXmlDSigGen::put_Trimmed<&Settings::sigValueId>>(
        "SigValueId"),
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoCanonAlg>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoCanonAlg>>("SignedInfoCanonAlg"),
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoDigestMethod>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoDigestMethod>>("SignedInfoDigestMethod"),
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoId>, &ClsXmlDSigGen::put_Text<&Settings::signedInfoId>>(
        "SignedInfoId"),
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoPrefixList>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoPrefixList>>("SignedInfoPrefixList"),
    property<&ClsXmlDSigGen::get_Text<&Settings::signingAlg>, &ClsXmlDSigGen::put_Text<&Settings::signingAlg>>(
        "SigningAlg"),
    uncommonOptions,
    property<&ClsXmlDSigGen::get_Text<&Settings::x509Type>, &ClsXmlDSigGen::put_Trimmed<&Settings::x509Type>>(
        "X509Type"),
    method<&ClsXmlDSigGen::AddEnvelopedRef>("AddEnvelopedRef"),
    method<&ClsXmlDSigGen::AddExternalBinaryRef>("AddExternalBinaryRef"),
    method<&ClsXmlDSigGen::AddExternalFileRef>("AddExternalFileRef"),
    method<&ClsXmlDSigGen::AddExternalTextRef>("AddExternalTextRef"),
    method<&ClsXmlDSigGen::AddExternalXmlRef>("AddExternalXmlRef"),
    // Puts content into the signature; AddObjectRef signs it. It is in all signatures that follow, so make a new
    // XmlDSigGen for each document with objects of its own. An object with the same id takes its place.
    method<&ClsXmlDSigGen::AddObject>("AddObject"),
    method<&ClsXmlDSigGen::AddObjectRef>("AddObjectRef"),
    method<&ClsXmlDSigGen::AddSameDocRef>("AddSameDocRef"),
    method<&ClsXmlDSigGen::AddSignatureNamespace>("AddSignatureNamespace"),
    method<&ClsXmlDSigGen::ConstructSignedInfo>("ConstructSignedInfo"),
    method<&ClsXmlDSigGen::CreateXmlDSig>("CreateXmlDSig"),
    method<&ClsXmlDSigGen::CreateXmlDSigSb>("CreateXmlDSigSb"),
    method<&ClsXmlDSigGen::SetHmacKey>("SetHmacKey"),
    method<&ClsXmlDSigGen::SetPrivateKey>("SetPrivateKey"),
    method<&ClsXmlDSigGen::SetRefIdAttr>("SetRefIdAttr"),
    method<&ClsXmlDSigGen::SetX509Cert>("SetX509Cert"),
};

extern constinit const ClassBinding xmlDSigGenBinding = classBinding<ClsXmlDSigGen>("XmlDSigGen", members);

}  // namespace quarvel
