#include "pki/api/PublicKey.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsPublicKey::get_KeyType>("KeyType"), method<&ClsPublicKey::GetPem>("GetPem"),
    method<&ClsPublicKey::GetXml>("GetXml"),         method<&ClsPublicKey::LoadAnyDer>("LoadAnyDer"),
    method<&ClsPublicKey::LoadPem>("LoadPem"),       method<&ClsPublicKey::LoadXml>("LoadXml"),
};

extern constinit const ClassBinding publicKeyBinding = classBinding<ClsPublicKey>("PublicKey", members);

}  // namespace quarvel
