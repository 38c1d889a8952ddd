#include <algorithm>

#include "net/transport/QuarvelFdSet.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/SocketErrors.h"
#include "platform/Clock.h"
#include "platform/NetworkSocket.h"

// How a socket waits, receives, sends and ends.

namespace quarvel {

namespace {

constexpr uint32_t stepMs = 66;  // between two questions whether to abort
constexpr size_t mostAtOnce = 1 << 20;

// Marks what may run once at a time. False: it runs already.
class Entered {
public:
    explicit Entered(std::atomic<bool>& running) : m_running(running), m_entered(!running.exchange(true)) {}
    ~Entered() {
        if (m_entered) m_running = false;
    }
    Entered(const Entered&) = delete;
    Entered& operator=(const Entered&) = delete;
    explicit operator bool() const { return m_entered; }

private:
    std::atomic<bool>& m_running;
    const bool m_entered;
};

// A slow connection moves in small steps, or its average would be far from what was wished.
size_t pieceUnder(int64_t limit, size_t most) {
    return limit > 0 ? std::min(most, size_t(std::clamp<int64_t>(limit / 4, 1024, 16800))) : most;
}

bool isReady(const platform::Socket& socket, bool forReading, uint32_t waitMs) {
    platform::SocketWait wait{&socket, forReading};
    return platform::waitForSockets({&wait, 1}, waitMs) != 0;
}

bool isReadyEitherWay(const platform::Socket& socket, uint32_t waitMs) {
    platform::SocketWait waits[] = {{&socket, true}, {&socket, false}};
    return platform::waitForSockets(waits, waitMs) != 0;
}

// Whether the first wait can be one inside the call.
bool waitsInside(const platform::Socket& socket, const BandwidthThrottle& throttle, uint32_t timeoutMs) {
    return socket.waitsInside() && throttle.limit() <= 0 && timeoutMs != pollOnce &&
           (timeoutMs == 0 || timeoutMs > platform::Socket::insideMs);
}
// What is left for others then: a signal may have ended it early.
uint32_t leftAfterInside(uint32_t timeoutMs, uint64_t start) {
    return timeoutMs ? uint32_t(timeoutMs - std::min<uint64_t>(platform::tickCount64() - start, timeoutMs - 1)) : 0;
}

bool failFatally(const SocketParams& io, const char* text, LogBase& log) {
    io.found.fatal = true;
    return fail(log, text);
}

bool failAborted(const SocketParams& io, const char* text, LogBase& log) {
    io.found.aborted = true;
    return fail(log, text);
}

}  // namespace

bool QuarvelSocket::failClosing(const SocketParams& io, LogBase& log) {
    io.found.closed = true;
    return fail(log, "Another thread is closing this socket.");
}

bool QuarvelSocket::waitFor(const Handle& socket, Direction direction, uint32_t timeoutMs, const SocketParams& io,
                            LogBase& log) {
    const uint64_t start = platform::tickCount64(), limit = waitLimit(timeoutMs);
    for (;;) {
        const uint64_t waited = std::min(platform::tickCount64() - start, limit);
        const uint32_t step = uint32_t(std::min<uint64_t>(limit - waited, stepMs));
        const uint32_t waitMs = timeoutMs == pollOnce ? 0 : step;
        const bool ready =
            direction == either ? isReadyEitherWay(*socket, waitMs) : isReady(*socket, direction == reading, waitMs);
        if (handle() != socket) return failClosing(io, log);
        if (ready) return true;
        if (timeoutMs == pollOnce || waited >= limit) {
            io.found.timedOut = true;
            return false;
        }
        if (io.monitor()) io.monitor()->noteSilence(step);
        if (io.queryAbort(log)) {
            io.found.aborted = true;
            return false;
        }
    }
}

bool QuarvelSocket::waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    io.initFlags();
    const Handle socket = handle();
    if (!socket) return failFatally(io, "Invalid socket.", log);
    const bool ready = waitFor(socket, reading, timeoutMs, io, log);
    return ready || (io.found.aborted && fail(log, "socket operation aborted by application"));
}

bool QuarvelSocket::waitWriteable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    io.initFlags();
    const Handle socket = handle();
    if (!socket) return failFatally(io, "invalid socket, not ready for writing.", log);
    if (waitFor(socket, writing, timeoutMs, io, log)) return true;
    if (io.found.aborted) return fail(log, "socket write aborted by application..");
    if (!io.found.timedOut || timeoutMs == pollOnce) return false;
    log.LogDataLong("timeoutMs", timeoutMs);
    return fail(log, "socket is not ready for writing;");
}

