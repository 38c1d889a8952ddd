#include "platform/Resolver.h"

#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/NetworkSocket.h"

namespace quarvel::platform {

namespace {

int codeOf(int result) {
    switch (result) {
        case 0:
            return 0;
        case EAI_AGAIN:
            return tryNameAgain;
        case EAI_FAIL:
            return nameServerFailed;
        case EAI_NODATA:
            return noNameData;
        case EAI_MEMORY:
            return noBuffers;
        default:
            return hostNotFound;
    }
}

}  // namespace

int resolveHost(const std::string& name, AddressFamily family, ResolvedHost& out) {
    addrinfo hints{};
    hints.ai_family = family == AddressFamily::ipv4 ? AF_INET : family == AddressFamily::ipv6 ? AF_INET6 : AF_UNSPEC;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_CANONNAME;
    addrinfo* list = nullptr;
    if (int result = ::getaddrinfo(name.c_str(), nullptr, &hints, &list)) return codeOf(result);
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
        if (entry->ai_canonname) out.officialName = entry->ai_canonname;
        NetworkAddress address;
        if (entry->ai_family == AF_INET) {
            std::memcpy(address.bytes.data(), &reinterpret_cast<sockaddr_in*>(entry->ai_addr)->sin_addr, 4);
        } else if (entry->ai_family == AF_INET6) {
            const auto& in = *reinterpret_cast<sockaddr_in6*>(entry->ai_addr);
            address.ipv6 = true;
            address.zone = in.sin6_scope_id;
            std::memcpy(address.bytes.data(), &in.sin6_addr, 16);
        } else {
            continue;
        }
        out.addresses.push_back(address);
    }
    ::freeaddrinfo(list);
    return out.addresses.empty() ? noNameData : 0;
}

NetworkAddress dnsServer;

uint32_t queryDns(const std::string& name, DnsRecord type, std::vector<uint8_t>& answer) {
    // The resolver would ask for what stands in front of a zero byte: another name.
    if (name.find('\0') != name.npos) return dnsNoSuchName;
    struct __res_state state {};
    if (::res_ninit(&state) != 0) return dnsServerFailed;
    if (dnsServer.port) {
        sockaddr_in& server = state.nsaddr_list[0];
        server = {};
        server.sin_family = AF_INET;
        server.sin_port = htons(dnsServer.port);
        std::memcpy(&server.sin_addr, dnsServer.bytes.data(), 4);
        state.nscount = 1;
    }
    answer.resize(65536);
    const int size = ::res_nquery(&state, name.c_str(), C_IN, int(type), answer.data(), int(answer.size()));
    const int error = state.res_h_errno;
    ::res_nclose(&state);
    answer.resize(size > 0 ? std::min(size_t(size), answer.size()) : 0);
    if (size > 0) return 0;
    return error == HOST_NOT_FOUND ? dnsNoSuchName
           : error == NO_DATA      ? noDnsRecords
           : error == TRY_AGAIN    ? dnsTimedOut
                                   : dnsServerFailed;
}

std::string localHostname() {
    char name[500] = "";
    return ::gethostname(name, sizeof name - 1) == 0 ? name : "";
}

}  // namespace quarvel::platform
