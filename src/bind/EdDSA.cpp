#include "crypto/api/EdDSA.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "crypto/api/Prng.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsEdDSA::GenEd25519Key>("GenEd25519Key"),
    method<&ClsEdDSA::SharedSecretENC>("SharedSecretENC"),
    method<&ClsEdDSA::SignBdENC>("SignBdENC"),
    method<&ClsEdDSA::VerifyBdENC>("VerifyBdENC"),
};

extern constinit const ClassBinding edDSABinding = classBinding<ClsEdDSA>("EdDSA", members);

}  // namespace quarvel
