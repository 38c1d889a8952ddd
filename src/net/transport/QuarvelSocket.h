#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "io/PerformanceMon.h"
#include "net/transport/BandwidthThrottle.h"
#include "net/transport/BulkSendBehavior.h"
#include "net/transport/Carrier.h"
#include "net/transport/ConnectionSettings.h"
#include "platform/NetworkAddress.h"

namespace quarvel {

namespace platform {
class Socket;
}

// A TCP socket: the carrier at the bottom of every connection, and what listens for them. It may be connected again
// after it was closed.
//
// Closing may come from any thread. The system's socket is shut down at once, which wakes whoever waits on it, and is
// freed when the last of them has left.
class QuarvelSocket final : public Carrier {
public:
    QuarvelSocket() = default;
    // Takes leave of the peer without waiting for it.
    ~QuarvelSocket() override;

    // Connects to a host name or an address. A failure leaves its reason in io.found.connectFailReason.
    bool connectSocket(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                       LogBase& log);

    // Listens at the settings' ClientIpAddress, or everywhere. Port 0 lets the system choose; the port becomes the one
    // that is listened on. A port in use is tried for up to two seconds.
    bool listenOnPort(int& port, int backlog, const ConnectionSettings& settings, const SocketParams& io, LogBase& log);
    // For one caller
    bool bindAndListen(const ConnectionSettings& settings, LogBase& log);
    bool bindPortAndListen(int port, const ConnectionSettings& settings, LogBase& log);
    // At a free port of a range, chosen at random.
    bool bindAndListenPortRange(int firstPort, int lastPort, int backlog, int& port, const ConnectionSettings& settings,
                                LogBase& log);
    // The next caller. Whoever wants to wait for one calls waitReadable before.
    bool acceptNextConnection(QuarvelSocket& accepted, const SocketParams& io, LogBase& log);

