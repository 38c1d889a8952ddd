#include "http/api/WebSocket.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "core/ByteWriter.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/random/Random.h"
#include "net/transport/api/PeerCall.h"

namespace quarvel {
namespace {

constexpr size_t longestControl = 125;

std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

}  // namespace

// Opening

bool ClsWebSocket::UseConnection(ClsRest& rest) {
    MethodFrame frame(*this, "UseConnection", MethodFrame::waiting);
    const Ref<Socket2> connection = rest.getConnectionRef();
    m_link.change([&](Link& link) {
        link.rest = connection ? Ref<ClsRest>(&rest) : nullptr;
        link.session = connection ? makeRef<Session>(connection) : makeRef<Session>();
    });
    m_hasFrame = false;
    return frame.finish(bool(connection));
}

bool ClsWebSocket::AddClientHeaders() {
    MethodFrame frame(*this, "AddClientHeaders", MethodFrame::waiting);
    const Ref<ClsRest> rest = m_link.read([](auto& link) { return link.rest; });
    if (!rest) {
        frame.log().LogError("No REST object has yet been provided.");
        frame.log().LogError("Must first call UseConnection to provide a REST object...");
        return frame.finish(false);
    }
    StringBuffer key;
    if (!genRandomEncoded(16, "base64", key)) return frame.finish(false);
    m_link.change([&](Link& link) { link.clientKey.setStringSb(key); });
    const std::pair<const char*, TextView> fields[] = {{"Upgrade", "websocket"},
                                                       {"Connection", "Upgrade"},
                                                       {"Sec-WebSocket-Key", key},
                                                       {"Sec-WebSocket-Version", "13"}};
    for (auto& [name, value] : fields) rest->lendHeader(name, value);
    return frame.finish(true);
}

static bool checkHandshake(const ClsRest& rest, const StringBuffer& clientKey, LogBase& log) {
    if (rest.get_ResponseStatusCode() != 101) {
        log.LogError("Expected a response status code equal to 101.");
        log.LogDataLong("responseStatusCode", rest.get_ResponseStatusCode());
        return false;
    }
    StringBuffer received, expected, upgrade, connection;
    if (!rest.getResponseHeaderField("Sec-WebSocket-Accept", received, log))
        return fail(log, "No Sec-WebSocket-Accept header in server's response.");
    StringBuffer answered(clientKey);
    answered.append("258EAFA5-E914-47DA-95CA-C5AB0DC85B11");
    DataBuffer digest;
    doHashToDb(answered.getString(), answered.getSize(), digest, HashId::sha1);
    expected.appendBase64(digest.getData(), digest.getSize());
    log.LogDataSb("expectedAccept", expected);
    log.LogDataSb("receivedAccept", received);
    if (!received.equals(expected))
        return fail(log, "The Sec-WebSocket-Accept header did not contain the expected response.");

    rest.getResponseHeaderField("Upgrade", upgrade, log);
    upgrade.trim();
    if (!upgrade.equalsNoCase("websocket"))
        return fail(log,
                    "The server response Upgrade header must be present and equal to \"websocket\" "
                    "(case-insensitive).");
    rest.getResponseHeaderField("Connection", connection, log);
    std::string_view words = connection.view();
    for (size_t end = 0; end != words.npos; words.remove_prefix(std::min(end + 1, words.size()))) {
        end = words.find(',');
        StringBuffer word(words.substr(0, end));
        word.trim();
        if (word.equalsNoCase("upgrade")) return true;
        if (end == words.npos) break;
    }
    return fail(log,
                "The server response Connection header must be present and equal to \"Upgrade\" "
                "(case-insensitive).");
}

bool ClsWebSocket::ValidateServerHandshake() {
    MethodFrame frame(*this, "ValidateServerHandshake", MethodFrame::waiting);
    Ref<ClsRest> rest;
    StringBuffer key;
    m_link.read([&](auto& link) {
        rest = link.rest;
        return key.setStringSb(link.clientKey);
    });
    if (!rest) frame.log().LogError("No REST object has been set.");
    if (!rest || !checkHandshake(*rest, key, frame.log())) return frame.finish(false);
    session()->startMessages();
    return frame.finish(true);
}

// Receiving

bool ClsWebSocket::ReadFrame(ProgressEvent* progress) {
    PeerCall call(*this, "ReadFrame", progress);
    const WebSocketOptions options{uint32_t(m_idleTimeoutMs), m_closeAutoRespond, m_pingAutoRespond};
    const Ref<Session> from = session();
    m_failReason = 0;
    m_pongConsumed = false;
    for (;;) {
        Session::Frame read;
        Session::FailReason reason = Session::aborted;
        if (call.monitor().abortCheck(call.log()) || !from->readFrame(read, reason, options, call.io, call.log())) {
            m_failReason = reason;
            return call.finish(false);
        }
        if (read.opcode == Session::ping && options.pingAutoRespond) continue;
        if (read.opcode == Session::pong && m_pongAutoConsume) {
            m_pongConsumed = true;
            continue;
        }
        m_opcode = read.opcode;
        m_hasFrame = true;
        return call.finish(true);
    }
}

void ClsWebSocket::get_CloseReason(XString& out) const {
    session()->read([&](auto& state) { out = state.closeReason; });
}

int64_t ClsWebSocket::get_FrameDataLen() const {
    return session()->read([](auto& state) { return int64_t(state.data.getSize()); });
}

void ClsWebSocket::get_FrameOpcode(XString& out) const { out.setFromUtf8(m_hasFrame ? Session::nameOf(m_opcode) : ""); }

void ClsWebSocket::GetFrameData(XString& out) {
    MethodFrame frame(*this, "GetFrameData", MethodFrame::brief);
    DataBuffer data;
    session()->takeData(data);
    out.setFromUtf8(data.text());
}

bool ClsWebSocket::GetFrameDataBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetFrameDataBd", MethodFrame::brief);
    DataBuffer data;
    session()->takeData(data);
    return out.append(data);
}

