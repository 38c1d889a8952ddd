#include <algorithm>
#include <optional>

#include "core/GlobalSettings.h"
#include "crypto/random/Random.h"
#include "net/names/DnsCache.h"
#include "net/names/HostnameResolve.h"
#include "net/names/IpAddress.h"
#include "net/names/NetworkErrors.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/SocketErrors.h"
#include "platform/Clock.h"
#include "platform/NetworkSocket.h"

// How a socket connects and listens.

namespace quarvel {

namespace {

using platform::NetworkAddress;
using Option = platform::Socket::Option;

// Set once a connect has failed over IPv6 and worked over IPv4: then this is tried first.
std::atomic<bool> ipv6Demoted{false};

bool isLocalhost(TextView host) { return StringBuffer(host).equalsNoCase("localhost") || host.view() == "127.0.0.1"; }

// Whether it names this machine.
bool normaliseHost(TextView given, StringBuffer& host) {
    QuarvelSocket::bareHost(given, host);
    return host.equalsNoCase("localhost") && host.setString("127.0.0.1");
}

bool failConnect(ConnectFailReason reason, const char* text, const SocketParams& io, LogBase& log) {
    io.found.connectFailReason = reason;
    io.found.connectFailed = true;
    return fail(log, text);
}

// A name's addresses, those of the family that is preferred first.
bool resolve(TextView host, int port, bool preferIpv6, std::vector<NetworkAddress>& out, uint32_t timeoutMs,
             const SocketParams& io, LogBase& log) {
    if (log.isVerbose()) log.LogInfo("Multi-threaded domain to IP address resolution");
    platform::ResolvedHost found;
    ResolveOutcome outcome;
    if (!resolveHostname6(host, port, found, outcome, timeoutMs, io.monitor(), log)) {
        io.found.aborted = outcome.aborted;
        io.found.timedOut = outcome.timedOut;
        return failConnect(outcome.aborted    ? connectAborted
                           : outcome.timedOut ? dnsTimeout
                                              : dnsLookupFailed,
                           "Domain to IP address resolution failed.", io, log);
    }
    if (found.addresses.empty()) return failConnect(dnsLookupFailed, "No IPv4 or IPv6 addresses found.", io, log);
    if (log.isVerbose() && preferIpv6)
        log.LogInfo("The application prefers IPv6 over IPv4. Looking for IPv6 addresses first...");
    std::stable_partition(found.addresses.begin(), found.addresses.end(),
                          [&](auto& address) { return address.ipv6 == preferIpv6; });
    if (log.isVerbose() && !preferIpv6 && found.addresses.front().ipv6)
        log.LogInfo("No IPv4 address found, checking for IPv6...");
    out = std::move(found.addresses);
    return true;
}

}  // namespace

void QuarvelSocket::bareHost(TextView given, StringBuffer& host) {
    host.setString(given);
    host.trim();
    for (const char* scheme : {"ftp://", "http://", "https://"}) host.replaceFirstOccurrence(scheme, "", false);
    host.removeCharOccurrences('/');
    host.trim();
    if (host.beginsWith("[") && host.containsChar(':')) {
        host.removeCharOccurrences('[');
        host.removeCharOccurrences(']');
    }
}

bool QuarvelSocket::checkPort(int port, const SocketParams& io, LogBase& log) {
    if (port >= 0 && port <= UINT16_MAX) return true;
    log.LogDataLong("port", port);
    return failConnect(noSocket, "A port is a number up to 65535.", io, log);
}

bool QuarvelSocket::connectSocket(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                                  LogBase& log) {
    LogContextExitor context(log, "connectSocket");
    if (log.isVerbose()) {
        log.LogData("domainOrIpAddress", host);
        log.LogDataLong("port", port);
        log.LogDataLong("connectTimeoutMs", settings.connectTimeoutMs);
    }
    if (!checkPort(port, io, log)) return false;
    StringBuffer target(host);
    target.appendChar(':');
    target.appendInt(port);
    if (io.monitor()) io.monitor()->progressInfo("SocketConnect", target.getString());
    if (!connectEitherWay(host, port, settings, io, log)) return false;
    if (io.monitor()) io.monitor()->progressInfo("SocketConnected", target.getString());
    return true;
}

bool QuarvelSocket::connectEitherWay(TextView host, int port, const ConnectionSettings& settings,
                                     const SocketParams& io, LogBase& log) {
    Attempt attempt{settings.preferIpv6 && !isLocalhost(host) && !ipv6Demoted, true};
    if (connect_ipv6_or_ipv4(host, port, attempt, settings, io, log)) return true;
    if (!attempt.cached || io.found.timedOut || io.found.aborted || io.found.closed) return false;
    attempt.useCache = false;  // the name may have moved
    return connect_ipv6_or_ipv4(host, port, attempt, settings, io, log);
}

bool QuarvelSocket::connect_ipv6_or_ipv4(TextView given, int port, Attempt& attempt, const ConnectionSettings& settings,
                                         const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "connect_ipv6_or_ipv4");
    io.initFlags();
    setPeerText({});
    StringBuffer host;
    const bool local = normaliseHost(given, host);
    if (host.isEmpty()) return failConnect(emptyHostname, "Cannot connect, hostname is zero length", io, log);

