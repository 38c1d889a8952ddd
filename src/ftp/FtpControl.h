#pragma once

#include <map>
#include <optional>

#include "ftp/FtpReply.h"
#include "ftp/FtpSettings.h"
#include "net/conn/LineTalk.h"
#include "net/transport/SessionLog.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

// The control connection: commands go out, each gets its own reply. What was not waited for is owed, and is read before
// the next command goes out, so that a late reply never answers another one.
class FtpControl final {
public:
    explicit FtpControl(const FtpSettings& settings) : m_settings(settings) {}
    FtpControl(const FtpControl&) = delete;
    FtpControl& operator=(const FtpControl&) = delete;

    // For any thread

    Ref<Socket2> connection() const { return m_connection.snapshot(); }
    bool isConnected() const;
    void getLastReply(StringBuffer& out) const;
    void setLastReply(TextView text);
    void getSessionLog(StringBuffer& out) const;
    void setSessionLog(TextView text);
    void clearSessionLog() { setSessionLog(""); }

    // The connection, which may still have to connect. Its server owes a greeting.
    void use(Ref<Socket2> connection);
    void drop();
    // Fails, with the reason in the log, without a live connection, and lets a dead one go.
    bool requireConnection(LogBase& log);

    // Sends a line, after all that is owed has come. For "QUOTE" the argument is the line.
    [[nodiscard]] bool send(TextView command, TextView argument, const SocketParams& io, LogBase& log);
    // The next reply, whatever its status. A preliminary one announces another. One that doesn't come in time is owed.
    [[nodiscard]] bool receive(FtpReply& reply, const SocketParams& io, LogBase& log) {
        return receive(reply, m_settings.idleTimeoutMs, io, log);
    }
    [[nodiscard]] bool receive(FtpReply& reply, uint32_t waitMs, const SocketParams& io, LogBase& log);
    // Both. True when the status is in this range.
    [[nodiscard]] bool simpleCommand(TextView command, TextView argument, int lowest, int highest, FtpReply& reply,
                                     const SocketParams& io, LogBase& log);
    // Whether something has come; never waits.
    bool hasNews(const SocketParams& io, LogBase& log);
    // The last reply of a transfer, also where keepAlive has sent commands during it, which a server may answer sooner.
    [[nodiscard]] bool receiveFinal(FtpReply& reply, uint32_t waitMs, const SocketParams& io, LogBase& log);
    // Reads what is owed after a failure, for a short time. What doesn't come ends the connection: nobody could tell
    // later what it answers.
    void settle(const SocketParams& io, LogBase& log, uint32_t waitMs = 1000);
    void end(const SocketParams& io, LogBase& log);
    // REST went out, and no transfer yet.
    bool hasRestartPosition() const { return m_hasRestartPosition; }

    // During a transfer: sends NOOP when a minute has passed since this was asked first, or since the last one.
    [[nodiscard]] bool keepAlive(const SocketParams& io, LogBase& log);
    void startKeepAlive();

    // Whether a charset has all characters of a text. An unknown charset stands for UTF-8.
    static bool canWrite(const XString& text, TextView charset);

    // Adds to the session log, where it is kept.
    void note(TextView text);

    TlsSessionInfo session;     // of its TLS, for the data connections
    bool namesAre1252 = false;  // the server lists them so, and knows them by no others
    // The same for those of the current directory whose accents were joined.
    using ListedNames = std::map<std::string, std::string, std::less<>>;
    ListedNames listedNames;

private:
    bool isLoud(LogBase& log) const { return !m_settings.quiet || log.isVerbose(); }
    enum class Line { last, more, nonsense };
    Line readLine(bool first, FtpReply& reply, const SocketParams& io, LogBase& log);
    bool receiveOwed(const SocketParams& io, LogBase& log);
    bool clearUnexpected(const SocketParams& io, LogBase& log);
    bool readUnformatted(FtpReply& reply, const SocketParams& io, LogBase& log);
    std::string asListed(std::string path) const;
    void encode(StringBuffer& line, LogBase& log) const;

    const FtpSettings& m_settings;
    Guarded<Ref<Socket2>> m_connection;
    std::optional<LineTalk> m_talk;
    Guarded<StringBuffer> m_lastReply;
    SessionLog m_sessionLog;
    int m_owed = 0;           // replies to come, preliminary ones apart
    bool m_doubtful = false;  // what came last was no reply: the true one may follow, or not
    bool m_hasRestartPosition = false;
    int m_noops = 0;
    uint32_t m_lastNoop = 0;
};

}  // namespace quarvel
