#include "xmldsig/api/XmlDSigGen.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

using Settings = ClsXmlDSigGen::Settings;

// Makes XML signatures: SigLocation, AddSameDocRef for what to sign, SetX509Cert or SetPrivateKey, then CreateXmlDSig.
// References and objects stay for the next document: make a new XmlDSigGen where they differ.
static constexpr Member members[] = {
    // Words, separated by commas, for receivers with wishes of their own, such as "IndentedSignature" or
    // "LocalSigningTime": docs/options.md has them.
    property<&ClsXmlDSigGen::get_Text<&Settings::behaviors>, &ClsXmlDSigGen::put_Text<&Settings::behaviors>>(
        "Behaviors"),
    // What stands in KeyInfo for KeyInfoType "Custom".
    property<&ClsXmlDSigGen::get_Text<&Settings::customKeyInfoXml>, &ClsXmlDSigGen::put_CustomKeyInfoXml>(
        "CustomKeyInfoXml"),
    // Of the element that lists the prefixes to keep; "ec" at first.
    property<&ClsXmlDSigGen::get_Text<&Settings::incNamespacePrefix>,
             &ClsXmlDSigGen::put_Text<&Settings::incNamespacePrefix>>("IncNamespacePrefix"),
    property<&ClsXmlDSigGen::get_Text<&Settings::incNamespaceUri>,
             &ClsXmlDSigGen::put_Text<&Settings::incNamespaceUri>>("IncNamespaceUri"),
    // An Id for KeyInfo, so that AddSameDocRef can sign it, too.
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoId>, &ClsXmlDSigGen::put_Trimmed<&Settings::keyInfoId>>(
        "KeyInfoId"),
    // For KeyInfoType "KeyName".
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoKeyName>,
             &ClsXmlDSigGen::put_Trimmed<&Settings::keyInfoKeyName>>("KeyInfoKeyName"),
    // How the signature tells its key: "KeyValue", as at first, "X509Data" (the certificate), "X509Data+KeyValue",
    // "KeyName", "Custom" or "None". "KeyValue" fails for a key that stays on a card or a token.
    property<&ClsXmlDSigGen::get_Text<&Settings::keyInfoType>, &ClsXmlDSigGen::put_Text<&Settings::keyInfoType>>(
        "KeyInfoType"),
    // The Id of the signature. Empty: none.
    property<&ClsXmlDSigGen::get_Text<&Settings::sigId>, &ClsXmlDSigGen::put_Trimmed<&Settings::sigId>>("SigId"),
    // The element in which the signature is to stand, by its path from the root, prefixes included:
    // "order|ext:signatures". Has to be set unless the document is empty.
    property<&ClsXmlDSigGen::get_Text<&Settings::sigLocation>, &ClsXmlDSigGen::put_Text<&Settings::sigLocation>>(
        "SigLocation"),
    // 0, as at first: the signature is the last child of that element. 1: it stands behind it. 2: before it.
    property<&ClsXmlDSigGen::get_SigLocationMod, &ClsXmlDSigGen::put_SigLocationMod>("SigLocationMod"),
    // "ds" at first. Empty: none.
    property<&ClsXmlDSigGen::get_Text<&Settings::sigNamespacePrefix>,
             &ClsXmlDSigGen::put_Text<&Settings::sigNamespacePrefix>>("SigNamespacePrefix"),
    property<&ClsXmlDSigGen::get_Text<&Settings::sigNamespaceUri>,
             &ClsXmlDSigGen::put_Text<&Settings::sigNamespaceUri>>("SigNamespaceUri"),
    // An Id for the element with the signature's value. Empty: none.
    property<&ClsXmlDSigGen::get_Text<&Settings::sigValueId>, &ClsXmlDSigGen::put_Trimmed<&Settings::sigValueId>>(
        "SigValueId"),
    // "EXCL_C14N", as at first, "C14N" or "C14N_11"; "_WithComments" may follow.
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoCanonAlg>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoCanonAlg>>("SignedInfoCanonAlg"),
    // The digest that is signed: "sha256", as at first, "sha384", "sha512" or "sha1".
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoDigestMethod>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoDigestMethod>>("SignedInfoDigestMethod"),
    // An Id for SignedInfo. Empty: none.
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoId>, &ClsXmlDSigGen::put_Text<&Settings::signedInfoId>>(
        "SignedInfoId"),
    // Namespace prefixes, separated by blanks, that "EXCL_C14N" is to keep.
    property<&ClsXmlDSigGen::get_Text<&Settings::signedInfoPrefixList>,
             &ClsXmlDSigGen::put_Text<&Settings::signedInfoPrefixList>>("SignedInfoPrefixList"),
    // For RSA keys: "PKCS1-v1_5", as at first, or "RSASSA-PSS".
    property<&ClsXmlDSigGen::get_Text<&Settings::signingAlg>, &ClsXmlDSigGen::put_Text<&Settings::signingAlg>>(
        "SigningAlg"),
    uncommonOptions,
    // What KeyInfoType "X509Data" shows, one or more of "Certificate", as at first, "CertChain", "IssuerSerial",
    // "SubjectName" and "SKI".
    property<&ClsXmlDSigGen::get_Text<&Settings::x509Type>, &ClsXmlDSigGen::put_Trimmed<&Settings::x509Type>>(
        "X509Type"),
    // Puts content into the signature under this Id, and signs it.
    method<&ClsXmlDSigGen::AddEnvelopedRef>("AddEnvelopedRef"),
    // Signs data that are not in the document. The receiver has to have them, and finds them by the uri.
    method<&ClsXmlDSigGen::AddExternalBinaryRef>("AddExternalBinaryRef"),
    // As AddExternalBinaryRef. The file is read when the signature is made.
    method<&ClsXmlDSigGen::AddExternalFileRef>("AddExternalFileRef"),
    // As AddExternalBinaryRef, of a text in this charset.
    method<&ClsXmlDSigGen::AddExternalTextRef>("AddExternalTextRef"),
    // As AddExternalBinaryRef, of a document in its canonical form.
    method<&ClsXmlDSigGen::AddExternalXmlRef>("AddExternalXmlRef"),
    // Puts content into the signature; AddObjectRef signs it. It is in all signatures that follow, so make a new
    // XmlDSigGen for each document with objects of its own. An object with the same id takes its place.
    method<&ClsXmlDSigGen::AddObject>("AddObject"),
    // Signs what AddObject has put into the signature. The rest is as with AddSameDocRef.
    method<&ClsXmlDSigGen::AddObjectRef>("AddObjectRef"),
    // Signs the element whose Id is this one, and '' the whole document. digestMethod: "sha256" and its like.
    // canonMethod: "EXCL_C14N", "C14N" or "C14N_11". prefixList, which may be '': namespace prefixes, separated by
    // blanks, that "EXCL_C14N" is to keep. refType, a URI, is '' mostly.
    method<&ClsXmlDSigGen::AddSameDocRef>("AddSameDocRef"),
    // A namespace that the signature declares, for what AddObject puts into it.
    method<&ClsXmlDSigGen::AddSignatureNamespace>("AddSignatureNamespace"),
    // What would be signed, for a signature that is made elsewhere. Nothing is signed.
    method<&ClsXmlDSigGen::ConstructSignedInfo>("ConstructSignedInfo"),
    // The document with the signature in it. It has to stay as it is, to the last blank. An empty document gives the
    // signature alone.
    method<&ClsXmlDSigGen::CreateXmlDSig>("CreateXmlDSig"),
    // As CreateXmlDSig. Replaces the text by the signed one.
    method<&ClsXmlDSigGen::CreateXmlDSigSb>("CreateXmlDSigSb"),
    // Signs by a secret that the receiver has, too. The key is a text in this encoding: "base64", "hex", "ascii".
    method<&ClsXmlDSigGen::SetHmacKey>("SetHmacKey"),
    // With a certificate from SetX509Cert, the two have to belong together.
    method<&ClsXmlDSigGen::SetPrivateKey>("SetPrivateKey"),
    // Gives an Id to the reference that was added with this uri or Id.
    method<&ClsXmlDSigGen::SetRefIdAttr>("SetRefIdAttr"),
    // The certificate that KeyInfo shows. With usePrivateKey its key signs, too, also one on a card or a token.
    method<&ClsXmlDSigGen::SetX509Cert>("SetX509Cert"),
};

extern constinit const ClassBinding xmlDSigGenBinding = classBinding<ClsXmlDSigGen>("XmlDSigGen", members);

}  // namespace quarvel
