#pragma once

#include "core/Guarded.h"
#include "core/XString.h"
#include "net/conn/Socket2.h"

namespace quarvel {

// What the application has chosen for one call.
struct WebSocketOptions {
    uint32_t idleTimeoutMs = 30000;
    bool closeAutoRespond = true, pingAutoRespond = true;
};

// The frames of one WebSocket connection (RFC 6455) from the client's side. One thread may read while others send: each
// frame goes out whole. Messages are collected here until the application takes them.
class WebSocketSession final : public RefCountedObject {
public:
    enum Opcode { continuation = 0, text = 1, binary = 2, close = 8, ping = 9, pong = 10 };
    // Why a frame could not be read
    enum FailReason { noReason = 0, timedOut = 1, aborted = 2, lost = 3, protocolFault = 4, otherReason = 99 };

    WebSocketSession() = default;  // without a connection, every frame fails
    explicit WebSocketSession(Ref<Socket2> connection) : m_connection(std::move(connection)) {}

    struct Frame {
        bool isFinal = false;
        int opcode = 0;
    };
    // Reads one frame, of which a call that was stopped or timed out may have left the beginning. Pings and closes are
    // answered as the options say.
    bool readFrame(Frame& frame, FailReason& reason, const WebSocketOptions& options, const SocketParams& io,
                   LogBase& log);
    // Later parts of a message, of which the parts before were not final, are sent as such.
    bool sendFrame(bool isFinal, Opcode opcode, std::span<const uint8_t> payload, uint32_t timeoutMs,
                   const SocketParams& io, LogBase& log);
    bool sendPong(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Once for each connection.
    bool sendClose(std::span<const uint8_t> payload, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // The next data frame begins a message.
    void startMessages();

    // Whether a read would find something; never waits.
    bool pollDataAvailable(LogBase& log);
    bool isConnected() const;
    void closeConnection(uint32_t waitMs, LogBase& log);

    // What arrived
    struct State {
        DataBuffer data, pingData;
        bool isFinal = false, closeReceived = false, closeSent = false, needSendPong = false;
        int closeStatus = 0;
        XString closeReason;
    };
    template <class Read>
    auto read(Read read) const {
        return m_state.read(read);
    }
    void takeData(DataBuffer& out);

    static const char* nameOf(int opcode);

private:
    // The frame that is being read, as far as it has come
    struct Incoming {
        DataBuffer header, payload;
        uint64_t length = 0;
        uint8_t mask[4] = {};
        bool isMasked = false, hasLength = false;
    };

    Ref<Socket2> connection() const { return m_connection.snapshot(); }
    bool receiveN(uint64_t size, DataBuffer& out, Socket2& connection, uint32_t timeoutMs, const SocketParams& io,
                  LogBase& log);
    bool readHeader(Socket2& connection, FailReason& reason, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool refuse(const char* why, FailReason& reason, LogBase& log);
    bool takeClose(DataBuffer& payload, const WebSocketOptions& options, const SocketParams& io, LogBase& log);
    bool takePing(DataBuffer& payload, const WebSocketOptions& options, const SocketParams& io, LogBase& log);
    bool write(bool isFinal, int opcode, std::span<const uint8_t> payload, uint32_t timeoutMs, const SocketParams& io,
               LogBase& log);

    Guarded<Ref<Socket2>> m_connection;
    Guarded<State> m_state;
    TurnLine m_readTurn, m_writeTurn;
    Incoming m_incoming;           // the reader's
    bool m_insideMessage = false;  // the writer's: a part has gone out that was not the last
};

}  // namespace quarvel
