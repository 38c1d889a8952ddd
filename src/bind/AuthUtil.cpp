#include "http/api/AuthUtil.h"

#include "bind/binding.h"

namespace quarvel {

// Signatures of single services.
static constexpr Member members[] = {
    // JSON with "signature" and "timestamp", for the header fields of a request to Walmart. privateKey is in base64.
    method<&ClsAuthUtil::WalmartSignature>("WalmartSignature"),
};

extern constinit const ClassBinding authUtilBinding = classBinding<ClsAuthUtil>("AuthUtil", members);

}  // namespace quarvel
