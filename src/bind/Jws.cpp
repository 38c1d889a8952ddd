#include "pki/api/Jws.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// Any data signed as JSON Web Signature. See Jwt for the headers, and for tokens with claims.
static constexpr Member members[] = {
    // By a secret that both sides have: "HS256" and its like.
    method<&ClsJws::CreateJws>("CreateJws"),
    // By a private key: "RS256", "ES256" and their like.
    method<&ClsJws::CreateJwsPk>("CreateJwsPk"),
    // Puts what was signed in place of what payload has. Empties it when the signature doesn't hold.
    method<&ClsJws::VerifyJws>("VerifyJws"),
    // As VerifyJws.
    method<&ClsJws::VerifyJwsPk>("VerifyJwsPk"),
};

extern constinit const ClassBinding jwsBinding = classBinding<ClsJws>("Jws", members);

}  // namespace quarvel
