#include "pki/api/Asn.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsAsn::AsnToXml>("AsnToXml"),
    method<&ClsAsn::GetEncodedDer>("GetEncodedDer"),
    method<&ClsAsn::LoadEncoded>("LoadEncoded"),
    method<&ClsAsn::LoadXml>("LoadXml"),
};

extern constinit const ClassBinding asnBinding = classBinding<ClsAsn>("Asn", members);

}  // namespace quarvel
