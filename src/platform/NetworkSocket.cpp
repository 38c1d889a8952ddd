#include "platform/NetworkSocket.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "platform/Clock.h"
#include "platform/Wakeup.h"

namespace quarvel::platform {

namespace {

thread_local int lastFailure = 0;

int codeOf(int number) {
    constexpr struct {
        int number, code;
    } pairs[] = {
        {EAGAIN, wouldBlock},
        {EINTR, wouldBlock},
        {EINPROGRESS, wouldBlock},
        {EALREADY, wouldBlock},
        {EACCES, networkAccessDenied},
        {EPERM, networkAccessDenied},
        {EINVAL, networkInvalidArgument},
        {EMFILE, tooManySockets},
        {ENFILE, tooManySockets},
        {EPROTONOSUPPORT, protocolNotSupported},
        {EAFNOSUPPORT, familyNotSupported},
        {EADDRINUSE, addressInUse},
        {EADDRNOTAVAIL, addressNotAvailable},
        {ENETDOWN, networkDown},
        {ENETUNREACH, networkUnreachable},
        {ECONNABORTED, connectionAborted},
        {ECONNRESET, connectionReset},
        {EPIPE, connectionAborted},
        {ENOBUFS, noBuffers},
        {ENOMEM, noBuffers},
        {ENOTCONN, notConnected},
        {ETIMEDOUT, connectTimedOut},
        {ECONNREFUSED, connectionRefused},
        {EHOSTUNREACH, hostUnreachable},
    };
    for (const auto& pair : pairs)
        if (pair.number == number) return pair.code;
    return number;
}

bool succeeded(ptrdiff_t result) {
    if (result < 0) lastFailure = codeOf(errno);
    return result >= 0;
}

ptrdiff_t noted(ptrdiff_t result) {
    succeeded(result);
    return result;
}

// Repeats a call that a signal broke off.
template <class Call>
ptrdiff_t repeated(Call call) {
    ptrdiff_t result;
    do result = call();
    while (result < 0 && errno == EINTR);
    return noted(result);
}

struct SystemAddress {
    SystemAddress() = default;
    explicit SystemAddress(const NetworkAddress& address) {
        if (address.ipv6) {
            auto& in = reinterpret_cast<sockaddr_in6&>(storage);
            in.sin6_family = AF_INET6;
            in.sin6_port = htons(address.port);
            in.sin6_scope_id = address.zone;
            std::memcpy(&in.sin6_addr, address.bytes.data(), 16);
            size = sizeof in;
        } else {
            auto& in = reinterpret_cast<sockaddr_in&>(storage);
            in.sin_family = AF_INET;
            in.sin_port = htons(address.port);
            std::memcpy(&in.sin_addr, address.bytes.data(), 4);
            size = sizeof in;
        }
    }
    void get(NetworkAddress& out) const {
        out = {};
        out.ipv6 = storage.ss_family == AF_INET6;
        if (out.ipv6) {
            auto& in = reinterpret_cast<const sockaddr_in6&>(storage);
            out.port = ntohs(in.sin6_port);
            out.zone = in.sin6_scope_id;
            std::memcpy(out.bytes.data(), &in.sin6_addr, 16);
        } else {
            auto& in = reinterpret_cast<const sockaddr_in&>(storage);
            out.port = ntohs(in.sin_port);
            std::memcpy(out.bytes.data(), &in.sin_addr, 4);
        }
    }
    sockaddr* data() { return reinterpret_cast<sockaddr*>(&storage); }

