#pragma once

#include <mutex>
#include <utility>

#include "core/ByteReader.h"
#include "core/DataBuffer.h"
#include "core/XString.h"
#include "net/transport/Turn.h"
#include "ssh/transport/SshPackets.h"

namespace quarvel {

class QuarvelFdSet;
class SshConnection;

// What a channel is to be.
struct SshChannelOpening {
    StringBuffer channelType = "session";
    StringBuffer directTcpHost;  // of "direct-tcpip"
    int directTcpPort = 0;
    // How much the server may send before somebody takes it, and how much at once.
    uint32_t initialWindowSize = 0x200000, maxPacketSize = 32768;
    // An application takes what came when it likes: nothing that waits for it holds up the server.
    bool collects = false;
    bool isSftp = false;  // some servers want number 0 for it

    static SshChannelOpening directTcp(TextView host, int port);
};

// The modes of a pseudo-terminal: their names of RFC 4254, section 8, in any case, and values.
using SshTerminalModes = std::vector<std::pair<StringBuffer, uint32_t>>;
bool isValidTerminalMode(TextView name);

// One channel of an SSH connection (SshConnection opens them). Several threads may use it at once: one reads while
// another sends, and requests wait for each other.
//
// It keeps what has arrived, and how it ended, as long as somebody holds it, also when the connection is gone. Who lets
// it go closes it.
class SshChannel final : public RefCountedObject {
public:
    using Bytes = std::span<const uint8_t>;

    ~SshChannel() override;

    // What has become of it, at this moment.
    struct Status {
        enum Phase : uint8_t { opening, refused, open } phase = opening;
        bool receivedEof = false, receivedClose = false, sentEof = false, sentClose = false;
        bool disconnected = false;  // the connection has ended
        bool receivedExitStatus = false, receivedExitSignal = false;
        uint32_t exitStatus = 0;
        size_t dataSize = 0, errorSize = 0;  // what waits to be taken
        uint64_t news = 0;  // counts what came: data, requests, EOF and CLOSE. Higher than before: there is news.

        // The server sends no more data.
        bool hasEnded() const { return receivedEof || receivedClose || disconnected || phase == refused; }
        bool isClosed() const { return receivedClose || disconnected || phase == refused; }
    };
    Status status() const;
    // Waits until it is so. Others may do the reading meanwhile; false says in io.found why.
    using Condition = std::function<bool(const Status&)>;
    [[nodiscard]] bool await(const Condition& condition, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // Receiving. None of these waits.

    // What came as data, and as errors (extended data): to look at, to cut or to take, under a lock. Be brief.
    void received(const std::function<void(DataBuffer& data, DataBuffer& errors)>& use);
    // Appends at most this many bytes of the data, and lets the server send as many again. How many they were.
    size_t take(DataBuffer& out, size_t most = SIZE_MAX);
    size_t takeErrors(DataBuffer& out);
    // What comes as errors from now on joins the data.
    void setStderrToStdout(bool on);

    // Sending. A send ends when the server closes this channel, or reads nothing for a minute; the connection stays.

    // Sends all of them, in pieces, as the caller's progress. The count tells how many went, also of a send that
    // failed.
    [[nodiscard]] bool send(Bytes bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Sends what the server and the network take now, without a wait: how many bytes that was.
    size_t sendSome(Bytes bytes, LogBase& log);
    // How much more the server takes at this moment.
    uint64_t serverWindow() const;
    // Whether that gets on now.
    bool canSend() const;
    // Nothing more comes from us. Both go behind what was sent, without a wait (SshPackets::flush has one).
    bool sendEof(LogBase& log);
    bool sendClose(LogBase& log);
    // Sends CLOSE, and waits for the server's. What arrives meanwhile is kept.
    bool close(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // For who waits for many at once: puts into the set what tells that there is news to read, or that sendSome gets
    // on. Ready is then who may find something; look at the status. False when nothing more will come.
    bool addWaits(QuarvelFdSet& set, int id, bool forReading);

    // Requests: true when the server agrees.

    [[nodiscard]] bool sendReqExec(TextView command, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendReqShell(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendReqSubsystem(TextView name, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendReqSetEnv(TextView name, TextView value, uint32_t timeoutMs, const SocketParams& io,
                                     LogBase& log);
    struct WindowSize {
        uint32_t columns = 80, rows = 24, widthPixels = 0, heightPixels = 0;
    };
    [[nodiscard]] bool sendReqPty(TextView terminalType, const WindowSize& size, const SshTerminalModes& modes,
                                  uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sendReqX11Forwarding(bool singleConnection, TextView authProtocol, TextView authCookie,
                                            uint32_t screen, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // These have no answer.
    bool sendReqSignal(TextView name, LogBase& log);
    bool sendReqWindowChange(const WindowSize& size, LogBase& log);

    // Facts
    uint32_t number() const { return m_number; }  // ours, by which applications name it
    const StringBuffer& channelType() const { return m_opening.channelType; }
    // Why the server refused to open it.
    struct Refusal {
        uint32_t code = 0;
        StringBuffer reason;
    };
    Refusal refusal() const;
    void logStatus(LogBase& log) const;
    void appendXml(StringBuffer& out) const;

private:
    friend class SshConnection;
    SshChannel(Ref<SshConnection> connection, uint32_t number, const SshChannelOpening& opening);

    // What arrives for it. What cannot be read ends the connection.
    using Verdict = SshPackets::Receiver::Verdict;
    Verdict messageReceived(uint8_t type, ByteReader in, LogBase& log);
    bool confirmationReceived(ByteReader in, LogBase& log);
    bool refusalReceived(ByteReader in, LogBase& log);
    bool dataReceived(uint8_t type, ByteReader in, LogBase& log);
    bool windowAdjustReceived(ByteReader in, LogBase& log);
    bool requestReceived(ByteReader in, LogBase& log);
    void answerReceived(bool agrees);
    void closeReceived(LogBase& log);

    // What goes out
    void beginMessage(uint8_t type, DataBuffer& message) const;
    bool post(TextView name, TextView more, const DataBuffer& message, LogBase& log) const;
    bool sendOpen(LogBase& log);
    bool sendEnd(uint8_t type, LogBase& log);
    void widen(size_t taken, LogBase& log);
    size_t reserve(size_t wanted);
    bool awaitWindow(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    struct Asking;
    bool request(const Asking& asking, const std::function<void(DataBuffer& message)>& fields, uint32_t timeoutMs,
                 const SocketParams& io, LogBase& log);
    bool tell(TextView request, const std::function<void(DataBuffer& message)>& fields, LogBase& log);

    const Ref<SshConnection> m_connection;
    const uint32_t m_number;
    const SshChannelOpening m_opening;
    TurnLine m_senders, m_requesters;

    std::mutex m_postLock;      // keeps data, EOF and CLOSE in order; before the other, and for no wait
    mutable std::mutex m_lock;  // of what follows, held for no wait
    Status m_status;
    Refusal m_refusal;
    DataBuffer m_data, m_errors;
    size_t m_dataAt = 0;  // what lies before it was taken
    bool m_stderrToStdout = false;
    uint32_t m_serverNumber = 0, m_serverMaxPacket = 0;
    uint32_t m_clientWindow;      // what the server may still send
    uint64_t m_serverWindow = 0;  // what we may still send
    size_t m_taken = 0;           // since the last WINDOW_ADJUST
    uint64_t m_numRequests = 0, m_numAnswers = 0;
    bool m_lastAnswer = false;
    struct {
        StringBuffer name, errorMessage;
        bool coreDumped = false;
    } m_exitSignal;
};

}  // namespace quarvel
