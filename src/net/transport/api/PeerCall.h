#pragma once

#include <optional>

#include "core/WaitingCall.h"
#include "net/transport/Turn.h"
#include "net/transport/api/ConnectionBase.h"

namespace quarvel {

// The frame of a method that talks to a peer. What the connection finds becomes the object's at the end, if the object
// keeps settings of connections.
//
//     PeerCall call(*this, "Connect", progress);
//     return call.finish(connection->socket2Connect(host, port, tls, settings(), idleMs, call.io, call.log()));
//
// Where all methods share one connection, each waits for its turn:
//
//     return call.finish(call.takeTurn(m_turn) && m_session.noop(call.io, call.log()));
class PeerCall : public WaitingCall {
public:
    PeerCall(ClsBase& object, TextView method, ProgressEvent* progress, int64_t total = 0)
        : WaitingCall(object, method, progress, total), io(&monitor()), m_settings(dynamic_cast<_clsTcp*>(&object)) {}
    ~PeerCall() {
        if (m_settings) m_settings->takeFindings(io);
    }

    // For the rest of the call. False: stopped before it came.
    bool takeTurn(TurnLine& line) { return bool(m_turn.emplace(line, 0, io, log())); }
    bool hasTurn() const { return m_turn && *m_turn; }

    const SocketParams io;

private:
    _clsTcp* const m_settings;
    std::optional<Turn> m_turn;
};

}  // namespace quarvel
