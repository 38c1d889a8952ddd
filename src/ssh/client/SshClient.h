#pragma once

#include "core/Guarded.h"
#include "net/transport/ConnectionSettings.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

class QuarvelSocket;
class SshLogin;

// What an application chooses for the connections that it makes to SSH servers.
struct SshClientSettings {
    XString clientIdentifier = "SSH-2.0-PuTTY_Release_0.70", forceCipher;
    bool preferRsaHostKey = true, enableCompression = false, useOldGexRequest = false;
    bool compressesLater = false;  // where the server insists on it when keys are renewed
    bool keepSessionLog = false;
    uint32_t idleTimeoutMs = 30000;
    uint32_t readTimeoutMs = 0;  // 0: hours
    uint32_t keepAliveMs = 0;    // 0: never
    bool triesAgain = true;      // as some servers need it: with an RSA host key, or without compression
};

// A program's connection to an SSH server, one after the other, and its logins there. Ssh, SFtp and SshTunnel have one.
//
// Several threads may use it: who works on a connection holds it by its reference, and disconnecting ends it for all.
class SshClient {
public:
    // Connects, up to the keys. Where the server wants it, the settings change: HostKeyAlg and EnableCompression tell.
    // A connection from before is left.
    [[nodiscard]] bool connect(TextView host, int port, const ConnectionSettings& connection,
                               SshClientSettings& settings, const SocketParams& io, LogBase& log);
    // Through another server, where that one reaches this host.
    [[nodiscard]] bool connectThrough(const Ref<SshConnection>& through, TextView host, int port,
                                      SshClientSettings& settings, const SocketParams& io, LogBase& log);
    // For all who use it, at once. Who is just connecting ends, too.
    void disconnect(LogBase& log);
    // The connection alone
    void dropConnection(LogBase& log);

    // None without a connection, or when it was lost and somebody noticed.
    Ref<SshConnection> connection() const {
        return m_link.read([](auto& link) { return link.connection; });
    }
    // Asks the network too, unless the application's UncommonOptions say "NoMsgPeek".
    bool isConnected(TextView options = "") const;
    bool isAuthenticated() const {
        return m_link.read([](auto& link) { return link.isAuthenticated; });
    }

    // Logs in by what the function tries. Who is logged in already is refused.
    using Attempt = std::function<bool(SshLogin& login)>;
    [[nodiscard]] bool authenticate(const Attempt& attempt, const SocketParams& io, LogBase& log);
    // The same for a program that answers the server's prompts itself (see SshLogin): step by step, until the output
    // is a success.
    [[nodiscard]] bool startKeyboardAuth(const XString& user, XString& xml, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool continueKeyboardAuth(const XBurnAfterUsing& response, XString& xml, const SocketParams& io,
                                            LogBase& log);
    // After a failure: lets the connection go if it has ended, and keeps why. True when it had.
    bool handleLostConnection(const Ref<SshConnection>& connection, LogBase& log);
    // The same for who waits for nothing: takes in what has come, and looks whether the connection still stands.
    void lookForLoss(LogBase& log);

    // What applications read.
    struct Facts {
        int authFailReason = 0;
        bool passwordChangeRequested = false;
        XString userAuthBanner;
        uint32_t disconnectCode = 0;
        StringBuffer disconnectReason;
        StringBuffer sessionLog;  // of the last connection that has ended
    };
    Guarded<Facts> facts;
    static constexpr int notConnected = 1, unusableKey = 2, alreadyAuthenticated = 6;  // authFailReason

    void getSessionLog(StringBuffer& out) const;
    void getFingerprint(StringBuffer& out) const;  // of the host key; empty without a connection
    void getServerVersion(StringBuffer& out) const;
    // For settings that an open connection takes at once.
    void apply(const SshClientSettings& settings) const;
    void applyToSocket(const std::function<void(QuarvelSocket&)>& change) const;

private:
    struct Link {
        Ref<SshConnection> connection;
        bool isAuthenticated = false;
    };
    using Connect = std::function<bool(SshTransport& transport)>;
    bool connectWithRetry(TextView host, int port, const Connect& connect, SshClientSettings& settings,
                          const SocketParams& io, LogBase& log);
    enum class Outcome { connected, failed, closedDuringKex, lostAfterIgnore };
    Outcome connectInner(TextView host, int port, const Connect& connect, SshClientSettings& settings,
                         const SocketParams& io, LogBase& log);
    Outcome setUp(const Ref<SshTransport>& transport, const Connect& connect, SshClientSettings& settings,
                  const SocketParams& io, LogBase& log);
    bool tryLogin(const Attempt& attempt, const std::function<bool()>& isLogin, const SocketParams& io, LogBase& log);
    bool letGo(const Ref<SshConnection>& connection);

    Guarded<Link> m_link;
    TurnLine m_connecting;
    Guarded<Ref<SshPackets>> m_attempt;  // to connect, under way
    std::atomic<bool> m_isGivenUp{false};
};

}  // namespace quarvel
