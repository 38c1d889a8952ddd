#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/Ref.h"
#include "net/transport/SocketParams.h"
#include "ssh/transport/SshSessionLog.h"

namespace quarvel {

class QuarvelFdSet;

namespace platform {
class Wakeup;
}

// An SSH connection as whole messages, out and in. SshTransport has a network and keys below them, a test a script.
//
// Many threads share one connection, and none of them locks it for a wait. Who waits says what for. One of those who
// wait reads for all: it gives each message to the receiver, which sorts it into its channel, and wakes whose wish has
// come true; when it leaves, another reads on.
class SshPackets : public RefCountedObject {
public:
    using Bytes = std::span<const uint8_t>;
    // Is asked by any thread, under the lock of the waiting: it may take a lock of its own for a look, and calls
    // nothing here.
    using Condition = std::function<bool()>;

    // Gets what arrives, except what belongs to the transport: key exchange, DISCONNECT, IGNORE and DEBUG.
    class Receiver {
    public:
        enum class Verdict { taken, unknown, broken };  // unknown is answered by UNIMPLEMENTED, broken ends it all
        // Called without a lock, for one message at a time. It may post, and must not wait.
        virtual Verdict messageReceived(Bytes payload, LogBase& log) = 0;

    protected:
        ~Receiver() = default;
    };
    // While nobody uses the connection. The receiver outlives it, or is taken away first.
    void setReceiver(Receiver* receiver) { m_receiver = receiver; }

    // Sending. The name goes to the session log, with what else is to stand there: "CHANNEL_EOF: channel 100".

    // Queues a message and sends what the network takes now. Never waits, so the receiver answers by it, and the caller
    // may hold locks. False when the connection has ended.
    bool post(TextView name, Bytes payload, LogBase& log);
    // Waits until earlier messages are out, then posts, then waits until this one is out too. False: it was not taken,
    // and nothing of it will go. Where time ends behind that, it goes out with the next call.
    [[nodiscard]] bool send(TextView name, Bytes payload, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Whether send would begin without a wait.
    bool hasRoom() const { return m_posted - m_gone < 8; }

    // Waits until the condition holds, and serves the connection meanwhile. What arrived before its end still counts.
    // False says in io.found why: timedOut, aborted or closed. With pollOnce it takes in what is there, without a wait.
    [[nodiscard]] bool await(const Condition& condition, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // For who waits for other things too (QuarvelFdSet), after an await with pollOnce: puts into the set what ends the
    // wait when the condition has come true, or when there is something to move and nobody else does it.
    void addWaits(QuarvelFdSet& set, int id, Condition condition);
    // Waits until all that was posted is out.
    [[nodiscard]] bool flush(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Something that conditions look at has changed without a message: a channel was given up, say. Not under a lock
    // that they take.
    void noticeChange();

    // Ends the connection for all who use it, without DISCONNECT, also one that is just being made. The server has this
    // long to read to the end and close too; 0 is at once.
    void end(LogBase& log, uint32_t waitMs = 0);
    bool hasEnded() const { return m_ended; }
    // What the server's DISCONNECT said, if one has ended the connection. Replaces the outputs.
    bool getDisconnect(uint32_t& code, StringBuffer& reason) const;

    // Facts for those above
    virtual const StringBuffer& serverVersion() const = 0;  // does not change once channels exist
    virtual bool getSockName(StringBuffer& address, int& port, LogBase& log) const = 0;
    uint32_t lastSendTick() const { return m_lastSendTick; }
    SshSessionLog& sessionLog() { return m_sessionLog; }

    // Of whoever waits for the server
    std::atomic<uint32_t> idleTimeoutMs{30000}, readTimeoutMs{30000};

protected:
    // Takes one message for sending, without a wait.
    virtual bool queue(Bytes payload, LogBase& log) = 0;
    // Sends what is queued, and delivers all whole messages that have arrived. If there is neither, waits this long for
    // either. False when the connection has ended. One thread at a time.
    virtual bool move(uint32_t waitMs, LogBase& log) = 0;
    // Puts into the set what a move would wait for.
    virtual void addNetworkWaits(QuarvelFdSet& set, int id) = 0;
    // Ends the wait in move early.
    virtual void interrupt() = 0;
    // Closes what is below, which also ends a move.
    virtual void close(uint32_t waitMs, LogBase& log) = 0;

    Receiver::Verdict deliver(Bytes payload, LogBase& log);
    void disconnected(uint32_t code, TextView reason);
    // For another attempt to connect. False when somebody has ended it meanwhile.
    bool restart();
    bool wasEnded() const { return m_endedByUs; }

    std::atomic<uint64_t> m_posted{0}, m_gone{0};  // counts of messages

private:
    struct Waiter {
        const Condition& condition;
        std::condition_variable called;
        bool isCalled = false;
    };
    // The turn of the one who reads. The lock is given back meanwhile.
    class Reading {
    public:
        Reading(SshPackets& packets, std::unique_lock<std::mutex>& lock);
        ~Reading();

    private:
        SshPackets& m_packets;
        std::unique_lock<std::mutex>& m_lock;
    };
    // One who waits by poll, as long as his set is filled.
    struct Watcher {
        const Ref<SshPackets> packets;
        const Condition condition;
        const std::shared_ptr<platform::Wakeup> wakeup;
        const bool seesNetwork;  // else who does it wakes him before he leaves
        ~Watcher();
    };
    void callWhoIsServed();
    void passOn();

    mutable std::mutex m_waitLock;  // of the next four, held for no wait
    bool m_isRead = false;          // somebody reads
    std::vector<Waiter*> m_waiters;
    std::vector<Watcher*> m_watchers;
    std::optional<std::pair<uint32_t, std::string>> m_disconnect;

    std::atomic<bool> m_ended{false}, m_endedByUs{false};
    std::atomic<uint32_t> m_lastSendTick{0};
    Receiver* m_receiver = nullptr;
    SshSessionLog m_sessionLog;
};

}  // namespace quarvel