bool ClsWebSocket::GetFrameDataSb(ClsStringBuilder& out) {
    MethodFrame frame(*this, "GetFrameDataSb", MethodFrame::brief);
    DataBuffer data;
    session()->takeData(data);
    return out.append(XString(data.text()));
}

// Sending

// Gives the session and the rest of what its methods take.
template <class Send>
bool ClsWebSocket::send(TextView method, size_t size, ProgressEvent* progress, Send send) {
    PeerCall call(*this, method, progress, int64_t(size));
    return call.finish(send(*session(), uint32_t(m_idleTimeoutMs), call.io, call.log()));
}

bool ClsWebSocket::sendText(TextView method, const XString& text, bool finalFrame, ProgressEvent* progress) {
    return send(method, text.getSizeUtf8(), progress, [&](Session& to, auto&&... how) {
        return to.sendFrame(finalFrame, Session::text, bytesOf(text.view()), how...);
    });
}

bool ClsWebSocket::SendFrame(const XString& text, bool finalFrame, ProgressEvent* progress) {
    return sendText("SendFrame", text, finalFrame, progress);
}

bool ClsWebSocket::SendFrameSb(ClsStringBuilder& text, bool finalFrame, ProgressEvent* progress) {
    return sendText("SendFrameSb", text.copy(), finalFrame, progress);
}

bool ClsWebSocket::SendFrameBd(ClsBinData& bytes, bool finalFrame, ProgressEvent* progress) {
    const DataBuffer copied = bytes.copy();
    return send("SendFrameBd", copied.getSize(), progress, [&](Session& to, auto&&... how) {
        return to.sendFrame(finalFrame, Session::binary, copied.bytes(), how...);
    });
}

bool ClsWebSocket::SendPing(const XString& data, ProgressEvent* progress) {
    const auto payload = bytesOf(data.view().substr(0, longestControl));
    return send("SendPing", payload.size(), progress,
                [&](Session& to, auto&&... how) { return to.sendFrame(true, Session::ping, payload, how...); });
}

bool ClsWebSocket::SendPong(ProgressEvent* progress) {
    return send("SendPong", 0, progress, [](Session& to, auto&&... how) { return to.sendPong(how...); });
}

bool ClsWebSocket::SendClose(bool includeStatus, int statusCode, const XString& reason, ProgressEvent* progress) {
    DataBuffer payload;
    if (includeStatus) {
        const std::string_view text = reason.view();
        size_t size = std::min(text.size(), longestControl - 2);
        while (size < text.size() && size && (uint8_t(text[size]) & 0xC0) == 0x80) --size;  // not inside a character
        ByteWriter writer(payload);
        writer.u16(uint16_t(statusCode));
        writer.text(text.substr(0, size));
    }
    return send("SendClose", payload.getSize(), progress,
                [&](Session& to, auto&&... how) { return to.sendClose(std::as_const(payload).bytes(), how...); });
}

// The connection

bool ClsWebSocket::PollDataAvailable() {
    MethodFrame frame(*this, "PollDataAvailable", MethodFrame::waiting);
    return session()->pollDataAvailable(frame.log());
}

bool ClsWebSocket::CloseConnection() {
    constexpr uint32_t longestWaitMs = 200;
    MethodFrame frame(*this, "CloseConnection", MethodFrame::waiting);
    session()->closeConnection(longestWaitMs, frame.log());
    return true;
}

}  // namespace quarvel
