#include "net/names/LocalHost.h"

#include <mutex>

#include "core/LogBase.h"
#include "net/names/HostnameResolve.h"
#include "net/names/IpAddress.h"
#include "platform/NetworkSocket.h"

namespace quarvel {

namespace {

constexpr uint32_t longestWaitMs = 10000;

bool isLoopback(const platform::NetworkAddress& address) { return !address.ipv6 && address.bytes[0] == 127; }

}  // namespace

bool getLocalHostname(StringBuffer& out, LogBase& log) {
    static std::mutex lock;
    static StringBuffer known;
    std::lock_guard guard(lock);
    if (known.isEmpty()) {
        LogContextExitor context(log, "getLocalHostname");
        const std::string name = platform::localHostname();
        platform::ResolvedHost host;
        if (!name.empty() && qv_gethostbyname(name, host, longestWaitMs, log)) known.setString(host.officialName);
        if (known.isEmpty()) known.setString(name);
    }
    return out.setString(known.isEmpty() ? TextView("localhost") : TextView(known)) && !known.isEmpty();
}

bool myIpAddress(StringBuffer& out) {
    out.clear();
    LogNull log;
    StringBuffer name;
    platform::ResolvedHost host;
    if (!getLocalHostname(name, log) || !qv_gethostbyname(name, host, longestWaitMs, log)) return false;
    // A machine that only knows itself by a loopback address has another for the world.
    platform::NetworkAddress address = host.addresses.front(), outgoing;
    if (isLoopback(address) && platform::outgoingAddress(outgoing)) address = outgoing;
    ipAddressToText(address, out);
    if (out.equals("169.254.80.80") && host.addresses.size() > 1) {
        out.clear();
        ipAddressToText(host.addresses[1], out);
    }
    return true;
}

}  // namespace quarvel
