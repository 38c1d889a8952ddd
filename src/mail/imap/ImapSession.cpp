/*
 * Carries commands and answers over one IMAP connection and keeps the session's log and state in
 * step with them. exchange is the usual path: sendCommand writes the tagged command and pauses at
 * literals, receiveAnswer collects lines from receiveLine up to the tagged one, and
 * setLastResponse stores the text that logRefusal shows later. sendRawCommand does the same for
 * text the caller wrote, and works out from it what changes in the state. The secrets of a command
 * must be in m_secrets before its answer is read, since lines are cut by them as they arrive. An
 * answer that is left half read makes the connection useless, because the next command would take
 * the rest for its own.
 */
#include "mail/imap/ImapSession.h"

#include <algorithm>

#include "mail/imap/MailboxName.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

// Closes the socket without sending LOGOUT first.
_qvImap::~_qvImap() {
    if (const Ref<Socket2> connection = this->connection())
        connection->sockCloseNoLog(Socket2::Closing::quick, pollOnce);
}

// Asks with a log of its own that drops everything, so the question leaves no trace in the
// caller's log.
bool _qvImap::isConnected() const {
    LogNull log;
    const Ref<Socket2> connection = this->connection();
    return connection && connection->isConnected(log);
}

// The method NONE counts as logged in although no login was sent. Otherwise either an accepted
// login or a remembered user name is enough.
bool _qvImap::isLoggedIn() const {
    return state.read([](auto& all) { return all.isAuthenticated || !all.loggedInUser.isEmpty(); }) ||
           settings.read([](auto& all) { return all.authMethod.equalsIgnoreCaseUtf8("NONE"); });
}

// Both conditions are needed, since what the state says about the login does not prove that the
// connection still stands. Whether it does also picks the message.
bool _qvImap::checkAuthenticated(LogBase& log) const {
    const bool connected = isConnected();
    if (connected && isLoggedIn()) return true;
    log.LogError(connected ? "Connected to an IMAP server, but not logged in." : "Not connected to an IMAP server.");
    return fail(log, "Not in the authenticated state");
}

bool _qvImap::checkSelected(LogBase& log) const {
    if (!checkAuthenticated(log)) return false;
    return state.read([](auto& all) { return all.isSelected; }) || fail(log, "Not in the selected state");
}

// Looks at the read-only flag alone. Whether a mailbox is selected is for checkSelected to say.
bool _qvImap::checkWritable(LogBase& log) const {
    return !state.read([](auto& all) { return all.isReadOnly; }) ||
           fail(log, "The mailbox is open for reading alone. SelectMailbox opens it for changes.");
}

// Must come before m_talk is used, which is empty without a connection. It does not ask whether
// the socket still works.
bool _qvImap::hasConnection(LogBase& log) const {
    return m_talk.has_value() || fail(log, "No connection to IMAP server.");
}

// The session log

void _qvImap::addToSessionLog(const char* header, TextView text) {
    // A null header is passed where the text goes on with the entry before it.
    if (settings.read([](auto& all) { return all.keepSessionLog; })) m_sessionLog.append(header, text);
}

// For failures that belong into the session log as well as into the caller's log.
bool _qvImap::failNoted(TextView text, LogBase& log) {
    addToSessionLog("----ERROR----\r\n", text);
    return fail(log, text);
}

static void tell(const char* what, TextView line, const SocketParams& io, LogBase& log) {
    const StringBuffer text(line);
    // A monitor hears of the line whatever the log is set to; the log gets it only when verbose.
    if (io.monitor()) io.monitor()->progressInfo(what, text.getString());
    if (log.isVerbose()) log.LogDataTrimmed(what, text);
}

// The pieces of one command stand under one header, so the header is left out once
// m_continuesRequest is set.
void _qvImap::said(TextView line, const SocketParams& io, LogBase& log) {
    addToSessionLog(m_continuesRequest ? nullptr : "----IMAP REQUEST----\r\n", line);
    addToSessionLog(nullptr, "\r\n");
    tell("ImapCmdSent", line, io, log);
}

void _qvImap::heard(TextView line, const SocketParams& io, LogBase& log) {
    // The flag holds for one line and is used up here even if that line has no "+". Such a line is
    // shown in full, apart from the secrets.
    StringBuffer shown(std::exchange(m_hidesAnswer, false) && line.view().starts_with('+') ? "+ ..." : line);
    hideSecrets(shown);
    addToSessionLog(nullptr, shown);
    addToSessionLog(nullptr, "\r\n");
    tell("ImapCmdResp", shown, io, log);
}

