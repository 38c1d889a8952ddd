#pragma once

#include <functional>

#include "mail/pop3/PopMailbox.h"
#include "mail/pop3/PopSettings.h"
#include "net/conn/LineTalk.h"
#include "net/conn/TrafficFile.h"
#include "net/transport/SessionLog.h"

namespace quarvel {

// One session with a POP3 server (RFC 1939): the connection, the login, and the messages of a mailbox. It is there as
// long as the object that has it, connected or not.
//
//     engine.settings = settings;                        // copies, for one call
//     engine.connectionSettings = connectionSettings;
//     return engine.ensureTransactionState(io, log) && engine.fetchSingleMime(1, mime, io, log);
//
// One thread at a time calls it. Others may read what stands under "For any thread" meanwhile, and close the
// connection, which ends what waits.
class Pop3 final : private LineTalk::Listener {
public:
    Pop3() : Pop3(makeRef<Socket2>()) {}
    // Over a connection that is there already. Its server owes a greeting, which startSession reads.
    explicit Pop3(Ref<Socket2> connection) : m_connection(std::move(connection)), m_talk(m_connection, this) {}
    Pop3(const Pop3&) = delete;
    Pop3& operator=(const Pop3&) = delete;

    // A login may switch STLS on, when the server insists.
    PopSettings settings;
    ConnectionSettings connectionSettings;

    // For any thread

    SessionLog sessionLog;
    // Through which the session goes, or will go: its tunnel, if it has one, stays when it closes.
    Socket2& connection() const { return *m_connection; }
    bool isConnected() const;
    // Logged in, on a connection that is still there
    bool isInTransactionState() const { return m_isLoggedIn && isConnected(); }
    // Whether the connection has the TLS that is wanted now
    bool isTlsFit() const;
    int getSessionId() const { return isInTransactionState() ? m_sessionId.load() : 0; }  // counts logins

    // The session

    // A new connection, up to its greeting and to TLS, if that comes then.
    [[nodiscard]] bool pop3OpenConnection(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool startSession(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool authenticate(const SocketParams& io, LogBase& log);
    // All of that, unless there is a session with this host for this user. What was marked in one that was lost is
    // marked again.
    [[nodiscard]] bool ensureTransactionState(const SocketParams& io, LogBase& log);
    // The same with a new session in any case: messages that came since have no number in the old one.
    [[nodiscard]] bool renewSession(const SocketParams& io, LogBase& log);
    // The server then deletes what is marked.
    [[nodiscard]] bool quit(const SocketParams& io, LogBase& log);
    // Without a word, and the server deletes nothing.
    void closePopConnection(LogBase& log);

    [[nodiscard]] bool noop(const SocketParams& io, LogBase& log) { return ask("NOOP", io, log); }
    [[nodiscard]] bool rset(const SocketParams& io, LogBase& log);
    // What the application wrote, whatever is in it. Replaces the reply, which has one line, or all of CAPA and UIDL.
    [[nodiscard]] bool sendRawCommand(TextView command, StringBuffer& reply, const SocketParams& io, LogBase& log);

    // The mailbox, which a login opens

    const PopMailbox& mailbox() const { return m_mailbox; }
    [[nodiscard]] bool getNumMessages(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool listAll(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool listOne(int number, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool getAllUidls(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool uidlOne(int number, const SocketParams& io, LogBase& log);
    // Asks the server when it isn't known yet. -1: there is none.
    int getMsgnumByUidl(TextView uidl, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool markForDelete(int number, const SocketParams& io, LogBase& log);
    // These replace the output by a message as it was sent, or by its header and the first lines of its text. One or
    // two blank lines at the end are lost.
    [[nodiscard]] bool fetchSingleMime(int number, DataBuffer& mime, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool fetchTop(int number, int bodyLines, DataBuffer& mime, const SocketParams& io, LogBase& log);

    // By how much each command and each reply counts as progress. Messages count by their bytes.
    int progressUnits = 0;

private:
    void said(TextView line, const SocketParams& io, LogBase& log) override;
    void heard(TextView line, const SocketParams& io, LogBase& log) override;

    // A command and the first line of its reply, which m_reply has then. True for "+OK", and for "+ ", which asks for
    // more.
    bool ask(TextView line, const SocketParams& io, LogBase& log) { return begin(line, io, log) && endReply(io, log); }
    // Of a secret, the logs get what is shown, and the file of all traffic the note.
    bool ask(TextView line, TextView shown, const char* note, const SocketParams& io, LogBase& log);
    // The same, when the reply goes on in more lines. Those who read them say when it has ended.
    bool begin(TextView line, const SocketParams& io, LogBase& log);
    bool endReply(const SocketParams& io, LogBase& log);
    bool send(TextView line, TextView shown, const char* note, const SocketParams& io, LogBase& log);
    bool receiveReply(const SocketParams& io, LogBase& log);
    bool countProgress(const SocketParams& io, LogBase& log);
    // The lines that follow a first one, up to a dot.
    using TakeLine = std::function<void(const StringBuffer& line)>;
    bool receiveList(const TakeLine& take, const SocketParams& io, LogBase& log);
    // The size is what the server says it is; -1: not known.
    bool receiveMessage(DataBuffer& text, int64_t size, const SocketParams& io, LogBase& log);
    bool retrieve(TextView command, int number, int64_t size, DataBuffer& text, const SocketParams& io, LogBase& log);
    void takeSize(const StringBuffer& line);

    bool stls(const SocketParams& io, LogBase& log);
    bool hasServerEnded(const SocketParams& io, uint32_t waitMs = pollOnce);
    bool openSession(const SocketParams& io, LogBase& log);
    void markAgain(const std::map<int, std::string>& marked, const SocketParams& io, LogBase& log);
    bool loginUserPass(const SocketParams& io, LogBase& log);
    bool loginApop(TextView timeStamp, TextView password, const SocketParams& io, LogBase& log);
    bool authNtlm(const SocketParams& io, LogBase& log);
    bool authXoauth2(bool inTwoSteps, const SocketParams& io, LogBase& log);

    const Ref<Socket2> m_connection;
    LineTalk m_talk;
    TrafficFile m_file;
    StringBuffer m_greeting, m_reply;
    std::string m_tlsDemands;  // of the connection
    StringBuffer m_host;       // the same, and who has logged in there
    XString m_username;
    PopMailbox m_mailbox;
    std::atomic<bool> m_isLoggedIn{false};
    std::atomic<int> m_sessionId{0};
    const char* m_fileNote = nullptr;  // stands for what is said next
    bool m_hearsList = false;
    bool m_isReused = false;  // no command was sent yet since the session was found to be there
};

}  // namespace quarvel
