#pragma once

#include <deque>
#include <map>

#include "ssh/transport/SshChannel.h"

namespace quarvel {

class SshTransport;

// An SSH connection as those see it who share it: its channels, and the messages of the login. It sorts what arrives.
//
//     const auto connection = makeRef<SshConnection>(transport);     // after the first keys
//     …login…
//     const Ref<SshChannel> channel = connection->openChannel(SshChannelOpening(), timeoutMs, io, log);
class SshConnection final : public RefCountedObject, private SshPackets::Receiver {
public:
    explicit SshConnection(Ref<SshTransport> transport);
    explicit SshConnection(Ref<SshPackets> packets);  // a script
    ~SshConnection() override;

    // Where threads wait, and messages go out.
    SshPackets& packets() const { return *m_packets; }
    // Its keys, settings and socket; none with a script.
    SshTransport* transport() const { return m_transport; }

    // None when that failed. Where the server refused, it said why. Another thread can end the wait by noticeChange, if
    // the function then says that nobody wants the channel any more.
    [[nodiscard]] Ref<SshChannel> openChannel(const SshChannelOpening& opening, uint32_t timeoutMs,
                                              const SocketParams& io, LogBase& log,
                                              SshChannel::Refusal* refusal = nullptr,
                                              const std::function<bool()>& isGivenUp = {});
    // Asks for one without a wait: its status tells when it is open or refused.
    [[nodiscard]] Ref<SshChannel> beginChannel(const SshChannelOpening& opening, LogBase& log);
    // Those that somebody holds, in the order in which they were opened.
    std::vector<Ref<SshChannel>> channels() const;

    // An IGNORE goes out after this long without another message, while somebody waits or sends. 0: never.
    void setKeepAliveMs(uint32_t ms) { m_keepAliveMs = ms; }
    bool sendIgnore(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendDisconnect(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // Waits as SshPackets do, and keeps the connection alive meanwhile.
    [[nodiscard]] bool await(const SshPackets::Condition& condition, uint32_t timeoutMs, const SocketParams& io,
                             LogBase& log);

    // "openChannels" and "closedChannels"
    void appendXml(StringBuffer& out) const;

private:
    friend class SshChannel;
    friend class SshLoginMessages;
    using Bytes = SshPackets::Bytes;
    Verdict messageReceived(Bytes payload, LogBase& log) override;
    Verdict channelMessageReceived(uint8_t type, ByteReader in, LogBase& log);
    Verdict globalRequestReceived(ByteReader in, LogBase& log);
    Verdict refuseChannel(ByteReader in, LogBase& log);

    uint32_t newNumber(const SshChannelOpening& opening);
    static Ref<SshChannel> toChannel(Ref<RefCountedObject> object);
    Ref<SshChannel> findChannel(uint32_t number) const;
    void forget(const SshChannel& channel);
    uint32_t keepAlive(LogBase& log);
    bool postIgnore(LogBase& log);

    const Ref<SshPackets> m_packets;
    SshTransport* const m_transport;
    std::atomic<uint32_t> m_keepAliveMs{0};
    TurnLine m_logins;

    mutable std::mutex m_lock;                       // of what follows, held for no wait
    std::map<uint32_t, Ref<_qvWeakPtr>> m_channels;  // by their numbers, as long as somebody holds them
    bool m_isLoggingIn = false;
    bool m_hasLoginService = false;  // whose login it is knows
    std::deque<DataBuffer> m_loginMessages;
};

// The answers to a login, as long as this lives: SERVICE_ACCEPT and all of USERAUTH, banners too. One login at a time
// has a connection's; the next one waits for its end. Requests go out by SshPackets::send.
class SshLoginMessages {
public:
    SshLoginMessages(SshConnection& connection, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    ~SshLoginMessages();
    SshLoginMessages(const SshLoginMessages&) = delete;
    SshLoginMessages& operator=(const SshLoginMessages&) = delete;

    explicit operator bool() const { return bool(m_turn); }
    // The server grants the service once, and some take a second request for an attack.
    bool& hasService() { return m_connection.m_hasLoginService; }
    // Replaces the output by the next one.
    [[nodiscard]] bool next(DataBuffer& payload, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

private:
    SshConnection& m_connection;
    const Turn m_turn;
};

}  // namespace quarvel
