// The connection, and what all commands use. PopLogins.cpp logs in, PopMailbox.cpp has the commands for messages.

#include "mail/pop3/PopSession.h"

#include "core/AccountingPause.h"
#include "mail/pop3/DottedText.h"
#include "net/transport/TlsDemands.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// Keeps one POP3 session over one connection and replaces it when it no longer fits the settings
// or the server has ended it. ask handles a command with a one-line reply; begin stops after that
// first line, so its caller must read what follows with receiveList or receiveMessage before the
// next command. ensureTransactionState provides a logged-in session, going through openSession,
// pop3OpenConnection, startSession and authenticate when a new one is needed. They share m_reply,
// the latest reply line, and m_mailbox, whose message numbers hold for one session.
bool Pop3::isConnected() const {
    LogNull quiet;
    return m_connection->isConnected(quiet);
}

// Commands and replies

void Pop3::said(TextView line, const SocketParams& io, LogBase& log) {
    StringBuffer shown(line);
    shown.appendCrlf();
    // The note replaces the line in the traffic file only; the session log, the log and the
    // monitor get the line as shown.
    if (m_fileNote)
        m_file.write(TrafficFile::Direction::sending, m_fileNote);
    else
        m_file.write(TrafficFile::Direction::sending, shown);
    sessionLog.append("> ");
    sessionLog.append(shown);
    log.LogData("PopCmdSent", line);
    if (io.monitor()) io.monitor()->progressInfo("PopCmdSent", shown.getString());
}

void Pop3::heard(TextView line, const SocketParams& io, LogBase& log) {
    StringBuffer shown(line);
    shown.appendCrlf();
    m_file.write(TrafficFile::Direction::receiving, shown);
    if (!m_hearsList) sessionLog.append("< ");
    sessionLog.append(shown);
    // Lines of a list go to the traffic file and the session log alone. receiveList reports their
    // beginning once at the end, instead of a log entry for each of perhaps millions.
    if (m_hearsList) return;
    constexpr size_t most = 500;
    if (shown.getSize() > most) {
        shown.truncateTo(most);
        shown.append("...\r\n");
    }
    if (io.monitor()) io.monitor()->progressInfo("PopCmdResp", shown.getString());
    log.LogDataTrimmed("PopCmdResp", shown);
}

bool Pop3::countProgress(const SocketParams& io, LogBase& log) {
    // True means go on. A true from the monitor means that the application wants to stop.
    return !progressUnits || !io.monitor() || !io.monitor()->consumeProgressForced(progressUnits, log);
}

bool Pop3::send(TextView line, TextView shown, const char* note, const SocketParams& io, LogBase& log) {
    // An empty reply after a failure then means that none came; begin and the logins rely on this.
    m_reply.clear();
    io.initFlags();
    const uint32_t start = ProgressMonitor::clock();
    m_fileNote = note;
    const bool isSent = m_talk.send(line, shown, io, log);
    m_fileNote = nullptr;
    if (!isSent) {
        log.LogError("Failed to send command");
        log.LogData("command", shown);
        return false;
    }
    if (log.isVerbose()) log.LogElapsedMs("sendCommand", start);
    // Whoever doesn't wait for the answer leaves it to the next command, which would take it for its own.
    return countProgress(io, log) || m_talk.end("POP3 command aborted by application", io, log);
}

bool Pop3::receiveReply(const SocketParams& io, LogBase& log) {
    const uint32_t start = ProgressMonitor::clock();
    if (!m_talk.receiveLine(m_reply, io, log))
        return fail(log, "Failed to receive 1st line of response from POP3 server");
    if (log.isVerbose()) log.LogElapsedMs("getOneLineResponse", start);
    // "+OK" may be followed by text, while "+ " counts only when it is the whole line. Login steps
    // that expect data after "+ " read their line themselves.
    if (m_reply.beginsWith("+OK") || m_reply.equals("+ ")) return true;
    return fail(log, m_reply.beginsWith("* OK") ? "This seems to be an IMAP server, and not a POP3 server..."
                                                : "POP3 response indicates failure.");
}

