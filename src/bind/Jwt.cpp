#include "pki/api/Jwt.h"

#include "bind/binding.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsJwt::CreateJwt>("CreateJwt"),
    method<&ClsJwt::CreateJwtPk>("CreateJwtPk"),
    method<&ClsJwt::VerifyJwt>("VerifyJwt"),
    method<&ClsJwt::VerifyJwtPk>("VerifyJwtPk"),
};

extern constinit const ClassBinding jwtBinding = classBinding<ClsJwt>("Jwt", members);

}  // namespace quarvel