bool QuarvelSocket::pollReadable(const SocketParams& io, LogBase& log) {
    io.initFlags();
    if (io.queryAbort(log)) return failAborted(io, "Wait for data on socket aborted by app", log);
    const Handle socket = handle();
    if (!socket) return failFatally(io, "Cannot wait for socket data: not connected (invalid socket)", log);
    return waitFor(socket, reading, pollOnce, io, log);
}

// Receiving

bool QuarvelSocket::receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                 LogBase& log) {
    io.initFlags();
    const Handle socket = handle();
    if (!socket) return failFatally(io, "This socket is not connected", log);
    const Entered receiving(m_receiving);
    if (!receiving) return fail(log, "Another thread is already receiving on this socket.");
    return most == 0 || receiveSome(socket, most, out, timeoutMs, io, log);
}

bool QuarvelSocket::receiveSome(const Handle& socket, size_t most, DataBuffer& out, uint32_t timeoutMs,
                                const SocketParams& io, LogBase& log) {
    most = pieceUnder(m_throttleDown.limit(), std::min(most, mostAtOnce));
    const uint32_t reserved = uint32_t(std::min<size_t>(most, 4096));
    bool inside = waitsInside(*socket, m_throttleDown, timeoutMs);
    const uint64_t start = platform::tickCount64();
    // After a read that got less than it asked for there is hardly more yet: waiting at once saves a call in vain.
    for (bool wait = !inside && m_drained && timeoutMs != pollOnce;; wait = true) {
        // A peer that never stops sending leaves nothing to wait for.
        if (io.queryAbort(log)) return failAborted(io, "Socket recv aborted by application", log);
        if (wait && !waitFor(socket, reading, timeoutMs, io, log))
            return io.found.aborted && fail(log, "Socket recv aborted by application");
        if (m_throttleDown.throttle(reserved, io, log))
            return failAborted(io, "Aborted by application while download throttling (2)", log);
        if (m_closing) return fail(log, "Another thread is closing this socket.");
        uint8_t* const room = out.getAppendPtr(most);
        const ptrdiff_t count = inside ? socket->receiveWaiting(room, most) : socket->receive(room, most);
        if (std::exchange(inside, false)) timeoutMs = leftAfterInside(timeoutMs, start);
        m_throttleDown.adjustCurrent(std::max<ptrdiff_t>(count, 0) - int64_t(reserved));
        m_drained = count < ptrdiff_t(most);
        if (count > 0) {
            out.addToSize(size_t(count));
            if (m_measuring) m_receiveRate.updatePerformance32(uint64_t(count), io.monitor());
            if (io.monitor()) io.monitor()->consumeProgressNoAbort(count, log);
            return true;
        }
        const int error = count < 0 ? platform::networkError() : 0;
        if (error != platform::wouldBlock) return endReceiving(socket, error, io, log);
        if (timeoutMs == pollOnce) return !(io.found.timedOut = true);
    }
}

// The peer has closed, or the connection broke. Always false.
bool QuarvelSocket::endReceiving(const Handle& socket, int error, const SocketParams& io, LogBase& log) {
    if (handle() != socket) return failClosing(io, log);
    if (error) {
        logWsaError(error, io, log);
        m_connected = false;
        return failFatally(io, "Failed to receive data on the TCP socket", log);
    }
    if (log.isVerbose()) log.LogInfo("Connection closed by peer.");
    // Perhaps its own side alone: it may wait for an answer, or for the rest of what another thread sends.
    m_peerEnded = true;
    io.found.closed = true;
    return false;
}

// Sending

bool QuarvelSocket::sendBytes(std::span<const uint8_t> bytes, size_t pieceSize, size_t& sent, uint32_t timeoutMs,
                              const SocketParams& io, LogBase& log) {
    io.initFlags();
    sent = 0;
    const Handle socket = handle();
    if (!socket) return failFatally(io, "No socket exists for sending.", log);
    const Entered sending(m_sending);
    if (!sending) return fail(log, "Another thread is already sending on this socket.");
    pieceSize = pieceUnder(m_throttleUp.limit(), pieceSize ? std::max<size_t>(pieceSize, 1024) : mostAtOnce);
    while (sent < bytes.size()) {
        const auto piece = bytes.subspan(sent, std::min(pieceSize, bytes.size() - sent));
        size_t count = 0;
        if (!sendPiece(socket, piece, count, timeoutMs, io, log)) return false;
        sent += count;
        m_bulk.sent(count);
        if (m_measuring && count) m_sendRate.updatePerformance32(count, io.monitor());
        if (count && io.monitor() && io.monitor()->consumeProgress(int64_t(count), log))
            return failAborted(io, "Socket send aborted by application", log);
    }
    return true;
}

