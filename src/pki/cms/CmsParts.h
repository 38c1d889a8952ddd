#pragma once

#include "crypto/asn1/Asn1.h"

namespace quarvel {

class Certificate;

// Parts of messages that signatures, envelopes and key stores share.

// Who issued it, byte for byte, and its serial number.
Asn1::Node createIssuerAndSerial(const Certificate& certificate, LogBase& log);

// [0] with the bytes as an octet string in pieces of 1000 bytes.
Asn1::Node createConstructedOctets(std::span<const uint8_t> bytes);

// A whole message of type data. In pieces when the process is set to that.
Asn1::Node createDataContentInfo(std::span<const uint8_t> bytes);

// SEQUENCE { type, [0] { content } }: the outermost layer of every message.
Asn1::Node createContentInfo(TextView typeOid, Asn1::Node content);

// A node, to be written alone, whose first parts are encoded already and stay as they are: a certificate must not
// change by a byte. Takes the buffer's content; parts that are appended later follow it.
Asn1::Node createEncoded(Asn1::Class tagClass, uint32_t tag, DataBuffer& encodedParts);

}  // namespace quarvel