bool Pop3::ask(TextView line, TextView shown, const char* note, const SocketParams& io, LogBase& log) {
    return send(line, shown, note, io, log) && receiveReply(io, log) && endReply(io, log);
}

// Sends a command and reads the first line of its reply. If a reused session turns out to be dead,
// it opens a new one and asks once more: "LIST" can be repeated so, "LIST 4" cannot.
bool Pop3::begin(TextView line, const SocketParams& io, LogBase& log) {
    constexpr uint32_t waitMs = 200;
    const auto isAnswered = [&] { return send(line, line, nullptr, io, log) && receiveReply(io, log); };
    // Cleared at once, so that only the first command on a reused session can be repeated, and the
    // commands sent while reopening don't start another round.
    const bool isFirst = std::exchange(m_isReused, false);
    if (isAnswered()) return true;
    // Numbers of messages hold for one session: commands with one are not repeated.
    if (!isFirst || line.view().find(' ') != std::string_view::npos) return false;
    // A server may end an idle session just when a command comes. Its last word, if there is one, is no answer.
    const bool hasEnded =
        m_reply.isEmpty() ? io.found.closed : m_reply.beginsWith("-ERR") && hasServerEnded(io, waitMs);
    return hasEnded && ensureTransactionState(io, log) && isAnswered();
}

bool Pop3::endReply(const SocketParams& io, LogBase& log) {
    // Unlike an abort in send, this one keeps the connection: the reply has been read whole, and
    // the next command finds nothing left over.
    return countProgress(io, log) || fail(log, "POP3 command aborted by application");
}

bool Pop3::receiveList(const TakeLine& take, const SocketParams& io, LogBase& log) {
    // 536,870,912 bytes, which leaves about 107 for each of five million lines.
    constexpr size_t longestList = 512 << 20;  // five million messages with UIDLs
    const uint32_t start = ProgressMonitor::clock();
    StringBuffer line, beginning;
    m_hearsList = true;
    bool success = false;
    for (size_t size = 0; m_talk.receiveLine(line, io, log);) {
        // Tested before the extra dot is taken away: a line ".." becomes "." below and is content,
        // not the end.
        if ((success = line.equals("."))) break;
        size += line.getSize() + 2;
        if (size > longestList) {
            // The connection can't be kept, as the unread rest of the list would pass for replies
            // to later commands.
            m_talk.end("The server sends too long a list.", io, log);
            break;
        }
        if (beginning.getSize() <= 500) beginning.append2(line, "\r\n");
        if (line.beginsWith("..")) line.removeChunk(0, 1);
        take(line);
    }
    m_hearsList = false;
    if (!success) return fail(log, "Failed to received remainder of POP3 multi-line response.");
    if (beginning.getSize() > 500) {
        beginning.truncateTo(500);
        beginning.append("...\r\n");
    }
    if (io.monitor()) io.monitor()->progressInfo("PopCmdResp", beginning.getString());
    log.LogDataTrimmed("PopCmdResp", beginning);
    if (log.isVerbose()) log.LogElapsedMs("getMultiLineResponse", start);
    return endReply(io, log);
}