// Cuts a line where a secret begins that the server repeats, as some do with what they didn't understand.
void _qvImap::hideSecrets(StringBuffer& line, size_t from) const {
    constexpr size_t longestBeginning = 16;  // not all repeat the whole
    const auto isWord = [&](size_t at) { return StringBuffer::isWordChar(line.charAt(at)); };
    for (const StringBuffer& secret : m_secrets) {
        const std::string_view beginning = secret.view().substr(0, longestBeginning);
        // A secret of up to 16 characters has to stand as a word of its own, so "cat" does not cut
        // "concatenate". Of a longer one the first 16 are looked for, and what follows them does
        // not matter.
        const bool isWhole = beginning.size() == secret.getSize();
        // An empty secret is passed over, since it would be found everywhere.
        for (size_t at = from; !beginning.empty() && (at = line.view().find(beginning, at)) != std::string_view::npos;
             ++at) {
            if ((at && isWord(at - 1)) || (isWhole && isWord(at + beginning.size()))) continue;
            // What follows the secret goes too: with "pass1" as the secret, `BAD LOGIN joe pass1
            // again` becomes `BAD LOGIN joe ...`.
            line.truncateTo(at);
            line.append("...");
            break;
        }
    }
}

// Commands

void _qvImap::getNextTag(StringBuffer& tag) {
    // Counts up from the last letter and carries to the left: "aaaz" is followed by "aaba", and
    // "zzzz" by "aaaa".
    for (int i = 3; i >= 0; --i) {
        if (++m_tag[i] <= 'z') break;
        m_tag[i] = 'a';
    }
    tag.setString(m_tag);
}

bool _qvImap::sendCommand(const ImapCommand& command, ImapResultSet& answer, bool& isAnswered, const SocketParams& io,
                          LogBase& log) {
    // The length is given because the zero byte would otherwise end the text. The pieces are
    // checked before the first one is sent, since a line end would finish the command early and
    // the server would read the rest as another one. Literals may hold these bytes.
    constexpr std::string_view forbidden("\r\n\0", 3);
    if (!hasConnection(log)) return false;
    for (const ImapCommand::Piece& piece : command.m_pieces)
        if (piece.line.view().find_first_of(forbidden) != std::string_view::npos)
            return fail(log, "A command cannot have a line end or a zero byte in it.");
    // Comes before the tag is drawn and the command is sent, as a server in IDLE waits for the end
    // of that first.
    if (!endIdle(io, log)) return false;
    getNextTag(answer.tag);
    // Set before the first line goes out, because the server may repeat a secret as early as its
    // answer to a literal.
    m_secrets = command.m_secrets;
    StringBuffer shown;
    shown.append2(answer.tag, " ");
    command.getShown(shown);
    state.change([&](auto& all) { all.lastCommand.setString(shown); });

    m_talk->setTimeoutMs(settings.read([](auto& all) { return all.readTimeoutMs; }));
    m_continuesRequest = false;
    for (const ImapCommand::Piece& piece : command.m_pieces) {
        // Two texts run side by side: line is what the server gets, told is what may be shown.
        StringBuffer line, told;
        line.setSecure(true);
        // The tag belongs to the command and not to its pieces, so the first piece alone has it.
        if (!m_continuesRequest) {
            line.append2(answer.tag, " ");
            told.append2(answer.tag, " ");
        }
        line.append(piece.line);
        told.append(piece.shown);
        if (!m_talk->send(line, told, io, log)) {
            log.LogData("ImapCommand", shown);
            StringBuffer what("Failed to send ");
            what.append2(command.name(), " command");
            return failNoted(what, log);
        }
        m_continuesRequest = true;
        if (!piece.hasLiteral) continue;
        // The server has to ask for the literal with a "+" line before its bytes may go out.
        if (!receiveAnswer(answer, Until::continuation, io, log)) return false;
        // A tagged line in place of the "+" ends the command. True is returned because the answer
        // is there, and isAnswered keeps exchange from waiting for a second one.
        isAnswered = answer.getTaggedLine() != nullptr;
        if (isAnswered) return true;  // refused
        if (!sendLiteral(piece.literal(), io, log)) return failNoted("Failed to send to IMAP server.", log);
        // Writes its own header, since the server's answer stands between it and the piece before.
        // The next piece goes on below it.
        addToSessionLog("----IMAP REQUEST----\r\n", piece.shownLiteral);
    }
    return true;
}