// One call of the system, or one wait until it takes more.
bool QuarvelSocket::sendPiece(const Handle& socket, std::span<const uint8_t> piece, size_t& count, uint32_t timeoutMs,
                              const SocketParams& io, LogBase& log) {
    if (io.queryAbort(log)) return failAborted(io, "Socket SendBytes2 aborted by application. (1a)", log);
    if (m_throttleUp.throttle(uint32_t(piece.size()), io, log))
        return failAborted(io, "Aborted by application while upload throttling (1b)", log);
    if (m_closing) return fail(log, "Another thread is closing this socket.");
    if (io.receiver && !feedReceiver(socket, io, log)) return false;
    if (m_bulk.pace(uint32_t(piece.size()), io, log))
        return failAborted(io, "Aborted by application while upload throttling (1c)", log);

    const bool inside = !io.receiver && waitsInside(*socket, m_throttleUp, timeoutMs);
    const uint64_t start = platform::tickCount64();
    const ptrdiff_t result =
        inside ? socket->sendWaiting(piece.data(), piece.size()) : socket->send(piece.data(), piece.size());
    const int error = result < 0 ? platform::networkError() : 0;
    count = size_t(std::max<ptrdiff_t>(result, 0));
    m_throttleUp.adjustCurrent(int64_t(count) - int64_t(piece.size()));
    if (result >= 0) return true;
    if (handle() != socket) return failClosing(io, log);
    if (error != platform::wouldBlock) {
        // A server that refuses a long body says so and closes: its answer may have come just now.
        if (io.receiver) feedReceiver(socket, io, log);
        log.LogError("Error sending on socket (1)");
        logWsaError(error, io, log);
        log.LogDataLong("send_size", int64_t(piece.size()));
        io.found.fatal = true;
        m_connected = false;  // what the peer has sent before can still be read
        return false;
    }
    if (timeoutMs == pollOnce) return !(io.found.sendWouldBlock = true);
    m_bulk.wouldBlock();
    // A server that answers while it reads stops reading when nobody takes its answer.
    const Direction direction = io.receiver && !m_receiving && !m_peerEnded ? either : writing;
    if (waitFor(socket, direction, inside ? leftAfterInside(timeoutMs, start) : timeoutMs, io, log)) return true;
    if (io.found.aborted) return fail(log, "Socket send aborted by application");
    if (!io.found.timedOut) return fail(log, "Socket send failed.");
    log.LogDataLong("idleTimeoutMs_wf", timeoutMs);
    return fail(log, "Socket send idle timeout");
}

// False: stop sending.
bool QuarvelSocket::feedReceiver(const Handle& socket, const SocketParams& io, LogBase& log) {
    if (m_receiving || m_peerEnded || !isReady(*socket, true, 0)) return true;
    DataBuffer arrived;
    if (!receiveBytes(16800, arrived, pollOnce, io, log) && io.hasNonTimeoutError() && !m_peerEnded)
        return fail(log, "Failed to receive TCP data while sending.");
    io.found.timedOut = io.found.closed = false;  // the next receive says it
    return arrived.isEmpty() || io.receiver->socketDataReceived(arrived.bytes(), io, log) ||
           fail(log, "Aborting the TLS send..");
}

// Ending

bool QuarvelSocket::isConnected(LogBase& log) {
    const Handle socket = handle();
    if (!socket || !m_connected || m_closing) return false;
    if (m_receiving || m_sending || log.hasOption("NoMsgPeek")) return true;
    uint8_t byte;
    const ptrdiff_t count = socket->receive(&byte, 1, true);
    if (count >= 0) return count > 0;
    if (platform::networkError() == platform::wouldBlock) return true;
    LogContextExitor context(log, "isConnected_recv_peek");
    logWsaError(platform::networkError(), SocketParams(), log);
    return false;
}

bool QuarvelSocket::sendFinOnly(LogBase& log) {
    LogContextExitor context(log, "sendFinOnly");
    const Handle socket = handle();
    if (!socket) return true;
    if (m_finSent.exchange(true)) {
        log.LogInfo("Already sent FIN.");
        return true;
    }
    if (socket->shutdownSending()) return true;
    log.LogError("error on socket shutdown(SD_SEND).");
    logWsaError(platform::networkError(), SocketParams(), log);
    if (!m_closing) setHandle(nullptr);
    return false;
}

