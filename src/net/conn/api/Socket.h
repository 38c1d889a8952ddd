#pragma once

#include "net/conn/Socket2.h"
#include "net/transport/DataLog.h"
#include "net/transport/api/ConnectionBase.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

class ClsBinData;
class ClsCert;
class ClsSsh;
class ClsSshKey;
class ClsStringBuilder;
class QuarvelFdSet;

// A TCP or TLS endpoint for an application's own protocol: it connects or listens, and sends and receives bytes, texts
// and numbers. One may also be a set of others, to wait for whichever is ready.
//
// A method that waits for the network holds no lock: on several threads, one call may receive while another sends, and
// Close ends both. A second receiver or sender is refused.
//
// Of a set, most members act on the selected socket (socketForIo). The table in bind/Socket.cpp says which; the
// functions here act on the object itself.
class ClsSocket final : public _clsTls {
public:
    void keepSettings(KeptSettings& kept) const override {
        _clsTls::keepSettings(kept.keep(m_texts, m_bigEndian, m_keepAlive, m_ssl, m_maxReadIdleMs, m_maxSendIdleMs,
                                        m_sendPacketSize, m_receivePacketSize));
    }
    ClsSocket();
    ~ClsSocket() override;

    enum FailReason {
        noReason = 0,
        noConnection = 2,
        otherReason = 3,
        nothingToDo = 4,
        timedOut = 5,
        aborted = 6,
        connectionReset = 7,
        connectionAborted = 8,
        fatalError = 9,
        connectionClosed = 10,
        notConvertible = 11,
        busy = 12,
        notListening = 20,
    };

    // For other classes
    bool clsSocketConnect(const XString& hostname, int port, bool tls, uint32_t maxWaitMs, const SocketParams& io,
                          LogBase& log);
    bool bindAndListen(int port, int backlog, const SocketParams& io, LogBase& log);
    int bindAndListenPortRange(int startPort, int endPort, int backlog, LogBase& log);  // the port, or -1
    void closeConnection(uint32_t maxWaitMs, LogBase& log);
    Ref<Socket2> getConnectionRef() const;
    // The tunnel that its connections go through, for others that shall go there too (Socket2::setSshTunnel). None
    // without one.
    Ref<SshConnection> getSshTransport() const;
    // What the last connect was given, and the TLS session that came of it.
    struct Destination {
        XString hostname;
        int port = 0;
        bool tls = false;
        std::shared_ptr<TlsSessionInfo> session;
    };
    Destination lastDestination() const { return m_destination.snapshot(); }

    // The selected socket of a set, the one that is selected there if it is a set too, and so on. Without any, this
    // one.
    Ref<ClsSocket> socketForIo();

