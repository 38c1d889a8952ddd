#include "pki/api/Jwt.h"

#include "bind/binding.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

// JSON Web Tokens, as web services take them for logins. The header says how the token is signed: '{"alg":"HS256"}' for
// a secret that both sides have, '{"alg":"RS256"}' or "ES256" for a private key.
static constexpr Member members[] = {
    // header and claims are JSON texts. Times in claims ("exp", "nbf", "iat") are seconds since 1970, and you set them.
    // The algorithms are "HS256", "HS384" and "HS512".
    method<&ClsJwt::CreateJwt>("CreateJwt"),
    // As CreateJwt, by "RS256", "RS384" and "RS512" for RSA keys, "ES256" and its like for elliptic curves.
    method<&ClsJwt::CreateJwtPk>("CreateJwtPk"),
    // The claims as JSON text. Null when the secret is another one, the token was changed, has expired ("exp") or is
    // not valid yet ("nbf"). Whom it is for and from ("aud", "iss") is yours to check.
    method<&ClsJwt::VerifyJwt>("VerifyJwt"),
    // As VerifyJwt.
    method<&ClsJwt::VerifyJwtPk>("VerifyJwtPk"),
};

extern constinit const ClassBinding jwtBinding = classBinding<ClsJwt>("Jwt", members);

}  // namespace quarvel