    StringBuffer known;
    attempt.cached = attempt.useCache && dnsCacheLookup(host, known);
    const StringBuffer& name = attempt.cached ? known : host;
    std::vector<NetworkAddress> addresses(1);
    const bool numeric = parseIpv4(name, addresses[0]) || parseIpv6(name, addresses[0]);
    if (!numeric && !resolve(name, port, attempt.preferIpv6, addresses, waitLimit(settings.connectTimeoutMs), io, log))
        return false;
    // Some servers, such as those of Node.js, listen on the first address that the system has for "localhost": ::1.
    if (local) parseIpv6("::1", addresses.emplace_back());

    // A name may have an address where nobody listens. All together have the time of one.
    const uint64_t start = platform::tickCount64(), limit = waitLimit(settings.connectTimeoutMs);
    for (NetworkAddress& address : addresses) {
        const uint64_t spent = platform::tickCount64() - start;
        if (&address != &addresses.front() && spent >= limit) break;
        address.port = uint16_t(port);
        // Where nobody listens for localhost at all, its failure is that of 127.0.0.1.
        std::optional<SilentLog> quiet;
        if (local && address.ipv6 && !log.isVerbose()) quiet.emplace(log);
        if (connectToAddress(address, settings, uint32_t(limit - std::min(spent, limit - 1)), io, log)) {
            if (attempt.preferIpv6 && addresses.front().ipv6 && !address.ipv6) ipv6Demoted = true;
            StringBuffer text;
            ipAddressToText(address, text);
            if (!numeric) dnsCacheInsert(host, text);
            return true;
        }
        // A system without IPv6 has no socket for such an address.
        if (address.ipv6 && &address != &addresses.front() && io.found.connectFailReason == noSocket)
            io.found.connectFailReason = connectRejected;
        if (io.found.connectFailReason != connectRejected) break;
    }
    return false;
}

bool QuarvelSocket::connectToAddress(const NetworkAddress& address, const ConnectionSettings& settings,
                                     uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    StringBuffer text;
    ipAddressToText(address, text);
    setPeerText(text);
    io.found.connectFailReason = noFailure;
    if (log.isVerbose()) {
        log.LogInfo(address.ipv6 ? "connecting to IPV6 address..." : "connecting to IPV4 address...");
        log.LogDataSb("ipAddress", text);
    }
    if (!createSocket(address.ipv6, settings, log) || !bindLocalEnd(settings, log)) {
        setHandle(nullptr);
        return failConnect(noSocket, "Failed to create socket for connecting.", io, log);
    }
    setKeepAlive(true);
    if (connectTo(address, timeoutMs, io, log)) return !(io.found.connectFailed = false);
    setHandle(nullptr);
    io.found.connectFailed = true;
    return false;
}

bool QuarvelSocket::connectTo(const NetworkAddress& address, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const Handle socket = handle();
    auto rejected = [&](int error) {
        logWsaError(error, io, log);
        io.found.connectFailReason = connectRejected;
        return false;
    };
    if (!socket) return failConnect(noSocket, "Cannot connect, invalid socket", io, log);
    if (!socket->connect(address)) {
        if (platform::networkError() != platform::wouldBlock) return rejected(platform::networkError());
        if (log.isVerbose()) {
            log.LogInfo("Waiting for the connect to complete...");
            log.LogDataLong("connectTimeoutMs", timeoutMs);
        }
        if (!waitFor(socket, writing, timeoutMs, io, log)) {
            if (io.found.timedOut) {
                log.LogError("timeout waiting for connect to complete;");
                log.LogDataLong("timeoutMs", timeoutMs);
            }
            io.found.connectFailReason = io.found.aborted    ? connectAborted
                                         : io.found.timedOut ? connectTimedOut
                                                             : connectRejected;
            io.logSocketResults("failedWaitToConnect", log);
            return false;
        }
        if (const int error = socket->takeError())
            return (log.LogError("getsockopt indicates an error."), rejected(error));
    }
    socket->allowWaitsInside();
    m_connected = true;
    m_sendRate.resetPerformanceMon();
    m_receiveRate.resetPerformanceMon();
    if (log.isVerbose()) {
        StringBuffer text;
        int port = 0;
        if (getSockName(text, port, log)) (log.LogDataSb("myIP", text), log.LogDataLong("myPort", port));
        log.LogInfo("socket connect successful.");
    }
    return true;
}

