#include "xmldsig/api/XmlDSig.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"
#include "pki/api/PublicKey.h"
#include "pki/api/XmlCertVault.h"
#include "xml/api/Xml.h"

namespace quarvel {

// Checks XML signatures: LoadSignature with the signed document, then VerifySignature(true), GetCerts for who signed,
// and ReferenceUri for what. XmlDSigGen makes them.
static constexpr Member members[] = {
    // Folders, separated by ";", in which to look for files that a signature refers to.
    property<&ClsXmlDSig::get_ExternalRefDirs, &ClsXmlDSig::put_ExternalRefDirs>("ExternalRefDirs"),
    // True lets VerifySignature pass references to the outside whose data are not to be had. What they name is then
    // unchecked. False at first.
    property<&ClsXmlDSig::get_IgnoreExternalRefs, &ClsXmlDSig::put_IgnoreExternalRefs>("IgnoreExternalRefs"),
    // How many parts the selected signature covers.
    property<&ClsXmlDSig::get_NumReferences>("NumReferences"),
    // 0, too, for a document without any, which LoadSignature takes with true.
    property<&ClsXmlDSig::get_NumSignatures>("NumSignatures"),
    // Why the last reference failed. 0: it did not. 1: what it covers was changed. 2: its data outside of the document
    // are missing. 3: there is no such reference. 4: there is no signature. 5: what it covers could not be brought into
    // its canonical form. 99: it was not checked.
    property<&ClsXmlDSig::get_RefFailReason>("RefFailReason"),
    // Which signature all else is about; the first is 0, as after each load.
    property<&ClsXmlDSig::get_Selector, &ClsXmlDSig::put_Selector>("Selector"),
    // As CanonicalizeXml, of the element whose Id is fragmentId. prefixList: namespace prefixes, separated by blanks,
    // that "EXCL_C14N" is to keep.
    method<&ClsXmlDSig::CanonicalizeFragment>("CanonicalizeFragment"),
    // The form of any document in which signatures see it. The version is "C14N" or "EXCL_C14N".
    method<&ClsXmlDSig::CanonicalizeXml>("CanonicalizeXml"),
    // In base64. The first is that of who signed, where the signature is valid.
    method<&ClsXmlDSig::GetCerts>("GetCerts"),
    // What the signature says of its key, or null.
    method<&ClsXmlDSig::GetKeyInfo>("GetKeyInfo"),
    // The one that the signature is valid with, else the first that the document brings along.
    method<&ClsXmlDSig::GetPublicKey>("GetPublicKey"),
    // Whether it covers something outside of the document. The first is 0.
    method<&ClsXmlDSig::IsReferenceExternal>("IsReferenceExternal"),
    // Takes any document with signatures in it, and is true without one: look at NumSignatures. Keys that were set
    // stay, but not what was given for the references of another document.
    method<&ClsXmlDSig::LoadSignature>("LoadSignature"),
    // As LoadSignature, in the charset that the document names. Read these bytes by Xml.LoadBd then, and by LoadXml
    // only what LoadSignature took: one file can have different elements as a text and as bytes.
    method<&ClsXmlDSig::LoadSignatureBd>("LoadSignatureBd"),
    // As LoadSignature.
    method<&ClsXmlDSig::LoadSignatureSb>("LoadSignatureSb"),
    // What the reference covers; the first is 0. '' is the whole document, "#x" the element whose Id is x, both but for
    // the signatures in it, and any other something outside. null: there is no such reference.
    method<&ClsXmlDSig::ReferenceUri>("ReferenceUri"),
    // For signatures by a shared secret. The key is a text in this encoding: "base64", "hex", "ascii". No key of the
    // document counts then.
    method<&ClsXmlDSig::SetHmacKey>("SetHmacKey"),
    // Only this key counts for the selected signature, and none that the document brings along.
    method<&ClsXmlDSig::SetPublicKey>("SetPublicKey"),
    // What a reference to something outside of the document covers. It counts for this document, or for the first one
    // when there is none yet.
    method<&ClsXmlDSig::SetRefDataBd>("SetRefDataBd"),
    // As SetRefDataBd.
    method<&ClsXmlDSig::SetRefDataFile>("SetRefDataFile"),
    // As SetRefDataBd, of a text in this charset.
    method<&ClsXmlDSig::SetRefDataSb>("SetRefDataSb"),
    // Certificates to look in, for signatures that only name theirs.
    method<&ClsXmlDSig::UseCertVault>("UseCertVault"),
    // One reference alone; the first is 0. True says that what it covers is as it was, and nothing of who signed it.
    // RefFailReason has the reason for false.
    method<&ClsXmlDSig::VerifyReferenceDigest>("VerifyReferenceDigest"),
    // Valid is not enough: read only what is signed, as ReferenceUri tells. '' is the whole document but for its
    // signatures. Anybody can put elements into these, so read by paths, as GetChildContent does, not what a search
    // such as TagContent finds. "#x", as in SAML, is one element, beside which anybody can put others: begin at the one
    // that Xml.SearchForAttribute(null, '*', 'ID', 'x') gives, not at the root. Who signed, GetCerts tells, and anybody
    // can make a certificate: load the first by Cert.LoadPem and ask GetCertChain().IsRootTrusted(), or give the key
    // that you expect to SetPublicKey before. With verifyReferenceDigests false, the contents may have been changed.
    // Where a DTD gives attributes or text to what is signed, no signature is valid.
    method<&ClsXmlDSig::VerifySignature>("VerifySignature"),
};

extern constinit const ClassBinding xmlDSigBinding = classBinding<ClsXmlDSig>("XmlDSig", members);

}  // namespace quarvel
