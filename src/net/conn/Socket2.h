#pragma once

#include <functional>

#include "core/DataBufferView.h"
#include "core/TextBlock.h"
#include "io/DataSource.h"
#include "io/Output.h"
#include "io/PerformanceMon.h"
#include "io/ReadUntilMatch.h"
#include "net/transport/Carrier.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/SocketParams.h"
#include "net/transport/Turn.h"

namespace quarvel {

class Certificate;
class _qvPublicKey;
class SChannelQuarvel;
class SshConnection;
class SshTransport;
class TlsSessionInfo;

// Called after each piece that sendOnSocketFromSource has sent. False stops it.
class _qvSendOnSocketCb {
public:
    virtual ~_qvSendOnSocketCb() = default;
    virtual bool pieceSent(const SocketParams& io, LogBase& log) = 0;
};

// One connection to a peer, the same for every protocol: a stack of carriers, of which it holds the topmost. TCP is
// at the bottom, or a channel of the SSH tunnel that it keeps beside the stack; TLS stands on whatever carried the
// connection when it was started.
//
// One thread may receive while another sends, and any thread may close, which ends both. Connecting and changing the
// stack is for the owner. Time-outs are those of Carrier.h.
class Socket2 final : public RefCountedObject, public ReadUntilMatchSrc {
public:
    Socket2();
    // Over a carrier that is connected already.
    explicit Socket2(Ref<Carrier> carrier);
    ~Socket2() override;

    // Connecting

