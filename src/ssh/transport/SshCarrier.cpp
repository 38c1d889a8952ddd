/*
 * Carries a byte stream over one SSH channel, so that code made for a socket can run through a
 * tunnel. connect opens the channel and wraps it; receive, send and the waits then turn the
 * channel's status into the flags of io.found. Received data is handed out before the end is told:
 * receive gets to tellEnd when its wait is over and there is still nothing to take. close ends the
 * sending side first, drops what the peer still says, and then sends CLOSE.
 */
#include "ssh/transport/SshCarrier.h"

#include "net/transport/QuarvelSocket.h"
#include "net/transport/SocketErrors.h"
#include "platform/Clock.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

using Status = SshChannel::Status;

Ref<SshCarrier> SshCarrier::connect(const Ref<SshConnection>& connection, TextView host, int port, uint32_t timeoutMs,
                                    const SocketParams& io, LogBase& log, const std::function<bool()>& isGivenUp) {
    LogContextExitor context(log, "sshOpenChannel");
    if (log.isVerbose()) log.LogInfo("Opening new SSH channel within SSH tunnel.");
    SshChannel::Refusal refusal;
    Ref<SshChannel> channel =
        connection->openChannel(SshChannelOpening::directTcp(host, port), timeoutMs, io, log, &refusal, isGivenUp);
    if (channel) {
        log.LogDataUint32("clientChannelNum", channel->number());
        if (log.isVerbose()) log.LogInfo("[SSH] Direct TCP/IP channel successfully opened.");
        return makeRef<SshCarrier>(connection, std::move(channel));
    }
    log.LogError("Failed to open direct-tcpip channel");
    if (refusal.code) {
        log.LogDataUint32("failCode", refusal.code);
        log.LogDataSb("failReason", refusal.reason);
    }
    if (connection->packets().hasEnded()) log.LogError("SSH server disconnected.");
    noteConnectFailure(io);
    return {};
}

// m_under has to be initialized last and from the member, because the connection parameter has
// been moved from by then.
SshCarrier::SshCarrier(Ref<SshConnection> connection, Ref<SshChannel> channel)
    : m_connection(std::move(connection)),
      m_channel(std::move(channel)),
      m_under(m_connection->transport() ? m_connection->transport()->carrier() : nullptr) {}

QuarvelSocket* SshCarrier::tcp() { return m_under ? m_under->tcp() : nullptr; }

// A CLOSE from this side counts as news too, so that a reader is woken when the channel is closed
// under it.
static bool hasNews(const Status& status) { return status.dataSize > 0 || status.hasEnded() || status.sentClose; }

// Receiving

bool SshCarrier::receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    io.initFlags();
    if (most == 0) return true;
    // What is already here is taken without a wait. A wait that fails with closed set goes on to
    // take and tellEnd, while a timeout returns false without a word in the log.
    size_t count = m_channel->take(out, most);
    if (count == 0) {
        if (!m_channel->await(hasNews, timeoutMs, io, log) && !io.found.closed)
            return io.found.aborted && fail(log, "SSH channel read aborted by application");
        count = m_channel->take(out, most);
        if (count == 0) return tellEnd(io, log);
    }
    if (io.monitor()) io.monitor()->consumeProgressNoAbort(int64_t(count), log);
    return true;
}

bool SshCarrier::tellEnd(const SocketParams& io, LogBase& log) {
    const Status status = m_channel->status();
    io.found.closed = true;
    io.found.sshChannelEof = status.receivedEof;
    io.found.sshChannelClosed = status.receivedClose;
    m_endWasRead = true;
    if (status.receivedEof || status.receivedClose || status.sentClose) {
        if (log.isVerbose())
            log.LogInfo(status.receivedClose ? "Received Close on SSH channel." : "Received EOF on SSH channel.");
        return false;
    }
    // Nobody knows what was still to come.
    io.found.fatal = true;
    return fail(log, "Disconnected from SSH server.");
}

bool SshCarrier::waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    return m_channel->await(hasNews, timeoutMs, io, log) || io.found.closed ||
           (io.found.aborted && fail(log, "SSH channel wait aborted by application"));
}

bool SshCarrier::holdsReceived() const { return m_channel->status().dataSize > 0; }

// Once the end was read, a wait for reading would be ready at once each time, and a caller that
// loops on it would not rest.
bool SshCarrier::addWaits(QuarvelFdSet& set, int id, bool forReading) {
    return !(forReading && m_endWasRead) && m_channel->addWaits(set, id, forReading);
}

