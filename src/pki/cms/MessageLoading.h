#pragma once

#include "pki/cms/Pkcs7.h"

namespace quarvel {

// The readers of the types of messages. Each is given the content of its message, and takes what it keeps out of the
// tree.
bool loadSignedData(Asn1& signedData, TextView jsonPath, Pkcs7_SignedData& out, LogBase& log);
bool loadEnvelopedData(Asn1& envelopedData, Pkcs7_EnvelopedData& out, LogBase& log);

// The issuer's Name and the serial number behind it.
bool loadIssuerAndSerial(const Asn1& identifier, IssuerAndSerialNumber& out, LogBase& log);

}  // namespace quarvel