// Collects pieces in text until DottedText finds the closing dot. size is the least length at
// which a dot behind an unbroken last line may count as the end; with -1 length doesn't matter,
// and the wait alone decides.
bool Pop3::receiveMessage(DataBuffer& text, int64_t size, const SocketParams& io, LogBase& log) {
    constexpr std::string_view unbrokenEnd = ">.\r\n";
    const uint32_t start = ProgressMonitor::clock();
    DottedText message(text);
    DataBuffer behind;
    for (;;) {
        // Some servers put the last dot right behind a last line without an end, and then say nothing more. A message
        // that is still short of its size only waits for its rest.
        if (text.endsWithStr(unbrokenEnd) && int64_t(text.getSize()) >= size &&
            !m_connection->waitReadable(settings.idleTimeoutMs, io, log) && io.hasOnlyTimedOut()) {
            // The time-out was taken as the end of the message, so its flag must not reach the
            // caller as a failure.
            io.initFlags();
            // Takes off the dot and its line end, then puts the line end back: "</html>.\r\n"
            // becomes "</html>\r\n".
            text.shorten(3);
            text.appendStr("\r\n");
            break;
        }
        DataBuffer piece;
        if (!m_talk.receiveSome(piece, io, log)) return fail(log, "Receive until matching . failed");
        text.appendDb(piece);
        const bool isDone = message.readOn(behind);
        m_file.turnTo(TrafficFile::Direction::receiving);
        // The end is completed by this piece, as an earlier call would have found it otherwise. So
        // what lies behind it is part of this piece, and the difference can't go below zero.
        m_file.write(piece.bytes().first(piece.getSize() - behind.getSize()));
        if (isDone) break;
    }
    // Bytes after the end belong to the next reply and go back to where it will be read from.
    m_connection->addToReceiveBuffer(behind.bytes());
    if (log.isVerbose()) log.LogElapsedMs("getRetrResponse", start);
    return endReply(io, log);
}

bool Pop3::sendRawCommand(TextView command, StringBuffer& reply, const SocketParams& io, LogBase& log) {
    reply.clear();
    StringBuffer line(command), shown(command);
    line.setSecure(true);
    line.appendCrlf();
    // Logins go this way, too.
    for (const char* secret : {"PASS ", "APOP ", "AUTH "}) {
        if (!shown.beginsWithNoCase(secret)) continue;
        // Each of the three names is 5 bytes long with its blank, so "pass abc" is shown as "pass
        // ****". Only the shown copy is cut; line goes out whole.
        shown.truncateTo(5);
        shown.append("****");
    }
    said(shown, io, log);
    if (!m_talk.sendBytes({reinterpret_cast<const uint8_t*>(line.getString()), line.getSize()}, io, log)) return false;
    // A refusal returns before reply is filled, so the application gets an empty one.
    if (!receiveReply(io, log)) return false;
    const auto is = [&](const char* name) { return StringBuffer(command).equalsNoCase(name); };
    const auto begins = [&](const char* name) { return StringBuffer(command).beginsWithNoCase(name); };
    reply.append2(m_reply, "\r\n");
    // Only the bare words bring a list: "UIDL 3" has a one-line reply, and waiting for a dot after
    // it would end in a time-out.
    const bool wantsAll = is("CAPA") || is("UIDL");
    if (wantsAll && !receiveList([&](auto& line) { reply.append2(line, "\r\n"); }, io, log)) return false;
    // receiveList takes the closing dot away; it is put back so that the application gets the
    // reply as it came.
    if (wantsAll) reply.append(".\r\n");
    // Of others the application gets the first line. The rest must not pass for the next command's reply.
    if (is("LIST")) return receiveList([](auto&) {}, io, log);
    DataBuffer unwanted;
    return !(begins("RETR ") || begins("TOP ")) || receiveMessage(unwanted, -1, io, log);
}

// Connecting

void Pop3::closePopConnection(LogBase& log) {
    LogContextExitor context(log, "closePopConnection");
    constexpr uint32_t longestLeave = 1000;  // servers close at once
    // A POP3 server deletes only on QUIT. quit empties the marks when that succeeded, so those
    // still here are lost with the connection.
    if (!m_mailbox.marked.empty()) log.LogInfo("What was marked for deletion stays on the server.");
    m_isLoggedIn = false;
    m_mailbox = {};
    if (!isConnected()) {
        log.LogInfo("No POP3 socket connection exists.");
        return;
    }
    m_connection->sockClose(Socket2::Closing::clean, longestLeave, nullptr, log);
    // Unread bytes of the old session would otherwise be taken for the greeting of the next.
    m_connection->rumGetBuffer()->clear();
    m_file.turnTo(TrafficFile::Direction::notConnected);
}

