#include "crypto/api/Rsa.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsRsa::get_Charset, &ClsRsa::put_Charset>("Charset"),
    property<&ClsRsa::get_EncodingMode, &ClsRsa::put_EncodingMode>("EncodingMode"),
    property<&ClsRsa::get_LittleEndian, &ClsRsa::put_LittleEndian>("LittleEndian"),
    property<&ClsRsa::get_NoUnpad, &ClsRsa::put_NoUnpad>("NoUnpad"),
    property<&ClsRsa::get_NumBits>("NumBits"),
    property<&ClsRsa::get_OaepHash, &ClsRsa::put_OaepHash>("OaepHash"),
    property<&ClsRsa::get_OaepMgfHash, &ClsRsa::put_OaepMgfHash>("OaepMgfHash"),
    property<&ClsRsa::get_OaepPadding, &ClsRsa::put_OaepPadding>("OaepPadding"),
    property<&ClsRsa::get_PssSaltLen, &ClsRsa::put_PssSaltLen>("PssSaltLen"),
    method<&ClsRsa::DecryptBd>("DecryptBd"),
    method<&ClsRsa::DecryptBytes>("DecryptBytes"),
    method<&ClsRsa::DecryptBytesENC>("DecryptBytesENC"),
    method<&ClsRsa::DecryptString>("DecryptString"),
    method<&ClsRsa::DecryptStringENC>("DecryptStringENC"),
    method<&ClsRsa::EncryptBd>("EncryptBd"),
    method<&ClsRsa::EncryptBytes>("EncryptBytes"),
    method<&ClsRsa::EncryptBytesENC>("EncryptBytesENC"),
    method<&ClsRsa::EncryptString>("EncryptString"),
    method<&ClsRsa::EncryptStringENC>("EncryptStringENC"),
    method<&ClsRsa::ExportPrivateKey>("ExportPrivateKey"),
    method<&ClsRsa::ExportPrivateKeyObj>("ExportPrivateKeyObj"),
    method<&ClsRsa::ExportPublicKey>("ExportPublicKey"),
    method<&ClsRsa::ExportPublicKeyObj>("ExportPublicKeyObj"),
    method<&ClsRsa::GenerateKey>("GenerateKey"),
    method<&ClsRsa::ImportPrivateKey>("ImportPrivateKey"),
    method<&ClsRsa::ImportPrivateKeyObj>("ImportPrivateKeyObj"),
    method<&ClsRsa::ImportPublicKey>("ImportPublicKey"),
    method<&ClsRsa::ImportPublicKeyObj>("ImportPublicKeyObj"),
    method<&ClsRsa::OpenSslSignBd>("OpenSslSignBd"),
    method<&ClsRsa::OpenSslSignBytes>("OpenSslSignBytes"),
    method<&ClsRsa::OpenSslSignBytesENC>("OpenSslSignBytesENC"),
    method<&ClsRsa::OpenSslSignString>("OpenSslSignString"),
    method<&ClsRsa::OpenSslSignStringENC>("OpenSslSignStringENC"),
    method<&ClsRsa::OpenSslVerifyBd>("OpenSslVerifyBd"),
    method<&ClsRsa::OpenSslVerifyBytes>("OpenSslVerifyBytes"),
    method<&ClsRsa::OpenSslVerifyBytesENC>("OpenSslVerifyBytesENC"),
    method<&ClsRsa::OpenSslVerifyString>("OpenSslVerifyString"),
    method<&ClsRsa::OpenSslVerifyStringENC>("OpenSslVerifyStringENC"),
    method<&ClsRsa::SetX509Cert>("SetX509Cert"),
    method<&ClsRsa::SignBd>("SignBd"),
    method<&ClsRsa::SignBytes>("SignBytes"),
    method<&ClsRsa::SignBytesENC>("SignBytesENC"),
    // The digest must have the length of its algorithm's.
    method<&ClsRsa::SignHash>("SignHash"),
    // The digest in EncodingMode, which is base64 at first.
    method<&ClsRsa::SignHashENC>("SignHashENC"),
    method<&ClsRsa::SignString>("SignString"),
    method<&ClsRsa::SignStringENC>("SignStringENC"),
    method<&ClsRsa::SnkToXml>("SnkToXml"),
    method<&ClsRsa::VerifyBd>("VerifyBd"),
    method<&ClsRsa::VerifyBytes>("VerifyBytes"),
    method<&ClsRsa::VerifyBytesENC>("VerifyBytesENC"),
    method<&ClsRsa::VerifyHash>("VerifyHash"),
    method<&ClsRsa::VerifyHashENC>("VerifyHashENC"),
    method<&ClsRsa::VerifyPrivateKey>("VerifyPrivateKey"),
    method<&ClsRsa::VerifyString>("VerifyString"),
    method<&ClsRsa::VerifyStringENC>("VerifyStringENC"),
};

extern constinit const ClassBinding rsaBinding = classBinding<ClsRsa>("Rsa", members);

}  // namespace quarvel
