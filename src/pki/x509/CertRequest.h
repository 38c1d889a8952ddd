#pragma once

#include <span>

#include "crypto/pk/KeyHolder.h"
#include "pki/x509/DistinguishedName.h"

namespace quarvel {

// Certificate requests: PKCS#10. They ask an authority for a certificate with this name and key.

// Signed with SHA-256, by Ed25519 with its own digest. Replaces the output.
bool createCertRequest(TextView subject, const _qvPublicKey& privateKey, DataBuffer& out, LogBase& log);
// Whether the request is signed by the key that it names.
bool verifyCertRequest(std::span<const uint8_t> der, LogBase& log);
bool getCertRequestSubject(std::span<const uint8_t> der, DistinguishedName& out, LogBase& log);

}  // namespace quarvel
