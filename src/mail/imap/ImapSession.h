#pragma once

#include <functional>
#include <optional>

#include "core/Guarded.h"
#include "mail/imap/ImapCommand.h"
#include "mail/imap/ImapMailbox.h"
#include "mail/imap/ImapResponse.h"
#include "mail/imap/MessageNumbers.h"
#include "net/conn/LineTalk.h"
#include "net/transport/SessionLog.h"

namespace quarvel {

// How a session is to be led. Some settings change by themselves, where a server wants it so.
struct ImapSettings {
    int port = 143;
    bool ssl = false, startTls = false;
    bool autoFix = true;
    uint32_t readTimeoutMs = 60000;
    XString authMethod = "LOGIN", authzId, domain;
    StringBuffer separator = ".";  // between the names of a mailbox and of what it is in
    // What the program chose of these: each connection begins with it.
    struct {
        int port = 143;
        bool ssl = false, startTls = false;
        StringBuffer separator = ".";
    } own;
    StringBuffer searchCharset = "UTF-8";
    bool peekMode = false;  // fetching marks nothing as read
    bool autoDownloadAttachments = true;
    bool appendSeen = true;  // new mails count as read
    bool keepSessionLog = false;
};

// Where messages are found again by their UIDs. The validity changes when a mailbox is made anew.
struct ImapPlace {
    StringBuffer mailbox;  // as the server knows it, but always "INBOX"; empty: not known
    uint32_t uidValidity = 0;
};

// What is known of a session
struct ImapState {
    StringBuffer connectedToHost, loggedInUser;
    bool isAuthenticated = false;  // in a way that tells no user

    bool isSelected = false, isReadOnly = false;
    StringBuffer selectedMailbox;  // as the application wrote it
    StringBuffer highestModSeq;
    uint32_t numMessages = 0;               // when it was selected
    uint32_t uidNext = 0, uidValidity = 0;  // the latter also of the mailbox where a mail was stored last
    ImapPlace place;                        // the selected mailbox

    StringBuffer lastCommand;                     // without its secrets
    StringBuffer lastResponse, lastResponseCode;  // every line; what stands in the first brackets
    StringBuffer lastIntermediateResponse, lastAppendedMime;
    uint32_t appendUid = 0;
};

// A session with an IMAP server, from connecting to logging out. It is there as long as the object that has it,
// connected or not, and knows no class.
//
//     session.settings.change([](auto& settings) { settings.ssl = true; });
//     return session.connect(host, connectionSettings, io, log) && session.login(user, password, io, log) &&
//            session.selectMailbox("Inbox", false, io, log);
//
// One thread at a time calls it; others may read what stands under "For any thread". Every function here that talks to
// the server says in the log why it failed, and leaves the server's words in state.lastResponse.
class _qvImap final : private LineTalk::Listener {
public:
    _qvImap() = default;
    ~_qvImap();
    _qvImap(const _qvImap&) = delete;
    _qvImap& operator=(const _qvImap&) = delete;

    // For any thread

    Guarded<ImapSettings> settings;
    Guarded<ImapState> state;
    Ref<Socket2> connection() const { return m_connection.snapshot(); }
    bool isConnected() const;
    // Whether somebody has logged in, or need not
    bool isLoggedIn() const;
    void getSessionLog(StringBuffer& out) const { m_sessionLog.get(out); }
    void clearSessionLog() { m_sessionLog.clear(); }
    // Somebody else waits for the session: idleCheck returns what it has.
    void setIsAwaited(std::function<bool()> isAwaited) { m_isAwaited = std::move(isAwaited); }

    // The session

