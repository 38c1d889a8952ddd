#include "pki/api/Csr.h"

#include "bind/binding.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCsr::get_SubjectDN, &ClsCsr::put_SubjectDN>("SubjectDN"),
    method<&ClsCsr::CreateCsrPem>("CreateCsrPem"),
    method<&ClsCsr::LoadCsrPem>("LoadCsrPem"),
    method<&ClsCsr::VerifyCsr>("VerifyCsr"),
};

extern constinit const ClassBinding csrBinding = classBinding<ClsCsr>("Csr", members);

}  // namespace quarvel
