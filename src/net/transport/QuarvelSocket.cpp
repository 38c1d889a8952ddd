#include "net/transport/QuarvelSocket.h"

#include <algorithm>

#include "net/names/IpAddress.h"
#include "net/names/NetworkErrors.h"
#include "net/transport/SocketErrors.h"
#include "platform/NetworkSocket.h"

// The object, its addresses and its options. How it connects and listens, and how it moves bytes and ends, stand in
// SocketConnect.cpp and SocketTransfer.cpp.

namespace quarvel {

using Option = platform::Socket::Option;

QuarvelSocket::~QuarvelSocket() {
    if (!handle()) return;
    LogNull log;
    terminateConnection(false, pollOnce, SocketParams(), log);
}

QuarvelSocket::Handle QuarvelSocket::handle() const {
    std::lock_guard lock(m_lock);
    return m_handle;
}

void QuarvelSocket::setHandle(Handle handle) {
    m_connected = m_listening = m_finSent = m_peerEnded = false;
    std::lock_guard lock(m_lock);
    m_handle.swap(handle);
    if (handle) handle->shutdown();
}

void QuarvelSocket::setPeerText(TextView text) {
    std::lock_guard lock(m_lock);
    m_peerText.setString(text);
}

bool QuarvelSocket::checkSocketExists(LogBase& log) const { return handle() || fail(log, "No socket exists.."); }

int64_t QuarvelSocket::getSocketHandle64() const {
    const Handle socket = handle();
    return socket ? socket->number() : -1;
}

void QuarvelSocket::getPeerText(StringBuffer& out) const {
    std::lock_guard lock(m_lock);
    out.setString(m_peerText);
}

bool QuarvelSocket::getPeerName(StringBuffer& address, int& port) const {
    const Handle socket = handle();
    platform::NetworkAddress peer;
    if (!socket || !socket->peerAddress(peer)) return false;
    address.clear();
    ipAddressToText(peer, address);
    port = peer.port;
    return true;
}

bool QuarvelSocket::getSockName(StringBuffer& address, int& port, LogBase& log) const {
    const Handle socket = handle();
    if (!socket) return fail(log, "Cannot get socket name: INVALID_SOCKET.");
    platform::NetworkAddress local;
    if (!socket->localAddress(local)) {
        log.LogError("Failed to getsockname");
        logNetworkError(platform::networkError(), log);
        return false;
    }
    address.clear();
    ipAddressToText(local, address);
    port = local.port;
    return true;
}

void QuarvelSocket::setKeepAlive(bool on) {
    const Handle socket = handle();
    if (socket && on) socket->setKeepAliveTimes(119, 29);
    if (socket) socket->setOption(Option::keepAlive, on);
}

void QuarvelSocket::setTcpNoDelay(bool on, LogBase& log) {
    const Handle socket = handle();
    if (!socket) return;
    if (log.isVerbose()) log.LogInfo(on ? "Turning on TCP_NODELAY." : "Turning off TCP_NODELAY.");
    socket->setOption(Option::noDelay, on);
}

void QuarvelSocket::acknowledge() {
    if (const Handle socket = handle()) socket->setOption(Option::quickAck, true);
}

void QuarvelSocket::setReuseAddr(bool on) {
    if (const Handle socket = handle()) socket->setOption(Option::reuseAddress, on);
}

void QuarvelSocket::setBufferSize(bool ofSending, uint32_t size, LogBase& log) {
    constexpr uint32_t page = 4096, largest = 8 << 20;
    if (size < page) return;
    size = std::min(size, largest) / page * page;
    (ofSending ? m_sendBuffer : m_receiveBuffer) = size;
    const Handle socket = handle();
    if (!socket) return;
    if (log.isVerbose()) {
        log.LogInfo(ofSending ? "Setting SO_SNDBUF size" : "Setting SO_RCVBUF size");
        log.LogDataLong(ofSending ? "sendBufSize" : "recvBufSize", size);
    }
    socket->setOption(ofSending ? Option::sendBuffer : Option::receiveBuffer, int(size));
}

void QuarvelSocket::logSocketOptions(LogBase& log) const {
    const Handle socket = handle();
    if (!socket) return;
    LogContextExitor context(log, "socketOptions");
    constexpr std::pair<Option, const char*> options[] = {{Option::sendBuffer, "SO_SNDBUF"},
                                                          {Option::receiveBuffer, "SO_RCVBUF"},
                                                          {Option::noDelay, "TCP_NODELAY"},
                                                          {Option::keepAlive, "SO_KEEPALIVE"}};
    int value = 0;
    for (const auto& [option, name] : options)
        if (socket->getOption(option, value)) log.LogDataLong(name, value);
}

bool QuarvelSocket::isBulkSendHost(TextView host) {
    StringBuffer name(host);
    for (const char* domain :
         {".blob.core.windows.net", ".amazonaws.com", "graph.microsoft.com", ".googleapis.com", ".dropboxapi.com"})
        if (name.containsNoCase(domain)) return true;
    return false;
}

}  // namespace quarvel
