#include "api/SecureString.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsSecureString::get_MaintainHash, &ClsSecureString::put_MaintainHash>("MaintainHash"),
    property<&ClsSecureString::get_ReadOnly, &ClsSecureString::put_ReadOnly>("ReadOnly"),
    method<&ClsSecureString::Access>("Access"),
    method<&ClsSecureString::Append>("Append"),
    method<&ClsSecureString::AppendSb>("AppendSb"),
    method<&ClsSecureString::AppendSecure>("AppendSecure"),
    method<&ClsSecureString::HashVal>("HashVal"),
    method<&ClsSecureString::LoadFile>("LoadFile"),
    method<&ClsSecureString::SecStrEquals>("SecStrEquals"),
    method<&ClsSecureString::VerifyHash>("VerifyHash"),
};

extern constinit const ClassBinding secureStringBinding =
    classBinding<ClsSecureString>("SecureString", members, withoutLog);

}  // namespace quarvel
