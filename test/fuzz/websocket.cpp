#include "fuzz.h"
#include "http/engine/WebSocketSession.h"

// Seed: printf '\1\2ab\x89\1x\x80\1c\x82\x7e\0\3\1\2\3\x88\4\3\xe8ab'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    const SocketParams io;
    const WebSocketOptions options{.idleTimeoutMs = 1000, .closeAutoRespond = bool(choice & 1)};
    WebSocketSession session(makeRef<Socket2>(peerWhoSaid(input)));
    WebSocketSession::Frame frame;
    WebSocketSession::FailReason reason;
    while (session.readFrame(frame, reason, options, io, log)) continue;
}