// Replaces the socket that the object had.
bool QuarvelSocket::createSocket(bool ipv6, const ConnectionSettings& settings, LogBase& log) {
    setHandle(platform::Socket::open(platform::Socket::Kind::tcp, ipv6));
    if (isInvalidSocket()) {
        logNetworkError(platform::networkError(), log);
        return fail(log, ipv6 ? "Failed to create TCP socket (AF_INET6 / SOCK_STREAM)"
                              : "Failed to create TCP socket (AF_INET / SOCK_STREAM)");
    }
    setSoSndBuf(settings.sendBufferSet ? uint32_t(settings.sendBufferSize) : m_sendBuffer.load(), log);
    setSoRcvBuf(settings.receiveBufferSet ? uint32_t(settings.receiveBufferSize) : m_receiveBuffer.load(), log);
    return true;
}

// The address is the settings' ClientIpAddress, or any.
bool QuarvelSocket::bind(int port, const ConnectionSettings& settings, bool& inUse, LogBase& log) {
    const Handle socket = handle();
    inUse = false;
    if (!socket || !checkPort(port, SocketParams(), log)) return false;
    StringBuffer text(settings.clientIpAddress.getUtf8Sb());
    text.trim();
    NetworkAddress address;
    address.ipv6 = socket->isIpv6();
    if (!text.isEmpty() && !(socket->isIpv6() ? parseIpv6(text, address) : parseIpv4(text, address))) {
        log.LogError(socket->isIpv6() ? "Invalid IPv6 address" : "Invalid IPv4 address");
        log.LogDataSb(socket->isIpv6() ? "ipv6Addr" : "ipv4Addr", text);
        return false;
    }
    address.port = uint16_t(port);
    if (socket->bind(address)) return true;
    const int error = platform::networkError();
    inUse = error == platform::addressInUse;
    if (error == platform::networkAccessDenied)
        log.LogError("It may be that another process on this same computer is already listening on the same port.");
    logNetworkError(error, log);
    return fail(log, "Socket bind failed.");
}

bool QuarvelSocket::bindLocalEnd(const ConnectionSettings& settings, LogBase& log) {
    if (settings.clientIpAddress.isEmpty() && settings.clientPort == 0) return true;
    log.LogDataX("bindIpAddr3", settings.clientIpAddress);
    if (settings.clientPort) log.LogDataLong("bindPort", settings.clientPort);
    bool inUse;
    return bind(settings.clientPort, settings, inUse, log) || fail(log, "Failed to bind to local IP address");
}

bool QuarvelSocket::createForListening(const ConnectionSettings& settings, LogBase& log) {
    if (!createSocket(settings.preferIpv6, settings, log)) return fail(log, "Failed to create socket.");
    const Handle socket = handle();
    // Passes over closed connections alone: a port where somebody listens stays taken.
    socket->setOption(Option::reuseAddress, settings.soReuseAddr);
    if (socket->isIpv6()) socket->setOption(Option::ipv6Only, true);
    return true;
}

bool QuarvelSocket::startListening(int backlog, const char* failure, LogBase& log) {
    const Handle socket = handle();
    if (socket && socket->listen(std::max(backlog, 1))) return m_listening = true;
    log.LogError(failure);
    logNetworkError(platform::networkError(), log);
    setHandle(nullptr);
    return false;
}

bool QuarvelSocket::bindAndListen(const ConnectionSettings& settings, LogBase& log) {
    bool inUse;
    if (!createForListening(settings, log)) return false;
    if (bind(0, settings, inUse, log)) return startListening(1, "Failed to listen on socket.", log);
    setHandle(nullptr);
    return fail(log, "Failed to bind socket.");
}

bool QuarvelSocket::bindPortAndListen(int port, const ConnectionSettings& settings, LogBase& log) {
    bool inUse;
    if (!createForListening(settings, log)) return false;
    if (bind(port, settings, inUse, log)) return startListening(1, "Failed to listen on socket.", log);
    setHandle(nullptr);
    return false;
}