// What is large counts as progress.
bool _qvImap::sendLiteral(std::span<const uint8_t> bytes, const SocketParams& io, LogBase& log) {
    constexpr size_t large = 2048;
    if (bytes.size() <= large) return m_talk->sendBytes(bytes, io, log);
    return m_talk->connection().output().writeBytes(bytes.data(), bytes.size(), io, log) ||
           m_talk->end("Failed to send a literal.", io, log);
}

// Whether it ends in "{12}"
static bool endsInLiteralSize(std::string_view line, uint64_t& size) {
    const size_t brace = line.rfind('{');
    if (brace == std::string_view::npos || !line.ends_with('}')) return false;
    // In "abc {12}" the brace stands at 4 of 8 characters, which leaves the two digits. A "+"
    // behind them, as in "{12+}", is dropped next.
    std::string_view digits = line.substr(brace + 1, line.size() - brace - 2);
    if (digits.ends_with('+')) digits.remove_suffix(1);
    // Eighteen digits fit into a signed 64-bit number; nineteen may not.
    if (digits.empty() || digits.size() > 18 || digits.find_first_not_of("0123456789") != std::string_view::npos)
        return false;
    size = uint64_t(StringBuffer(digits).int64Value());
    return true;
}

constexpr uint64_t impossibleSize = UINT64_MAX;  // as in "{-1}"

// Literals stand in untagged data alone. In what the server says to people, braces are text.
static bool announcesLiteral(std::string_view line, std::string_view end, uint64_t& size) {
    // line is what has come so far, with earlier literals in it, while end is the last piece
    // alone. So the "* " is looked for in the first and the size in the second.
    if (!line.starts_with("* ") || !end.ends_with('}')) return false;
    for (const char* status : {"OK", "NO", "BAD", "BYE", "PREAUTH"}) {
        const std::string_view word = line.substr(2, line.find_first_of(" ", 2) - 2);
        if (StringBuffer(word).equalsNoCase(status)) return false;
    }
    if (endsInLiteralSize(end, size)) return true;
    // Numbers that are no usable size get here: "{-1}" and those with more than 18 digits become
    // impossibleSize. Braces around something else, as in "{abc}", are plain text.
    const size_t brace = end.rfind('{');
    if (brace == std::string_view::npos) return false;
    std::string_view digits = end.substr(brace + 1, end.size() - brace - 2);
    if (digits.starts_with('-')) digits.remove_prefix(1);
    size = impossibleSize;
    return !digits.empty() && digits.find_first_not_of("0123456789") == std::string_view::npos;
}

