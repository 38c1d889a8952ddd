#pragma once

#include "net/conn/api/Socket.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {

// The connection for the time of a call, in which nobody replaces it. There may be none.
class ClsSocket::ConnectionUse {
public:
    explicit ConnectionUse(ClsSocket& socket) : m_socket(socket) {
        m_connection = socket.m_link.change([](Link& link) { return (++link.users, link.connection); });
    }
    // A new one for what comes next, unless somebody uses the one that is there. For a connect it goes through the same
    // SSH tunnel.
    enum Renewal { renewed, renewedInTunnel };
    ConnectionUse(ClsSocket& socket, Renewal, LogBase& log);
    ~ConnectionUse() {
        m_socket.m_link.change([](Link& link) { --link.users; });
    }
    ConnectionUse(const ConnectionUse&) = delete;
    ConnectionUse& operator=(const ConnectionUse&) = delete;

    explicit operator bool() const { return bool(m_connection); }
    Socket2* operator->() const { return m_connection.get(); }
    Socket2& operator*() const { return *m_connection; }

private:
    ClsSocket& m_socket;
    Ref<Socket2> m_connection;
};

// What the methods that move bytes have in common. The call holds its side of the socket, unless another does, and
// leaves why it failed in ReceiveFailReason or SendFailReason.
//
//     Call call(*this, "SendBytes", Call::sending, progress, bytes.getSize());
//     return call.finish(call.begin() && sendBytes(bytes.bytes(), call));
class ClsSocket::Call : public PeerCall {
public:
    enum Side { receiving, sending };

    Call(ClsSocket& socket, TextView method, Side side, ProgressEvent* progress, int64_t total = 0)
        : PeerCall(socket, method, progress, total),
          m_socket(socket),
          m_side(side),
          m_busy(side == receiving ? socket.m_reading : socket.m_writing),
          connection(socket) {}

    // False: another call has this side, or there is no connection.
    bool begin() { return takeSide() && hasConnection(); }
    bool takeSide();
    bool hasConnection() { return connection || fail(noConnection, "No connection is established"); }
    // With the reason that explains it best.
    bool fail(FailReason reason, TextView why);
    bool finish(bool success);
    // The same. After a failure a connection that is lost is given up.
    bool finishAndRelease(bool success);

    // Appends what comes first, at most this much.
    bool receive(size_t most, DataBuffer& out);
    // Appends what the receive buffer holds, at most this much.
    bool takeHeld(size_t most, DataBuffer& out, const char* record);
    // The receive buffer, or else what comes first: in both cases as much as there is.
    bool receiveOnce(DataBuffer& out, const char* heldRecord, const char* record);
    // Exactly this many bytes.
    bool receiveN(uint32_t count, DataBuffer& out);
    bool receiveUntilByte(int byte, DataBuffer& out);
    // What was received and not used is for the next call. For who has taken all there was.
    void giveBack(std::span<const uint8_t> bytes) {
        if (!bytes.empty()) connection->addToReceiveBuffer(bytes);
    }

    bool send(std::span<const uint8_t> bytes, const char* record);
    bool sendNumber(const DataBuffer& bytes, const char* record);

    // Tells the log what the connection found. Always false.
    bool explainFailure() { return (io.logSocketResults("socketErr", log()), false); }

    // Gives what an output holds from there on to the session log.
    void record(const char* name, const DataBuffer& bytes, size_t from = 0) {
        m_socket.record(name, bytes.bytes().subspan(from));
    }

private:
    std::atomic<int>& reason() {
        return m_side == receiving ? m_socket.m_receiveFailReason : m_socket.m_sendFailReason;
    }

    ClsSocket& m_socket;
    const Side m_side;
    Busy m_busy;

public:
    const ConnectionUse connection;
};

}  // namespace quarvel
