#include "net/conn/Socket2.h"

#include "net/transport/QuarvelSocket.h"
#include "ssh/transport/SshConnection.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

Socket2::Socket2() = default;

Socket2::Socket2(Ref<Carrier> carrier) : m_top(std::move(carrier)) {}

// Whoever drops a connection, the collector of garbage among them, waits for no peer.
Socket2::~Socket2() {
    LogNull quiet;
    sockClose(Closing::quick, pollOnce, nullptr, quiet);
}

Ref<Carrier> Socket2::top() const {
    CritSecExitor lock(m_stackLock);
    return m_top;
}

void Socket2::setTop(Ref<Carrier> carrier) {
    CritSecExitor lock(m_stackLock);
    std::swap(m_top, carrier);
}

bool Socket2::setTopUnlessClosed(Ref<Carrier> carrier, uint32_t closings) {
    CritSecExitor lock(m_stackLock);
    if (m_closings != closings) return false;
    std::swap(m_top, carrier);
    return true;
}

Ref<Carrier> Socket2::takeTop() {
    CritSecExitor lock(m_stackLock);
    ++m_closings;
    return std::exchange(m_top, nullptr);
}

bool Socket2::replaceTop(const Ref<Carrier>& from, Ref<Carrier> to) {
    {
        CritSecExitor lock(m_stackLock);
        if (m_top == from) {
            m_top = std::move(to);
            return true;
        }
    }
    LogNull quiet;
    if (to) to->close(1, true, SocketParams(), quiet);
    return false;
}

Ref<Carrier> Socket2::connectedTop(const SocketParams& io, LogBase& log) const {
    Ref<Carrier> carrier = top();
    if (carrier) return carrier;
    io.initFlags();
    io.setConnectionClosed();
    log.LogError("No socket connection.");
    return {};
}

// What only the socket at the bottom has. A script in a test has none. A tunnel has one before anything goes through
// it.
template <class Use>
void Socket2::withTcp(Use use) const {
    Ref<Carrier> carrier = top();
    const Ref<SshConnection> tunnel = carrier ? nullptr : getSshTunnel();
    if (tunnel && tunnel->transport()) carrier = tunnel->transport()->carrier();
    if (QuarvelSocket* socket = carrier ? carrier->tcp() : nullptr) use(*socket);
}

bool Socket2::isConnected(LogBase& log) {
    const Ref<Carrier> carrier = top();
    return carrier && carrier->isConnected(log);
}

bool Socket2::canSend(LogBase& log) const {
    const Ref<Carrier> carrier = top();
    return carrier && carrier->canSend(log);
}

bool Socket2::waitWriteable(uint32_t waitMs, const SocketParams& io, LogBase& log) {
    bool writeable = false;
    withTcp([&](QuarvelSocket& socket) { writeable = socket.waitWriteable(waitMs, io, log); });
    return writeable;
}

bool Socket2::isSocketInvalid() const {
    bool invalid = true;
    withTcp([&](QuarvelSocket& socket) { invalid = socket.isInvalidSocket(); });
    return invalid;
}

bool Socket2::checkSocketExists(LogBase& log) const { return !isSocketInvalid() || fail(log, "No socket exists.."); }

void Socket2::logConnectionType(LogBase& log) const {
    log.LogData("ConnectionType", getSshTunnel() ? (isTls() ? "TLS inside SSH Tunnel" : "TCP inside SSH Tunnel")
                                  : isTls()      ? "SSL/TLS"
                                                 : "Unencrypted TCP/IP");
}

void Socket2::logSocketOptions(LogBase& log) const {
    withTcp([&](QuarvelSocket& socket) { socket.logSocketOptions(log); });
}

void Socket2::getHost(StringBuffer& out) const {
    CritSecExitor lock(m_stackLock);
    out.setString(m_host);
}

bool Socket2::getPeerName(StringBuffer& address, int& port) const {
    bool success = false;
    withTcp([&](QuarvelSocket& socket) { success = socket.getPeerName(address, port); });
    return success;
}

bool Socket2::getSockName(StringBuffer& address, int& port, LogBase& log) const {
    bool success = false;
    withTcp([&](QuarvelSocket& socket) { success = socket.getSockName(address, port, log); });
    return success;
}

int64_t Socket2::getSocketHandle() const {
    int64_t handle = -1;
    withTcp([&](QuarvelSocket& socket) { handle = socket.getSocketHandle64(); });
    return handle;
}

void Socket2::setTcpNoDelay(bool on, LogBase& log) {
    m_tcpNoDelay = on;
    withTcp([&](QuarvelSocket& socket) { socket.setTcpNoDelay(on, log); });
}

void Socket2::acknowledge() {
    withTcp([](QuarvelSocket& socket) { socket.acknowledge(); });
}

void Socket2::setKeepAlive(bool on) {
    withTcp([&](QuarvelSocket& socket) { socket.setKeepAlive(on); });
}

void Socket2::setSoRcvBuf(uint32_t size, LogBase& log) {
    withTcp([&](QuarvelSocket& socket) { socket.setSoRcvBuf(size, log); });
}

void Socket2::setSoSndBuf(uint32_t size, LogBase& log) {
    withTcp([&](QuarvelSocket& socket) { socket.setSoSndBuf(size, log); });
}

void Socket2::setBandwidthThrottleDown(int bytesPerSecond) {
    withTcp([&](QuarvelSocket& socket) { socket.setThrottleDown(bytesPerSecond); });
}

void Socket2::setBandwidthThrottleUp(int bytesPerSecond) {
    withTcp([&](QuarvelSocket& socket) { socket.setThrottleUp(bytesPerSecond); });
}

void Socket2::setBulkSendBehavior(bool on, bool cloudHost) {
    withTcp([&](QuarvelSocket& socket) { socket.setBulkSendBehavior(on, cloudHost); });
}

void Socket2::setPerfMonUpdates(bool on) {
    withTcp([&](QuarvelSocket& socket) { socket.setPerfMonUpdates(on); });
}

void Socket2::beginPerformanceChunk(PerformanceMon::Kind direction) {
    withTcp([&](QuarvelSocket& socket) { socket.performance(direction).beginPerformanceChunk(); });
}

void Socket2::endPerformanceChunk(PerformanceMon::Kind direction, ProgressMonitor* monitor) {
    withTcp([&](QuarvelSocket& socket) { socket.performance(direction).endPerformanceChunk(monitor); });
}

void Socket2::resetPerformanceMon(PerformanceMon::Kind direction) {
    withTcp([&](QuarvelSocket& socket) { socket.performance(direction).resetPerformanceMon(); });
}

uint64_t Socket2::getBytesPerSecond(PerformanceMon::Kind direction) const {
    uint64_t rate = 0;
    withTcp([&](QuarvelSocket& socket) { rate = socket.performance(direction).getRate(); });
    return rate;
}

}  // namespace quarvel
