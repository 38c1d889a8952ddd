#include "pki/api/Jwe.h"

#include "api/BinData.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsJwe::DecryptJwe>("DecryptJwe"),
    method<&ClsJwe::EncryptJwe>("EncryptJwe"),
};

extern constinit const ClassBinding jweBinding = classBinding<ClsJwe>("Jwe", members);

}  // namespace quarvel