bool _qvImap::receiveLine(ImapLine& line, const ImapResultSet& answer, const SocketParams& io, LogBase& log) {
    // One round reads up to a line end. If a literal is announced there, its bytes are read too
    // and another round fetches how the line goes on.
    for (StringBuffer piece;;) {
        if (!m_talk->receiveLine(piece, io, log)) return false;
        if (piece.lastChar() == '\r') piece.shorten(1);  // some servers end lines with CR CR LF
        line.text.append(piece);
        uint64_t size = 0;
        if (!announcesLiteral(line.text.view(), piece.view(), size)) break;
        if (size == impossibleSize)
            return m_talk->end("The server announces a literal of an impossible size.", io, log);

        _qvOutput* const target = answer.literalTarget ? answer.literalTarget(line, size) : nullptr;
        // Places count from the start of the whole line. For `* LIST () "/" {9}` the marker is 14,
        // the text so far has 17 characters, and with the line end the literal runs from 19 to 28.
        const size_t marker = line.text.getSize() - (piece.getSize() - piece.view().rfind('{'));
        const size_t begin = line.text.getSize() + 2;
        if (target) {
            // The line end is kept in the text, so begin and end are both the place behind it: a
            // literal with no bytes here. longestLine does not limit what goes elsewhere.
            line.text.appendCrlf();
            if (!m_talk->receiveBytes(size, *target, io, log)) return false;
            StringBuffer count("(");
            count.appendUInt64(size);
            count.append(" bytes)");
            // The logs get the count, such as "(5000 bytes)", in place of the bytes.
            heard(count, io, log);
        } else {
            // The size is compared first, so that the subtraction cannot go below zero and wrap
            // around.
            if (size > longestLine || begin > longestLine - size)
                return m_talk->end("The server sends too long a line.", io, log);
            DataBuffer bytes;
            OutputDataBuffer out(bytes);
            if (!m_talk->receiveBytes(size, out, io, log)) return false;
            line.text.appendCrlf();
            line.text.append(bytes.text());
            addToSessionLog(nullptr, bytes.text());
        }
        line.literals.push_back({marker, begin, line.text.getSize()});
    }
    // What asks for more is read, and not shown. So are our tag and the status, which may be somebody's password.
    const bool isTagged = !answer.tag.isEmpty() && line.text.beginsWith(answer.tag);
    // For "aaab NO bad" the search starts at 5, behind the tag and its blank, and finds the blank
    // behind "NO" at 7. Secrets are looked for from there. A tagged line with no text behind the
    // status is left alone.
    const size_t status = isTagged ? line.text.view().find(' ', answer.tag.getSize() + 1) : 0;
    // A line with literals is not cut, since their places would no longer fit the text.
    if (line.literals.empty() && !line.text.beginsWith("+") && status != std::string_view::npos)
        hideSecrets(line.text, status);
    uint32_t number = 0;
    TextView rest;
    // Keeps the counts that checkForNewEmail compares. With 12 messages, 10 of them old, `* 4
    // EXPUNGE` leaves 11 and 9, while `* 11 EXPUNGE` leaves 11 and 10. Neither count goes below
    // zero.
    if (line.getNumbered(number, rest)) {
        const StringBuffer word(rest);
        if (word.equalsNoCase("EXISTS")) m_messageCount = number;
        if (word.equalsNoCase("EXPUNGE") && m_messageCount) --m_messageCount;
        if (word.equalsNoCase("EXPUNGE") && number && number <= m_oldCount) --m_oldCount;
    }
    return true;
}

namespace {

// What is left of an answer would pass for the next one.
struct EndUnlessRead {
    LineTalk& talk;
    // How many exceptions were on their way when the reading began. More of them in the destructor
    // means that it runs because of a new one, and an ordinary return closes nothing here.
    const int exceptions = std::uncaught_exceptions();
    ~EndUnlessRead() {
        if (std::uncaught_exceptions() > exceptions)
            talk.connection().sockCloseNoLog(Socket2::Closing::abortive, pollOnce);
    }
};

}  // namespace

// Reads up to the tagged line, or up to a "+" where the caller waits to send a literal. The lines
// are added to what the answer already holds. The caller must have checked hasConnection, since
// m_talk is used without asking.
bool _qvImap::receiveAnswer(ImapResultSet& answer, Until until, const SocketParams& io, LogBase& log) {
    constexpr size_t most = size_t(1) << 30;
    size_t size = 0;
    const EndUnlessRead end{*m_talk};  // also where memory runs out
    // With the blank, the tag "aaab" does not match a longer word that begins the same way.
    StringBuffer marker(answer.tag);
    marker.appendChar(' ');
    addToSessionLog("----IMAP RESPONSE----\r\n", "");
    for (;;) {
        ImapLine line;
        // Asked before each line, so an abort takes effect between lines here.
        if (io.queryAbort(log)) {
            failNoted("Aborted when getting response lines from IMAP server.", log);
            return m_talk->end("The rest of the answer is lost.", io, log);
        }
        if (!receiveLine(line, answer, io, log))
            return failNoted("Failed to get next response line from IMAP server.", log);
        // Comes before the move below, which empties the line.
        if (line.isUntagged() && answer.reader) answer.reader(line);

        const bool isTagged = line.text.beginsWith(marker);
        const bool asksForMore = line.text.beginsWith("+");
        // The size of the struct is counted too, so that a flood of empty lines also reaches the
        // limit. Bytes that went to a literalTarget are not in it.
        size += line.text.getSize() + sizeof line;
        answer.lines.push_back(std::move(line));
        // A "+" that nobody waits for is kept like other lines, and reading goes on. The limit
        // comes after this, so an answer that is complete is not turned down for its size.
        if (isTagged || (asksForMore && until == Until::continuation)) return true;
        if (size > most) return m_talk->end("The server's answer has no end.", io, log);
    }
}

