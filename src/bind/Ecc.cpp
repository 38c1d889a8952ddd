#include "crypto/api/Ecc.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "crypto/api/Prng.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsEcc::GenEccKey>("GenEccKey"),
    method<&ClsEcc::GenEccKey2>("GenEccKey2"),
    method<&ClsEcc::SharedSecretENC>("SharedSecretENC"),
    method<&ClsEcc::SignBd>("SignBd"),
    method<&ClsEcc::SignHashENC>("SignHashENC"),
    method<&ClsEcc::VerifyBd>("VerifyBd", succeedsUnlessNegative),
    method<&ClsEcc::VerifyHashENC>("VerifyHashENC", succeedsUnlessNegative),
};

extern constinit const ClassBinding eccBinding = classBinding<ClsEcc>("Ecc", members);

}  // namespace quarvel
