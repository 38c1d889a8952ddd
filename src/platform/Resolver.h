#pragma once

#include <string>
#include <vector>

#include "platform/NetworkAddress.h"

namespace quarvel::platform {

enum class AddressFamily { any, ipv4, ipv6 };

struct ResolvedHost {
    std::vector<NetworkAddress> addresses;  // the system's best first
    std::string officialName;
};

// Asks the system for a name's addresses, and waits as long as it takes. The result is 0 or the number of the error
// (see NetworkSocket.h).
int resolveHost(const std::string& name, AddressFamily family, ResolvedHost& out);

// Asks the system's name server for records of one type, and gives its whole answer. The result is 0 or why there is
// none.
enum class DnsRecord : uint16_t { mx = 15, txt = 16 };
enum DnsError : uint32_t {
    dnsTimedOut = 0x5B4,
    dnsServerFailed = 0x232A,
    dnsNoSuchName = 0x232B,
    noDnsRecords = 0x251D,
};
uint32_t queryDns(const std::string& name, DnsRecord type, std::vector<uint8_t>& answer);
// Tests ask a server of their own; port 0 is the system's.
extern NetworkAddress dnsServer;

// This machine's name; empty when it cannot be had.
std::string localHostname();

}  // namespace quarvel::platform