bool QuarvelSocket::terminateConnection(bool quick, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "terminateConnection");
    const Handle socket = handle();
    const Entered closing(m_closing);
    if (!socket || !closing) return true;
    const bool listening = m_listening;
    bool clean = true;
    if (!quick && !listening) {
        if (m_finSent || socket->shutdownSending()) {
            clean = waitForPeerClose(socket, waitMs, io, log);
        } else {
            clean = false;
            log.LogError("error on socket shutdown.");
            logWsaError(platform::networkError(), io, log);
        }
    }
    if (log.hasOption("AbortiveClose")) socket->reset();
    setHandle(nullptr);
    if (log.isVerbose())
        log.LogInfo(listening ? "Closed listen socket."
                    : clean   ? "Cleanly terminated TCP connection."
                              : "Terminated TCP connection.");
    return clean;
}

void QuarvelSocket::reset() {
    if (const Handle socket = handle()) socket->reset();
    setHandle(nullptr);
}

// Closed before the peer has read all, a connection may lose the end of what was sent.
bool QuarvelSocket::waitForPeerClose(const Handle& socket, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    if (waitMs == pollOnce)
        waitMs = 0;
    else if (waitMs == 0 || waitMs >= 30000)
        waitMs = 30000;
    const uint64_t start = platform::tickCount64();
    uint8_t dropped[16384];
    // Who receives on another thread reads until the end, but is not to wait long for it.
    constexpr uint32_t receiverMs = 500;
    for (uint64_t idleSince = start; m_receiving; platform::sleepMs(1)) {
        const uint64_t now = platform::tickCount64();
        if (!socket->hasDelivered()) idleSince = now;
        if (now - start >= waitMs || now - idleSince >= receiverMs || io.queryAbort(log)) return false;
    }
    // What has arrived is dropped in any case: where it is left, the system resets the connection, and the peer loses
    // the end of what we sent.
    constexpr size_t mostLeft = 8 << 20;
    for (size_t late = 0;;) {
        const ptrdiff_t count = socket->receive(dropped, sizeof dropped);
        if (count == 0) {
            if (log.isVerbose()) log.LogInfo("TCP connection cleanly closed by peer.");
            return true;
        }
        if (count < 0 && platform::networkError() != platform::wouldBlock) return false;
        const uint64_t waited = platform::tickCount64() - start;
        if (io.queryAbort(log)) return false;
        if (waited >= waitMs && (count < 0 || (late += size_t(count)) > mostLeft)) return false;
        if (count < 0) isReady(*socket, true, uint32_t(std::min<uint64_t>(waitMs - waited, stepMs)));
    }
}

// Many sockets

bool QuarvelSocket::addWaits(QuarvelFdSet& set, int id, bool forReading) {
    return !(forReading && m_peerEnded) && set.addSocketWithId(*this, id, forReading);
}

bool QuarvelFdSet::addSocketWithId(const QuarvelSocket& socket, int id, bool forReading) {
    const auto handle = socket.handle();
    if (handle) m_members.push_back({handle, nullptr, id, forReading});
    return handle != nullptr;
}

void QuarvelFdSet::addWakeup(std::shared_ptr<platform::Wakeup> wakeup, int id) {
    if (wakeup) m_members.push_back({nullptr, std::move(wakeup), id, true});
}

bool QuarvelFdSet::fdSetSelect(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (m_members.empty()) return fail(log, "No sockets exists for fdSetSelect.");
    std::vector<platform::SocketWait> waits;
    const auto isReadyAnyway = [](const Member& member) { return !member.handle && !member.wakeup; };
    for (const Member& member : m_members)
        waits.push_back({member.handle.get(), member.forReading, member.wakeup.get()});
    if (std::ranges::any_of(m_members, isReadyAnyway)) timeoutMs = 0;
    const uint64_t start = platform::tickCount64();
    int ready = 0;
    for (uint64_t waited = 0;;) {
        ready = platform::waitForSockets(waits, uint32_t(std::min<uint64_t>(timeoutMs - waited, stepMs)));
        waited = std::min<uint64_t>(platform::tickCount64() - start, timeoutMs);
        if (ready != 0 || waited >= timeoutMs) break;
        if (io.queryAbort(log)) {
            log.LogError("socket set select aborted by application callback");
            break;
        }
    }
    std::vector<Member> members;
    for (size_t i = 0; i < waits.size(); ++i)
        if (waits[i].ready || isReadyAnyway(m_members[i])) members.push_back(std::move(m_members[i]));
    m_members = std::move(members);
    return ready >= 0 || fail(log, "select system call failed.");
}

}  // namespace quarvel
