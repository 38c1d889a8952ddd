#include "ssh/client/TunnelServer.h"

#include <algorithm>
#include <thread>

#include "core/Format.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Wakeup.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

TunnelServer::TunnelServer() : m_wakeup(platform::Wakeup::open()) {}

TunnelServer::~TunnelServer() = default;

// What the application does

bool TunnelServer::start(LogBase& log) {
    if (!m_wakeup) return fail(log, "Failed to start tunnel thread.");
    m_wakeup->set();
    if (m_isRunning) return true;
    try {
        std::thread([self = Ref(this)] { self->run(); }).detach();
    } catch (const std::system_error&) {
        return fail(log, "Failed to start tunnel thread.");
    }
    return m_isRunning = true;
}

void TunnelServer::serve(Ref<SshConnection> connection, LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    if (!turn) return;
    tunnelLog.clearLog("SSH tunnel thread started");
    m_received = m_sent = 0;
    m_connection = std::move(connection);
    m_isServing = start(log);  // else the next listen tries again
}

bool TunnelServer::listen(int& port, const ConnectionSettings& where, const SocketParams& io, LogBase& log) {
    constexpr int backlog = 200;
    const char* const already = "Background thread for listening is already running or starting.";
    if (m_isListening) return fail(log, already);
    acceptLog.clearLog("Listen thread started");
    acceptLog.LogDataLong("listenPort", port);
    const Ref<QuarvelSocket> listener = makeRef<QuarvelSocket>();
    if (!listener->listenOnPort(port, backlog, where, io, log)) {
        acceptLog.LogError("bind-and-listen failed.");
        return false;
    }
    const Turn turn(m_line, 0, io, log);
    if (!turn) return false;
    if (m_listener) return fail(log, already);
    m_listener = listener;
    m_isListening = start(log);
    if (!m_isListening) m_listener = nullptr;
    return m_isListening;
}

bool TunnelServer::stopListening(LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    if (!turn || !m_listener) return false;
    m_listener->close(pollOnce, false, SocketParams(), log);
    m_listener = nullptr;
    m_isListening = false;
    acceptLog.LogInfo("Background listen thread stopping... (2)");
    m_wakeup->set();
    return true;
}

void TunnelServer::disconnectClients(LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    if (turn) dropClients();
}

void TunnelServer::stopServing(LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    if (!turn) return;
    log.LogInfo(m_isServing ? "Stopping SSH tunnel thread." : "SSH tunnel thread is not running.");
    dropClients();
    tunnelLog.LogInfo("closed all client connections.");
    m_isServing = false;
}

void TunnelServer::letGo() {
    LogNull quiet;
    const Turn turn(m_line, 0, SocketParams(), quiet);
    m_isLetGo = true;
    if (m_wakeup) m_wakeup->set();
}

void TunnelServer::dropClients() {
    for (const auto& client : m_clients) {
        m_received += client->receivedFromServer();
        m_sent += client->sentToServer();
    }
    m_clients.clear();
    if (m_wakeup) m_wakeup->set();
}

void TunnelServer::appendStateXml(StringBuffer& out, LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    uint64_t received = m_received, sent = m_sent;
    for (const auto& client : m_clients) {
        received += client->receivedFromServer();
        sent += client->sentToServer();
    }
    const Settings all = settings.snapshot();
    formatToSb(out,
               "<tunnelManager  rcvByteCount=\"%d\" sndByteCount=\"%d\" threadRunning=\"%b\" "
               "dynamicPortForwarding=\"%b\"",
               received, sent, m_isServing, all.namesDestination);
    if (!all.namesDestination) {
        out.append(" staticDestHost=\"");
        out.appendXmlEscaped(all.destHostname);
        formatToSb(out, "\" staticDestPort=\"%d\"", all.destPort);
    }
    out.append(">");
    m_connection ? m_connection->appendXml(out) : (void)out.append("<sshTransport />");
    formatToSb(out, "</tunnelManager><clients count=\"%d\">", m_clients.size());
    for (const auto& client : m_clients) client->appendStateXml(out);
    out.append("</clients>");
}

// What the thread does

void TunnelServer::run() {
    LogNull quiet;
    const SocketParams io;
    try {
        QuarvelFdSet waits;
        for (uint32_t waitMs; serveAll(waits, waitMs, quiet);) waits.fdSetSelect(waitMs, io, quiet);
    } catch (const std::exception&) {  // no memory
        const Turn turn(m_line, 0, io, quiet);
        dropClients();
        m_listener = nullptr;
        m_isListening = m_isServing = m_isRunning = false;
    }
}