void _qvImap::setLastResponse(const ImapResultSet& answer) {
    StringBuffer text;
    answer.getText(text);
    setLastResponse(std::move(text));
}

// Takes what stands in the first pair of square brackets, from whichever line it comes, as the
// response code: "READ-WRITE" for `aaab OK [READ-WRITE] done`. Without such a pair the code
// becomes empty, so that none is left over from the command before.
void _qvImap::setLastResponse(StringBuffer text) {
    const std::string_view all = text.view();
    const size_t begin = all.find('[');
    const size_t end = begin == std::string_view::npos ? begin : all.find(']', begin);
    state.change([&](auto& now) {
        // Set before takeSb takes the text over, because all looks into that text.
        now.lastResponseCode.setString(end == std::string_view::npos ? "" : all.substr(begin + 1, end - begin - 1));
        now.lastResponse.takeSb(text);
    });
}

// True means that the answer was read to its end, even if it says NO. The last response is set in
// both cases, after a failure to the lines that had come by then.
bool _qvImap::exchange(const ImapCommand& command, ImapResultSet& answer, const SocketParams& io, LogBase& log) {
    bool isAnswered = false;
    const bool success = sendCommand(command, answer, isAnswered, io, log) &&
                         (isAnswered || receiveAnswer(answer, Until::tagged, io, log));
    setLastResponse(answer);
    return success;
}

bool _qvImap::command(const ImapCommand& command, TextView responseTag, const SocketParams& io, LogBase& log) {
    ImapResultSet answer;
    return this->command(command, answer, responseTag, io, log);
}

// Unlike exchange this is true only if the server said OK. A refusal is logged under responseTag.
bool _qvImap::command(const ImapCommand& command, ImapResultSet& answer, TextView responseTag, const SocketParams& io,
                      LogBase& log) {
    if (!exchange(command, answer, io, log)) return false;
    if (answer.isOK(true, log)) return true;
    logRefusal(responseTag, log);
    return false;
}

// Shows the stored last response, so it has to be called before another exchange replaces it.
void _qvImap::logRefusal(TextView responseTag, LogBase& log) const {
    const StringBuffer response = state.read([](auto& all) { return all.lastResponse; });
    log.LogDataTrimmed(responseTag, response);
    if (!response.containsNoCase("Invalid state")) return;
    for (const char* line : {
             "An IMAP session can be in one of four states:",
             "1) Not Authenticated State: The state after initially connecting.",
             "2) Authenticated State: The state after successful authentication.",
             "3) Selected State: The state after selecting a mailbox.",
             "4) Logout State: The state after sending a Logout command.",
             "The \"invalid state\" error means the session is not in a valid state for the given command.",
             "Perhaps authentication failed or has not yet happened, or a mailbox has not yet been selected (or the "
             "mailbox selection failed).",
         })
        log.LogError(line);
}

// Without the blanks around it. Those at the end of a literal belong to that: the server waits for them.
static std::string_view trimRawCommand(std::string_view text) {
    constexpr const char* blanks = " \t\r\n";
    // Text of nothing but blanks is removed whole, and the end below comes out as 0.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    size_t literalEnd = 0;
    for (size_t at = 0, lineEnd; (lineEnd = text.find("\r\n", at)) != text.npos;) {
        uint64_t size = 0;
        const bool isLiteral = endsInLiteralSize(text.substr(at, lineEnd - at), size);
        at = lineEnd + 2;
        // Jumps over the bytes of the literal, since a line end among them ends no line. A literal
        // that is cut short counts up to the end of the text.
        if (isLiteral) literalEnd = at += size_t(std::min<uint64_t>(size, text.size() - at));
    }
    // `APPEND x {3}`, a line end and "ab " keep the last blank, which is the third byte of the
    // literal.
    return text.substr(0, std::max(literalEnd, text.find_last_not_of(blanks) + 1));
}

