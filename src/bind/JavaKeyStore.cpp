#include "pki/api/JavaKeyStore.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/Pem.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// A key store of Java (.jks, .jceks): private keys with their certificate chains, trusted certificates and secret keys,
// each under a name, its alias. LoadFile reads one; AddPrivateKey and AddTrustedCert, then ToFile make one. Indexes
// begin with 0. Java's newer key stores are PFX files: see Pfx.
static constexpr Member members[] = {
    property<&ClsJavaKeyStore::get_NumPrivateKeys>("NumPrivateKeys"),
    property<&ClsJavaKeyStore::get_NumSecretKeys>("NumSecretKeys"),
    property<&ClsJavaKeyStore::get_NumTrustedCerts>("NumTrustedCerts"),
    // True, as at first, takes private keys only with all issuers up to a root.
    property<&ClsJavaKeyStore::get_RequireCompleteChain, &ClsJavaKeyStore::put_RequireCompleteChain>(
        "RequireCompleteChain"),
    // False loads files without their password, when it is given as ''; then nobody knows whether they were changed.
    // True at first.
    property<&ClsJavaKeyStore::get_VerifyKeyedDigest, &ClsJavaKeyStore::put_VerifyKeyedDigest>("VerifyKeyedDigest"),
    // The alias is for the first private key; the others are called after their certificates, which also become trusted
    // ones. True also when there is no private key.
    method<&ClsJavaKeyStore::AddPfx>("AddPfx"),
    // The certificate needs its private key. The password protects this key alone; most Java programs want the same one
    // as for the file. Without an alias it is called after the certificate.
    method<&ClsJavaKeyStore::AddPrivateKey>("AddPrivateKey"),
    // The bytes, at least 4, in "base64", "hex" and so on; the algorithm as Java calls it: "AES". With secret keys the
    // file is a .jceks.
    method<&ClsJavaKeyStore::AddSecretKey>("AddSecretKey"),
    method<&ClsJavaKeyStore::AddTrustedCert>("AddTrustedCert"),
    // That of a private key. The file's own is the one that you save it with.
    method<&ClsJavaKeyStore::ChangePassword>("ChangePassword"),
    // That of a private key. With caseSensitive, the alias in lower case fits, too: Java writes it that way.
    method<&ClsJavaKeyStore::FindCertChain>("FindCertChain"),
    // The password is that of the key. For caseSensitive, see FindCertChain.
    method<&ClsJavaKeyStore::FindPrivateKey>("FindPrivateKey"),
    // For caseSensitive, see FindCertChain.
    method<&ClsJavaKeyStore::FindTrustedCert>("FindTrustedCert"),
    // That of a private key.
    method<&ClsJavaKeyStore::GetCertChain>("GetCertChain"),
    // The password is that of the key. null when it is wrong.
    method<&ClsJavaKeyStore::GetPrivateKey>("GetPrivateKey"),
    method<&ClsJavaKeyStore::GetPrivateKeyAlias>("GetPrivateKeyAlias"),
    // In "hex", "base64" and so on. null when the password is wrong.
    method<&ClsJavaKeyStore::GetSecretKey>("GetSecretKey"),
    method<&ClsJavaKeyStore::GetSecretKeyAlias>("GetSecretKeyAlias"),
    method<&ClsJavaKeyStore::GetTrustedCert>("GetTrustedCert"),
    method<&ClsJavaKeyStore::GetTrustedCertAlias>("GetTrustedCertAlias"),
    // As LoadFile.
    method<&ClsJavaKeyStore::LoadBd>("LoadBd"),
    // As LoadFile.
    method<&ClsJavaKeyStore::LoadBinary>("LoadBinary"),
    // As LoadFile, from a text in "base64", "hex" and so on.
    method<&ClsJavaKeyStore::LoadEncoded>("LoadEncoded"),
    // Replaces what is there. The password is that of the file; private keys have their own. When it is wrong, the
    // result is false, though the entries are there: somebody may have changed them.
    method<&ClsJavaKeyStore::LoadFile>("LoadFile"),
    // Replaces what is there by a set of JSON web keys: {"keys": […]}. Private keys need their certificates ("x5c").
    // The password will protect the keys here.
    method<&ClsJavaKeyStore::LoadJwkSet>("LoadJwkSet"),
    // entryType 1: a trusted certificate. 2: a private key. Secret keys stay.
    method<&ClsJavaKeyStore::RemoveEntry>("RemoveEntry"),
    // entryType 1: that of a trusted certificate. 2: that of a private key.
    method<&ClsJavaKeyStore::SetAlias>("SetAlias"),
    // The password shows changes of the file. It encrypts nothing: keys keep their own passwords, and certificates can
    // be read by anybody.
    method<&ClsJavaKeyStore::ToBinary>("ToBinary"),
    // As ToBinary, in "base64", "hex" and so on.
    method<&ClsJavaKeyStore::ToEncodedString>("ToEncodedString"),
    // As ToBinary. Replaces a file that is there.
    method<&ClsJavaKeyStore::ToFile>("ToFile"),
    // Adds the private and secret keys that the password opens to the text. They are not encrypted there. False when it
    // opens none.
    method<&ClsJavaKeyStore::ToJwkSet>("ToJwkSet"),
    // With the private keys that the password opens. null when it opens none.
    method<&ClsJavaKeyStore::ToPem>("ToPem"),
    // With the private keys that the password opens. null when it opens none.
    method<&ClsJavaKeyStore::ToPfx>("ToPfx"),
    // Issuers for AddPrivateKey and AddPfx: see RequireCompleteChain.
    method<&ClsJavaKeyStore::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding javaKeyStoreBinding = classBinding<ClsJavaKeyStore>("JavaKeyStore", members);

}  // namespace quarvel
