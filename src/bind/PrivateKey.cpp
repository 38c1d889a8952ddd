#include "pki/api/PrivateKey.h"

#include "bind/binding.h"

namespace quarvel {

// A private key: of RSA, DSA, an elliptic curve, Ed25519 or X25519. LoadPem reads it; certificates, signers, SSH and
// tokens take the object.
static constexpr Member members[] = {
    // How GetEncryptedPem encrypts: set it to "aes256"; "3des" at first, also "aes128" and "aes192". An unknown name
    // changes nothing.
    property<&ClsPrivateKey::get_EncryptAlg, &ClsPrivateKey::put_EncryptAlg>("EncryptAlg"),
    // In PKCS #8, under a password. See EncryptAlg.
    method<&ClsPrivateKey::GetEncryptedPem>("GetEncryptedPem"),
    // Null for DSA, Ed25519 and X25519.
    method<&ClsPrivateKey::GetJwk>("GetJwk"),
    // In PKCS #8, in the clear.
    method<&ClsPrivateKey::GetPem>("GetPem"),
    // In the clear.
    method<&ClsPrivateKey::GetPkcs8Der>("GetPkcs8Der"),
    // Null for Ed25519 and X25519.
    method<&ClsPrivateKey::GetXml>("GetXml"),
    // Any form that is not encrypted.
    method<&ClsPrivateKey::LoadAnyDer>("LoadAnyDer"),
    // The text, not a path. A key that is not encrypted is taken, too, whatever the password.
    method<&ClsPrivateKey::LoadEncryptedPem>("LoadEncryptedPem"),
    // A key of RSA or an elliptic curve as JSON.
    method<&ClsPrivateKey::LoadJwk>("LoadJwk"),
    // The text, not a path. When it fails, the object has no key.
    method<&ClsPrivateKey::LoadPem>("LoadPem"),
    // A key that is not encrypted is taken, too, whatever the password.
    method<&ClsPrivateKey::LoadPkcs8Encrypted>("LoadPkcs8Encrypted"),
};

extern constinit const ClassBinding privateKeyBinding = classBinding<ClsPrivateKey>("PrivateKey", members);

}  // namespace quarvel
