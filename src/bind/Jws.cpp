#include "pki/api/Jws.h"

#include "api/BinData.h"
#include "bind/binding.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsJws::CreateJws>("CreateJws"),
    method<&ClsJws::CreateJwsPk>("CreateJwsPk"),
    method<&ClsJws::VerifyJws>("VerifyJws"),
    method<&ClsJws::VerifyJwsPk>("VerifyJwsPk"),
};

extern constinit const ClassBinding jwsBinding = classBinding<ClsJws>("Jws", members);

}  // namespace quarvel
