#pragma once

#include <optional>

#include "net/transport/QuarvelSocket.h"
#include "ssh/client/SocksProxyServer.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// A local client of a tunnel, and the channel to where it wants to go. The tunnel serves it from time to time, and asks
// it what to wait for meanwhile: nothing here waits.
//
// Each side may end its own half and go on receiving, as without a tunnel.
class TunnelClient {
public:
    // One that names its destination itself, by SOCKS, within this time (0: hours).
    TunnelClient(int id, Ref<QuarvelSocket> socket, SocksProxyServer socks, uint32_t timeoutMs);
    // One that goes where all go.
    TunnelClient(int id, Ref<QuarvelSocket> socket, TextView host, int port, uint32_t timeoutMs);
    // Who still expects something sees that it is missing.
    ~TunnelClient();
    TunnelClient(const TunnelClient&) = delete;
    TunnelClient& operator=(const TunnelClient&) = delete;

    // Moves what can be moved. Without a connection it gets nowhere. False: it is done with.
    [[nodiscard]] bool serve(const Ref<SshConnection>& connection, LogBase& log);
    // The socket has news.
    void setReady() { m_isReady = true; }

    // What to wait for: the socket, the channel, and at most so long.
    void addWaits(QuarvelFdSet& set) const;
    // Any thread may ask one, also when the client is gone.
    struct ChannelWatch {
        Ref<SshChannel> channel;  // none: no news
        bool isOpening, takes, sends, awaitsClose;
        bool hasNews() const;
    };
    ChannelWatch watchChannel() const;
    bool waitsForLogin() const { return m_phase == Phase::named; }
    uint32_t getWaitMs() const;

    int id() const { return m_id; }
    uint64_t receivedFromServer() const { return m_fromServer; }
    uint64_t sentToServer() const { return m_toServerCount; }
    void appendStateXml(StringBuffer& out) const;

private:
    enum class Phase { greeting, named, opening, open, leaving };
    void enter(Phase phase);
    bool isOverdue() const { return getWaitMs() == 0; }
    bool receive();
    bool greet(bool isConnected, LogBase& log);
    bool openChannel(const Ref<SshConnection>& connection, LogBase& log);
    bool awaitChannel(LogBase& log);
    bool forward(LogBase& log);
    bool sendToClient(LogBase& log);

    const int m_id;
    const Ref<QuarvelSocket> m_socket;
    std::optional<SocksProxyServer> m_socks;
    StringBuffer m_host;
    int m_port = 0;
    const uint32_t m_timeoutMs;
    const uint64_t m_createdAt;
    Phase m_phase = Phase::greeting;
    uint64_t m_enteredAt = 0;  // this phase

    Ref<SshChannel> m_channel;
    SshChannel::Status m_last;  // of the channel, when it was left
    DataBuffer m_toServer, m_toClient;
    size_t m_toClientAt = 0;  // what lies before it is sent
    bool m_isReady = true, m_clientEnded = false, m_serverEnded = false;

    uint64_t m_fromServer = 0, m_toServerCount = 0;
    uint64_t m_fromClient = 0, m_toClientCount = 0;
    uint64_t m_lastReceived = 0, m_lastSent = 0;  // ticks
};

}  // namespace quarvel