    int get_AcceptFailReason() const { return m_acceptFailReason; }
    bool get_BigEndian() const { return m_bigEndian; }
    void put_BigEndian(bool on) { m_bigEndian = on; }
    int get_ElapsedSeconds() const;
    bool get_IsConnected() const;
    bool get_KeepAlive() const { return m_keepAlive; }
    void put_KeepAlive(bool on);
    bool get_KeepSessionLog() const { return m_keepSessionLog; }
    void put_KeepSessionLog(bool on) { m_keepSessionLog = on; }
    bool get_LastMethodFailed() const { return m_lastMethodFailed; }
    int get_ListenPort() const { return m_listenPort; }
    void get_LocalIpAddress(XString& out);
    int get_LocalPort();
    int get_MaxReadIdleMs() const { return m_maxReadIdleMs; }
    void put_MaxReadIdleMs(int ms);
    int get_MaxSendIdleMs() const { return m_maxSendIdleMs; }
    void put_MaxSendIdleMs(int ms) { m_maxSendIdleMs = std::max(ms, 0); }
    void get_MyIpAddress(XString& out) const;
    int get_NumReceivedClientCerts();
    int get_NumSocketsInSet() const;
    int get_NumSslAcceptableClientCAs() const;
    int get_ObjectId() const { return m_objectId; }
    int get_RcvBytesPerSec() const { return bytesPerSecond(PerformanceMon::receive); }
    int get_SendBytesPerSec() const { return bytesPerSecond(PerformanceMon::send); }
    int get_ReceivedCount() const;
    void put_ReceivedCount(int count);
    int get_ReceivedInt() const { return m_receivedInt; }
    void put_ReceivedInt(int value) { m_receivedInt = value; }
    int get_ReceiveFailReason() const { return m_receiveFailReason; }
    int get_ReceivePacketSize() const { return m_receivePacketSize; }
    void put_ReceivePacketSize(int size) { m_receivePacketSize = size; }
    void get_RemoteIpAddress(XString& out) const;
    int get_RemotePort() const;
    int get_SelectorIndex() const { return selector(Selector::member); }
    void put_SelectorIndex(int index) { select(Selector::member, index); }
    int get_SelectorReadIndex() const { return selector(Selector::readable); }
    void put_SelectorReadIndex(int index) { select(Selector::readable, index); }
    int get_SelectorWriteIndex() const { return selector(Selector::writable); }
    void put_SelectorWriteIndex(int index) { select(Selector::writable, index); }
    int get_SendFailReason() const { return m_sendFailReason; }
    int get_SendPacketSize() const { return m_sendPacketSize; }
    void put_SendPacketSize(int size) { m_sendPacketSize = size; }
    void get_SessionLog(XString& out) const;
    void get_SessionLogEncoding(XString& out) const { getText(&Texts::sessionLogEncoding, out); }
    void put_SessionLogEncoding(const XString& encoding) { putText(&Texts::sessionLogEncoding, encoding); }
    bool get_SoReuseAddr() const { return get(&ConnectionSettings::soReuseAddr); }
    void put_SoReuseAddr(bool on) { set(&ConnectionSettings::soReuseAddr, on); }
    bool get_Ssl() const { return m_ssl; }
    void put_Ssl(bool on) { m_ssl = on; }
    void get_StringCharset(XString& out) const { getText(&Texts::stringCharset, out); }
    void put_StringCharset(const XString& charset) { putText(&Texts::stringCharset, charset); }
    void get_UserData(XString& out) const { getText(&Texts::userData, out); }
    void put_UserData(const XString& data) { putText(&Texts::userData, data); }
    // Applied to an open connection too
    void put_SoRcvBuf(int size) override;
    void put_SoSndBuf(int size) override;
    void put_TcpNoDelay(bool on) override;
    void put_BandwidthThrottleUp(int bytesPerSecond) override;
    void put_BandwidthThrottleDown(int bytesPerSecond) override;

    // Connecting, listening, sets
    Ref<ClsSocket> AcceptNextConnection(int maxWaitMs, ProgressEvent* progress);
    bool BindAndListen(int port, int backlog, ProgressEvent* progress);
    int BindAndListenPortRange(int startPort, int endPort, int backlog, ProgressEvent* progress);
    Ref<ClsSocket> CloneSocket();
    bool Close(int maxWaitMs, ProgressEvent* progress);
    bool Connect(const XString& hostname, int port, bool ssl, int maxWaitMs, ProgressEvent* progress);
    bool TakeConnection(ClsSocket& other);
    bool TakeSocket(ClsSocket& other);

    // TLS
    bool AddSslAcceptableClientCaDn(const XString& dn);
    bool ConvertFromSsl(ProgressEvent* progress);
    bool ConvertToSsl(ProgressEvent* progress);
    Ref<ClsCert> GetMyCert();
    Ref<ClsCert> GetReceivedClientCert(int index);
    bool GetSslAcceptableClientCaDn(int index, XString& out);
    Ref<ClsCert> GetSslServerCert();
    bool InitSslServer(ClsCert& cert);
    bool TlsRenegotiate(ProgressEvent* progress);

