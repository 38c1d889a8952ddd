#pragma once

#include "core/PtrArray.h"
#include "crypto/asn1/Asn1.h"

namespace quarvel {

class ClsXml;

// ASN.1 as an XML document, to be read by path: <sequence><oid>1.2.840.113549.1.7.2</oid>…</sequence>
//
//     sequence, set                       the parts
//     int                                 the content octets in upper-case hexadecimal
//     oid                                 dotted text
//     octets, bits                        base64; of bits with the count of unused bits in front
//     null
//     printable, utf8, ia5, t61, utctime  the text
//     universal, application, contextSpecific, private
//                                         everything else, with the attributes "tag" and "constructed"; the parts,
//                                         or the content in base64
//
// No blanks between elements, no declaration. An octet string that came in pieces has fromConstructed="1". Every DER
// comes back byte for byte. Load such a text untrimmed: blanks at the ends of strings count.

// Replaces the output. With a list, octet strings of 257 bytes or more move there; their element has src="ext" and
// the index as its content.
bool der_to_xml(std::span<const uint8_t> der, StringBuffer& out, ExtPtrArray<DataBuffer>* external, LogBase& log);

// The element that the handle is on, which a person may have written: "constructed" may be missing, and blanks in
// numbers and base64 don't count. An unknown element fails.
bool xml_to_der(ClsXml& xml, DataBuffer& out, LogBase& log);  // appends
Asn1::Node xml_to_asn(ClsXml& xml, LogBase& log);

}  // namespace quarvel
