#pragma once

#include "core/ProgressMonitor.h"
#include "http/api/Rest.h"
#include "http/engine/WebSocketSession.h"

namespace quarvel {

class ClsBinData;
class ClsStringBuilder;

// A WebSocket over the connection of a Rest object, which sends the opening request. Frames are sent while another call
// waits for one.
class ClsWebSocket final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override {
        ClsBase::keepSettings(
            kept.keep(m_link, m_idleTimeoutMs, m_closeAutoRespond, m_pingAutoRespond, m_pongAutoConsume));
    }
    bool get_CloseAutoRespond() const { return m_closeAutoRespond; }
    void put_CloseAutoRespond(bool respond) { m_closeAutoRespond = respond; }
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int ms) { m_idleTimeoutMs = std::max(ms, 0); }
    bool get_PingAutoRespond() const { return m_pingAutoRespond; }
    void put_PingAutoRespond(bool respond) { m_pingAutoRespond = respond; }
    bool get_PongAutoConsume() const { return m_pongAutoConsume; }
    void put_PongAutoConsume(bool consume) { m_pongAutoConsume = consume; }

    // What arrived
    void get_CloseReason(XString& out) const;
    bool get_CloseReceived() const { return state(&State::closeReceived); }
    int get_CloseStatusCode() const { return state(&State::closeStatus); }
    bool get_FinalFrame() const { return state(&State::isFinal); }
    int64_t get_FrameDataLen() const;
    void get_FrameOpcode(XString& out) const;
    int get_FrameOpcodeInt() const { return m_opcode; }
    bool get_IsConnected() const { return session()->isConnected(); }
    bool get_NeedSendPong() const { return state(&State::needSendPong); }
    bool get_PongConsumed() const { return m_pongConsumed; }
    int get_ReadFrameFailReason() const { return m_failReason; }

    // Opening: these three, with the Rest object's GET before the last.
    bool UseConnection(ClsRest& connection);
    bool AddClientHeaders();
    bool ValidateServerHandshake();

    bool ReadFrame(ProgressEvent* progress);
    void GetFrameData(XString& out);
    bool GetFrameDataBd(ClsBinData& out);
    bool GetFrameDataSb(ClsStringBuilder& out);

    bool SendFrame(const XString& text, bool finalFrame, ProgressEvent* progress);
    bool SendFrameSb(ClsStringBuilder& text, bool finalFrame, ProgressEvent* progress);
    bool SendFrameBd(ClsBinData& bytes, bool finalFrame, ProgressEvent* progress);
    bool SendPing(const XString& data, ProgressEvent* progress);
    bool SendPong(ProgressEvent* progress);
    bool SendClose(bool includeStatus, int statusCode, const XString& reason, ProgressEvent* progress);

    bool PollDataAvailable();
    bool CloseConnection();

    size_t getHeapSize() const override { return size_t(get_FrameDataLen()); }

private:
    using Session = WebSocketSession;
    using State = Session::State;

    struct Link {
        Ref<ClsRest> rest;
        Ref<Session> session = makeRef<Session>();
        StringBuffer clientKey;  // sent last
    };

    Ref<Session> session() const {
        return m_link.read([](auto& link) { return link.session; });
    }
    template <class T>
    T state(T State::*field) const {
        return session()->read([&](auto& state) { return state.*field; });
    }
    template <class Send>
    bool send(TextView method, size_t size, ProgressEvent* progress, Send send);
    bool sendText(TextView method, const XString& text, bool finalFrame, ProgressEvent* progress);

    Guarded<Link> m_link;
    Setting<int> m_idleTimeoutMs{30000};
    std::atomic<int> m_opcode{0}, m_failReason{0};
    Setting<bool> m_closeAutoRespond{true}, m_pingAutoRespond{true}, m_pongAutoConsume{true};
    std::atomic<bool> m_pongConsumed{false}, m_hasFrame{false};  // read on this connection
};

}  // namespace quarvel
