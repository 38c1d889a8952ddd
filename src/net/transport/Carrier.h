#pragma once

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "net/transport/SocketParams.h"

namespace quarvel {

class QuarvelFdSet;
class QuarvelSocket;

// One layer of a connection: TCP, TLS, an SSH channel, or a script in a test. One thread may receive while another
// sends, and close ends both; a second receiver or sender at the same time is refused.
//
// A time-out says how long nothing may happen. 0 is hours, pollOnce is one look without a wait. What went wrong stands
// in io.found: timedOut, aborted, closed (by the peer) or fatal.
class Carrier : public RefCountedObject {
public:
    // Appends what comes first, at most this many bytes. False when nothing came, also when the peer has closed.
    virtual bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) = 0;
    // Sends all of them. The count tells how many went out, also of a send that failed.
    virtual bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                      LogBase& log) = 0;
    // Whether a receive would now find something, if only the end.
    virtual bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) = 0;
    // Bytes that were received and are held back here or below: the kernel no longer calls them readable.
    virtual bool holdsReceived() const { return below() && below()->holdsReceived(); }
    // Adds what to wait for, beside other things, until a receive or a send may find something new. What it finds may
    // also be nothing, since the layers share it. False without a connection, and when the end has been read: nothing
    // more comes.
    virtual bool addWaits(QuarvelFdSet& set, int id, bool forReading) {
        return below() && below()->addWaits(set, id, forReading);
    }
    virtual bool isConnected(LogBase& log) = 0;
    // Tells the peer that nothing more comes; one can go on receiving.
    virtual bool sendFinOnly(LogBase& log) { return !below() || below()->sendFinOnly(log); }
    // Whether something can still be sent. A peer that has ended its own side goes on reading, though nobody calls that
    // connected any more.
    virtual bool canSend(LogBase& log) { return below() ? below()->canSend(log) : isConnected(log); }
    // Ends this layer and those below. Unless abortive, it lets the peer read to the end and waits for its close, at
    // most this long (0: half a minute; pollOnce: not at all); the result says whether that came.
    virtual bool close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) = 0;

    virtual Carrier* below() const { return nullptr; }
    // The socket at the bottom, for its options and addresses; none in a script.
    virtual QuarvelSocket* tcp() { return below() ? below()->tcp() : nullptr; }
};

}  // namespace quarvel
