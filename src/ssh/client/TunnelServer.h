#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "core/Guarded.h"
#include "core/LineLog.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/Turn.h"
#include "ssh/client/TunnelClient.h"

namespace quarvel {

namespace platform {
class Wakeup;
}

// A port of this machine whose callers reach a network behind an SSH server. One thread serves the connection, the port
// and all clients, and waits for none of them alone.
//
// It has no need of who made it: it goes on as long as it listens or has clients.
class TunnelServer final : public RefCountedObject {
public:
    TunnelServer();
    ~TunnelServer() override;

    // Of the clients that come from now on
    struct Settings {
        XString destHostname;
        int destPort = 0;
        bool namesDestination = false;  // each client does, by SOCKS, and shows these if they are set:
        XString username;
        XBurnAfterUsing password;
        uint32_t idleTimeoutMs = 30000;  // 0: hours
    };
    Guarded<Settings> settings;
    QuarvelLog acceptLog, tunnelLog;

    // All new clients go through this connection.
    void serve(Ref<SshConnection> connection, LogBase& log);
    // At the settings' ClientIpAddress. Port 0 lets the system choose; the port becomes the one that is listened on.
    bool listen(int& port, const ConnectionSettings& where, const SocketParams& io, LogBase& log);
    bool isListening() const { return m_isListening; }
    // False when it did not listen.
    bool stopListening(LogBase& log);
    void disconnectClients(LogBase& log);
    // The same, and the connection rests until there is another client.
    void stopServing(LogBase& log);
    // Its maker does without it.
    void letGo();

    // "tunnelManager" and "clients"
    void appendStateXml(StringBuffer& out, LogBase& log);

private:
    bool start(LogBase& log);
    void run();
    bool serveAll(QuarvelFdSet& waits, uint32_t& waitMs, LogBase& log);
    void serveConnection();
    void acceptClients();
    void serveClients();
    void dropClients();
    void addWaits(QuarvelFdSet& waits, uint32_t& waitMs);
    void noteReady(const QuarvelFdSet& waits);

    TurnLine m_line;  // for all that follows; the thread gives its turn away while it waits
    const std::shared_ptr<platform::Wakeup> m_wakeup;
    Ref<SshConnection> m_connection;  // none when it was lost
    Ref<QuarvelSocket> m_listener;
    std::vector<std::unique_ptr<TunnelClient>> m_clients;  // by their ids
    bool m_isRunning = false, m_isServing = false, m_isLetGo = false;
    bool m_restsListening = false;  // when the system has no more sockets
    int m_lastId = 0;
    size_t m_firstServed = 0;
    uint64_t m_received = 0, m_sent = 0;  // by clients that have left

    std::atomic<bool> m_isListening{false};
    std::vector<TunnelClient::ChannelWatch> m_watched;  // while the thread waits, for all who read the connection
};

}  // namespace quarvel
