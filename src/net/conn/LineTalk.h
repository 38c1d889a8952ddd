#pragma once

#include "net/conn/Socket2.h"

namespace quarvel {

// What protocols of lines have in common (SMTP, POP3, IMAP, FTP): commands go out as lines, answers come as lines, with
// data between them. What an answer must say is each protocol's own affair.
//
//     LineTalk talk(connection, &sessionLog);
//     return talk.send("PASS " + password, "PASS ****", io, log) && talk.receiveLine(answer, io, log);
//
// An answer that is not read to its end ends the connection, for its rest would pass for the answer to the next
// command. The talk sees to that whenever it fails; who gives up between two lines calls end.
//
// One thread at a time talks (Turn.h). Others may meanwhile ask the connection whether it is there, and close it, which
// ends what waits here; they receive nothing.
class LineTalk {
public:
    // Hears both sides: for session logs, the application's progress, and the log, which the talk itself tells nothing
    // but failures.
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual void said(TextView line, const SocketParams& io, LogBase& log) = 0;
        virtual void heard(TextView line, const SocketParams& io, LogBase& log) = 0;
    };

    // IMAP has lines of megabytes, others none of this length.
    static constexpr size_t usualLongestLine = 65536;

    // The listener, if there is one, must outlive the talk.
    explicit LineTalk(Ref<Socket2> connection, Listener* listener = nullptr, size_t longestLine = usualLongestLine)
        : m_connection(std::move(connection)), m_listener(listener), m_longestLine(longestLine) {}

    // How long nothing may happen, as in Carrier.h
    void setTimeoutMs(uint32_t ms) { m_timeoutMs = ms; }
    // From now on that is also how long a line may take from its first byte to its last. Where lines are short, a peer
    // that sends one byte by byte is as good as silent.
    void limitWholeLines() { m_limitsWholeLines = true; }

    // The line end is added. One inside is refused, as is a zero byte, and nothing is sent: a name from outside must
    // not bring commands. Of a secret, everybody but the peer gets what is shown.
    struct Command {
        TextView line;
        TextView shown;
    };
    [[nodiscard]] bool send(TextView line, const SocketParams& io, LogBase& log) { return send(line, line, io, log); }
    [[nodiscard]] bool send(TextView line, TextView shown, const SocketParams& io, LogBase& log);
    // Several in one piece, for a server that takes them before it has answered. Their answers come in the same order.
    [[nodiscard]] bool send(std::span<const Command> commands, const SocketParams& io, LogBase& log);
    // As they are, and past the listener: a literal, or what the application calls a raw command. What is large goes
    // through connection().output().
    [[nodiscard]] bool sendBytes(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log);

    // The next line, without its end, which may be a line feed alone. Replaces the output.
    [[nodiscard]] bool receiveLine(StringBuffer& line, const SocketParams& io, LogBase& log);
    // Exactly so many bytes. These count as progress, lines don't.
    [[nodiscard]] bool receiveBytes(uint64_t count, _qvOutput& out, const SocketParams& io, LogBase& log);
    // Appends what comes next, of data that tell their own end. What lies behind that goes back by
    // connection().addToReceiveBuffer, before anything else is received.
    [[nodiscard]] bool receiveSome(DataBuffer& out, const SocketParams& io, LogBase& log);

    // Whether a whole line is there, after a wait. A time-out or an abort leaves the connection as it is, and what has
    // come of a line to the next call. io.logTimeouts can keep the log free of them.
    [[nodiscard]] bool awaitLine(uint32_t waitMs, const SocketParams& io, LogBase& log);

    // Closes the connection and forgets what came. False, for the caller to return.
    bool end(const char* why, const SocketParams& io, LogBase& log);

    Socket2& connection() { return *m_connection; }

private:
    bool receivePiece(size_t most, DataBuffer& piece, const SocketParams& io, LogBase& log);

    const Ref<Socket2> m_connection;
    Listener* const m_listener;
    const size_t m_longestLine;
    uint32_t m_timeoutMs = 60000;
    bool m_limitsWholeLines = false;
};

}  // namespace quarvel
