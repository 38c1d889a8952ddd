#pragma once

#include "net/transport/Carrier.h"
#include "net/transport/ConnectionSettings.h"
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

    // Connecting, which may change what the server's version tells better.
    struct Settings {
        StringBuffer hostname;
        int port = 22;
        StringBuffer clientIdentifier = "SSH-2.0-PuTTY_Release_0.70";
        StringBuffer forceCipher;  // names of ciphers in place of our own list
        bool allowCompression = false;
        bool preferRsaHostKeyAlgorithm = true;
        bool preferCtrCiphers = true;
        bool useOldGexRequest = false;
    } settings;

    // By TCP, directly or through the proxy of the connection's settings, up to the first keys. Where the server wants
    // it, a second connection is made with compression or the other form of group exchange.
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

    const StringBuffer& serverVersion() const override { return m_serverVersion; }
    bool getSockName(StringBuffer& address, int& port, LogBase& log) const override;
    // Of the first exchange: what a login signs.
    const DataBuffer& sessionId() const { return m_sessionId; }
    // Of the host key that the server showed, also when it could not prove it. Replaces the output.
    void getFingerprint(StringBuffer& out) const;
    // What protects and compresses what arrives. Replace the outputs; compression is "yes" or "no".
    void getIncomingAlgorithmNames(StringBuffer& cipher, StringBuffer& mac, StringBuffer& compression) const;

private:
    bool queue(Bytes payload, LogBase& log) override;
    bool move(uint32_t waitMs, LogBase& log) override;
    void interrupt() override;
    void close(LogBase& log) override;

    StringBuffer m_serverVersion;
    DataBuffer m_sessionId;
    bool m_closedDuringKex = false;
};

}  // namespace quarvel