// False: there is nothing more to do.
bool TunnelServer::serveAll(QuarvelFdSet& waits, uint32_t& waitMs, LogBase& log) {
    const Turn turn(m_line, 0, SocketParams(), log);
    noteReady(waits);
    waits.clearSets();
    m_watched.clear();
    m_wakeup->clear();
    serveConnection();
    acceptClients();
    serveClients();
    if (m_listener || !m_clients.empty() || (m_isServing && !m_isLetGo)) {
        addWaits(waits, waitMs);
        return true;
    }
    tunnelLog.LogInfo("exiting tunnel manager thread...");
    if (m_isLetGo) m_connection = nullptr;
    return m_isRunning = false;
}

// Those who listen in vain to a socket cost a call each: with many silent clients that is most of the work.
void TunnelServer::noteReady(const QuarvelFdSet& waits) {
    auto client = m_clients.begin();
    for (size_t i = 0; i < waits.getCount(); ++i) {  // in the order of the clients
        const int id = waits.getIdAt(i);
        client = std::find_if(client, m_clients.end(), [&](auto& each) { return each->id() >= id; });
        if (client != m_clients.end() && (*client)->id() == id) (*client)->setReady();
    }
}

void TunnelServer::serveConnection() {
    if (!m_connection) return;
    const SocketParams io;
    (void)m_connection->await([] { return false; }, pollOnce, io, tunnelLog);  // takes in what is there
    if (!m_connection->packets().hasEnded()) return;
    uint32_t code;
    StringBuffer reason;
    const bool isTold = m_connection->packets().getDisconnect(code, reason);
    tunnelLog.LogError(isTold ? "Received DISCONNECT message from SSH server."
                              : "Socket connection with SSH server closed");
    m_connection = nullptr;  // its clients get what has arrived
    m_isServing = false;
}

void TunnelServer::acceptClients() {
    constexpr int mostAtOnce = 50;
    LogNull quiet;
    const SocketParams io;
    for (int i = 0; m_listener && i < mostAtOnce && m_listener->pollReadable(io, quiet); ++i) {
        Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
        m_restsListening = !m_listener->acceptNextConnection(*socket, io, acceptLog);
        if (m_restsListening) return;
        acceptLog.LogInfo("Accepted new client connection.");
        socket->setKeepAlive(true);
        socket->setTcpNoDelay(true, quiet);
        m_isServing = bool(m_connection);
        const Settings all = settings.snapshot();
        const int id = ++m_lastId;
        m_clients.push_back(all.namesDestination
                                ? std::make_unique<TunnelClient>(id, std::move(socket),
                                                                 SocksProxyServer(all.username, all.password),
                                                                 all.idleTimeoutMs)
                                : std::make_unique<TunnelClient>(id, std::move(socket), all.destHostname, all.destPort,
                                                                 all.idleTimeoutMs));
        tunnelLog.LogDataInt64("numClients", int64_t(m_clients.size()));
    }
}

// Each time another one is the first, so that nobody takes all that the connection can send.
void TunnelServer::serveClients() {
    const size_t count = m_clients.size();
    for (size_t i = 0; i < count; ++i) {
        std::unique_ptr<TunnelClient>& client = m_clients[(m_firstServed + i) % count];
        if (client->serve(m_connection, tunnelLog)) continue;
        m_received += client->receivedFromServer();
        m_sent += client->sentToServer();
        client = nullptr;
    }
    std::erase(m_clients, nullptr);
    ++m_firstServed;
}

void TunnelServer::addWaits(QuarvelFdSet& waits, uint32_t& waitMs) {
    constexpr uint32_t longestMs = 5000, restMs = 100;  // the connection is to be kept alive
    constexpr int nobody = -1;
    waitMs = m_restsListening ? restMs : longestMs;
    waits.addWakeup(m_wakeup, nobody);
    if (m_listener && !std::exchange(m_restsListening, false)) waits.addSocketWithId(*m_listener, nobody);
    bool awaitsLogin = false;
    for (const auto& client : m_clients) {
        waitMs = std::min(waitMs, client->getWaitMs());
        awaitsLogin |= client->waitsForLogin();
        m_watched.push_back(client->watchChannel());
    }
    if (m_connection) {
        const SshTransport* const transport = awaitsLogin ? m_connection->transport() : nullptr;
        m_connection->packets().addWaits(waits, nobody, [this, transport] {
            return (transport && transport->isLoggedIn()) ||
                   std::ranges::any_of(m_watched, [](auto& watch) { return watch.hasNews(); });
        });
    }
    for (const auto& client : m_clients) client->addWaits(waits);
}

}  // namespace quarvel