bool QuarvelSocket::bindAndListenPortRange(int firstPort, int lastPort, int backlog, int& port,
                                           const ConnectionSettings& settings, LogBase& log) {
    if (!createForListening(settings, log)) return false;
    const int count = std::max(lastPort - firstPort, 0) + 1;
    const int first = int(randomIntInRange(0, uint32_t(count - 1)));
    for (int i = 0; i < count; ++i) {
        port = firstPort + (first + i) % count;
        LogNull silent;
        bool inUse;
        if (!bind(port, settings, inUse, silent)) continue;
        log.LogDataLong("port", port);
        return startListening(backlog, "Failed to listen on socket.", log);
    }
    setHandle(nullptr);
    log.LogError("Failed to find usable port in range");
    log.LogDataLong("startingPort", firstPort);
    log.LogDataLong("endingPort", lastPort);
    return false;
}

bool QuarvelSocket::listenOnPort(int& port, int backlog, const ConnectionSettings& settings, const SocketParams& io,
                                 LogBase& log) {
    LogContextExitor context(log, "listenOnPort");
    io.initFlags();
    if (!createForListening(settings, log)) return false;
    // A port that somebody is about to give back is worth a wait, and no line.
    constexpr uint32_t longestMs = 2000, stepMs = 100;
    const uint32_t window = settings.connectTimeoutMs == 0 ? longestMs : std::min(settings.connectTimeoutMs, longestMs);
    LogNull silent;
    bool inUse = false, bound = false;
    for (uint32_t waited = 0; waited < window; waited += stepMs) {
        bound = bind(port, settings, inUse, silent);
        if (bound || !inUse || io.queryAbort(log)) break;
        platform::sleepMs(stepMs);
    }
    if (!bound && !bind(port, settings, inUse, log)) {
        setHandle(nullptr);
        return false;
    }
    StringBuffer address;
    if (port == 0 && !getSockName(address, port, log)) {
        setHandle(nullptr);
        return fail(log, "Failed to get allocated port for listening.");
    }
    return startListening(backlog, "listen failed.", log);
}

bool QuarvelSocket::acceptNextConnection(QuarvelSocket& accepted, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "acceptNextConnection");
    io.initFlags();
    const Handle socket = handle();
    if (!socket) return fail(log, "No socket for accepting a connection.");
    Handle caller = socket->accept();
    if (!caller) {
        logWsaError(platform::networkError(), io, log);
        return fail(log, "accept socket call returned INVALID_SOCKET");
    }
    caller->allowWaitsInside();
    accepted.setHandle(std::move(caller));
    accepted.setSoSndBuf(accepted.m_sendBuffer, log);
    accepted.setSoRcvBuf(accepted.m_receiveBuffer, log);
    accepted.m_connected = true;
    return true;
}

bool QuarvelSocket::dnsLookup(TextView domain, StringBuffer& address, uint32_t timeoutMs, const SocketParams& io,
                              LogBase& log) {
    LogContextExitor context(log, "dnsLookup");
    io.initFlags();
    StringBuffer name(domain);
    name.trim();
    if (log.isVerbose()) log.LogDataSb("domain", name);
    address.clear();
    if (name.isEmpty()) return fail(log, "DNS lookup failed; domain name is empty");
    if (isDottedIpv4(name)) return address.append(name);
    if (name.equalsNoCase("localhost")) return address.append("127.0.0.1");

    const uint64_t start = platform::tickCount64(), limit = waitLimit(timeoutMs);
    ResolveOutcome outcome;
    // False: there is no time for another name.
    auto tried = [&](TextView candidate, const char* context) {
        LogContextExitor attempt(log, context);
        const uint64_t spent = platform::tickCount64() - start;
        outcome.timedOut = spent >= limit;
        if (!outcome.timedOut) resolveIpv4(candidate, address, outcome, uint32_t(limit - spent), io.monitor(), log);
        return !address.isEmpty() || outcome.aborted || outcome.timedOut;
    };
    StringBuffer cleaned;
    cleanHostname(name, cleaned);
    bool done = tried(name, "resolveHostname1") || cleaned.isEmpty();
    if (!done && cleaned.getSize() != name.getSize()) done = tried(cleaned, "resolveHostname2");
    if (!done && cleaned.countCharOccurrences('.') == 1) {
        cleaned.prepend("www.");
        tried(cleaned, "resolveHostname3");
    }
    io.found.aborted = outcome.aborted;
    io.found.timedOut = outcome.timedOut;
    if (!address.isEmpty()) return true;
    if (outcome.timedOut) log.LogError("DNS timed out.");
    log.LogError("DNS lookup failed.");
    log.LogDataSb("domain", name);
    return false;
}

}  // namespace quarvel
