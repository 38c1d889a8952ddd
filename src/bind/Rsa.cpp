#include "crypto/api/Rsa.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// Encryption and signatures by RSA keys: ImportPrivateKey or ImportPublicKey, then SignStringENC, VerifyStringENC,
// EncryptStringENC or DecryptStringENC. Names that end in "ENC" give and take bytes as text in EncodingMode.
static constexpr Member members[] = {
    // In which texts are signed and encrypted.
    property<&ClsRsa::get_Charset, &ClsRsa::put_Charset>("Charset"),
    // "base64" at first, "hex" and so on: see BinData.GetEncoded.
    property<&ClsRsa::get_EncodingMode, &ClsRsa::put_EncodingMode>("EncodingMode"),
    // True turns the bytes of signatures round, as some Windows programs want it. In encrypted data it turns each four
    // bytes, which no other program undoes.
    property<&ClsRsa::get_LittleEndian, &ClsRsa::put_LittleEndian>("LittleEndian"),
    // True leaves the padding at decrypted data.
    property<&ClsRsa::get_NoUnpad, &ClsRsa::put_NoUnpad>("NoUnpad"),
    // Size of the key. 0: there is none.
    property<&ClsRsa::get_NumBits>("NumBits"),
    // For encryption with OaepPadding: "sha1" at first, as any unknown name.
    property<&ClsRsa::get_OaepHash, &ClsRsa::put_OaepHash>("OaepHash"),
    // For OaepPadding: "sha1" at first, as any unknown name.
    property<&ClsRsa::get_OaepMgfHash, &ClsRsa::put_OaepMgfHash>("OaepMgfHash"),
    // True takes the newer kinds of padding: OAEP for encryption, PSS for signatures. False at first. Decryption needs
    // the same as encryption; signatures of both kinds are checked.
    property<&ClsRsa::get_OaepPadding, &ClsRsa::put_OaepPadding>("OaepPadding"),
    // Bytes of salt in PSS signatures. -1, as at first: as many as the digest has.
    property<&ClsRsa::get_PssSaltLen, &ClsRsa::put_PssSaltLen>("PssSaltLen"),
    // The data become what was decrypted.
    method<&ClsRsa::DecryptBd>("DecryptBd"),
    // usePrivateKey is true for what the public key has encrypted, as usual.
    method<&ClsRsa::DecryptBytes>("DecryptBytes"),
    // See DecryptBytes.
    method<&ClsRsa::DecryptBytesENC>("DecryptBytesENC"),
    // See DecryptBytes.
    method<&ClsRsa::DecryptString>("DecryptString"),
    // See DecryptBytes.
    method<&ClsRsa::DecryptStringENC>("DecryptStringENC"),
    // The data become what was encrypted.
    method<&ClsRsa::EncryptBd>("EncryptBd"),
    // usePrivateKey is false as usual: then only the holder of the private key can decrypt. Long data are encrypted in
    // many blocks, slowly, which few programs read: encrypt those by Vedor2, and its key by this.
    method<&ClsRsa::EncryptBytes>("EncryptBytes"),
    // See EncryptBytes.
    method<&ClsRsa::EncryptBytesENC>("EncryptBytesENC"),
    // See EncryptBytes.
    method<&ClsRsa::EncryptString>("EncryptString"),
    // See EncryptBytes.
    method<&ClsRsa::EncryptStringENC>("EncryptStringENC"),
    // As XML. ExportPrivateKeyObj().GetPem() gives PEM.
    method<&ClsRsa::ExportPrivateKey>("ExportPrivateKey"),
    method<&ClsRsa::ExportPrivateKeyObj>("ExportPrivateKeyObj"),
    // As XML. ExportPublicKeyObj().GetPem() gives PEM.
    method<&ClsRsa::ExportPublicKey>("ExportPublicKey"),
    method<&ClsRsa::ExportPublicKeyObj>("ExportPublicKeyObj"),
    // 2048 bits or more, please. Takes up to some seconds.
    method<&ClsRsa::GenerateKey>("GenerateKey"),
    // A text in PEM or XML, not a path. When it fails, as with a key of another kind, the object goes on with the key
    // that it had.
    method<&ClsRsa::ImportPrivateKey>("ImportPrivateKey"),
    method<&ClsRsa::ImportPrivateKeyObj>("ImportPrivateKeyObj"),
    // A text in PEM or XML, not a path. Of a private key only the public half is taken. When it fails, see
    // ImportPrivateKey: ask for the result, or the next message is encrypted for the last receiver.
    method<&ClsRsa::ImportPublicKey>("ImportPublicKey"),
    method<&ClsRsa::ImportPublicKeyObj>("ImportPublicKeyObj"),
    // The data become the signature with them in it.
    method<&ClsRsa::OpenSslSignBd>("OpenSslSignBd"),
    // A signature with the data in it, which have to be shorter than the key, as "openssl rsautl -sign" makes them. For
    // others there is SignBytes.
    method<&ClsRsa::OpenSslSignBytes>("OpenSslSignBytes"),
    method<&ClsRsa::OpenSslSignBytesENC>("OpenSslSignBytesENC"),
    method<&ClsRsa::OpenSslSignString>("OpenSslSignString"),
    method<&ClsRsa::OpenSslSignStringENC>("OpenSslSignStringENC"),
    // The signature becomes the data that were signed.
    method<&ClsRsa::OpenSslVerifyBd>("OpenSslVerifyBd"),
    // Gives the data that were signed; nothing when the signature doesn't hold.
    method<&ClsRsa::OpenSslVerifyBytes>("OpenSslVerifyBytes"),
    method<&ClsRsa::OpenSslVerifyBytesENC>("OpenSslVerifyBytesENC"),
    // Null when the signature doesn't hold.
    method<&ClsRsa::OpenSslVerifyString>("OpenSslVerifyString"),
    // Null when the signature doesn't hold.
    method<&ClsRsa::OpenSslVerifyStringENC>("OpenSslVerifyStringENC"),
    // Takes the public key of a certificate, or its private one with usePrivateKey: false when it has none.
    method<&ClsRsa::SetX509Cert>("SetX509Cert"),
    // The signature takes the place of what its object has.
    method<&ClsRsa::SignBd>("SignBd"),
    // hashName is "sha256", "sha384" or "sha512"; '' means "sha1". With a name that nobody knows nothing is signed.
    method<&ClsRsa::SignBytes>("SignBytes"),
    // See SignBytes.
    method<&ClsRsa::SignBytesENC>("SignBytesENC"),
    // Signs a digest that you have made. It must have the length of its algorithm's.
    method<&ClsRsa::SignHash>("SignHash"),
    // The digest in EncodingMode, which is base64 at first.
    method<&ClsRsa::SignHashENC>("SignHashENC"),
    // See SignBytes.
    method<&ClsRsa::SignString>("SignString"),
    // See SignBytes.
    method<&ClsRsa::SignStringENC>("SignStringENC"),
    // Reads the key in an .snk file of .NET, for ImportPrivateKey.
    method<&ClsRsa::SnkToXml>("SnkToXml"),
    method<&ClsRsa::VerifyBd>("VerifyBd"),
    // With the hashName that the signature was made with.
    method<&ClsRsa::VerifyBytes>("VerifyBytes"),
    method<&ClsRsa::VerifyBytesENC>("VerifyBytesENC"),
    // The hash is the digest of the data.
    method<&ClsRsa::VerifyHash>("VerifyHash"),
    // As VerifyHash, in EncodingMode.
    method<&ClsRsa::VerifyHashENC>("VerifyHashENC"),
    // Whether a text is a private key whose numbers fit each other. The object's own key stays.
    method<&ClsRsa::VerifyPrivateKey>("VerifyPrivateKey"),
    method<&ClsRsa::VerifyString>("VerifyString"),
    method<&ClsRsa::VerifyStringENC>("VerifyStringENC"),
};

extern constinit const ClassBinding rsaBinding = classBinding<ClsRsa>("Rsa", members);

}  // namespace quarvel
