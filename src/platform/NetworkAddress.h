#pragma once

#include <array>
#include <cstdint>

namespace quarvel::platform {

// One end of a connection.
struct NetworkAddress {
    bool ipv6 = false;
    uint16_t port = 0;
    std::array<uint8_t, 16> bytes{};  // in network order; the first four for IPv4. All zero: any
    uint32_t zone = 0;                // the interface of a link-local IPv6 address
};

}  // namespace quarvel::platform