// Sending

bool SshCarrier::send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                      LogBase& log) {
    // With a receiver, the loop sends what fits and in between hands over what the peer says.
    // Without one, the loop is skipped and the channel's own send does the whole work.
    sent = 0;
    io.initFlags();
    bool success = true;
    while (io.receiver && success && sent < bytes.size()) {
        // A peer that answers while it reads stops reading when nobody takes its answer.
        success = feedReceiver(io, log);
        if (!success) break;
        const size_t count = m_channel->sendSome(bytes.subspan(sent), log);
        sent += count;
        if (count && io.monitor() && io.monitor()->consumeProgress(int64_t(count), log)) {
            io.found.aborted = true;
            return fail(log, "SSH channel send aborted by application");
        }
        // Arrived data ends the wait as well, since the peer may take more only after feedReceiver
        // has run.
        const auto mayGoOn = [&](const Status& status) {
            return status.dataSize > 0 || status.isClosed() || status.sentClose || m_channel->canSend();
        };
        if (count) continue;
        if (!canSend(log)) break;  // the channel says why
        success = m_channel->await(mayGoOn, timeoutMs, io, log);
    }
    size_t rest = 0;
    // Is called even when nothing is left, because it flushes the packets that sendSome has
    // queued.
    if (success) success = m_channel->send(bytes.subspan(sent), rest, timeoutMs, io, log);
    sent += rest;
    if (success) return true;
    if (io.found.sshChannelClosed) io.found.closed = true;
    // For a single poll, running out of time just means that there was no room: the caller can try
    // again from sent on.
    if (timeoutMs == pollOnce && io.hasOnlyTimedOut()) {
        io.found.timedOut = false;
        io.found.sendWouldBlock = true;
    }
    return false;
}

bool SshCarrier::feedReceiver(const SocketParams& io, LogBase& log) {
    DataBuffer arrived;
    return m_channel->take(arrived) == 0 || io.receiver->socketDataReceived(arrived.bytes(), io, log) ||
           fail(log, "Aborting the send..");
}

// State

bool SshCarrier::isConnected(LogBase& log) {
    const SocketParams io;
    (void)m_channel->await([](const Status&) { return false; }, pollOnce, io, log);  // takes in what is there
    // Data that is still unread keeps the channel connected after the peer's end, so that a caller
    // who asks first does not miss it.
    const Status status = m_channel->status();
    return status.phase == Status::open && !status.sentClose && !status.disconnected &&
           (status.dataSize > 0 || !status.hasEnded());
}

bool SshCarrier::canSend(LogBase&) {
    const Status status = m_channel->status();
    return status.phase == Status::open && !status.isClosed() && !status.sentEof && !status.sentClose;
}

bool SshCarrier::sendFinOnly(LogBase& log) { return m_channel->sendEof(log); }

bool SshCarrier::close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sshCloseChannel");
    constexpr uint32_t longest = 30'000;
    const uint64_t start = platform::tickCount64();
    // A wait of 0 stands for the longest one, and none is longer: 45'000 becomes 30'000. An
    // abortive close or a single poll does not wait for the peer.
    const uint32_t limit = abortive || waitMs == pollOnce ? 0 : waitMs == 0 ? longest : std::min(waitMs, longest);
    // The elapsed time is capped at the limit, so the difference cannot wrap: with a limit of 5000
    // and 7000 gone, 0 is left.
    const auto left = [&] { return uint32_t(limit - std::min<uint64_t>(platform::tickCount64() - start, limit)); };
    // The peer reads to the end, and what it still says is dropped.
    const Status before = m_channel->status();
    bool clean = limit > 0 && before.phase == Status::open &&
                 (before.receivedClose || (!before.sentClose && !before.disconnected && m_channel->sendEof(log)));
    for (DataBuffer dropped; clean; dropped.clear()) {
        const uint32_t rest = left();
        clean = rest > 0 && m_channel->await(hasNews, rest, io, log);
        if (m_channel->take(dropped) == 0 && m_channel->status().hasEnded()) break;
    }
    // Asked anew, because a CLOSE that came during the loop was already answered by the channel
    // itself.
    const Status status = m_channel->status();
    if (status.phase == Status::open && !status.sentClose && !status.disconnected) m_channel->sendClose(log);
    m_connection->packets().noticeChange();  // who waits for data learns that there will be none
    return clean;
}

}  // namespace quarvel
