#include "tokens/api/ScMinidriver.h"

#include "api/BinData.h"
#include "api/StringTable.h"
#include "bind/base.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// A smart card through its minidriver, a library of the card's maker: files, certificates, keys, PINs and signatures.
// Most cards of this system have none; Pkcs11 reaches those.
static constexpr Member members[] = {
    // What the card answered to its reset, in hexadecimal. Empty without a context.
    property<&ClsScMinidriver::get_Atr>("Atr"),
    // As the system knows this kind of card. Empty without a context.
    property<&ClsScMinidriver::get_CardName>("CardName"),
    // -1 where the card does not say it.
    property<&ClsScMinidriver::get_MaxContainers>("MaxContainers"),
    // For SignData with RSA keys: the digest that is signed, "SHA256" at first. With "none" and the scheme
    // "PKCS", 35 or 36 bytes are signed as they are.
    property<&ClsScMinidriver::get_RsaPaddingHash, &ClsScMinidriver::put_RsaPaddingHash>("RsaPaddingHash"),
    // For SignData with RSA keys: "PSS", which it is at first, "PKCS", or "none" for data that are padded already.
    property<&ClsScMinidriver::get_RsaPaddingScheme, &ClsScMinidriver::put_RsaPaddingScheme>("RsaPaddingScheme"),
    uncommonOptions,
    // Connects to the card in that reader, of which SCard.ListReaders has the name, and loads its minidriver. Comes
    // before all else. VerboseLogging stays on afterwards.
    method<&ClsScMinidriver::AcquireContext>("AcquireContext"),
    // An empty dirName is the root.
    method<&ClsScMinidriver::CardDeleteFile>("CardDeleteFile"),
    // Takes this certificate off the card, and its key only when asked to. True also when the card does not have it.
    method<&ClsScMinidriver::DeleteCert>("DeleteCert"),
    // Lets the card go. Certificates that came from it sign no more.
    method<&ClsScMinidriver::DeleteContext>("DeleteContext"),
    // The keys are lost. GetCspContainerMap shows the container until its certificate is deleted, too.
    method<&ClsScMinidriver::DeleteKeyContainer>("DeleteKeyContainer"),
    // The names replace what the table had. An empty dirName is the root.
    method<&ClsScMinidriver::EnumFiles>("EnumFiles"),
    // The first certificate with that "SubjectCN", "SubjectDN" (values alone), "SubjectDN_withTags", "Serial"
    // (hexadecimal), or "IssuerCN" (the serial number, ":" and the issuer's name). It signs on the card.
    method<&ClsScMinidriver::FindCert>("FindCert"),
    // Replaces what the container has, 0 to 255. keySpec is "sig" for signatures or "kex" for the exchange of keys,
    // keyType "rsa" or "ecc" with 256, 384 or 521 bits. pinId is as for PinAuthenticate.
    method<&ClsScMinidriver::GenerateKey>("GenerateKey"),
    // What the card tells of its room, keys, PINs and algorithms. What it does not support is left out.
    method<&ClsScMinidriver::GetCardProperties>("GetCardProperties"),
    // By the number of its container, or the first one for -1. keySpec "sig" or "kex" asks for that key's certificate;
    // any other text takes either. The certificate signs on the card, with its SmartCardPin where nobody has given the
    // PIN before.
    method<&ClsScMinidriver::GetCert>("GetCert"),
    // The public keys. A key that the container lacks leaves its object empty.
    method<&ClsScMinidriver::GetContainerKeys>("GetContainerKeys"),
    // The containers with their keys' sizes and certificates.
    method<&ClsScMinidriver::GetCspContainerMap>("GetCspContainerMap"),
    // Puts the certificate and its private key on the card. keySpec and pinId are as for GenerateKey. UncommonOptions:
    // "MakeDefaultContainer", "GenNewContainerGuid", and "NoCmapfileCaching" for cards that list their containers
    // themselves.
    method<&ClsScMinidriver::ImportCert>("ImportCert"),
    // An RSA key, or one on the curves P-256, P-384 or P-521. The rest is as for GenerateKey.
    method<&ClsScMinidriver::ImportKey>("ImportKey"),
    // One text for each certificate, the part that certPart names: see FindCert.
    method<&ClsScMinidriver::ListCerts>("ListCerts"),
    // 0 for the right PIN. After a wrong one, the number of attempts that are left, or -3 where that is 0 or unknown.
    // -1: the PIN is blocked; -2: the card was not asked, or failed. pinId is "user", "admin", or "3" to "7", which
    // GetCardProperties calls "role3" to "role7".
    method<&ClsScMinidriver::PinAuthenticate>("PinAuthenticate", succeedsUnlessNegative),
    // As PinAuthenticate, with the bytes of the PIN in hexadecimal.
    method<&ClsScMinidriver::PinAuthenticateHex>("PinAuthenticateHex", succeedsUnlessNegative),
    // The result is that of PinAuthenticate.
    method<&ClsScMinidriver::PinChange>("PinChange", succeedsUnlessNegative),
    // The card asks for the PIN again.
    method<&ClsScMinidriver::PinDeauthenticate>("PinDeauthenticate"),
    // The bytes replace what content had. An empty dirName is the root.
    method<&ClsScMinidriver::ReadFile>("ReadFile"),
    // keySpec "sig" or "kex" chooses the key; where the container has only the other one, that signs. hashAlg is the
    // digest to make of the data first; with "none", the data are a digest. The signature replaces what the object had;
    // that of an EC key is r and s.
    method<&ClsScMinidriver::SignData>("SignData"),
    // Makes the file where the card does not have it. An empty dirName is the root.
    method<&ClsScMinidriver::WriteFile>("WriteFile"),
};

extern constinit const ClassBinding scMinidriverBinding = classBinding<ClsScMinidriver>("ScMinidriver", members);

}  // namespace quarvel
