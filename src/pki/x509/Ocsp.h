#pragma once

#include <span>

#include "core/PtrArray.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

class ClsJsonObject;

// Questions to OCSP responders (RFC 6960) and their replies, which tell whether an authority has revoked a certificate.

// A request for one certificate, as JSON: "extensions.ocspNonce" and "request[0].cert" with "hashAlg",
// "issuerNameHash", "issuerKeyHash" and "serialNumber". It may name more of them.
void describeOcspRequest(const Certificate& certificate, const Certificate& issuer, std::span<const uint8_t> nonce,
                         ClsJsonObject& out, LogBase& log);
// Its DER, which replaces the output.
bool createOcspRequest(ClsJsonObject& details, DataBuffer& out, LogBase& log);
// What the status of a reply means.
void logOcspStatus(int status, LogBase& log);

// Describes a reply, whoever made it: "responseStatus", "responseTypeName", "response.cert[0].status" and so on. Gives
// the reply's status, 0 being success, or -1 for what is no reply. The reply's own certificates are appended to the
// list.
int parseOcspReply(const DataBuffer& der, ClsJsonObject& out, ExtPtrArrayRc<Certificate>* certificates, LogBase& log);

// What a reply is worth: it must be signed by the issuer, or by one whom the issuer allows to, be for this certificate,
// be valid now, and have our nonce where we sent one and it has any.
enum OcspVerdict : int { ocspGood = 0, ocspRevoked = 1, ocspUnknown = 2, ocspWorthless = -1 };
int checkOcspReply(const DataBuffer& der, const Certificate& certificate, const Certificate& issuer,
                   std::span<const uint8_t> nonce, LogBase& log);

}  // namespace quarvel
