#include "pki/api/Jwe.h"

#include "api/BinData.h"
#include "bind/binding.h"

namespace quarvel {

// Any data encrypted as JSON Web Encryption, by a key or a password that both sides have.
static constexpr Member members[] = {
    // Puts the data in place of what payload has. Empties it when it fails.
    method<&ClsJwe::DecryptJwe>("DecryptJwe"),
    // The header is JSON as in '{"alg":"A256KW","enc":"A256GCM"}', with a key of 32 bytes. Others are "A256GCMKW", and
    // "PBES2-HS512+A256KW" for passwords; "dir" and RSA are not known.
    method<&ClsJwe::EncryptJwe>("EncryptJwe"),
};

extern constinit const ClassBinding jweBinding = classBinding<ClsJwe>("Jwe", members);

}  // namespace quarvel
