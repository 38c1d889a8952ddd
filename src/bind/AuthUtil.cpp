#include "http/api/AuthUtil.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsAuthUtil::WalmartSignature>("WalmartSignature"),
};

extern constinit const ClassBinding authUtilBinding = classBinding<ClsAuthUtil>("AuthUtil", members);

}  // namespace quarvel
