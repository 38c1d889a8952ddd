#include "pki/api/PrivateKey.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPrivateKey::get_EncryptAlg, &ClsPrivateKey::put_EncryptAlg>("EncryptAlg"),
    method<&ClsPrivateKey::GetEncryptedPem>("GetEncryptedPem"),
    method<&ClsPrivateKey::GetJwk>("GetJwk"),
    method<&ClsPrivateKey::GetPem>("GetPem"),
    method<&ClsPrivateKey::GetPkcs8Der>("GetPkcs8Der"),
    method<&ClsPrivateKey::GetXml>("GetXml"),
    method<&ClsPrivateKey::LoadAnyDer>("LoadAnyDer"),
    method<&ClsPrivateKey::LoadEncryptedPem>("LoadEncryptedPem"),
    method<&ClsPrivateKey::LoadJwk>("LoadJwk"),
    method<&ClsPrivateKey::LoadPem>("LoadPem"),
    method<&ClsPrivateKey::LoadPkcs8Encrypted>("LoadPkcs8Encrypted"),
};

extern constinit const ClassBinding privateKeyBinding = classBinding<ClsPrivateKey>("PrivateKey", members);

}  // namespace quarvel