    sockaddr_storage storage{};
    socklen_t size = sizeof storage;
};

std::pair<int, int> systemOption(Socket::Option option) {
    switch (option) {
        case Socket::Option::sendBuffer:
            return {SOL_SOCKET, SO_SNDBUF};
        case Socket::Option::receiveBuffer:
            return {SOL_SOCKET, SO_RCVBUF};
        case Socket::Option::noDelay:
            return {IPPROTO_TCP, TCP_NODELAY};
        case Socket::Option::quickAck:
            return {IPPROTO_TCP, TCP_QUICKACK};
        case Socket::Option::keepAlive:
            return {SOL_SOCKET, SO_KEEPALIVE};
        case Socket::Option::reuseAddress:
            return {SOL_SOCKET, SO_REUSEADDR};
        case Socket::Option::broadcast:
            return {SOL_SOCKET, SO_BROADCAST};
        case Socket::Option::ipv6Only:
            return {IPPROTO_IPV6, IPV6_V6ONLY};
    }
    return {};
}

}  // namespace

int networkError() { return lastFailure; }

std::shared_ptr<Socket> Socket::open(Kind kind, bool ipv6) {
    const int type = kind == Kind::tcp ? SOCK_STREAM : SOCK_DGRAM;
    const int number = ::socket(ipv6 ? AF_INET6 : AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    return succeeded(number) ? std::shared_ptr<Socket>(new Socket(number, ipv6)) : nullptr;
}

Socket::~Socket() {
    ::close(m_number);
    --s_open;
}

bool Socket::bind(const NetworkAddress& address) {
    SystemAddress system(address);
    return succeeded(::bind(m_number, system.data(), system.size));
}

bool Socket::listen(int backlog) { return succeeded(::listen(m_number, backlog)); }

std::shared_ptr<Socket> Socket::accept() {
    const auto number = repeated([&] { return ::accept4(m_number, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC); });
    return number < 0 ? nullptr : std::shared_ptr<Socket>(new Socket(int(number), m_ipv6));
}

bool Socket::connect(const NetworkAddress& address) {
    SystemAddress system(address);
    // Not repeated after a signal: the connection is being made then all the same.
    return succeeded(::connect(m_number, system.data(), system.size));
}

int Socket::takeError() {
    int error = 0;
    socklen_t size = sizeof error;
    if (!succeeded(::getsockopt(m_number, SOL_SOCKET, SO_ERROR, &error, &size))) return lastFailure;
    return error ? codeOf(error) : 0;
}

ptrdiff_t Socket::receive(void* out, size_t size, bool peek) {
    return repeated([&] { return ::recv(m_number, out, size, MSG_DONTWAIT | (peek ? MSG_PEEK : 0)); });
}

ptrdiff_t Socket::send(const void* bytes, size_t size) {
    return repeated([&] { return ::send(m_number, bytes, size, MSG_DONTWAIT | MSG_NOSIGNAL); });
}

void Socket::allowWaitsInside() {
    const timeval limit{0, insideMs * 1000};
    const int flags = ::fcntl(m_number, F_GETFL);
    m_waitsInside = flags >= 0 && ::setsockopt(m_number, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit) == 0 &&
                    ::setsockopt(m_number, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) == 0 &&
                    ::fcntl(m_number, F_SETFL, flags & ~O_NONBLOCK) == 0;
}

// A signal ends these waits: repeated, they would never end while a profiler sends one each millisecond.
ptrdiff_t Socket::receiveWaiting(void* out, size_t size) { return noted(::recv(m_number, out, size, 0)); }

ptrdiff_t Socket::sendWaiting(const void* bytes, size_t size) {
    return noted(::send(m_number, bytes, size, MSG_NOSIGNAL));
}

bool Socket::sendTo(const NetworkAddress& address, const void* bytes, size_t size) {
    SystemAddress system(address);
    return repeated([&] { return ::sendto(m_number, bytes, size, MSG_NOSIGNAL, system.data(), system.size); }) >= 0;
}

bool Socket::shutdownSending() { return succeeded(::shutdown(m_number, SHUT_WR)); }

bool Socket::hasDelivered() const {
    int waiting = 0;
    return ::ioctl(m_number, SIOCOUTQ, &waiting) != 0 || waiting == 0;
}

void Socket::shutdown() { ::shutdown(m_number, SHUT_RDWR); }

void Socket::reset() {
    sockaddr none{};
    none.sa_family = AF_UNSPEC;
    ::connect(m_number, &none, sizeof none);
}

bool Socket::setOption(Option option, int value) {
    const auto [level, name] = systemOption(option);
    return succeeded(::setsockopt(m_number, level, name, &value, sizeof value));
}

bool Socket::getOption(Option option, int& value) const {
    const auto [level, name] = systemOption(option);
    socklen_t size = sizeof value;
    return succeeded(::getsockopt(m_number, level, name, &value, &size));
}

bool Socket::setKeepAliveTimes(int idleSeconds, int intervalSeconds) {
    return succeeded(::setsockopt(m_number, IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds)) &&
           succeeded(::setsockopt(m_number, IPPROTO_TCP, TCP_KEEPINTVL, &intervalSeconds, sizeof intervalSeconds));
}

bool Socket::localAddress(NetworkAddress& out) const {
    SystemAddress system;
    if (!succeeded(::getsockname(m_number, system.data(), &system.size))) return false;
    system.get(out);
    return true;
}

bool Socket::peerAddress(NetworkAddress& out) const {
    SystemAddress system;
    if (!succeeded(::getpeername(m_number, system.data(), &system.size))) return false;
    system.get(out);
    return true;
}

bool outgoingAddress(NetworkAddress& out) {
    NetworkAddress documentation;  // 192.0.2.1 is nobody's
    documentation.bytes = {192, 0, 2, 1};
    documentation.port = 9;
    const auto socket = Socket::open(Socket::Kind::udp, false);
    return socket && socket->connect(documentation) && socket->localAddress(out);
}

int waitForSockets(std::span<SocketWait> waits, uint32_t timeoutMs) {
    pollfd few[4] = {};
    std::vector<pollfd> many(waits.size() > std::size(few) ? waits.size() : 0);
    pollfd* const first = many.empty() ? few : many.data();
    for (size_t i = 0; i < waits.size(); ++i) {
        const SocketWait& wait = waits[i];
        const int number = wait.socket ? wait.socket->number() : wait.wakeup ? wait.wakeup->number() : -1;
        first[i] = {number, short(wait.forReading ? POLLIN : POLLOUT), 0};
    }
    const uint32_t start = tickCount();
    int ready;
    for (uint32_t left = timeoutMs;; left = timeoutMs - std::min(timeoutMs, tickCount() - start)) {
        ready = ::poll(first, waits.size(), int(std::min<uint32_t>(left, INT32_MAX)));
        if (ready >= 0 || errno != EINTR) break;
    }
    succeeded(ready);
    for (size_t i = 0; i < waits.size(); ++i) waits[i].ready = ready > 0 && first[i].revents;
    return ready;
}

}  // namespace quarvel::platform
