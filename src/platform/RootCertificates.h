#pragma once

#include <string>

namespace quarvel::platform {

// The root certificates that the system trusts, as one PEM text; empty when it has none.
std::string rootCertificates();
// What to install where there are none.
extern const char* const rootCertificatesPackage;

}  // namespace quarvel::platform
