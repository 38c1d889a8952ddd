#include "pki/api/Asn.h"

#include "bind/binding.h"

namespace quarvel {

// ASN.1, the form that keys and certificates have inside, as XML to read and change: LoadEncoded, AsnToXml, LoadXml,
// GetEncodedDer.
static constexpr Member members[] = {
    // As in `<sequence><int>05</int></sequence>`: numbers are hexadecimal.
    method<&ClsAsn::AsnToXml>("AsnToXml"),
    // In "base64", "hex" and so on: see BinData.GetEncoded.
    method<&ClsAsn::GetEncodedDer>("GetEncodedDer"),
    // Takes DER, in "base64", "hex" and so on.
    method<&ClsAsn::LoadEncoded>("LoadEncoded"),
    // Takes what AsnToXml gives.
    method<&ClsAsn::LoadXml>("LoadXml"),
};

extern constinit const ClassBinding asnBinding = classBinding<ClsAsn>("Asn", members);

}  // namespace quarvel
