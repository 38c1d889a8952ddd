#pragma once

#include "crypto/asn1/DerReader.h"
#include "io/SysTime.h"

namespace quarvel {

// The values of certificates in other words. These append.

// A string of any ASN.1 type as UTF-8; of anything else "#" and its DER in hexadecimal.
void appendDerText(const DerElement& value, StringBuffer& out);

// UTCTime and GeneralizedTime, also with the offset of a zone, which old certificates have.
bool readDerTime(const DerElement& value, FileTime64& out);

}  // namespace quarvel
