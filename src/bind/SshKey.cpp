#include "ssh/api/SshKey.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsSshKey::get_Comment, &ClsSshKey::put_Comment>("Comment"),
    property<&ClsSshKey::get_IsDsaKey>("IsDsaKey"),
    property<&ClsSshKey::get_IsPrivateKey>("IsPrivateKey"),
    property<&ClsSshKey::get_IsRsaKey>("IsRsaKey"),
    property<&ClsSshKey::get_KeyType>("KeyType"),
    property<&ClsSshKey::get_Password, &ClsSshKey::put_Password>("Password"),
    uncommonOptions,
    method<&ClsSshKey::FromOpenSshPrivateKey>("FromOpenSshPrivateKey"),
    method<&ClsSshKey::FromOpenSshPublicKey>("FromOpenSshPublicKey"),
    method<&ClsSshKey::FromPuttyPrivateKey>("FromPuttyPrivateKey"),
    method<&ClsSshKey::FromRfc4716PublicKey>("FromRfc4716PublicKey"),
    method<&ClsSshKey::FromXml>("FromXml"),
    method<&ClsSshKey::GenFingerprint>("GenFingerprint"),
    method<&ClsSshKey::GenerateDsaKey>("GenerateDsaKey"),
    method<&ClsSshKey::GenerateEcdsaKey>("GenerateEcdsaKey"),
    method<&ClsSshKey::GenerateEd25519Key>("GenerateEd25519Key"),
    method<&ClsSshKey::GenerateRsaKey>("GenerateRsaKey"),
    method<&ClsSshKey::LoadText>("LoadText"),
    method<&ClsSshKey::SaveText>("SaveText"),
    method<&ClsSshKey::ToOpenSshPrivateKey>("ToOpenSshPrivateKey"),
    method<&ClsSshKey::ToOpenSshPublicKey>("ToOpenSshPublicKey"),
    method<&ClsSshKey::ToPuttyPrivateKey>("ToPuttyPrivateKey"),
    method<&ClsSshKey::ToRfc4716PublicKey>("ToRfc4716PublicKey"),
    method<&ClsSshKey::ToXml>("ToXml"),
};

extern constinit const ClassBinding sshKeyBinding = classBinding<ClsSshKey>("SshKey", members);

}  // namespace quarvel