// Of a login, everybody but the server gets the first word alone.
bool _qvImap::sendRawCommand(std::span<const uint8_t> text, ImapResultSet& answer, const SocketParams& io,
                             LogBase& log) {
    constexpr const char* replaceNulls = "[replace-nulls]";
    setLastResponse(StringBuffer());  // none of another command
    if (text.empty() || !hasConnection(log) || !endIdle(io, log)) return false;
    getNextTag(answer.tag);
    StringBuffer given;
    given.setSecure(true);
    given.append(trimRawCommand({reinterpret_cast<const char*>(text.data()), text.size()}));
    // A view without the prefix and the leading blanks, to find the first word. What is sent is
    // made from given.
    std::string_view words = given.view();
    if (words.starts_with(replaceNulls)) words.remove_prefix(strlen(replaceNulls));
    words.remove_prefix(std::min(words.find_first_not_of(' '), words.size()));
    const StringBuffer word(words.substr(0, words.find(' ')));
    const bool isLogin = word.equalsNoCase("LOGIN") || word.beginsWithNoCase("AUTH");

    m_secrets.clear();
    // What follows the first word counts as secret, the user name too, split at blanks and quotes:
    // `"joe" "s3 x"` gives joe, s3 and x. A quote at the end adds an empty one, which hideSecrets
    // passes over.
    if (isLogin)
        for (std::string_view rest = words.substr(word.getSize()); !rest.empty();) {
            rest.remove_prefix(std::min(rest.find_first_not_of(" \""), rest.size()));
            StringBuffer& secret = m_secrets.emplace_back();
            secret.setSecure(true);
            secret.append(rest.substr(0, rest.find_first_of(" \"")));
            rest.remove_prefix(secret.getSize());
        }
    StringBuffer shown(answer.tag), line(answer.tag);
    line.setSecure(true);
    shown.append2(" ", isLogin ? TextView(word) : TextView(given));
    state.change([&](auto& all) { all.lastCommand.setString(shown); });
    // Done after shown was made, so the logs keep "<NULL>" as written while the server gets a zero
    // byte.
    if (given.beginsWith(replaceNulls)) {
        given.replaceFirstOccurrence(replaceNulls, "", false);
        given.replaceAllWithChar("<NULL>", 0);
    }
    // The line end comes from here, which is why the caller's own was trimmed: a second one would
    // send an empty line.
    line.append3(" ", given, "\r\n");
    m_continuesRequest = false;
    said(shown, io, log);
    m_talk->setTimeoutMs(settings.read([](auto& all) { return all.readTimeoutMs; }));
    // The text goes out in one go, without waiting for a "+" in front of a literal. Such lines are
    // read and kept on the way to the tagged one.
    const bool success =
        m_talk->sendBytes({reinterpret_cast<const uint8_t*>(line.getString()), line.getSize()}, io, log) &&
        receiveAnswer(answer, Until::tagged, io, log);
    setLastResponse(answer);
    // The caller may open a mailbox this way as well, so the state has to follow as it does for
    // SELECT in a method of its own.
    if (word.equalsNoCase("SELECT") || word.equalsNoCase("EXAMINE")) {
        ImapLine request;
        request.text = line;
        ImapTokens words(request);
        for (int i = 0; i < 3; ++i) words.next();  // the tag, the command, the name
        const bool isOpen = success && answer.isOK(false, log);
        // The old place is forgotten even if the command failed, since after a failed SELECT or
        // EXAMINE no mailbox is selected.
        state.change([&](auto& all) {
            all.place = {};
            all.isReadOnly = isOpen && word.equalsNoCase("EXAMINE");
        });
        if (isOpen) rememberPlace(words.text());
    }
    if (isLogin) {
        const bool isAccepted = success && answer.isOK(false, log);
        log.LogInfo(isAccepted ? "Looks like authentication was successful.."
                               : "Looks like authentication was NOT successful..");
        // Set in both directions: a refused login also takes back an earlier true.
        state.change([&](auto& all) { all.isAuthenticated = isAccepted; });
        // Not before the answer has been read, since hideSecrets needs them until then.
        m_secrets.clear();
    }
    // As with exchange, true says that the answer came and not that it was OK.
    return success;
}

// Gives the server an occasion to tell what has changed. receiveLine takes the counts from those
// lines.
bool _qvImap::noop(const SocketParams& io, LogBase& log) {
    return checkAuthenticated(log) && command(ImapCommand("NOOP"), "imapNoopResponse", io, log);
}

// Needs no login, since a server answers CAPABILITY in every state.
bool _qvImap::capability(const SocketParams& io, LogBase& log) {
    return command(ImapCommand("CAPABILITY"), "imapCapabilityResponse", io, log);
}

}  // namespace quarvel