    [[nodiscard]] bool connect(TextView host, const ConnectionSettings& connection, const SocketParams& io,
                               LogBase& log);
    // Goes on over a connection that is there, whose server greets first.
    [[nodiscard]] bool useConnection(const Ref<Socket2>& connection, const SocketParams& io, LogBase& log);
    // By the mechanism of the settings. The password may be an access token.
    [[nodiscard]] bool login(const XString& user, const XBurnAfterUsing& password, const SocketParams& io,
                             LogBase& log);
    [[nodiscard]] bool logout(const SocketParams& io, LogBase& log);
    void disconnect(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool noop(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool capability(const SocketParams& io, LogBase& log);
    // Connections from now on go through this tunnel, or to an SSH server first (Socket2.h).
    void useTunnel(Ref<SshConnection> tunnel);
    [[nodiscard]] bool openTunnel(TextView host, int port, const ConnectionSettings& connection, const SocketParams& io,
                                  LogBase& log);

    // Mailboxes, by their names as people write them

    [[nodiscard]] bool selectMailbox(TextView name, bool readOnly, const SocketParams& io, LogBase& log);
    // CLOSE, which also removes what is marked as deleted
    [[nodiscard]] bool closeMailbox(const SocketParams& io, LogBase& log) {
        return closeMailbox("imapCloseResponse", io, log);
    }
    [[nodiscard]] bool expungeAndClose(const SocketParams& io, LogBase& log) {
        const bool isWritable = checkWritable(log);
        return closeMailbox("imapExpungeAndCloseResponse", io, log) && isWritable;
    }
    [[nodiscard]] bool expunge(const SocketParams& io, LogBase& log);
    [[nodiscard]] bool createMailbox(TextView name, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool deleteMailbox(TextView name, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool renameMailbox(TextView from, TextView to, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool subscribe(TextView name, bool subscribed, const SocketParams& io, LogBase& log);
    // An empty pattern asks for the separator alone.
    [[nodiscard]] bool listMailboxes(TextView reference, TextView pattern, bool subscribedOnly,
                                     std::vector<ImapMailbox>& found, const SocketParams& io, LogBase& log);
    // Replace the output by an XML element, and by JSON.
    [[nodiscard]] bool getMailboxStatus(TextView name, StringBuffer& xml, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool getQuota(TextView root, StringBuffer& json, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool getQuotaRoot(TextView mailbox, StringBuffer& json, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool setQuota(TextView root, TextView resource, int limit, const SocketParams& io, LogBase& log);

    // Messages. Sets are written as in "1:3,7"; numbers are UIDs or places in the mailbox.

    [[nodiscard]] bool search(TextView criteria, bool uid, MessageNumbers& found, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool sort(TextView sortCriteria, TextView charset, TextView criteria, bool uid, MessageNumbers& found,
                            const SocketParams& io, LogBase& log);
    // Gives {"threads":[[2],[3,6,[4,23]]]}.
    [[nodiscard]] bool thread(TextView algorithm, TextView charset, TextView criteria, bool uid, StringBuffer& json,
                              const SocketParams& io, LogBase& log);
    [[nodiscard]] bool getAllUids(MessageNumbers& found, const SocketParams& io, LogBase& log);
    // The UIDs of what has come since the mailbox was selected
    [[nodiscard]] bool checkForNewEmail(MessageNumbers& found, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool copyMessages(TextView set, bool uid, TextView mailbox, TextView responseTag,
                                    const SocketParams& io, LogBase& log);
    [[nodiscard]] bool moveMessages(TextView set, bool uid, TextView mailbox, const SocketParams& io, LogBase& log);
    // How many there are now, by all that the server has told since the mailbox was selected
    uint32_t getMessageCount() const { return m_messageCount; }

    // Waiting for news

    [[nodiscard]] bool idleStart(const SocketParams& io, LogBase& log);
    // Gives what came within this time: <idle><exists>23</exists></idle>.
    [[nodiscard]] bool idleCheck(uint32_t waitMs, StringBuffer& xml, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool idleDone(const SocketParams& io, LogBase& log);

    // What commands are made of

    // False, with the reason in the log
    bool checkAuthenticated(LogBase& log) const;
    bool checkSelected(LogBase& log) const;
    bool checkWritable(LogBase& log) const;  // servers say OK to changes that they ignore
    // Sends it and reads the whole answer, which becomes state.lastResponse. True when that came, whatever it says.
    [[nodiscard]] bool exchange(const ImapCommand& command, ImapResultSet& answer, const SocketParams& io,
                                LogBase& log);
    // The same, and the server has to say OK. Else its answer stands in the log, under this tag.
    [[nodiscard]] bool command(const ImapCommand& command, TextView responseTag, const SocketParams& io, LogBase& log);
    [[nodiscard]] bool command(const ImapCommand& command, ImapResultSet& answer, TextView responseTag,
                               const SocketParams& io, LogBase& log);
    // As the application wrote it. True when the answer came.
    [[nodiscard]] bool sendRawCommand(std::span<const uint8_t> text, ImapResultSet& answer, const SocketParams& io,
                                      LogBase& log);
    // Logs the last response under this tag, and what "invalid state" means where it says that.
    void logRefusal(TextView responseTag, LogBase& log) const;
    void encodeMailboxName(TextView name, StringBuffer& out, LogBase& log) const;

private:
    static constexpr size_t longestLine = 64 << 20;  // a search in a large mailbox is answered in one

    void said(TextView line, const SocketParams& io, LogBase& log) override;
    void heard(TextView line, const SocketParams& io, LogBase& log) override;
    void addToSessionLog(const char* header, TextView text);
    void note(TextView text) { addToSessionLog("----INFO----\r\n", text); }
    bool failNoted(TextView text, LogBase& log);

    bool hasConnection(LogBase& log) const;
    void getNextTag(StringBuffer& tag);
    bool sendCommand(const ImapCommand& command, ImapResultSet& answer, bool& isAnswered, const SocketParams& io,
                     LogBase& log);
    bool sendDone(ImapResultSet& answer, const SocketParams& io, LogBase& log);
    bool endIdle(const SocketParams& io, LogBase& log);
    void hideSecrets(StringBuffer& line, size_t from = 0) const;
    bool sendLiteral(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log);
    bool receiveLine(ImapLine& line, const ImapResultSet& answer, const SocketParams& io, LogBase& log);
    enum class Until { tagged, continuation };
    bool receiveAnswer(ImapResultSet& answer, Until until, const SocketParams& io, LogBase& log);
    void setLastResponse(const ImapResultSet& answer);
    void setLastResponse(StringBuffer text);
    void forgetMailbox();
    void endSession();

    void autoFixPorts(TextView host, LogBase& log);
    bool checkPort(TextView host, LogBase& log);
    bool talkFirst(TextView host, const ConnectionSettings& connection, const SocketParams& io, LogBase& log);
    void closeConnection(const SocketParams& io, LogBase& log);

    // Answers a challenge; both are in base64. False gives the login up.
    using Responder = std::function<bool(TextView challenge, StringBuffer& answer)>;
    bool authenticate(const ImapCommand& command, TextView mechanism, const Responder& respond, const SocketParams& io,
                      LogBase& log);
    bool loginBy(TextView method, const XString& user, const XBurnAfterUsing& password, const SocketParams& io,
                 LogBase& log);
    bool loginPlainly(TextView user, TextView password, const SocketParams& io, LogBase& log);
    bool loginCramMd5(TextView user, TextView password, const SocketParams& io, LogBase& log);
    bool loginDigestMd5(TextView user, TextView password, const SocketParams& io, LogBase& log);
    bool loginNtlm(const XString& user, const XBurnAfterUsing& password, const SocketParams& io, LogBase& log);
    bool loginSaslPlain(TextView user, TextView password, const SocketParams& io, LogBase& log);
    bool loginXOAuth2(TextView user, TextView token, const SocketParams& io, LogBase& log);

    enum class Attempt { done, refused, unanswered };
    Attempt trySelect(TextView name, bool readOnly, const SocketParams& io, LogBase& log);
    void readSelectResponse(LogBase& log);
    void rememberPlace(TextView encodedName);
    bool serverSeparates(const char* separator, const SocketParams& io, LogBase& log);
    bool retriesWithDots(std::span<const TextView> names, const SocketParams& io, LogBase& log);
    bool closeMailbox(TextView responseTag, const SocketParams& io, LogBase& log);
    bool changeMailbox(TextView what, std::span<const TextView> names, TextView failure, TextView responseTag,
                       const SocketParams& io, LogBase& log);
    bool quotaCommand(const ImapCommand& command, StringBuffer& json, const SocketParams& io, LogBase& log);
    bool sendSearch(ImapCommand& command, TextView criteria, int codePage, ImapResultSet& answer,
                    const SocketParams& io, LogBase& log);

    Guarded<Ref<Socket2>> m_connection;
    std::optional<LineTalk> m_talk;
    SessionLog m_sessionLog;
    std::function<bool()> m_isAwaited;
    char m_tag[5] = "aaaa";
    StringBuffer m_idleTag;  // empty while no IDLE is open
    std::atomic<uint32_t> m_messageCount{0};
    uint32_t m_oldCount = 0;              // of them, those that were there when the mailbox was selected
    bool m_continuesRequest = false;      // what is said next belongs to the same command
    bool m_hidesAnswer = false;           // what is heard next is a secret
    std::vector<StringBuffer> m_secrets;  // which were sent, and which the server may repeat
};

}  // namespace quarvel
