#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/NetworkAddress.h"

namespace quarvel::platform {

// Why a call to the network failed: the numbers by which texts and callers know it.
enum NetworkErrorCode : int {
    networkAccessDenied = 10013,
    networkInvalidArgument = 10022,
    tooManySockets = 10024,
    wouldBlock = 10035,
    inProgress = 10036,
    protocolNotSupported = 10043,
    familyNotSupported = 10047,
    addressInUse = 10048,
    addressNotAvailable = 10049,
    networkDown = 10050,
    networkUnreachable = 10051,
    connectionAborted = 10053,
    connectionReset = 10054,
    noBuffers = 10055,
    notConnected = 10057,
    connectTimedOut = 10060,
    connectionRefused = 10061,
    hostUnreachable = 10065,
    hostNotFound = 11001,
    tryNameAgain = 11002,
    nameServerFailed = 11003,
    noNameData = 11004,
};

// Why this thread's last failed call failed.
int networkError();

// One socket of the system, freed with the object. Those who use it share it; so nobody waits on a
// number that the system has given to somebody else.
class Socket {
public:
    enum class Kind { tcp, udp };
    enum class Option { sendBuffer, receiveBuffer, noDelay, quickAck, keepAlive, reuseAddress, broadcast, ipv6Only };

    static std::shared_ptr<Socket> open(Kind kind, bool ipv6);
    ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    bool bind(const NetworkAddress& address);
    bool listen(int backlog);
    std::shared_ptr<Socket> accept();
    // False with wouldBlock: it goes on. When the socket is writable, takeError tells how it ended.
    bool connect(const NetworkAddress& address);
    int takeError();

    // The count of bytes, or -1. Of receive, 0 is the end.
    ptrdiff_t receive(void* out, size_t size, bool peek = false);
    ptrdiff_t send(const void* bytes, size_t size);
    bool sendTo(const NetworkAddress& address, const void* bytes, size_t size);
    // The same, with a wait of up to so long inside the call, once that is allowed on a connected socket: a call less
    // than to wait first. What fails with wouldBlock has waited in vain.
    static constexpr uint32_t insideMs = 60;
    void allowWaitsInside();
    bool waitsInside() const { return m_waitsInside; }
    ptrdiff_t receiveWaiting(void* out, size_t size);
    ptrdiff_t sendWaiting(const void* bytes, size_t size);

    bool shutdownSending();
    // Whether the peer's system has all that was sent.
    bool hasDelivered() const;
    // Wakes everybody who waits on it.
    void shutdown();
    // Ends the connection without a farewell: the peer sees a reset.
    void reset();

    bool isIpv6() const { return m_ipv6; }
    int number() const { return m_number; }
    // Of the whole process.
    static int openCount() { return s_open.load(std::memory_order_relaxed); }
    bool setOption(Option option, int value);
    bool getOption(Option option, int& value) const;
    // Asks a silent peer after so many seconds, and again at this interval, whether it is still there.
    bool setKeepAliveTimes(int idleSeconds, int intervalSeconds);
    bool localAddress(NetworkAddress& out) const;
    bool peerAddress(NetworkAddress& out) const;

private:
    Socket(int number, bool ipv6) : m_number(number), m_ipv6(ipv6) { ++s_open; }

    static inline std::atomic<int> s_open{0};

    const int m_number;
    const bool m_ipv6;
    bool m_waitsInside = false;
};

// The IPv4 address from which this machine would reach the world. Nothing is sent for it.
bool outgoingAddress(NetworkAddress& out);

// Waits until one of these is ready, or until the time is over. A socket that failed, or whose peer closed, is ready.
// Each wait has a socket, a wake-up or neither, which is never ready; several may have the same. The result is how many
// are ready, or -1.
class Wakeup;
struct SocketWait {
    const Socket* socket;
    bool forReading = true;  // else for writing
    const Wakeup* wakeup = nullptr;
    bool ready = false;
};
int waitForSockets(std::span<SocketWait> waits, uint32_t timeoutMs);

}  // namespace quarvel::platform
