#include "http/engine/WebSocketSession.h"

#include <algorithm>
#include <cstring>

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "crypto/random/Random.h"
#include "net/transport/Turn.h"

namespace quarvel {
namespace {

constexpr uint8_t finalBit = 0x80, maskBit = 0x80;
constexpr size_t longestControl = 125;

void tell(const SocketParams& io, const char* name, const char* value) {
    if (io.monitor()) io.monitor()->progressInfo(name, value);
}

// Each byte with the key's byte of its turn; the first byte's turn is the key's first. In steps of 64 bytes, which the
// compiler makes few instructions of.
void applyMask(std::span<uint8_t> bytes, const uint8_t (&mask)[4]) {
    constexpr size_t step = 64;
    uint8_t wide[step];
    for (size_t i = 0; i < step; ++i) wide[i] = mask[i % 4];
    size_t at = 0;
    for (; bytes.size() - at >= step; at += step)
        for (size_t i = 0; i < step; ++i) bytes[at + i] ^= wide[i];
    for (size_t i = 0; at < bytes.size(); ++at, ++i) bytes[at] ^= wide[i];
}

WebSocketSession::FailReason reasonOf(const SocketParams& io) {
    if (io.found.aborted) return WebSocketSession::aborted;
    if (io.found.timedOut) return WebSocketSession::timedOut;
    return io.found.closed || io.found.fatal || io.found.sshChannelClosed ? WebSocketSession::lost
                                                                          : WebSocketSession::otherReason;
}

}  // namespace

const char* WebSocketSession::nameOf(int opcode) {
    switch (opcode) {
        case continuation:
            return "Continuation";
        case text:
            return "Text";
        case binary:
            return "Binary";
        case close:
            return "Close";
        case ping:
            return "Ping";
        case pong:
            return "Pong";
    }
    return "";
}

// Reading

// Completes a part of the frame to this size.
bool WebSocketSession::receiveN(uint64_t size, DataBuffer& out, Socket2& connection, uint32_t timeoutMs,
                                const SocketParams& io, LogBase& log) {
    constexpr size_t receiveSize = 65536;
    if (out.getSize() >= size) return true;
    if (rumReceiveN(connection, size - out.getSize(), out, receiveSize, timeoutMs, io, log)) return true;
    log.LogError("Failed status...");
    io.logSocketResults("receiveN", log);
    return false;
}

// What comes behind a frame that was refused has no beginning, so the connection is of no more use.
bool WebSocketSession::refuse(const char* why, FailReason& reason, LogBase& log) {
    if (const Ref<Socket2> lost = m_connection.change([](auto& held) { return std::exchange(held, nullptr); }))
        lost->sockCloseNoLog(Socket2::Closing::clean, 100);
    reason = protocolFault;
    return fail(log, why);
}

bool WebSocketSession::readHeader(Socket2& connection, FailReason& reason, uint32_t timeoutMs, const SocketParams& io,
                                  LogBase& log) {
    Incoming& in = m_incoming;
    auto receive = [&](size_t size) {
        return receiveN(size, in.header, connection, timeoutMs, io, log) || ((reason = reasonOf(io)), false);
    };
    if (!receive(2)) return false;
    const uint8_t* const start = in.header.getData();
    const int opcode = start[0] & 0x7F, code = start[1] & 0x7F;
    const size_t lengthSize = code == 126 ? 2 : code == 127 ? 8 : 0;
    in.isMasked = start[1] & maskBit;
    if (!*nameOf(opcode)) {
        log.LogDataLong("opcode", opcode);
        return refuse("Invalid opcode.", reason, log);
    }
    if (opcode >= close && (size_t(code) > longestControl || !(start[0] & finalBit)))
        return refuse("A control frame is too long, or in fragments.", reason, log);
    if (!receive(2 + lengthSize + (in.isMasked ? 4 : 0))) return false;

    ByteReader rest(in.header.bytes().subspan(2));
    uint16_t length16 = 0;
    in.length = uint64_t(code);
    if (lengthSize == 2 && rest.u16(length16)) in.length = length16;
    if (lengthSize == 8 && !rest.u64(in.length)) return false;
    if (in.isMasked) std::memcpy(in.mask, rest.rest().data(), sizeof in.mask);
    if (in.length > UINT32_MAX) return refuse("Exceeded 4GB limit for frame payload length", reason, log);
    in.hasLength = true;
    if (log.isVerbose()) {
        log.LogDataBool("finalFrame", in.header.getData()[0] & finalBit);
        log.LogDataBool("mask", in.isMasked);
        log.LogDataLong("opcode", opcode);
        log.LogDataInt64("payloadLen", int64_t(in.length));
    }
    return true;
}

bool WebSocketSession::readFrame(Frame& frame, FailReason& reason, const WebSocketOptions& options,
                                 const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readFrame");
    reason = noReason;
    frame = {};
    const Turn turn(m_readTurn, options.idleTimeoutMs, io, log);
    if (!turn) return ((reason = reasonOf(io)), false);
    const Ref<Socket2> from = connection();
    if (!from) return ((reason = otherReason), fail(log, "No websocket connection."));

    m_state.change([](State& state) { state.isFinal = false; });
    Incoming& in = m_incoming;
    if (!in.hasLength && !readHeader(*from, reason, options.idleTimeoutMs, io, log)) return false;
    if (io.monitor()) io.monitor()->progressReset(int64_t(in.length));
    constexpr uint64_t mostAhead = 4 << 20;  // of the data that a peer announces
    in.payload.ensureBuffer(size_t(std::min(in.length, mostAhead)));
    if (!receiveN(in.length, in.payload, *from, options.idleTimeoutMs, io, log)) {
        reason = reasonOf(io);
        return false;
    }
    if (in.isMasked) applyMask({in.payload.getData(), in.payload.getSize()}, in.mask);
    frame.isFinal = in.header.getData()[0] & finalBit;
    frame.opcode = in.header.getData()[0] & 0x7F;
    DataBuffer payload;
    payload.takeDb(in.payload);
    in = {};

    m_state.change([&](State& state) {
        state.isFinal = frame.isFinal;
        if (frame.opcode >= close) return;
        state.data.isEmpty() ? state.data.takeDb(payload) : void(state.data.append(payload.bytes()));
    });
    bool success = true;
    if (frame.opcode == close) success = takeClose(payload, options, io, log);
    if (frame.opcode == ping) success = takePing(payload, options, io, log);
    if (frame.opcode == pong) tell(io, "ws-received-pong", "Received a Pong control frame.");
    if (!success) reason = reasonOf(io);
    return success;
}

bool WebSocketSession::takeClose(DataBuffer& payload, const WebSocketOptions& options, const SocketParams& io,
                                 LogBase& log) {
    const bool hasStatus = payload.getSize() >= 2;
    const int status = hasStatus ? payload.getData()[0] << 8 | payload.getData()[1] : 0;
    StringBuffer why(hasStatus ? payload.text().substr(2) : std::string_view());
    while (why.view().ends_with('\0')) why.shorten(1);
    m_state.change([&](State& state) {
        state.closeReceived = true;
        state.closeStatus = status;
        state.closeReason.setFromUtf8(why);
    });
    tell(io, "ws-close-frame", "Received Close Frame");
    if (hasStatus) {
        log.LogDataLong("closeStatusCode", status);
        tell(io, "ws-close-status-code", std::to_string(status).c_str());
    }
    if (!why.isEmpty()) {
        log.LogDataSb("closeReason", why);
        tell(io, "ws-close-reason", why.getString());
    }

    auto isCloseSent = [&] { return m_state.read([](auto& state) { return state.closeSent; }); };
    if (options.closeAutoRespond && !isCloseSent()) {
        // The application may send its own at this moment: one is enough.
        const auto answer = std::as_const(payload).bytes().first(hasStatus ? 2 : 0);
        if (!sendClose(answer, options.idleTimeoutMs, io, log) && !isCloseSent())
            return fail(log, "Failed to send automatic Close response.");
        tell(io, "ws-sent-close", "Sent Automatic Close Response.");
    }
    const Ref<Socket2> done = isCloseSent() ? connection() : nullptr;
    if (!done) return true;
    log.LogInfo("Closing connection because Close frame was both received and sent.");
    done->sockClose(Socket2::Closing::clean, options.idleTimeoutMs, io.monitor(), log);
    tell(io, "ws-connection-closed", "Closed the connection because the Close frame was both received and sent.");
    return true;
}

bool WebSocketSession::takePing(DataBuffer& payload, const WebSocketOptions& options, const SocketParams& io,
                                LogBase& log) {
    tell(io, "ws-received-ping", "Received a Ping control frame.");
    m_state.change([&](State& state) {
        state.pingData.takeDb(payload);
        state.needSendPong = state.needSendPong || !options.pingAutoRespond;
    });
    if (!options.pingAutoRespond) return true;
    if (!sendPong(options.idleTimeoutMs, io, log)) return fail(log, "Failed to send automatic Pong.");
    tell(io, "ws-sent-pong", "Sent Automatic Pong.");
    return true;
}

void WebSocketSession::takeData(DataBuffer& out) {
    m_state.change([&](State& state) { out.takeDb(state.data); });
}

// Sending

bool WebSocketSession::sendFrame(bool isFinal, Opcode opcode, std::span<const uint8_t> payload, uint32_t timeoutMs,
                                 const SocketParams& io, LogBase& log) {
    const Turn turn(m_writeTurn, timeoutMs, io, log);
    if (!turn) return false;
    const bool isData = opcode < close;
    if (!write(isFinal, isData && m_insideMessage ? continuation : opcode, payload, timeoutMs, io, log)) return false;
    if (isData) m_insideMessage = !isFinal;
    return true;
}

bool WebSocketSession::sendPong(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const DataBuffer data = m_state.read([](auto& state) { return DataBuffer(state.pingData); });
    return sendFrame(true, pong, data.bytes(), timeoutMs, io, log);
}

bool WebSocketSession::sendClose(std::span<const uint8_t> payload, uint32_t timeoutMs, const SocketParams& io,
                                 LogBase& log) {
    const Turn turn(m_writeTurn, timeoutMs, io, log);
    if (!turn) return false;
    if (m_state.read([](auto& state) { return state.closeSent; })) return fail(log, "Already sent the Close frame.");
    if (!write(true, close, payload, timeoutMs, io, log)) return false;
    m_state.change([](auto& state) { state.closeSent = true; });
    return true;
}

void WebSocketSession::startMessages() {
    LogNull quiet;
    const Turn turn(m_writeTurn, 0, SocketParams(), quiet);
    m_insideMessage = false;
}

bool WebSocketSession::write(bool isFinal, int opcode, std::span<const uint8_t> payload, uint32_t timeoutMs,
                             const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendFrame");
    const Ref<Socket2> to = connection();
    if (!to) return fail(log, "No connection exists.");
    if (!to->isConnected(log)) return fail(log, "Socket not connected.");

    // The frame goes out in blocks: the header with the first one.
    constexpr size_t mostAtOnce = 65536;
    DataBuffer block;
    ByteWriter header(block);
    const size_t length = payload.size();
    header.u8(uint8_t(opcode) | (isFinal ? finalBit : 0));
    header.u8(uint8_t(length < 126 ? length : length <= UINT16_MAX ? 126 : 127) | maskBit);
    if (length > UINT16_MAX)
        header.u64(length);
    else if (length >= 126)
        header.u16(uint16_t(length));
    uint8_t mask[4];
    if (!fillRandomBytes(sizeof mask, mask)) return fail(log, "No random bytes for the key of the frame.");
    header.bytes(mask);
    const size_t headerSize = block.getSize();
    if (log.isVerbose()) log.LogDataHexDb("frameHeader", block);

    for (bool first = true; first || !payload.empty(); first = false) {
        const size_t before = block.getSize(), count = std::min(payload.size(), mostAtOnce);
        block.append(payload.first(count));
        payload = payload.subspan(count);
        applyMask({block.getData() + before, count}, mask);
        size_t sent = 0;
        if (!to->sendBytes2(block.bytes(), 0, sent, timeoutMs, io, log)) {
            io.logSocketResults("frameHeader", log);
            const bool hasBegun = !first || sent;
            // The peer would take the next frame for the rest of this one.
            if (hasBegun) to->sockCloseNoLog(Socket2::Closing::abortive, 100);
            return fail(log,
                        first && sent < headerSize ? "Failed to send frame header." : "Failed to send masked data.");
        }
        block.clear();
    }
    return true;
}

// The connection

bool WebSocketSession::pollDataAvailable(LogBase& log) {
    const Ref<Socket2> from = connection();
    if (!from) return false;
    if (const size_t held = from->rumGetBuffer()->getViewSize()) {
        if (log.isVerbose()) log.LogDataInt64("numBytesAlreadyBuffered", int64_t(held));
        return true;
    }
    const SocketParams io;
    const Turn turn(m_readTurn, pollOnce, io, log);
    if (!turn) return false;
    log.LogInfo("Checking to see if data is available on the socket...");
    // What is readable may be no data: a message of TLS, or the end.
    DataBuffer arrived;
    if (from->pollDataAvailable(io, log) && from->receiveBytes(2048, arrived, pollOnce, io, log)) {
        from->addToReceiveBuffer(arrived.bytes());
        return !arrived.isEmpty();
    }
    if (!io.hasOnlyTimedOut()) io.logSocketResults("pollSocketForReading", log);
    return false;
}

bool WebSocketSession::isConnected() const {
    const Ref<Socket2> held = connection();
    LogNull log;
    return held && held->isConnected(log);
}

void WebSocketSession::closeConnection(uint32_t waitMs, LogBase& log) {
    if (const Ref<Socket2> held = m_connection.change([](auto& kept) { return std::exchange(kept, nullptr); }))
        held->sockClose(Socket2::Closing::clean, waitMs, nullptr, log);
}

}  // namespace quarvel
