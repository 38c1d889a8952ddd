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

// This machine's name; empty when it cannot be had.
std::string localHostname();

}  // namespace quarvel::platform
