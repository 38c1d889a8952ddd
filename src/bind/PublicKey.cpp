#include "pki/api/PublicKey.h"

#include "bind/binding.h"

namespace quarvel {

// The public half of a key, to check signatures and to encrypt. Cert.ExportPublicKey gives that of a certificate.
static constexpr Member members[] = {
    // "rsa", "ecc", "dsa" or "ed25519", which X25519 keys are called, too. "empty": there is none.
    property<&ClsPublicKey::get_KeyType>("KeyType"),
    method<&ClsPublicKey::GetPem>("GetPem"),
    method<&ClsPublicKey::GetXml>("GetXml"),
    // Any form.
    method<&ClsPublicKey::LoadAnyDer>("LoadAnyDer"),
    // The text, not a path: PEM, or a key as JSON (JWK). Of a private key the public half is taken.
    method<&ClsPublicKey::LoadPem>("LoadPem"),
    // What GetXml gives.
    method<&ClsPublicKey::LoadXml>("LoadXml"),
};

extern constinit const ClassBinding publicKeyBinding = classBinding<ClsPublicKey>("PublicKey", members);

}  // namespace quarvel
