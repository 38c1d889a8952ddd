#include "pki/api/Csr.h"

#include "bind/binding.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// A request for a certificate, to send to an authority: set SubjectDN, then call CreateCsrPem. It has no other host
// names than the one in SubjectDN: tell the authority of them when you order.
static constexpr Member members[] = {
    // As in "CN=www.example.org, O=Example, C=DE". A value with a comma stands in quotes: O="Example, Inc".
    property<&ClsCsr::get_SubjectDN, &ClsCsr::put_SubjectDN>("SubjectDN"),
    // Keep the key: the certificate that you get works with no other.
    method<&ClsCsr::CreateCsrPem>("CreateCsrPem"),
    // The text itself, not the path of a file. SubjectDN then tells who asks.
    method<&ClsCsr::LoadCsrPem>("LoadCsrPem"),
    // Whether the one who asks has the private key, and nobody has changed the request.
    method<&ClsCsr::VerifyCsr>("VerifyCsr"),
};

extern constinit const ClassBinding csrBinding = classBinding<ClsCsr>("Csr", members);

}  // namespace quarvel