    // Through an SSH server: every Connect goes there, from SshOpenTunnel or UseSsh to SshCloseTunnel. Close ends the
    // connection alone.
    bool SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress);
    bool SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress);
    bool SshCloseTunnel(ProgressEvent* progress);
    // Another connection through the same server.
    Ref<ClsSocket> SshOpenChannel(const XString& hostname, int port, bool ssl, int maxWaitMs, ProgressEvent* progress);
    bool SshOpenTunnel(const XString& sshHostname, int sshPort, ProgressEvent* progress);
    bool UseSsh(ClsSsh& ssh);

    // Waiting, names, measuring
    bool BuildHttpGetRequest(const XString& url, XString& out);
    int CheckWriteable(int maxWaitMs, ProgressEvent* progress);
    void ClearSessionLog();
    void DnsCacheClear();
    bool DnsLookup(const XString& hostname, int maxWaitMs, XString& out, ProgressEvent* progress);
    bool PollDataAvailable(ProgressEvent* progress);
    void ResetPerf(bool receiveSide);
    int SelectForReading(int timeoutMs, ProgressEvent* progress);
    int SelectForWriting(int timeoutMs, ProgressEvent* progress);
    void StartTiming();

    // Receiving
    bool ReceiveBd(ClsBinData& out, ProgressEvent* progress);
    bool ReceiveBdN(uint32_t count, ClsBinData& out, ProgressEvent* progress);
    bool ReceiveByte(bool isUnsigned, ProgressEvent* progress);
    bool ReceiveBytes(DataBuffer& out, ProgressEvent* progress);
    bool ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReceiveBytesN(uint32_t count, DataBuffer& out, ProgressEvent* progress);
    bool ReceiveBytesToFile(const XString& path, ProgressEvent* progress);
    int ReceiveCount(ProgressEvent* progress);
    bool ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* progress);
    bool ReceiveInt32(bool bigEndian, ProgressEvent* progress);
    bool ReceiveNBytesENC(uint32_t count, const XString& encoding, XString& out, ProgressEvent* progress);
    bool ReceiveSb(ClsStringBuilder& out, ProgressEvent* progress);
    bool ReceiveString(XString& out, ProgressEvent* progress);
    bool ReceiveStringMaxN(int maxBytes, XString& out, ProgressEvent* progress);
    bool ReceiveStringUntilByte(int byte, XString& out, ProgressEvent* progress);
    bool ReceiveToCRLF(XString& out, ProgressEvent* progress);
    bool ReceiveUntilByte(int byte, DataBuffer& out, ProgressEvent* progress);
    bool ReceiveUntilByteBd(int byte, ClsBinData& out, ProgressEvent* progress);
    bool ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* progress);

    // Sending
    bool SendBd(ClsBinData& data, int64_t offset, int64_t count, ProgressEvent* progress);
    bool SendByte(int64_t value, ProgressEvent* progress);
    bool SendBytes(const DataBuffer& bytes, ProgressEvent* progress);
    bool SendBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress);
    bool SendCount(int64_t count, ProgressEvent* progress);
    bool SendInt16(int64_t value, bool bigEndian, ProgressEvent* progress);
    bool SendInt32(int64_t value, bool bigEndian, ProgressEvent* progress);
    bool SendSb(ClsStringBuilder& text, ProgressEvent* progress);
    bool SendString(const XString& text, ProgressEvent* progress);
    bool SendWakeOnLan(const XString& macAddress, int port, const XString& broadcastAddress);
    bool SendWakeOnLan2(const XString& macAddress, int port, const XString& broadcastAddress,
                        const XBurnAfterUsing& password);

