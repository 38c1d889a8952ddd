#include "net/conn/api/Socket.h"

#include <algorithm>

#include "io/SysTime.h"
#include "net/conn/api/SocketCall.h"
#include "net/names/LocalHost.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// The object, its properties, and which socket of a set is meant

static int64_t secondsNow() {
    FileTime64 now;
    now.setFromCurrentTime();
    return now.unixSeconds;
}

static int nextObjectId() {
    static std::atomic<int> last{0};
    return ++last;
}

ClsSocket::ClsSocket() : m_objectId(nextObjectId()) { put_HttpProxyForHttp(true); }

ClsSocket::~ClsSocket() = default;

Ref<Socket2> ClsSocket::getConnectionRef() const {
    return m_link.read([](const Link& link) { return link.connection; });
}

Ref<SshConnection> ClsSocket::getSshTransport() const {
    const Ref<Socket2> connection = getConnectionRef();
    return connection ? connection->getSshTunnel() : nullptr;
}

Ref<ClsSocket> ClsSocket::selectedSocket() const {
    return m_set.read([](const Set& set) {
        if (set.index < 0) return Ref<ClsSocket>();
        const size_t index = size_t(set.index);
        if (set.selector == Selector::member) return index < set.members.size() ? set.members[index] : nullptr;
        const std::vector<int>& ready = set.selector == Selector::readable ? set.readable : set.writable;
        if (index >= ready.size()) return Ref<ClsSocket>();
        const auto found = std::ranges::find(set.members, ready[index], [](auto& each) { return each->m_objectId; });
        return found == set.members.end() ? nullptr : *found;
    });
}

Ref<ClsSocket> ClsSocket::socketForIo() {
    Ref<ClsSocket> socket(this);
    while (Ref<ClsSocket> next = socket->selectedSocket()) socket = std::move(next);
    return socket;
}

int ClsSocket::selector(Selector kind) const {
    return m_set.read([&](const Set& set) { return set.selector == kind ? set.index : -1; });
}

void ClsSocket::select(Selector kind, int index) {
    m_set.change([&](Set& set) {
        set.selector = kind;
        set.index = std::max(index, -1);
    });
}

int ClsSocket::get_NumSocketsInSet() const {
    return m_set.read([](const Set& set) { return int(set.members.size()); });
}

int ClsSocket::get_ElapsedSeconds() const {
    const int64_t start = m_timingStart;
    return start ? int(std::max<int64_t>(secondsNow() - start, 0)) : 0;
}

void ClsSocket::StartTiming() {
    m_timingStart = secondsNow();
    const Ref<ClsSocket> selected = socketForIo();
    selected->m_timingStart = m_timingStart.load();
}

bool ClsSocket::get_IsConnected() const {
    LogNull quiet;
    const Ref<Socket2> connection = getConnectionRef();
    return connection && connection->isConnected(quiet);
}

void ClsSocket::put_KeepAlive(bool on) {
    m_keepAlive = on;
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setKeepAlive(on);
}

void ClsSocket::put_MaxReadIdleMs(int ms) {
    m_maxReadIdleMs = std::max(ms, 0);
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setIdleTimeoutMs(uint32_t(m_maxReadIdleMs));
}

void ClsSocket::get_LocalIpAddress(XString& out) {
    MethodFrame frame(*this, "LocalIpAddress", MethodFrame::brief);
    const Ref<Socket2> connection = getConnectionRef();
    StringBuffer address;
    int port;
    if (connection && connection->getSockName(address, port, frame.log())) out.setFromUtf8(address);
}

int ClsSocket::get_LocalPort() {
    MethodFrame frame(*this, "LocalPort", MethodFrame::brief);
    const Ref<Socket2> connection = getConnectionRef();
    StringBuffer address;
    int port = 0;
    return connection && connection->getSockName(address, port, frame.log()) ? port : 0;
}

void ClsSocket::get_RemoteIpAddress(XString& out) const {
    const Ref<Socket2> connection = getConnectionRef();
    StringBuffer address;
    int port;
    if (connection && connection->getPeerName(address, port)) out.setFromUtf8(address);
}

int ClsSocket::get_RemotePort() const {
    const Ref<Socket2> connection = getConnectionRef();
    StringBuffer address;
    int port = 0;
    return connection && connection->getPeerName(address, port) ? port : 0;
}

void ClsSocket::get_MyIpAddress(XString& out) const {
    StringBuffer address;
    if (myIpAddress(address)) out.setFromUtf8(address);
}

int ClsSocket::bytesPerSecond(PerformanceMon::Kind direction) const {
    const Ref<Socket2> connection = getConnectionRef();
    const uint64_t rate = connection ? connection->getBytesPerSecond(direction) : 0;
    return rate <= INT32_MAX ? int(rate) : 0;
}

int ClsSocket::get_ReceivedCount() const {
    const Ref<Socket2> connection = getConnectionRef();
    return connection ? int(uint32_t(connection->getReceivedCount())) : 0;
}

void ClsSocket::put_ReceivedCount(int count) {
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setReceivedCount(uint64_t(std::max(count, 0)));
}

void ClsSocket::get_SessionLog(XString& out) const {
    XString encoding;
    get_SessionLogEncoding(encoding);
    m_sessionLog.toText(encoding, out);
}

void ClsSocket::ClearSessionLog() {
    m_lastMethodFailed = false;
    m_sessionLog.clear();
}

void ClsSocket::put_SoRcvBuf(int size) {
    _clsTls::put_SoRcvBuf(size);
    LogContextExitor context(log(), "SoRcvBuf");
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setSoRcvBuf(uint32_t(size), log());
}

void ClsSocket::put_SoSndBuf(int size) {
    _clsTls::put_SoSndBuf(size);
    LogContextExitor context(log(), "SoSndBuf");
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setSoSndBuf(uint32_t(size), log());
}

void ClsSocket::put_TcpNoDelay(bool on) {
    _clsTls::put_TcpNoDelay(on);
    LogContextExitor context(log(), "TcpNoDelay");
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setTcpNoDelay(on, log());
}

void ClsSocket::put_BandwidthThrottleUp(int bytesPerSecond) {
    _clsTls::put_BandwidthThrottleUp(bytesPerSecond);
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setBandwidthThrottleUp(bytesPerSecond);
}

void ClsSocket::put_BandwidthThrottleDown(int bytesPerSecond) {
    _clsTls::put_BandwidthThrottleDown(bytesPerSecond);
    if (const Ref<Socket2> connection = getConnectionRef()) connection->setBandwidthThrottleDown(bytesPerSecond);
}

int ClsSocket::failReasonOf(const SocketParams& io) {
    const SocketFindings& found = io.found;
    if (found.timedOut) return timedOut;
    if (found.aborted) return aborted;
    if (found.errorClass == SocketErrorClass::reset) return connectionReset;
    if (found.errorClass == SocketErrorClass::aborted) return connectionAborted;
    if (found.fatal) return fatalError;
    return found.closed ? connectionClosed : noReason;
}

}  // namespace quarvel