bool Pop3::pop3OpenConnection(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "pop3OpenConnection");
    const AccountingPause pause(io.monitor());
    closePopConnection(log);
    settings.host.trim();
    if (settings.host.isEmpty()) return fail(log, "No POP3 hostname specified for connect.");
    log.LogInfo("Connecting to POP3 server");
    log.LogDataSb("hostname", settings.host);
    log.LogDataLong("port", settings.port);
    log.LogDataBool("tls", settings.ssl);
    log.LogDataUint32("connectTimeoutMs", connectionSettings.connectTimeoutMs);
    log.LogDataLong("isInSshTunnel", bool(m_connection->getSshTunnel()));
    if (!m_connection->socket2Connect(settings.host, settings.port, settings.ssl, connectionSettings,
                                      settings.idleTimeoutMs, io, log))
        return false;
    log.LogInfo("Connected to POP3 server");
    m_connection->setTcpNoDelay(true, log);
    m_connection->setKeepAlive(true);
    if (log.isVerbose()) m_connection->logSocketOptions(log);
    return startSession(io, log);
}

// A session that cannot be started leaves no connection: a login would go over it in the clear.
bool Pop3::startSession(const SocketParams& io, LogBase& log) {
    // What the session was started with is remembered, since the settings may change while it
    // lives. ensureTransactionState and isTlsFit compare the two.
    m_host = settings.host;
    m_tlsDemands = tlsDemands(connectionSettings.tls);
    m_username = settings.username;
    m_mailbox = {};
    m_isLoggedIn = false;
    m_file.setPath(settings.receivedLog);
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    StringBuffer start("**** Connected to ");
    start.append2(settings.host, ":");
    start.appendInt(settings.port);
    start.appendCrlf();
    sessionLog.clear();
    sessionLog.append(start);
    if (receiveReply(io, log)) {
        // Kept apart because the next command overwrites m_reply; authenticate looks in it for the
        // APOP time stamp and the kind of server.
        m_greeting = m_reply;
        m_greeting.trim();
        log.LogDataSb("greeting", m_greeting);
        m_connection->logConnectionType(log);
        if (!settings.stls || m_connection->isTls() || stls(io, log)) return true;
    }
    closePopConnection(log);
    return false;
}

bool Pop3::stls(const SocketParams& io, LogBase& log) {
    log.LogInfo("Fetching POP3 capabilities...");
    StringBuffer capabilities;
    // The capabilities are only logged. A server that doesn't know CAPA is still asked for STLS,
    // unless the connection is gone.
    if (begin("CAPA", io, log) && receiveList([&](auto& line) { capabilities.append2(line, "\r\n"); }, io, log))
        log.LogDataSb("Pop3Capabilities", capabilities);
    if (!isConnected()) return false;
    log.LogInfo("Converting to TLS secure connection...");
    if (!ask("STLS", io, log)) return fail(log, "Failed to get STLS response");
    // ask also accepts a bare "+ ", which is no consent to start TLS.
    if (!m_reply.beginsWith("+OK")) return fail(log, "Did not receive OK response to STLS command");
    return m_connection->convertToTls(settings.host, connectionSettings, settings.idleTimeoutMs, io, log);
}

// Idle servers close, some with a last word. That would pass for the next reply.
bool Pop3::hasServerEnded(const SocketParams& io, uint32_t waitMs) {
    // Has its own flags, so that the time-out hoped for here doesn't show in the caller's io.
    SocketParams look(io.monitor());
    look.logTimeouts = false;
    LogNull quiet;
    // Silence until the time-out is the one sign of a living session. A line nobody asked for
    // counts as the end, as does a closed or failed connection.
    return m_talk.awaitLine(waitMs, look, quiet) || !look.hasOnlyTimedOut();
}

bool Pop3::isTlsFit() const {
    const ConnectionSettings::Tls& tls = connectionSettings.tls;
    if (!m_connection->isTls()) return !settings.ssl && !settings.stls;
    // A verified certificate is asked for by the present settings, even if the session began
    // without that demand. A TLS session stays fit when the settings no longer want TLS.
    return m_tlsDemands == tlsDemands(tls) && (!tls.requireCertVerify || m_connection->isServerCertVerified());
}

