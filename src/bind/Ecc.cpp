#include "crypto/api/Ecc.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "crypto/api/Prng.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// Keys and signatures on elliptic curves (ECDSA), and common secrets (ECDH). GenEccKey makes a key; SignBd and VerifyBd
// work with it.
static constexpr Member members[] = {
    // curveName is "secp256r1" (the same as "P-256"), "secp384r1", "secp521r1", "secp256k1", "brainpoolP256r1" and so
    // on. Any new Prng will do.
    method<&ClsEcc::GenEccKey>("GenEccKey"),
    // The key for a private number that you have.
    method<&ClsEcc::GenEccKey2>("GenEccKey2"),
    // Both sides get the same, each from its own private key and the other's public one. Hash it before it becomes a
    // key.
    method<&ClsEcc::SharedSecretENC>("SharedSecretENC"),
    // The signature in DER, encoded. hashName is "sha256" for most.
    method<&ClsEcc::SignBd>("SignBd"),
    // Signs a digest that you have made; both texts are in the encoding.
    method<&ClsEcc::SignHashENC>("SignHashENC"),
    // 1: the signature holds. 0: it doesn't. -1: it can't be checked, such as with a key of another kind. So ask for
    // "=== 1".
    method<&ClsEcc::VerifyBd>("VerifyBd", succeedsUnlessNegative),
    // 1, 0 or -1 as VerifyBd.
    method<&ClsEcc::VerifyHashENC>("VerifyHashENC", succeedsUnlessNegative),
};

extern constinit const ClassBinding eccBinding = classBinding<ClsEcc>("Ecc", members);

}  // namespace quarvel
