#include "ssh/client/TunnelClient.h"

#include "core/Format.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Clock.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

namespace {

// What waits for a server that reads nothing. Then the client waits, too.
constexpr size_t mostToServer = 256 << 10;
// To read to the end, once all is said.
constexpr uint32_t farewellMs = 10'000;

}  // namespace

TunnelClient::TunnelClient(int id, Ref<QuarvelSocket> socket, SocksProxyServer socks, uint32_t timeoutMs)
    : m_id(id),
      m_socket(std::move(socket)),
      m_socks(std::move(socks)),
      m_timeoutMs(timeoutMs),
      m_createdAt(platform::tickCount64()) {
    enter(Phase::greeting);
}

TunnelClient::TunnelClient(int id, Ref<QuarvelSocket> socket, TextView host, int port, uint32_t timeoutMs)
    : m_id(id),
      m_socket(std::move(socket)),
      m_host(host),
      m_port(port),
      m_timeoutMs(timeoutMs),
      m_createdAt(platform::tickCount64()) {
    enter(Phase::named);
}

TunnelClient::~TunnelClient() {
    if (m_phase == Phase::open && !m_serverEnded) m_socket->reset();
}

void TunnelClient::enter(Phase phase) {
    m_phase = phase;
    m_enteredAt = platform::tickCount64();
}

uint32_t TunnelClient::getWaitMs() const {
    const uint32_t limit = m_phase == Phase::leaving ? farewellMs : m_timeoutMs;
    if (m_phase == Phase::open || limit == 0) return UINT32_MAX;
    return limit - uint32_t(std::min<uint64_t>(platform::tickCount64() - m_enteredAt, limit));
}

bool TunnelClient::serve(const Ref<SshConnection>& connection, LogBase& log) {
    if (!receive()) return false;
    if (m_phase == Phase::greeting && !greet(bool(connection), log)) return false;
    if (m_phase == Phase::named && !openChannel(connection, log)) return false;
    if (m_phase == Phase::opening && !awaitChannel(log)) return false;
    if (m_phase == Phase::open && !forward(log)) return false;
    if (m_phase == Phase::leaving) {
        m_toServer.clear();  // nobody takes it any more
        if (m_clientEnded) return false;
    }
    if (!isOverdue()) return true;
    if (m_phase != Phase::leaving) log.LogError("The time for connecting the client is over.");
    return false;
}

// False when the connection broke.
bool TunnelClient::receive() {
    if (!m_isReady || m_clientEnded || m_toServer.getSize() >= mostToServer) return true;
    m_isReady = false;
    LogNull quiet;
    const SocketParams io;
    const size_t before = m_toServer.getSize();
    if (m_socket->receiveBytes(mostToServer - before, m_toServer, pollOnce, io, quiet)) {
        m_fromClient += m_toServer.getSize() - before;
        m_lastReceived = platform::tickCount64();
        return true;
    }
    m_clientEnded = io.found.closed;
    return m_clientEnded || io.found.timedOut;
}

// Granted is said before the channel is open: what comes then, many clients cannot tell from their own errors.
bool TunnelClient::greet(bool isConnected, LogBase& log) {
    const LogContextExitor context(log, "socksHandshake");
    DataBuffer answers;
    const auto outcome = m_socks->proceed(m_toServer, answers, log);
    if (outcome == SocksProxyServer::Outcome::requested) m_socks->answer(isConnected, answers);
    size_t sent = 0;
    LogNull quiet;
    const SocketParams io;
    // So few bytes always have room, unless somebody wants trouble.
    if (!answers.isEmpty() && !m_socket->sendBytes(answers.bytes(), 0, sent, pollOnce, io, quiet))
        return fail(log, "Failed to send the SOCKS response.");
    if (outcome == SocksProxyServer::Outcome::unfinished)
        return !m_clientEnded || fail(log, "Client decided to disconnect...");
    if (outcome == SocksProxyServer::Outcome::refused || !isConnected)
        return fail(log, "Unsuccessful SOCKS5 handshake.");
    m_host.setString(m_socks->host());
    m_port = m_socks->port();
    m_socks.reset();
    enter(Phase::named);
    return true;
}

// A server takes no channel, and some end the connection, before a user has logged in.
bool TunnelClient::openChannel(const Ref<SshConnection>& connection, LogBase& log) {
    if (!connection) return fail(log, "No connection to SSH server..");
    if (connection->transport() && !connection->transport()->isLoggedIn()) return true;
    const LogContextExitor context(log, "startNewClient");
    log.LogDataSb("destIP", m_host);
    log.LogDataLong("destPort", m_port);
    m_channel = connection->beginChannel(SshChannelOpening::directTcp(m_host, m_port), log);
    enter(Phase::opening);
    return m_channel || fail(log, "failed to open direct-tcp SSH channel");
}

