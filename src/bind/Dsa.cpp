#include "crypto/api/Dsa.h"

#include "bind/binding.h"

namespace quarvel {

// Signatures by DSA keys, for peers that know nothing newer. FromPem, SetEncodedHash, then SignHash and Signature; or
// Signature and Verify.
static constexpr Member members[] = {
    // Bits of the smaller prime in keys that are made: 160 at first, 256 for keys of 2048 bits.
    property<&ClsDsa::get_GroupSize, &ClsDsa::put_GroupSize>("GroupSize"),
    // The digest that SignHash signs and Verify checks; the object makes none itself.
    property<&ClsDsa::get_Hash, &ClsDsa::put_Hash>("Hash"),
    // What SignHash made, or Verify checks, in DER.
    property<&ClsDsa::get_Signature, &ClsDsa::put_Signature>("Signature"),
    property<&ClsDsa::get_HexG>("HexG"),
    property<&ClsDsa::get_HexP>("HexP"),
    property<&ClsDsa::get_HexQ>("HexQ"),
    // The private number, "00" when the key is a public one.
    secret(property<&ClsDsa::get_HexX>("HexX")),
    property<&ClsDsa::get_HexY>("HexY"),
    method<&ClsDsa::FromDer>("FromDer"),
    method<&ClsDsa::FromDerFile>("FromDerFile"),
    // The text, not a path.
    method<&ClsDsa::FromEncryptedPem>("FromEncryptedPem"),
    // The text, not a path. A public key will do for Verify.
    method<&ClsDsa::FromPem>("FromPem"),
    method<&ClsDsa::FromPublicDer>("FromPublicDer"),
    method<&ClsDsa::FromPublicDerFile>("FromPublicDerFile"),
    // The text, not a path.
    method<&ClsDsa::FromPublicPem>("FromPublicPem"),
    method<&ClsDsa::FromXml>("FromXml"),
    // Bits of the key: 1024, or 2048 with a GroupSize of 256.
    method<&ClsDsa::GenKey>("GenKey"),
    // A new key with the numbers P, Q and G that a peer wants.
    method<&ClsDsa::GenKeyFromParamsDer>("GenKeyFromParamsDer"),
    // See GenKeyFromParamsDer.
    method<&ClsDsa::GenKeyFromParamsDerFile>("GenKeyFromParamsDerFile"),
    // See GenKeyFromParamsDer. The text, not a path.
    method<&ClsDsa::GenKeyFromParamsPem>("GenKeyFromParamsPem"),
    // See GenKeyFromParamsDer.
    method<&ClsDsa::GenKeyFromParamsPemFile>("GenKeyFromParamsPemFile"),
    method<&ClsDsa::GetEncodedHash>("GetEncodedHash"),
    method<&ClsDsa::GetEncodedSignature>("GetEncodedSignature"),
    // The text of any file in UTF-8, such as for FromPem.
    method<&ClsDsa::LoadText>("LoadText"),
    // Writes any text into a file, such as that of ToPem.
    method<&ClsDsa::SaveText>("SaveText"),
    // The encoding comes first.
    method<&ClsDsa::SetEncodedHash>("SetEncodedHash"),
    // The encoding comes first.
    method<&ClsDsa::SetEncodedSignature>("SetEncodedSignature"),
    // For signatures that come as two numbers.
    method<&ClsDsa::SetEncodedSignatureRS>("SetEncodedSignatureRS"),
    // groupBytes is 20, or 32. The numbers are hexadecimal.
    method<&ClsDsa::SetKeyExplicit>("SetKeyExplicit"),
    // groupBytes is 20, or 32. The numbers are hexadecimal.
    method<&ClsDsa::SetPubKeyExplicit>("SetPubKeyExplicit"),
    // Signs Hash; the result is in Signature.
    method<&ClsDsa::SignHash>("SignHash"),
    method<&ClsDsa::ToDer>("ToDer"),
    method<&ClsDsa::ToDerFile>("ToDerFile"),
    // Under a password.
    method<&ClsDsa::ToEncryptedPem>("ToEncryptedPem"),
    // The private key in the clear.
    method<&ClsDsa::ToPem>("ToPem"),
    method<&ClsDsa::ToPublicDer>("ToPublicDer"),
    method<&ClsDsa::ToPublicDerFile>("ToPublicDerFile"),
    method<&ClsDsa::ToPublicPem>("ToPublicPem"),
    // publicOnly leaves the private number out.
    method<&ClsDsa::ToXml>("ToXml"),
    // Whether Signature is that of Hash.
    method<&ClsDsa::Verify>("Verify"),
    // Whether the numbers of the key fit each other.
    method<&ClsDsa::VerifyKey>("VerifyKey"),
};

extern constinit const ClassBinding dsaBinding = classBinding<ClsDsa>("Dsa", members);

}  // namespace quarvel
