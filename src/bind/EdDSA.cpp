#include "crypto/api/EdDSA.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "crypto/api/Prng.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// Signatures by Ed25519 keys, and common secrets by X25519 keys.
static constexpr Member members[] = {
    // Puts a new key into an object that you give. Any new Prng will do.
    method<&ClsEdDSA::GenEd25519Key>("GenEd25519Key"),
    // For X25519 keys: both sides get the same, each from its own private key and the other's public one.
    method<&ClsEdDSA::SharedSecretENC>("SharedSecretENC"),
    // With an Ed25519 key.
    method<&ClsEdDSA::SignBdENC>("SignBdENC"),
    method<&ClsEdDSA::VerifyBdENC>("VerifyBdENC"),
};

extern constinit const ClassBinding edDSABinding = classBinding<ClsEdDSA>("EdDSA", members);

}  // namespace quarvel