    // Connects as the settings say: directly, or through a SOCKS or HTTP proxy, then with TLS if wanted. The idle
    // time-out stays with the connection. On failure io.connectFailReason tells why.
    [[nodiscard]] bool socket2Connect(TextView host, int port, bool tls, const ConnectionSettings& settings,
                                      uint32_t idleTimeoutMs, const SocketParams& io, LogBase& log);
    // Starts TLS on this connection: as a server where it was accepted, else as a client. The server's certificate
    // must name this host; an empty one stands for the host connected to.
    [[nodiscard]] bool convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                                    const SocketParams& io, LogBase& log);
    // Ends TLS and keeps the connection under it.
    [[nodiscard]] bool convertFromTls(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Whether TLS will be started as a server: where the connection was accepted, unless told otherwise here.
    void setServerSide(bool serverSide) { m_serverSide = serverSide; }

    // Listening. Port 0 lets the system choose; the port becomes the one that is listened on.
    [[nodiscard]] bool listenOnPort(int& port, int backlog, const ConnectionSettings& settings, const SocketParams& io,
                                    LogBase& log);
    [[nodiscard]] bool bindAndListenPortRange(int firstPort, int lastPort, int backlog, int& port,
                                              const ConnectionSettings& settings, LogBase& log);
    // The next caller, with TLS (as a server) if wanted; none when nobody came in time or the handshake failed.
    Ref<Socket2> acceptNextConnectionHB(bool tls, const ConnectionSettings& settings, uint32_t waitMs,
                                        const SocketParams& io, LogBase& log);
    // What a server presents with TLS: now, when this connection is converted, or to those it accepts.
    void setServerCertChain(Ref<const SharedCertChain> chain);
    void setSslAcceptableClientCaDnList(const _qvStringTable& names);

    // Through an SSH server. As long as a connection has a tunnel, each connect opens a channel through it, and closing
    // ends the channel alone. Several may share a tunnel; when the last one lets it go, it ends.

    // Connects to the SSH server, directly or through the settings' proxy. Then a user has to log in.
    [[nodiscard]] bool sshTunnel(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                                 LogBase& log);
    [[nodiscard]] bool sshAuthenticatePw(const XString& user, const XBurnAfterUsing& password, const SocketParams& io,
                                         LogBase& log);
    [[nodiscard]] bool sshAuthenticatePk(const XString& user, const _qvPublicKey& key, const SocketParams& io,
                                         LogBase& log);
    // One that is there, with a user logged in, or none. The connection that this object had is closed.
    void setSshTunnel(Ref<SshConnection> tunnel);
    Ref<SshConnection> getSshTunnel() const;
    bool hasTunnel() const;  // or is just making one
    void sshCloseTunnel(const SocketParams& io, LogBase& log);

    // Closing. Clean: TLS takes leave of the peer first. Clean and quick wait for the peer to close too, at most this
    // long; an abortive close does neither.
    enum class Closing { clean, quick, abortive };
    void sockClose(Closing how, uint32_t waitMs, ProgressMonitor* monitor, LogBase& log);
    // The same without a word in any log, and within 100 ms; with pollOnce nobody waits.
    void sockCloseNoLog(Closing how, uint32_t waitMs, ProgressMonitor* monitor = nullptr);

    // Receiving. What the read-until-match readers read ahead waits in the receive buffer (rumGetBuffer); the reads
    // that go to the carrier don't look there.

    // Appends what comes first, at most this many bytes.
    [[nodiscard]] bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    // Replace the output by everything up to and with the marker.
    [[nodiscard]] bool receiveUntilMatchSb(const StringBuffer& marker, StringBuffer& out, uint32_t timeoutMs,
                                           const SocketParams& io, LogBase& log);
    // Whichever of two markers comes first; the second may be none.
    [[nodiscard]] bool receiveUntilMatch2(TextView marker, TextView secondMarker, DataBuffer& out, uint32_t timeoutMs,
                                          const SocketParams& io, LogBase& log);
    struct Transfer {
        uint64_t total = 0;  // counts on from what the caller put here
        uint32_t bytesPerSecond = 0;
        bool writeFailed = false;
    };
    // Reads into an output until the peer closes, or until this many bytes came (0: no limit). True when it ended so.
    [[nodiscard]] bool readToOutput(uint64_t limit, size_t receiveSize, _qvOutput& out, Transfer& transfer,
                                    PerformanceMon* performance, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    // Both see what a carrier or the receive buffer holds back before they ask the system.
    [[nodiscard]] bool waitReadable(uint32_t waitMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool pollDataAvailable(const SocketParams& io, LogBase& log) {
        return waitReadable(pollOnce, io, log);
    }
    // Whether a read would find something that the system no longer calls readable.
    [[nodiscard]] bool holdsReceived(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool waitWriteable(uint32_t waitMs, const SocketParams& io, LogBase& log);
    void addToReceiveBuffer(std::span<const uint8_t> bytes);
    void takeReceiveBuffer(DataBuffer& out);
    uint64_t getReceivedCount() const { return m_receivedCount; }
    void setReceivedCount(uint64_t count) { m_receivedCount = count; }

    // Sending: true when all went.

    // In pieces of this size (0: the carrier's own).
    [[nodiscard]] bool sendBytes2(std::span<const uint8_t> bytes, size_t pieceSize, size_t& sent, uint32_t timeoutMs,
                                  const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendStringSb(TextView text, size_t pieceSize, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    // For commands: waits at least three seconds, unless it may wait for hours.
    [[nodiscard]] bool sendFewBytes(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io,
                                    LogBase& log);
    [[nodiscard]] bool sendFewBytes(TextView text, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // For bulk data: says how far a send came that timed out.
    [[nodiscard]] bool sendManyBytes(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs,
                                     const SocketParams& io, LogBase& log);
    struct SourceSend {
        size_t bufferSize = 0;
        PerformanceMon* performance = nullptr;
        bool reportProgress = false;
        uint64_t expectedTotal = 0;
        DataBuffer* lastBytes = nullptr;  // gets the last 16 bytes sent
        _qvSendOnSocketCb* callback = nullptr;
        // Results
        uint64_t total = 0;  // counts on from what the caller put here
        uint32_t bytesPerSecond = 0;
        uint32_t percentDone = 0;
    };
    [[nodiscard]] bool sendOnSocketFromSource(_qvDataSource& source, SourceSend& send, uint32_t timeoutMs,
                                              const SocketParams& io, LogBase& log);
    // The same, deflated on the way (a zlib stream).
    [[nodiscard]] bool sendZlibOnSocketFromSource(_qvDataSource& source, const SocketParams& io, LogBase& log);
    // Asks for new keys on a TLS connection.
    [[nodiscard]] bool socket2_tlsRenegotiate(const ConnectionSettings& settings, uint32_t timeoutMs,
                                              const SocketParams& io, LogBase& log);

    // The connection as the target or the source of any stream, with its idle time-out.
    _qvOutput& output() { return m_output; }
    _qvDataSource& source() { return m_source; }

    // State
    bool isConnected(LogBase& log);
    // Also when the peer has ended its own side.
    bool canSend(LogBase& log) const;
    bool isTls() const;
    bool isListening() const { return m_listening; }
    bool isProxied() const { return m_proxied; }
    bool isSocketInvalid() const;
    bool checkSocketExists(LogBase& log) const;
    void logConnectionType(LogBase& log) const;
    void logSocketOptions(LogBase& log) const;
    // The destination of the last connect; without CONNECT it is the HTTP proxy.
    void getHost(StringBuffer& out) const;
    int getPort() const { return m_port; }
    bool getPeerName(StringBuffer& address, int& port) const;
    bool getSockName(StringBuffer& address, int& port, LogBase& log) const;
    int64_t getSocketHandle() const;
    Ref<Carrier> top() const;

    // Options of the connection. The idle time-out and TCP_NODELAY stay for the object's next one, too.
    void setIdleTimeoutMs(uint32_t ms) { m_idleTimeoutMs = ms; }
    uint32_t getIdleTimeoutMs() const { return m_idleTimeoutMs; }
    void setTcpNoDelay(bool on, LogBase& log);
    // Tells the peer at once what has come. Many hold back their next small piece until then, and we would wait for
    // something to send along: 40 milliseconds.
    void acknowledge();
    void setKeepAlive(bool on);
    void setSoRcvBuf(uint32_t size, LogBase& log);
    void setSoSndBuf(uint32_t size, LogBase& log);
    void setBandwidthThrottleDown(int bytesPerSecond);
    void setBandwidthThrottleUp(int bytesPerSecond);
    // How sending to the big storage services is paced (see the TCP socket).
    void setBulkSendBehavior(bool on, bool cloudHost);

    // Measuring, while it is on
    void setPerfMonUpdates(bool on);
    void beginPerformanceChunk(PerformanceMon::Kind direction);
    void endPerformanceChunk(PerformanceMon::Kind direction, ProgressMonitor* monitor);
    void resetPerformanceMon(PerformanceMon::Kind direction);
    uint64_t getBytesPerSecond(PerformanceMon::Kind direction) const;

    // TLS. Without it there is nothing to give.
    bool isServerCertVerified() const;
    // The server's own certificate; all that it sent are added to the store, if one is given.
    Ref<Certificate> getRemoteServerCerts(SystemCerts* store, LogBase& log) const;
    bool getSslSessionInfo(TlsSessionInfo& out) const;
    // What this side showed as a server.
    Ref<Certificate> getMyCert() const;
    int getNumReceivedClientCerts() const;
    Ref<Certificate> getReceivedClientCert(int index, LogBase& log) const;
    int getNumSslAcceptableClientCAs() const;
    bool getSslAcceptableClientCaDn(int index, StringBuffer& out) const;

    DataBufferView* rumGetBuffer() override { return &m_received; }
    bool rumReceiveBytes(DataBuffer& out, size_t receiveSize, uint32_t timeoutMs, bool& end, const _qvIoParams& io,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override { return isConnected(log); }

private:
    class Output final : public _qvOutput {
    public:
        explicit Output(Socket2& connection) : m_connection(connection) {}
        bool writeBytesRaw(const void* bytes, size_t count, const _qvIoParams& io, LogBase& log) override;

    private:
        Socket2& m_connection;
    };
    class Source final : public _qvDataSource {
    public:
        explicit Source(Socket2& connection) : m_connection(connection) {}
        bool readSourceChunk(uint8_t* buffer, size_t size, size_t& count, bool& end, const _qvIoParams& io,
                             uint32_t timeoutMs, LogBase& log) override;
        bool endOfStream() override;

    private:
        Socket2& m_connection;
    };

    using Reporter = std::function<void(const char*)>;

    template <class Use>
    void withTcp(Use use) const;
    // The topmost carrier; without one the connection counts as closed.
    Ref<Carrier> connectedTop(const SocketParams& io, LogBase& log) const;
    Ref<SChannelQuarvel> tls() const;  // the same, where it is TLS
    void setTop(Ref<Carrier> carrier);
    void endConnecting(LogBase& log);
    bool setTopUnlessClosed(Ref<Carrier> carrier, uint32_t closings);
    Ref<Carrier> takeTop();
    // False when the connection was closed meanwhile; the new carrier is then closed too.
    bool replaceTop(const Ref<Carrier>& from, Ref<Carrier> to);

    struct TlsStart {
        bool withConnection;  // else on one that was used in plain
        bool tls13;
    };
    bool connectAsSet(TextView host, int port, bool tls, const ConnectionSettings& settings, const SocketParams& io,
                      LogBase& log);
    bool connect2(TextView host, int port, bool tls, const ConnectionSettings& settings, const SocketParams& io,
                  LogBase& log);
    enum Proxy { socks4, socks5, httpConnect };
    bool connectThrough(Proxy proxy, TextView host, int port, bool tls, const ConnectionSettings& settings,
                        const SocketParams& io, LogBase& log);
    uint32_t greetingMs(const ConnectionSettings& settings) const;
    bool connectBelow(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                      LogBase& log);
    bool sshOpenChannel(const Ref<SshConnection>& tunnel, TextView host, int port, const ConnectionSettings& settings,
                        const SocketParams& io, LogBase& log);
    bool login(const char* failure, const char* lost, const SocketParams& io, LogBase& log,
               const std::function<bool(SshConnection&)>& attempt);
    bool openTcp(const ConnectionSettings& settings, const SocketParams& io, LogBase& log,
                 const std::function<bool(QuarvelSocket&)>& connect);
    bool startTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs, TlsStart start,
                  const SocketParams& io, LogBase& log);
    static bool failClosed(const SocketParams& io, LogBase& log);
    void rememberPeer(TextView host, int port);
    bool sendPiece(std::span<const uint8_t> bytes, size_t pieceSize, uint32_t timeoutMs, const SocketParams& io,
                   LogBase& log);
    bool sendAll(_qvDataSource& source, SourceSend& send, PerformanceMon* performance, const Reporter& report,
                 uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    TurnLine m_readLock, m_writeLock;    // in this order: write, read; none of them is held by closing
    mutable QuarvelCritSec m_stackLock;  // of the carriers and the host, held for no wait
    DataBufferView m_received;           // has a lock of its own
    Ref<Carrier> m_top;
    Ref<SshConnection> m_tunnel;
    Ref<SshTransport> m_tunnelInMaking;
    std::atomic<uint32_t> m_closings{0};  // so that who is connecting learns of one
    StringBuffer m_host;
    int m_port = 0;
    std::atomic<uint32_t> m_idleTimeoutMs{30000};
    std::atomic<uint64_t> m_receivedCount{0};
    std::atomic<bool> m_listening{false}, m_proxied{false}, m_serverSide{false};
    std::atomic<bool> m_tcpNoDelay{false};
    Ref<const SharedCertChain> m_serverChain;
    _qvStringTable m_acceptableCaDns;
    Output m_output{*this};
    Source m_source{*this};
};

}  // namespace quarvel
