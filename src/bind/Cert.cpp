#include "pki/api/Cert.h"

#include "bind/base.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// A certificate, with its private key where that is known: LoadPem, LoadPfxFile or LoadFromSmartcard, then give it to
// the object that signs, decrypts or connects. Where it says nothing, a property is empty.
static constexpr Member members[] = {
    // The common name (CN) of the authority that issued it.
    property<&ClsCert::get_IssuerCN>("IssuerCN"),
    // Always false: nobody is asked. Http.OcspCheck asks about a server's certificate.
    property<&ClsCert::get_Revoked>("Revoked"),
    // SerialNumber as a decimal number.
    property<&ClsCert::get_SerialDecimal>("SerialDecimal"),
    // Hexadecimal, in upper case. Zeros in front belong to it: "00B0".
    property<&ClsCert::get_SerialNumber>("SerialNumber"),
    // Has no effect: no dialog asks for a PIN.
    property<&ClsCert::get_SmartCardNoDialog, &ClsCert::put_SmartCardNoDialog>("SmartCardNoDialog"),
    // For a key on a card or token. Set it before LoadFromSmartcard. A certificate that has it logs in by itself when
    // it signs. Keys with PINs of their own: see Pkcs11.Login.
    property<&ClsCert::get_SmartCardPin, &ClsCert::put_SmartCardPin>("SmartCardPin"),
    // The common name (CN) of the holder. Servers have their other host names elsewhere.
    property<&ClsCert::get_SubjectCN>("SubjectCN"),
    // The holder's whole name, as in "C=DE, O=Example, CN=Ann".
    property<&ClsCert::get_SubjectDN>("SubjectDN"),
    // The holder's mail address.
    property<&ClsCert::get_SubjectE>("SubjectE"),
    // What other certificates call the holder's key, in base64.
    property<&ClsCert::get_SubjectKeyId>("SubjectKeyId"),
    uncommonOptions,
    // 1: SmartCardPin is right. 0: it is wrong, which uses up one of the card's few attempts. -1: nobody knows, such as
    // while somebody is logged in.
    method<&ClsCert::CheckSmartCardPin>("CheckSmartCardPin", succeedsUnlessNegative),
    // The bytes of a .cer file, without the private key. Empty when no certificate is loaded.
    method<&ClsCert::ExportCertDer>("ExportCertDer"),
    // null when the key is not known, or has to stay where it is, as on a card.
    method<&ClsCert::ExportPrivateKey>("ExportPrivateKey"),
    method<&ClsCert::ExportPublicKey>("ExportPublicKey"),
    // The certificate with its issuers, as far as they are known: from the text or file that was loaded, from
    // UseCertVault, TrustedRoots and the system.
    method<&ClsCert::GetCertChain>("GetCertChain"),
    // Base64 in lines, as in a PEM file, but without "-----BEGIN CERTIFICATE-----". LoadPem reads that, too. The
    // UncommonOptions "Base64CertNoCRLF" has it in one line.
    method<&ClsCert::GetEncoded>("GetEncoded"),
    // Whether a provider of the system keeps its private key. Only certificates of the current user's store know that.
    method<&ClsCert::HasKeyContainer>("HasKeyContainer"),
    // True also for a key that stays on its card or token.
    method<&ClsCert::HasPrivateKey>("HasPrivateKey"),
    // The bytes of a .cer, .crt, .pem or .p7b file. Of several certificates, see LoadPem.
    method<&ClsCert::LoadBinary>("LoadBinary"),
    // Takes the certificate with a private key from a card. '' means the first card in a reader; else it is the path of
    // a PKCS#11 module, as Pkcs11.Discover tells it. Most cards hide their keys unless SmartCardPin is set.
    method<&ClsCert::LoadFromSmartcard>("LoadFromSmartcard"),
    // The text itself, not the path of a file. Of several certificates the first one counts, and GetCertChain knows the
    // others. A private key in the text comes along, unless it is encrypted.
    method<&ClsCert::LoadPem>("LoadPem"),
    // The certificate that has a private key there. GetCertChain knows the others.
    method<&ClsCert::LoadPfxData>("LoadPfxData"),
    // As LoadPfxData.
    method<&ClsCert::LoadPfxFile>("LoadPfxFile"),
    // False when the key belongs to another certificate.
    method<&ClsCert::SetPrivateKey>("SetPrivateKey"),
    // The bytes of a PFX file with the private key, which has to be known; empty when it failed. With includeChain,
    // also what GetCertChain finds. It is encrypted by triple DES: Pfx knows better.
    method<&ClsCert::ToPfx>("ToPfx"),
    // Takes the private key and the issuers from a vault. Load the certificate before.
    method<&ClsCert::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding certBinding = classBinding<ClsCert>("Cert", members, withTaskResult);

}  // namespace quarvel