bool TunnelClient::awaitChannel(LogBase& log) {
    const SshChannel::Status status = m_channel->status();
    if (status.disconnected) return false;
    if (status.phase == SshChannel::Status::opening) return true;
    if (status.phase == SshChannel::Status::open) {
        log.LogInfo("Opened new SSH channel.");
        enter(Phase::open);
        return true;
    }
    const LogContextExitor context(log, "startNewClient");
    log.LogDataSb("destIP", m_host);
    log.LogDataLong("destPort", m_port);
    log.LogDataSb("failReason", m_channel->refusal().reason);
    return fail(log, "failed to open direct-tcp SSH channel");
}

bool TunnelClient::forward(LogBase& log) {
    if (!sendToClient(log)) return false;
    const SshChannel::Status status = m_channel->status();
    if (status.isClosed()) {
        m_toServer.clear();
    } else if (!m_toServer.isEmpty()) {
        const size_t sent = m_channel->sendSome(m_toServer.bytes(), log);
        m_toServer.removeHead(sent);
        m_toServerCount += sent;
    }
    if (m_clientEnded && m_toServer.isEmpty() && !status.sentEof && !status.isClosed()) m_channel->sendEof(log);
    const bool isDone = m_serverEnded && (status.isClosed() || (m_clientEnded && m_toServer.isEmpty()));
    if (!isDone) return true;
    m_last = m_channel->status();
    m_channel = nullptr;  // which closes it
    enter(Phase::leaving);
    return true;
}

// False when the client is gone, or when the rest of what it should get is lost.
bool TunnelClient::sendToClient(LogBase& log) {
    LogNull quiet;
    const SocketParams io;
    while (!m_serverEnded) {
        if (m_toClientAt == m_toClient.getSize()) {
            m_toClient.clear();
            m_toClientAt = 0;
            // In this order: what comes between is seen the next time.
            const SshChannel::Status status = m_channel->status();
            const size_t count = m_channel->take(m_toClient);
            m_fromServer += count;
            if (count == 0) {
                if (status.dataSize > 0 || !status.hasEnded()) return true;
                if (!status.receivedEof && !status.receivedClose) return false;
                m_serverEnded = true;
                return m_socket->sendFinOnly(log);
            }
        }
        size_t sent = 0;
        const bool isSent = m_socket->sendBytes(m_toClient.bytes().subspan(m_toClientAt), 0, sent, pollOnce, io, quiet);
        m_toClientAt += sent;
        m_toClientCount += sent;
        if (sent) m_lastSent = platform::tickCount64();
        if (!isSent) return io.found.sendWouldBlock;
    }
    return true;
}

void TunnelClient::addWaits(QuarvelFdSet& set) const {
    if (!m_clientEnded && m_toServer.getSize() < mostToServer) set.addSocketWithId(*m_socket, m_id, true);
    if (m_toClientAt < m_toClient.getSize()) set.addSocketWithId(*m_socket, m_id, false);
}

TunnelClient::ChannelWatch TunnelClient::watchChannel() const {
    return {m_channel, m_phase == Phase::opening, !m_serverEnded && m_toClientAt == m_toClient.getSize(),
            !m_toServer.isEmpty(), m_serverEnded};
}

// Whatever is true here, serve makes use of: else the tunnel would never rest.
bool TunnelClient::ChannelWatch::hasNews() const {
    if (!channel) return false;
    const SshChannel::Status status = channel->status();
    if (isOpening) return status.phase != SshChannel::Status::opening || status.disconnected;
    return (takes && (status.dataSize > 0 || status.hasEnded())) || (sends && channel->canSend()) ||
           ((sends || awaitsClose) && status.isClosed());
}

void TunnelClient::appendStateXml(StringBuffer& out) const {
    const SshChannel::Status status = m_channel ? m_channel->status() : m_last;
    const uint64_t now = platform::tickCount64();
    const auto ago = [&](const char* name, uint64_t tick) {
        out.append3(" ", name, "=\"");
        tick ? formatToSb(out, "%d", (now - tick) / 1000) : (void)out.append("never");
        out.append("\"");
    };
    out.append("<client destIp=\"");
    out.appendXmlEscaped(m_host);
    formatToSb(out,
               "\" destPort=\"%d\" sshChannelNum=\"%d\" sentClose=\"%b\" receivedClose=\"%b\" receivedEof=\"%b\" "
               "threadRunning=\"%b\" hasPendingToServer=\"%b\" hasPendingToClient=\"%b\" numSecondsOld=\"%d\"",
               m_port, m_channel ? int(m_channel->number()) : -1, status.sentClose, status.receivedClose,
               status.receivedEof, m_phase != Phase::leaving, !m_toServer.isEmpty(),
               m_toClientAt < m_toClient.getSize() || status.dataSize > 0, (now - m_createdAt) / 1000);
    ago("rcvNumSecAgo", m_lastReceived);
    ago("sndNumSecAgo", m_lastSent);
    formatToSb(out, " rcvByteCount=\"%d\" sndByteCount=\"%d\" />", m_fromClient, m_toClientCount);
}

}  // namespace quarvel