// When there is a session, and what becomes of it:
//
//     another host or user is wanted                            what was marked is deleted, then a new one
//     it is in the clear, or its server has proven too little   the same
//     the server has ended it, or has said something unasked    a new one, in which the same is marked
//     none of that                                              it is used, whatever else was set since
bool Pop3::ensureTransactionState(const SocketParams& io, LogBase& log) {
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    m_file.setPath(settings.receivedLog);
    settings.host.trim();
    settings.username.trim2();
    const bool isSame = m_host.equalsNoCase(settings.host) && m_username.equalsIgnoreCaseX(settings.username);
    const bool isThere = isInTransactionState() && !hasServerEnded(io);
    if (isThere && isSame && isTlsFit()) return m_isReused = true;
    std::map<int, std::string> marked;
    // Copied before quit or openSession empties the mailbox. For another host or user the marks
    // mean nothing and are not carried over.
    if (isSame) marked = m_mailbox.marked;
    // A living session that no longer fits is ended with QUIT, which carries out its deletions. If
    // that fails, the copy stays and is marked again in the new session.
    if (isThere && !m_mailbox.marked.empty() && quit(io, log)) marked.clear();
    if (!openSession(io, log)) {
        m_mailbox.marked.swap(marked);  // for the next try
        return false;
    }
    if (!marked.empty()) markAgain(marked, io, log);
    return true;
}

bool Pop3::renewSession(const SocketParams& io, LogBase& log) {
    // Closes the socket alone. closePopConnection would empty the mailbox, and the marks could not
    // be carried into the new session.
    m_connection->sockCloseNoLog(Socket2::Closing::clean, 100);
    return ensureTransactionState(io, log);
}

// Connects and logs in; once more with TLS when the server wants that first.
bool Pop3::openSession(const SocketParams& io, LogBase& log) {
    const auto isAborted = [&] {
        if (!io.checkAborted(log)) return false;
        log.LogInfo("Application aborted POP3 operation.");
        return true;
    };
    for (const bool isRetry : {false, true}) {
        if (isAborted()) return false;
        const bool isOpen = pop3OpenConnection(io, log);
        if (isOpen && !isAborted() && authenticate(io, log)) return true;
        log.LogError(isOpen ? "Authentication failed." : "Failed to connect to POP3 server.");
        // m_reply still holds the server's last word on the login. Only a refusal in the clear
        // that names SSL is worth the second round.
        const bool wantsTls = isOpen && !m_connection->isTls() && m_reply.containsNoCase("requires SSL");
        // The first round turned this on; when the second fails too, it goes back to off. After a
        // success it stays on, so later sessions start with TLS.
        if (isRetry) settings.stls = false;
        if (isRetry || !wantsTls) return false;
        log.LogInfo("Will retry with POP3 STLS...");
        settings.stls = true;
    }
    return false;
}

void Pop3::markAgain(const std::map<int, std::string>& marked, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "markAgain");
    int count = 0;
    for (auto& [number, uidl] : marked) {
        // The old number may now belong to another message, so only the UIDL counts, and a mark
        // without one is dropped. The first miss fetches the UIDL list, which then serves the
        // other marks.
        const int now = uidl.empty() ? -1 : getMsgnumByUidl(uidl, io, log);
        if (now > 0 && markForDelete(now, io, log)) ++count;
    }
    log.LogInfo("The last session was lost.  What was marked for deletion there is marked again.");
    log.LogDataLong("numMarkedBefore", int64_t(marked.size()));
    log.LogDataLong("numMarked", count);
}

bool Pop3::quit(const SocketParams& io, LogBase& log) {
    const bool success = ask("QUIT", io, log) && m_reply.beginsWith("+OK");
    // The server has carried out the deletions; emptied here, the marks are not reported as lost
    // when the connection closes.
    if (success) m_mailbox.marked.clear();
    log.LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
    closePopConnection(log);
    return success;
}

}  // namespace quarvel