    // As a carrier
    bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) override {
        return receiveBytes(most, out, timeoutMs, io, log);
    }
    bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
              LogBase& log) override {
        return sendBytes(bytes, 0, sent, timeoutMs, io, log);
    }
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) override;
    bool addWaits(QuarvelFdSet& set, int id, bool forReading) override;
    bool isConnected(LogBase& log) override;
    bool canSend(LogBase&) override { return m_connected && !m_closing && handle(); }
    bool sendFinOnly(LogBase& log) override;
    bool close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) override {
        return terminateConnection(abortive, waitMs, io, log);
    }
    QuarvelSocket* tcp() override { return this; }

    // Appends what comes first, at most this many bytes.
    bool receiveBytes(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Sends all, in pieces of this size at most (0: the socket's choice). Between them it asks for an abort, throttles
    // and counts. With pollOnce it sends what the system takes now, and says sendWouldBlock for the rest.
    bool sendBytes(std::span<const uint8_t> bytes, size_t pieceSize, size_t& sent, uint32_t timeoutMs,
                   const SocketParams& io, LogBase& log);

    bool waitWriteable(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool pollReadable(const SocketParams& io, LogBase& log);

    // Quick: at once. Else the peer gets to read to the end, and has up to this long (0: 30 seconds) to close too.
    bool terminateConnection(bool quick, uint32_t waitMs, const SocketParams& io, LogBase& log);
    // At once, and so that the peer sees that something is missing.
    void reset();

    // State and addresses
    bool isInvalidSocket() const { return !handle(); }
    bool checkSocketExists(LogBase& log) const;
    bool isListening() const { return m_listening; }
    int64_t getSocketHandle64() const;  // -1: none
    // The address that the last connect went to.
    void getPeerText(StringBuffer& out) const;
    bool getPeerName(StringBuffer& address, int& port) const;
    bool getSockName(StringBuffer& address, int& port, LogBase& log) const;

    // Options of this socket and of the next ones that the object has
    void setKeepAlive(bool on);
    void setTcpNoDelay(bool on, LogBase& log);
    void acknowledge();
    void setReuseAddr(bool on);
    // Between 4 KB and 8 MB; what lies outside is ignored or cut.
    void setSoSndBuf(uint32_t size, LogBase& log) { setBufferSize(true, size, log); }
    void setSoRcvBuf(uint32_t size, LogBase& log) { setBufferSize(false, size, log); }
    void logSocketOptions(LogBase& log) const;
    void setThrottleUp(int bytesPerSecond) { m_throttleUp.setLimit(bytesPerSecond); }
    void setThrottleDown(int bytesPerSecond) { m_throttleDown.setLimit(bytesPerSecond); }
    void setBulkSendBehavior(bool on, bool cloudHost) { m_bulk.setBulkSendBehavior(on, cloudHost); }

    // Measuring, while it is on: how fast each direction runs, for the listener of the call.
    void setPerfMonUpdates(bool on) { m_measuring = on; }
    PerformanceMon& performance(PerformanceMon::Kind direction) {
        return direction == PerformanceMon::send ? m_sendRate : m_receiveRate;
    }

    // What was given as a host may be a URL, or an address in brackets.
    static void bareHost(TextView given, StringBuffer& host);
    // A name's IPv4 address as text. It tries the name without what does not belong there, and with "www." before it.
    static bool dnsLookup(TextView domain, StringBuffer& address, uint32_t timeoutMs, const SocketParams& io,
                          LogBase& log);
    // A number beyond the ports would reach another one.
    static bool checkPort(int port, const SocketParams& io, LogBase& log);
    // The big services to which sending is paced.
    static bool isBulkSendHost(TextView host);

private:
    friend class QuarvelFdSet;
    using Handle = std::shared_ptr<platform::Socket>;
    Handle handle() const;
    // A socket that the object had before is closed.
    void setHandle(Handle handle);

    void setPeerText(TextView text);
    void setBufferSize(bool ofSending, uint32_t size, LogBase& log);

    struct Attempt {
        bool preferIpv6 = false;
        bool useCache = false;
        bool cached = false;  // the address came from there
    };
    bool connectEitherWay(TextView host, int port, const ConnectionSettings& settings, const SocketParams& io,
                          LogBase& log);
    bool connect_ipv6_or_ipv4(TextView host, int port, Attempt& attempt, const ConnectionSettings& settings,
                              const SocketParams& io, LogBase& log);
    bool connectToAddress(const platform::NetworkAddress& address, const ConnectionSettings& settings,
                          uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool connectTo(const platform::NetworkAddress& address, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool createSocket(bool ipv6, const ConnectionSettings& settings, LogBase& log);
    bool createForListening(const ConnectionSettings& settings, LogBase& log);
    bool bind(int port, const ConnectionSettings& settings, bool& inUse, LogBase& log);
    bool bindLocalEnd(const ConnectionSettings& settings, LogBase& log);
    bool startListening(int backlog, const char* failure, LogBase& log);

    // True when the socket is ready, if only to say that it has ended. Else io.found says why not.
    enum Direction { reading, writing, either };
    bool waitFor(const Handle& socket, Direction direction, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool failClosing(const SocketParams& io, LogBase& log);
    bool receiveSome(const Handle& socket, size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io,
                     LogBase& log);
    bool endReceiving(const Handle& socket, int error, const SocketParams& io, LogBase& log);
    bool sendPiece(const Handle& socket, std::span<const uint8_t> piece, size_t& count, uint32_t timeoutMs,
                   const SocketParams& io, LogBase& log);
    bool feedReceiver(const Handle& socket, const SocketParams& io, LogBase& log);
    bool waitForPeerClose(const Handle& socket, uint32_t waitMs, const SocketParams& io, LogBase& log);

    mutable std::mutex m_lock;  // of these two, held for no wait
    Handle m_handle;
    StringBuffer m_peerText;

    std::atomic<bool> m_sending{false}, m_receiving{false}, m_closing{false};
    std::atomic<bool> m_connected{false}, m_listening{false}, m_finSent{false};
    std::atomic<bool> m_peerEnded{false};  // it sends no more, but may read
    std::atomic<bool> m_drained{true};     // the last read found less than it asked for
    BandwidthThrottle m_throttleUp, m_throttleDown;
    BulkSendBehavior m_bulk;
    PerformanceMon m_sendRate{PerformanceMon::send}, m_receiveRate{PerformanceMon::receive};
    std::atomic<bool> m_measuring{false};
    std::atomic<uint32_t> m_sendBuffer{0}, m_receiveBuffer{0};  // 0: the system tunes it
};

}  // namespace quarvel
