#pragma once

#include "core/TextView.h"
#include "platform/NetworkAddress.h"

namespace quarvel {

class StringBuffer;

// Appends the address without its port: "192.0.2.7", "2001:db8::1:0:0:1".
void ipAddressToText(const platform::NetworkAddress& address, StringBuffer& out);
// Four numbers up to 255
bool parseIpv4(TextView text, platform::NetworkAddress& out);
// As RFC 4291 writes it, without brackets
bool parseIpv6(TextView text, platform::NetworkAddress& out);
bool isDottedIpv4(TextView text);
// Whether a dotted address is one of this machine or of a private net.
bool isPrivateIpv4(TextView text);

}  // namespace quarvel
