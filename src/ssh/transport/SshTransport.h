#pragma once

#include <memory>

#include "net/transport/Carrier.h"
#include "net/transport/ConnectionSettings.h"
#include "platform/Wakeup.h"
#include "ssh/transport/SshKeyExchange.h"
#include "ssh/transport/SshPackets.h"

namespace quarvel {

// One SSH-2 connection to a server: it connects, agrees on keys, proves that the server holds its host key, and
// renews the keys while others send. Login and channels stand on its messages.
//
// It runs over any carrier: TCP, a channel of another connection, a script.
class SshTransport final : public SshPackets {
public:
    SshTransport();
    ~SshTransport() override;

    // Set before connecting, which may change what the server's version tells better.
    SshSettings settings;

    // By TCP, directly or through the proxy of the connection's settings, up to the first keys. Where the server wants
    // it, another connection is made with compression or the other form of group exchange.
    [[nodiscard]] bool sshConnectAndSetup(const ConnectionSettings& connection, const SocketParams& io, LogBase& log);
    // The same over what the function connects; it gives none when it cannot, and is called for each attempt.
    using Connect = std::function<Ref<Carrier>(const SocketParams& io, LogBase& log)>;
    [[nodiscard]] bool sshConnectAndSetup(const Connect& connect, const SocketParams& io, LogBase& log);
    // The connection closed before the server had answered our part of the first key exchange.
    bool closedDuringKex() const { return m_closedDuringKex; }

    // New keys. Returns when both directions have them; others go on using the connection.
    [[nodiscard]] bool reKey(const SocketParams& io, LogBase& log);

    // What carries the connection; its tcp() has the options of the socket.
    Ref<Carrier> carrier() const;
    bool isConnected(LogBase& log);

    bool isLoggedIn() const;

    const StringBuffer& serverVersion() const override { return m_serverVersion; }
    bool getSockName(StringBuffer& address, int& port, LogBase& log) const override;
    // Of the first exchange: what a login signs.
    const DataBuffer& sessionId() const { return m_sessionId; }
    // Of the host key that the server showed, also when it could not prove it. Replaces the output.
    void getFingerprint(StringBuffer& out) const;
    // What protects and compresses what arrives. Replace the outputs; compression is "yes" or "no".
    void getIncomingAlgorithmNames(StringBuffer& cipher, StringBuffer& mac, StringBuffer& compression) const;

private:
    // Connecting (SshConnect.cpp)
    Ref<Carrier> sshConnect(const ConnectionSettings& connection, const SocketParams& io, LogBase& log);
    enum class Retry { none, compression, otherGexRequest };
    bool sshSetupConnection(Ref<Carrier> carrier, Retry& retry, const SocketParams& io, LogBase& log);
    bool exchangeIdentifications(const SocketParams& io, LogBase& log);
    bool readServerIdentification(const SocketParams& io, LogBase& log);
    bool readLine(StringBuffer& line, const SocketParams& io, LogBase& log);
    bool mayStillSetUp(const SocketParams& io, LogBase& log) const;
    void applyVersionQuirks(LogBase& log);

    // Messages
    bool queue(Bytes payload, LogBase& log) override;
    bool move(uint32_t waitMs, LogBase& log) override;
    void addNetworkWaits(QuarvelFdSet& set, int id) override;
    void interrupt() override;
    void close(uint32_t waitMs, LogBase& log) override;
    bool flushOut(LogBase& log);
    void wait(uint32_t waitMs, LogBase& log);
    bool takePackets(LogBase& log);
    bool takeMessage(Bytes payload, LogBase& log);
    bool takeDisconnect(Bytes payload, LogBase& log);

    // Keys (SshKeys.cpp)
    bool startExchange(LogBase& log);
    bool awaitFirstKeys(const SocketParams& io, LogBase& log);
    bool takeExchangeMessage(Bytes payload, LogBase& log);
    bool installOutgoing(LogBase& log);
    bool installIncoming(LogBase& log);
    void startDelayedCompression(LogBase& log);

    StringBuffer m_serverVersion;
    DataBuffer m_sessionId;
    bool m_closedDuringKex = false;
    uint64_t m_setupEnd = 0;               // tick by which it has to have its first keys
    std::atomic<uint64_t> m_exchanges{0};  // that are done
    std::atomic<uint64_t> m_received{0};   // packets

    // The lock is held for no wait. It guards what follows, except that the exchange is used by who reads alone.
    mutable std::mutex m_lock;
    Ref<Carrier> m_carrier;
    std::optional<SshPacketWriter> m_writer;
    DataBuffer m_unsent;             // packets that nobody has begun to send
    uint64_t m_packed = 0;           // messages up to the end of those
    std::vector<DataBuffer> m_held;  // messages that wait for new keys
    size_t m_heldSize = 0;
    bool m_holds = false;       // between our KEXINIT and our NEWKEYS
    bool m_isCutOff = false;    // nothing can be sent any more
    bool m_isFlushing = false;  // somebody sends; he alone uses these two meanwhile:
    DataBuffer m_sending;
    size_t m_sendingAt = 0;
    uint64_t m_sendingUpTo = 0;  // messages that are out when that is
    bool m_isWaiting = false, m_isInterrupted = false;
    bool m_isLoggedIn = false;
    bool m_isStrict = false;  // as the first exchange has settled it: packets are counted anew under new keys
    std::unique_ptr<SshKeyExchange> m_exchange;
    StringBuffer m_fingerprint;
    const SshCipher* m_incomingCipher = &sshPlain;
    const SshMac* m_incomingMac = &sshNoMac;
    SshCompression m_outgoingCompression = SshCompression::none, m_incomingCompression = SshCompression::none;

    // Of who reads
    std::optional<SshPacketReader> m_reader;
    DataBuffer m_arrived;
    size_t m_arrivedAt = 0;
    bool m_isDrained = true;  // the last read found less than it asked for

    const std::shared_ptr<platform::Wakeup> m_wakeup = platform::Wakeup::open();
};

}  // namespace quarvel
