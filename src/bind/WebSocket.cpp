#include "http/api/WebSocket.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsWebSocket::get_CloseAutoRespond, &ClsWebSocket::put_CloseAutoRespond>("CloseAutoRespond"),
    property<&ClsWebSocket::get_CloseReason>("CloseReason"),
    property<&ClsWebSocket::get_CloseReceived>("CloseReceived"),
    property<&ClsWebSocket::get_CloseStatusCode>("CloseStatusCode"),
    property<&ClsWebSocket::get_FinalFrame>("FinalFrame"),
    property<&ClsWebSocket::get_FrameDataLen>("FrameDataLen"),
    property<&ClsWebSocket::get_FrameOpcode>("FrameOpcode"),
    property<&ClsWebSocket::get_FrameOpcodeInt>("FrameOpcodeInt"),
    heartbeatMs,
    property<&ClsWebSocket::get_IdleTimeoutMs, &ClsWebSocket::put_IdleTimeoutMs>("IdleTimeoutMs"),
    property<&ClsWebSocket::get_IsConnected>("IsConnected"),
    property<&ClsWebSocket::get_NeedSendPong>("NeedSendPong"),
    property<&ClsWebSocket::get_PingAutoRespond, &ClsWebSocket::put_PingAutoRespond>("PingAutoRespond"),
    property<&ClsWebSocket::get_PongAutoConsume, &ClsWebSocket::put_PongAutoConsume>("PongAutoConsume"),
    property<&ClsWebSocket::get_PongConsumed>("PongConsumed"),
    property<&ClsWebSocket::get_ReadFrameFailReason>("ReadFrameFailReason"),
    property<&ClsWebSocket::get_UncommonOptions>("UncommonOptions"),
    method<&ClsWebSocket::AddClientHeaders>("AddClientHeaders"),
    method<&ClsWebSocket::CloseConnection>("CloseConnection"),
    method<&ClsWebSocket::GetFrameData>("GetFrameData"),
    method<&ClsWebSocket::GetFrameDataBd>("GetFrameDataBd"),
    method<&ClsWebSocket::GetFrameDataSb>("GetFrameDataSb"),
    method<&ClsWebSocket::PollDataAvailable>("PollDataAvailable", alwaysSucceeds),
    method<&ClsWebSocket::ReadFrame>("ReadFrame", withAsync),
    method<&ClsWebSocket::SendClose>("SendClose", withAsync),
    method<&ClsWebSocket::SendFrame>("SendFrame", withAsync),
    method<&ClsWebSocket::SendFrameBd>("SendFrameBd", withAsync),
    method<&ClsWebSocket::SendFrameSb>("SendFrameSb", withAsync),
    method<&ClsWebSocket::SendPing>("SendPing", withAsync),
    method<&ClsWebSocket::SendPong>("SendPong", withAsync),
    method<&ClsWebSocket::UseConnection>("UseConnection"),
    method<&ClsWebSocket::ValidateServerHandshake>("ValidateServerHandshake"),
};

extern constinit const ClassBinding webSocketBinding =
    classBinding<ClsWebSocket>("WebSocket", members, withEvents | withTaskCaller);

}  // namespace quarvel
