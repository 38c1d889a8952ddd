#pragma once

#include <atomic>

#include "core/ByteReader.h"
#include "net/transport/Carrier.h"
#include "ssh/sftp/SftpMessages.h"

namespace quarvel {

class SshSessionLog;

// The packets of SFTP over a carrier: requests out, answers in, each with the number of its request. One thread at a
// time.
//
//     packSshString(handle, packets.begin(SftpMessage::close));
//     const uint32_t id = packets.end();
//     if (packets.flush(timeoutMs, io, log) && packets.await(id, answer, timeoutMs, io, log)) …
class SftpPackets {
public:
    struct Packet {
        SftpMessage type{};
        uint32_t id = 0;  // of the request; in a VERSION the version
        ByteReader fields;
    };

    explicit SftpPackets(Ref<Carrier> carrier, SshSessionLog* sessionLog = nullptr);

    // A new request behind those that were not flushed yet: append its fields.
    DataBuffer& begin(SftpMessage type);
    // It is complete. Gives its number.
    uint32_t end();
    // Takes back the one that was begun.
    void drop();
    // Sends all. What went out in part ends the conversation.
    [[nodiscard]] bool flush(uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // The next answer, which stays until the next call. False says in io.found why: what came of a packet before a
    // time-out or an abort waits for the next call.
    [[nodiscard]] bool receive(Packet& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // The next one to this request. Late answers to earlier ones are passed over.
    [[nodiscard]] bool await(uint32_t id, Packet& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Whether a receive has one without a wait.
    bool holdsPacket() const;

    // Nothing more can be asked: the server has ended it, or we did. For any thread.
    bool hasEnded() const { return m_ended; }
    void close(LogBase& log);
    Carrier& carrier() const { return *m_carrier; }

private:
    bool failBroken(const char* reason, LogBase& log);
    void note(const char* prefix, const char* text) const;

    const Ref<Carrier> m_carrier;
    SshSessionLog* const m_sessionLog;
    std::atomic<bool> m_ended{false};
    uint32_t m_nextId = 1;
    DataBuffer m_out;
    size_t m_beginning = 0;  // of the last request in it
    DataBuffer m_in;
    size_t m_read = 0;  // what lies before it was given out
};

}  // namespace quarvel
