#include "http/api/WebSocket.h"

#include "api/BinData.h"
#include "api/StringBuilder.h"
#include "bind/base.h"

namespace quarvel {

// A WebSocket over the connection of a Rest: UseConnection, AddClientHeaders, then the Rest's FullRequestNoBody('GET',
// path), then ValidateServerHandshake. After that SendFrame and ReadFrame, also at the same time.
static constexpr Member members[] = {
    // True, as at first, answers a server's close, and ends the connection.
    property<&ClsWebSocket::get_CloseAutoRespond, &ClsWebSocket::put_CloseAutoRespond>("CloseAutoRespond"),
    // What the server said when it closed.
    property<&ClsWebSocket::get_CloseReason>("CloseReason"),
    property<&ClsWebSocket::get_CloseReceived>("CloseReceived"),
    // As in 1000 for a good end. 0: it closed without one, or hasn't closed.
    property<&ClsWebSocket::get_CloseStatusCode>("CloseStatusCode"),
    // False: the message goes on in the next frame.
    property<&ClsWebSocket::get_FinalFrame>("FinalFrame"),
    // Bytes that GetFrameData and its like would give.
    property<&ClsWebSocket::get_FrameDataLen>("FrameDataLen"),
    // Of the last frame: "Text", "Binary", "Continuation", "Close", "Ping" or "Pong".
    property<&ClsWebSocket::get_FrameOpcode>("FrameOpcode"),
    // The same as a number: 1 for text, 2 for bytes, 0 for what goes on, 8, 9, 10.
    property<&ClsWebSocket::get_FrameOpcodeInt>("FrameOpcodeInt"),
    heartbeatMs,
    // How long ReadFrame waits. 30,000 at first; 0: for hours.
    property<&ClsWebSocket::get_IdleTimeoutMs, &ClsWebSocket::put_IdleTimeoutMs>("IdleTimeoutMs"),
    property<&ClsWebSocket::get_IsConnected>("IsConnected"),
    // True after a ping that PingAutoRespond did not answer: SendPong.
    property<&ClsWebSocket::get_NeedSendPong>("NeedSendPong"),
    // True, as at first, answers pings while ReadFrame waits, and tells nobody.
    property<&ClsWebSocket::get_PingAutoRespond, &ClsWebSocket::put_PingAutoRespond>("PingAutoRespond"),
    // True, as at first, keeps pongs from ReadFrame.
    property<&ClsWebSocket::get_PongAutoConsume, &ClsWebSocket::put_PongAutoConsume>("PongAutoConsume"),
    // Whether a pong came while ReadFrame waited last.
    property<&ClsWebSocket::get_PongConsumed>("PongConsumed"),
    // 0: it did not fail. 1: nothing came in time, and the connection is as it was. 2: it was stopped. 3: the
    // connection is lost. 4: the server broke the rules. 99: anything else.
    property<&ClsWebSocket::get_ReadFrameFailReason>("ReadFrameFailReason"),
    // Always empty.
    property<&ClsWebSocket::get_UncommonOptions>("UncommonOptions"),
    // Gives the Rest the header fields that open a WebSocket.
    method<&ClsWebSocket::AddClientHeaders>("AddClientHeaders"),
    // Ends the connection without a word to the server. SendClose says it.
    method<&ClsWebSocket::CloseConnection>("CloseConnection"),
    // The text of the last frame, once: then it is gone.
    method<&ClsWebSocket::GetFrameData>("GetFrameData"),
    // Appends the bytes of the last frame, once: then they are gone.
    method<&ClsWebSocket::GetFrameDataBd>("GetFrameDataBd"),
    // Appends the text of the last frame, once: then it is gone.
    method<&ClsWebSocket::GetFrameDataSb>("GetFrameDataSb"),
    // Whether something has come. It may be a ping, so that ReadFrame waits on.
    method<&ClsWebSocket::PollDataAvailable>("PollDataAvailable", alwaysSucceeds),
    // Waits for the next frame. False: see ReadFrameFailReason.
    method<&ClsWebSocket::ReadFrame>("ReadFrame", withAsync),
    // Says that nothing more comes. statusCode is 1000 for a good end; reason may have 123 bytes. The server answers
    // with a close, which ReadFrame reads.
    method<&ClsWebSocket::SendClose>("SendClose", withAsync),
    // False for finalFrame says that the message goes on with the next one.
    method<&ClsWebSocket::SendFrame>("SendFrame", withAsync),
    // As SendFrame, for bytes.
    method<&ClsWebSocket::SendFrameBd>("SendFrameBd", withAsync),
    method<&ClsWebSocket::SendFrameSb>("SendFrameSb", withAsync),
    // data may be empty. The server answers with a pong.
    method<&ClsWebSocket::SendPing>("SendPing", withAsync),
    method<&ClsWebSocket::SendPong>("SendPong", withAsync),
    // A Rest that is connected.
    method<&ClsWebSocket::UseConnection>("UseConnection"),
    // Whether the server has agreed, after the GET.
    method<&ClsWebSocket::ValidateServerHandshake>("ValidateServerHandshake"),
};

extern constinit const ClassBinding webSocketBinding =
    classBinding<ClsWebSocket>("WebSocket", members, withEvents | withTaskCaller);

}  // namespace quarvel
