#include "platform/RootCertificates.h"

#include <fstream>
#include <iterator>

namespace quarvel::platform {

const char* const rootCertificatesPackage = "ca-certificates";

std::string rootCertificates() {
    std::ifstream file("/etc/ssl/certs/ca-certificates.crt", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace quarvel::platform