private:
    // A flag that one thread at a time holds.
    class Busy {
    public:
        explicit Busy(std::atomic<bool>& flag) : m_flag(flag.exchange(true) ? nullptr : &flag) {}
        ~Busy() {
            if (m_flag) *m_flag = false;
        }
        Busy(const Busy&) = delete;
        Busy& operator=(const Busy&) = delete;
        explicit operator bool() const { return m_flag != nullptr; }

    private:
        std::atomic<bool>* m_flag;
    };
    class ConnectionUse;  // SocketCall.h
    class Call;
    class MatchSource;

    struct Texts {
        XString userData, stringCharset{"ansi"}, sessionLogEncoding{"esc"};
    };
    void getText(XString Texts::*text, XString& out) const {
        m_texts.read([&](auto& all) { out = all.*text; });
    }
    void putText(XString Texts::*text, const XString& value) {
        m_texts.change([&](auto& all) { all.*text = value; });
    }

    // The connection and how many calls use it now: none of them finds it replaced.
    struct Link {
        Ref<Socket2> connection;
        int users = 0;
    };
    void releaseConnection(const Socket2* connection);
    void endConnection(const Socket2& connection);
    Ref<Socket2> makeConnection(Ref<SshConnection> tunnel) const;
    void releaseIfDisconnected(LogBase& log);
    bool connect(const XString& given, int port, bool tls, uint32_t maxWaitMs, const SocketParams& io, LogBase& log);
    void adoptAccepted(Ref<Socket2> connection, const ClsSocket& listener, const SocketParams& io);
    void copySettings(const ClsSocket& other);
    bool listen(LogBase& log, const std::function<bool(Socket2&, int&)>& bind);
    bool takeSocket(ClsSocket& source, LogBase& log);
    bool initSslServer(ClsCert& cert, LogBase& log);
    template <class Get>
    Ref<ClsCert> certOf(const char* method, const char* noSocket, Get get);
    bool isAtWork() const;
    int bytesPerSecond(PerformanceMon::Kind direction) const;
    void record(const char* name, std::span<const uint8_t> bytes) {
        if (m_keepSessionLog) m_sessionLog.addData(name, bytes);
    }
    static int failReasonOf(const SocketParams& io);

    bool receiveSome(Call& call, DataBuffer& out);
    static bool receiveWhole(Call& call, uint32_t count, DataBuffer& out);
    static bool receiveNumber(Call& call, uint32_t size, bool bigEndian, uint32_t& out);
    bool receiveText(Call& call, XString& out);
    static size_t completeText(Call& call, DataBuffer& bytes, const XString& charset);
    bool receiveUntilMatch(Call& call, const XString& match, XString& out);
    void decodeText(const DataBuffer& bytes, XString& out, LogBase& log) const;
    static void explainNoText(const DataBuffer& bytes, const XString& charset, LogBase& log);
    bool sendText(Call& call, const XString& text);
    bool sendNumber(const char* method, uint32_t value, uint32_t size, bool bigEndian, ProgressEvent* progress);

    // One of the three is in force: a member by its place, or by its place among those that the last select found.
    enum class Selector { member, readable, writable };
    struct Set {
        std::vector<Ref<ClsSocket>> members;
        std::vector<int> readable, writable;  // what the last selects found, by the members' object ids
        Selector selector = Selector::member;
        int index = -1;
    };
    int selector(Selector kind) const;
    void select(Selector kind, int index);
    Ref<ClsSocket> selectedSocket() const;
    bool waitForMembers(bool forReading, uint32_t timeoutMs, std::vector<int>& ready, const SocketParams& io,
                        LogBase& log);
    int selectMembers(const char* method, std::vector<int> Set::*result, int timeoutMs, ProgressEvent* progress);
    bool addTo(QuarvelFdSet& sockets, bool forReading) const;
    void removeMember(const ClsSocket& member);

    size_t receivePacketSize() const {
        const int size = m_receivePacketSize;
        return size > 0 ? size_t(size) : 4096;
    }
    size_t sendPacketSize() const {
        const int size = m_sendPacketSize;
        return size > 0 ? size_t(size) : 65535;
    }

    Guarded<Link> m_link;
    Guarded<Destination> m_destination;
    Guarded<Texts> m_texts;
    DataLog m_sessionLog;
    const int m_objectId;

    Guarded<Set> m_set;
    Guarded<_qvStringTable> m_acceptableCaDns;
    // Since InitSslServer: what every connection shows that is made to listen.
    struct TlsServer {
        Ref<const SharedCertChain> chain;
        _qvStringTable acceptableCaDns;
        void equip(Socket2& connection) const {
            connection.setServerCertChain(chain);
            connection.setSslAcceptableClientCaDnList(acceptableCaDns);
        }
    };
    Guarded<std::shared_ptr<const TlsServer>> m_tlsServer;

    std::atomic<bool> m_looksUp{false}, m_reading{false}, m_writing{false}, m_accepting{false}, m_connecting{false},
        m_closing{false};
    Setting<bool> m_bigEndian{true}, m_keepAlive{true}, m_ssl{false};
    Setting<int> m_maxReadIdleMs{0}, m_maxSendIdleMs{0}, m_sendPacketSize{65535}, m_receivePacketSize{4096};
    std::atomic<bool> m_keepSessionLog{false}, m_lastMethodFailed{false};
    std::atomic<int> m_acceptFailReason{0}, m_receiveFailReason{0}, m_sendFailReason{0};
    std::atomic<int> m_listenPort{0}, m_receivedInt{0};
    std::atomic<int64_t> m_timingStart{0};
};

}  // namespace quarvel
