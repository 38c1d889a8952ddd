#include "crypto/api/Dsa.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsDsa::get_GroupSize, &ClsDsa::put_GroupSize>("GroupSize"),
    property<&ClsDsa::get_Hash, &ClsDsa::put_Hash>("Hash"),
    property<&ClsDsa::get_Signature, &ClsDsa::put_Signature>("Signature"),
    property<&ClsDsa::get_HexG>("HexG"),
    property<&ClsDsa::get_HexP>("HexP"),
    property<&ClsDsa::get_HexQ>("HexQ"),
    property<&ClsDsa::get_HexX>("HexX"),
    property<&ClsDsa::get_HexY>("HexY"),
    method<&ClsDsa::FromDer>("FromDer"),
    method<&ClsDsa::FromDerFile>("FromDerFile"),
    method<&ClsDsa::FromEncryptedPem>("FromEncryptedPem"),
    method<&ClsDsa::FromPem>("FromPem"),
    method<&ClsDsa::FromPublicDer>("FromPublicDer"),
    method<&ClsDsa::FromPublicDerFile>("FromPublicDerFile"),
    method<&ClsDsa::FromPublicPem>("FromPublicPem"),
    method<&ClsDsa::FromXml>("FromXml"),
    method<&ClsDsa::GenKey>("GenKey"),
    method<&ClsDsa::GenKeyFromParamsDer>("GenKeyFromParamsDer"),
    method<&ClsDsa::GenKeyFromParamsDerFile>("GenKeyFromParamsDerFile"),
    method<&ClsDsa::GenKeyFromParamsPem>("GenKeyFromParamsPem"),
    method<&ClsDsa::GenKeyFromParamsPemFile>("GenKeyFromParamsPemFile"),
    method<&ClsDsa::GetEncodedHash>("GetEncodedHash"),
    method<&ClsDsa::GetEncodedSignature>("GetEncodedSignature"),
    method<&ClsDsa::LoadText>("LoadText"),
    method<&ClsDsa::SaveText>("SaveText"),
    method<&ClsDsa::SetEncodedHash>("SetEncodedHash"),
    method<&ClsDsa::SetEncodedSignature>("SetEncodedSignature"),
    method<&ClsDsa::SetEncodedSignatureRS>("SetEncodedSignatureRS"),
    method<&ClsDsa::SetKeyExplicit>("SetKeyExplicit"),
    method<&ClsDsa::SetPubKeyExplicit>("SetPubKeyExplicit"),
    method<&ClsDsa::SignHash>("SignHash"),
    method<&ClsDsa::ToDer>("ToDer"),
    method<&ClsDsa::ToDerFile>("ToDerFile"),
    method<&ClsDsa::ToEncryptedPem>("ToEncryptedPem"),
    method<&ClsDsa::ToPem>("ToPem"),
    method<&ClsDsa::ToPublicDer>("ToPublicDer"),
    method<&ClsDsa::ToPublicDerFile>("ToPublicDerFile"),
    method<&ClsDsa::ToPublicPem>("ToPublicPem"),
    method<&ClsDsa::ToXml>("ToXml"),
    method<&ClsDsa::Verify>("Verify"),
    method<&ClsDsa::VerifyKey>("VerifyKey"),
};

extern constinit const ClassBinding dsaBinding = classBinding<ClsDsa>("Dsa", members);

}  // namespace quarvel
