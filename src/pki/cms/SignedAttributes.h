#pragma once

#include "crypto/asn1/Asn1.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

class _clsCades;

// What a signer says beside the content's digest.
struct SignerFacts {
    const DataBuffer& contentDigest;
    const Asn1& digestAlgorithm;  // both as they stand in the SignerInfo
    const Asn1& signatureAlgorithm;
    const Certificate& certificate;
};

// The attributes that the options name, as a SET in DER's order; none when they name none. One that lacks what it needs
// is left out.
Asn1::Node createAuthenticatedAttributes(const SignerFacts& signer, const _clsCades& options, LogBase& log);

// Names a certificate for CAdES and XAdES: its issuer as GeneralNames, and the serial number.
Asn1::Node createIssuerSerial(const Certificate& certificate, LogBase& log);

// "signingTime" for 1.2.840.113549.1.9.5; an identifier without a name gives itself.
void attributeOidToName(TextView oid, StringBuffer& out);

}  // namespace quarvel
