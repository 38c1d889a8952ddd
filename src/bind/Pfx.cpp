#include "pki/api/Pfx.h"

#include "bind/base.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// A PFX file (.pfx, .p12): private keys with their certificates, under one password. LoadPfxFile reads one; AddCert or
// LoadPem, then ToFile make one.
static constexpr Member members[] = {
    // How the next file is encrypted. "pbes2": as Pbes2CryptAlg and Pbes2HmacAlg say. Anything else, as at first, means
    // triple DES, which is weak, but old programs read nothing else. A file that is loaded sets all three.
    property<&ClsPfx::get_AlgorithmId, &ClsPfx::put_AlgorithmId>("AlgorithmId"),
    property<&ClsPfx::get_NumCerts>("NumCerts"),
    property<&ClsPfx::get_NumPrivateKeys>("NumPrivateKeys"),
    // "aes256-cbc", as at first, "aes192-cbc", "aes128-cbc" or "des-ede3-cbc". Counts when AlgorithmId is "pbes2".
    property<&ClsPfx::get_Pbes2CryptAlg, &ClsPfx::put_Pbes2CryptAlg>("Pbes2CryptAlg"),
    // "hmacWithSha256", as at first, "hmacWithSha384", "hmacWithSha512" or "hmacWithSha1". Counts when AlgorithmId is
    // "pbes2".
    property<&ClsPfx::get_Pbes2HmacAlg, &ClsPfx::put_Pbes2HmacAlg>("Pbes2HmacAlg"),
    uncommonOptions,
    // The certificate needs its private key: see Cert.SetPrivateKey. includeChain adds the issuers that
    // Cert.GetCertChain finds. From texts, LoadPem does all at once.
    method<&ClsPfx::AddCert>("AddCert"),
    // The key's own certificate is the first in the chain. False when they don't belong together.
    method<&ClsPfx::AddPrivateKey>("AddPrivateKey"),
    // By what GetSafeBagAttr gives for "localKeyId", with the encoding "decimal".
    method<&ClsPfx::FindCertByLocalKeyId>("FindCertByLocalKeyId"),
    // The first index is 0.
    method<&ClsPfx::GetCert>("GetCert"),
    // The first index is 0.
    method<&ClsPfx::GetPrivateKey>("GetPrivateKey"),
    // What the file says beside a key or certificate: "friendlyName", "storageProvider" or "localKeyId", which is the
    // same for a key and its certificate. The first index is 0.
    method<&ClsPfx::GetSafeBagAttr>("GetSafeBagAttr"),
    // Gives the private keys to the system's storage provider (see KeyContainer), and the certificates to stores of the
    // current user, of which CreateCS opens "MY". An empty store name, or "NONE", leaves those certificates out. Nobody
    // trusts a certificate because it is in a store, whatever its name. machineKeyset always fails.
    method<&ClsPfx::ImportToWindows>("ImportToWindows"),
    // What the last load found in the file, piece by piece.
    method<&ClsPfx::LastJsonData>("LastJsonData"),
    // The text itself, not the path of a file: private keys, at least one, with certificates in any order. The password
    // is for encrypted keys. Replaces what is there.
    method<&ClsPfx::LoadPem>("LoadPem"),
    // Replaces what is there. For a file with two passwords, give both in JSON: {"integrity": "…", "privKeys": "…"}.
    method<&ClsPfx::LoadPfxBytes>("LoadPfxBytes"),
    // As LoadPfxBytes, from a text in "base64", "hex" and so on.
    method<&ClsPfx::LoadPfxEncoded>("LoadPfxEncoded"),
    // As LoadPfxBytes.
    method<&ClsPfx::LoadPfxFile>("LoadPfxFile"),
    // Changes what GetSafeBagAttr gives, or the "enhancedKeyUsage", as in "clientAuth,emailProtection". Of that, names
    // that are not known here are left out: "serverAuth" has to be "1.3.6.1.5.5.7.3.1". The encoding is that of a
    // "localKeyId", such as "hex"; else it is not used.
    method<&ClsPfx::SetSafeBagAttr>("SetSafeBagAttr"),
    // Empty when it failed, as without any certificate. See AlgorithmId.
    method<&ClsPfx::ToBinary>("ToBinary"),
    // As ToBinary, in "base64", "hex" and so on.
    method<&ClsPfx::ToEncodedString>("ToEncodedString"),
    // Replaces a file that is there. Other users can't read the new one. See AlgorithmId.
    method<&ClsPfx::ToFile>("ToFile"),
    // Under the alias is the first key; the others are called after their certificates. The password protects the keys.
    // null when issuers are missing: JavaKeyStore.AddPfx can do without.
    method<&ClsPfx::ToJavaKeyStore>("ToJavaKeyStore"),
    // Keys, then certificates. The keys are not encrypted: see ToPemEx.
    method<&ClsPfx::ToPem>("ToPem"),
    // encryptAlg encrypts the keys: "aes256", "aes192", "aes128", or "3des" for any other name. When it is empty they
    // are not encrypted, whatever the password. extendedAttrs puts names and the like in front of each; noCaCerts
    // leaves one certificate, that of the key.
    method<&ClsPfx::ToPemEx>("ToPemEx"),
    // Issuers for the chains of the certificates that GetCert gives, and for ToJavaKeyStore. AddCert doesn't look
    // there.
    method<&ClsPfx::UseCertVault>("UseCertVault"),
};

extern constinit const ClassBinding pfxBinding = classBinding<ClsPfx>("Pfx", members);

}  // namespace quarvel
