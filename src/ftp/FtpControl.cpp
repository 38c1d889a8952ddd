#include "ftp/FtpControl.h"

#include "core/AccountingPause.h"
#include "text/CharsetChoice.h"
#include "text/CharsetNames.h"
#include "text/EncodingConvert.h"

namespace quarvel {

namespace {

constexpr const char* notConnected =
    "Not connected to an FTP server.  The connection was previously lost, or it was never established.";
constexpr size_t longestReply = 4 << 20;
constexpr int mostUnexpected = 1000;  // lines that nobody asked for
constexpr uint32_t keepAliveMs = 60000;

// The line up to its "PASS" or "ACCT", where it is one that sends a secret; else nothing.
std::string_view secretCommand(std::string_view line) {
    for (size_t start = 0, end; (start = line.find_first_not_of(" \t", start)) != line.npos; start = end) {
        end = std::min(line.find_first_of(" \t", start), line.size());
        const StringBuffer word(line.substr(start, end - start));
        if (word.equalsNoCase("PASS") || word.equalsNoCase("ACCT")) return line.substr(0, end);
        if (!word.equalsNoCase("QUOTE")) break;  // which some write before a line that is given whole
    }
    return {};
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// The status that a line begins with, and what stands behind its digits; 0 for a line without.
int statusOf(std::string_view line, char& behind) {
    if (line.size() < 4 || !isDigit(line[0]) || !isDigit(line[1]) || !isDigit(line[2])) return 0;
    behind = line[3];
    return (line[0] - '0') * 100 + (line[1] - '0') * 10 + (line[2] - '0');
}

}  // namespace

StringBuffer FtpReply::value() const {
    const std::string_view all = text.view();
    const size_t blank = std::min(all.find(' '), all.size());
    StringBuffer value(all.substr(blank));
    value.trim();
    return value;
}

bool FtpControl::isConnected() const {
    const Ref<Socket2> connection = this->connection();
    LogNull quiet;
    return connection && connection->isConnected(quiet);
}

void FtpControl::getLastReply(StringBuffer& out) const { out = m_lastReply.snapshot(); }
void FtpControl::setLastReply(TextView text) {
    m_lastReply.change([&](StringBuffer& last) { last = StringBuffer(text); });
}
void FtpControl::getSessionLog(StringBuffer& out) const { m_sessionLog.get(out); }
void FtpControl::setSessionLog(TextView text) {
    m_sessionLog.clear();
    m_sessionLog.append(text);
}
void FtpControl::note(TextView text) {
    if (m_settings.keepSessionLog) m_sessionLog.append(text);
}

void FtpControl::use(Ref<Socket2> connection) {
    m_talk.emplace(connection);
    m_talk->limitWholeLines();
    m_connection.change([&](Ref<Socket2>& current) { current = std::move(connection); });
    m_owed = 1;
    m_doubtful = m_hasRestartPosition = false;
    m_noops = 0;
    session.clearSessionInfo();
}

void FtpControl::drop() {
    m_connection.change([](Ref<Socket2>& current) { current = nullptr; });
    m_talk.reset();
    m_owed = 0;
    session.clearSessionInfo();
}

bool FtpControl::requireConnection(LogBase& log) {
    if (m_talk && isConnected()) return true;
    drop();
    return fail(log, notConnected);
}

bool FtpControl::canWrite(const XString& text, TextView charset) {
    _qvCharset named;
    DataBuffer bytes;
    bytes.setSecure(true);
    return charset.empty() || StringBuffer(charset).equalsNoCase("ansi") || !named.setByName(charset) ||
           EncodingConvert::convertWithoutLoss(named.getCodePage(), text, bytes);
}

std::string FtpControl::asListed(std::string path) const {
    for (size_t start = 0, end; !listedNames.empty() && start < path.size(); start = end + 1) {
        end = std::min(path.find('/', start), path.size());
        const auto listed = listedNames.find(std::string_view(path).substr(start, end - start));
        if (listed == listedNames.end()) continue;
        path.replace(start, end - start, listed->second);
        end = start + listed->second.size();
    }
    return path;
}

void FtpControl::encode(StringBuffer& line, LogBase& log) const {
    if (line.is7bit()) return;
    const StringBuffer& charset = m_settings.commandCharset;
    const bool isAnsi = charset.equalsNoCase("ansi");
    if (charset.equalsNoCase("utf-8") || (isAnsi && !namesAre1252)) return;
    DataBuffer bytes;
    bytes.setSecure(true);
    if (isAnsi) {
        // A name that this charset lacks was not in the listing, so it goes as it is.
        if (!EncodingConvert::convertWithoutLoss(legacyCodePage(), line, bytes)) return;
    } else {
        XString text;
        text.setSecure(true);
        text.setFromUtf8(line);
        if (!text.getConvertedByName(charset, bytes) || bytes.isEmpty()) return;
    }
    line.setString(bytes.text());
    if (log.isVerbose() && secretCommand(line.view()).empty()) log.LogDataQpSb("sendingCommandQP", line);
}

bool FtpControl::send(TextView command, TextView argument, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendCommand", isLoud(log));
    if (!requireConnection(log)) return false;
    if (command.isNone()) return fail(log, "Cannot send a null FTP command.");
    const auto leave = [&](const char* why) {
        // For the server that stands for whatever file comes next.
        if (m_hasRestartPosition) end(io, log);
        return fail(log, why);
    };
    if (!receiveOwed(io, log) || !clearUnexpected(io, log))
        return leave("Failed to ensure that the FTP control channel is clear and ready.");
    if (io.queryAbort(log)) {
        io.found.aborted = true;
        return leave("Aborted by application");
    }

    StringBuffer line;
    line.setSecure(true);
    if (command.view() == "QUOTE") {
        line.append(argument);
        line.trim();
    } else {
        line.append(command);
        if (!argument.empty())
            line.append2(" ",
                         secretCommand(command.view()).empty() ? asListed(std::string(argument.view())) : argument);
    }
    StringBuffer shown(line), logged(line);
    if (const std::string_view word = secretCommand(line.view()); !word.empty()) {
        shown.setString(word);
        logged.setString(word);
        shown.append(" ****");
        logged.append(" *");
    }
    if (isLoud(log)) log.LogDataSb("sendingCommand", logged);
    encode(line, log);

    m_talk->setTimeoutMs(m_settings.idleTimeoutMs);
    if (!m_talk->send(line, io, log)) return fail(log, "Failed to send command on FTP control connection.");
    ++m_owed;
    m_hasRestartPosition = command.view() == "REST";
    shown.appendCrlf();
    note(shown);
    if (io.monitor()) io.monitor()->progressInfo("FtpCmdSent", shown.getString());
    return true;
}

// What the server sent beside its replies, such as that it will soon close.
bool FtpControl::clearUnexpected(const SocketParams& io, LogBase& log) {
    for (int lines = 0; hasNews(io, log); ++lines) {
        StringBuffer line;
        if (lines == mostUnexpected) return m_talk->end("The server sends without being asked.", io, log);
        if (m_talk->awaitLine(1000, io, log)) {
            if (!m_talk->receiveLine(line, io, log)) return false;
        } else if (io.hasNonTimeoutError()) {
            io.logSocketResults("socketError", log);
            return requireConnection(log) && !io.found.aborted;
        } else {
            DataBuffer rest;
            m_talk->connection().takeReceiveBuffer(rest);
            line.setString(rest.text());
        }
        log.LogDataQpSb("unexpectedResponse", line);
        line.appendCrlf();
        note(line);
    }
    return !io.found.aborted && requireConnection(log);
}

bool FtpControl::hasNews(const SocketParams& io, LogBase& log) {
    return m_talk && m_talk->connection().pollDataAvailable(io, log);
}

FtpControl::Line FtpControl::readLine(bool first, FtpReply& reply, const SocketParams& io, LogBase& log) {
    StringBuffer line;
    if (!m_talk->receiveLine(line, io, log)) return Line::nonsense;
    note(line);
    note("\r\n");
    if (isLoud(log)) {
        log.LogDataQpSb("replyLineQP", line);
        if (line.contains("Illegal PORT command")) {
            log.LogError("Try using Passive mode instead.");
            log.LogError("See the properties Passive and PassiveUseHostAddr.");
        }
    }
    reply.text.append2(line, "\r\n");
    char behind = 0;
    const int status = statusOf(line.view(), behind);
    const bool hasStatus = status && (behind == ' ' || behind == '-');
    line.trim();
    if (!line.isEmpty()) setLastReply(line);

    if (first) {
        const char* const fault = line.getSize() < 3 ? "Invalid 1st response line -- too short."
                                  : !hasStatus       ? "Invalid 1st response line -- no status code."
                                                     : nullptr;
        if (fault) {
            log.LogError(fault);
            log.LogDataMax("responseLine", line, 200);
            return Line::nonsense;
        }
        reply.status = status;
        return behind == '-' ? Line::more : Line::last;
    }
    if (!hasStatus || behind == '-') return Line::more;
    if (status == reply.status) return Line::last;
    log.LogError("Status code in final response line does not match the 1st response line.");
    return Line::nonsense;
}

bool FtpControl::receive(FtpReply& reply, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readCommandResponse", isLoud(log));
    reply = {};
    if (!m_talk) return fail(log, "Not connected.");
    m_talk->setTimeoutMs(waitMs);
    if (!m_talk->awaitLine(waitMs, io, log)) {
        log.LogError("Failed to read FTP control channel reply.");
        io.logSocketResults("readFtpReply", log);
        if (io.found.closed || io.found.fatal) requireConnection(log);
        return false;
    }
    Line line;
    bool first = true;
    do {
        line = readLine(first, reply, io, log);
        first = false;
        if (reply.text.getSize() > longestReply) return m_talk->end("The server sends too long a reply.", io, log);
    } while (line == Line::more);
    if (io.monitor()) io.monitor()->progressInfo("FtpCmdResp", reply.text.getString());
    reply.text.trim();
    // A session that was renewed cannot be resumed.
    if (std::exchange(io.found.renegotiated, false)) session.clearSessionInfo();
    m_doubtful = line == Line::nonsense;
    if (m_doubtful) {
        reply.status = 0;
        return false;
    }
    if (!reply.isPreliminary() && m_owed) --m_owed;
    return true;
}

bool FtpControl::receiveOwed(const SocketParams& io, LogBase& log) {
    if (!m_owed) return true;
    LogContextExitor context(log, "lastWasIntermediate", isLoud(log));
    const uint32_t waitMs = m_settings.idleTimeoutMs && m_settings.idleTimeoutMs < 5000 ? 2000 : 5000;
    FtpReply late;
    for (int replies = 0; m_owed; ++replies) {
        if (replies == mostUnexpected) return m_talk->end("The server sends without being asked.", io, log);
        const bool doubtful = m_doubtful;
        if (receive(late, doubtful ? 500 : waitMs, io, log)) continue;
        if (!requireConnection(log)) return false;
        if (late.text.isEmpty() && !doubtful) return fail(log, "The reply to an earlier command has not come yet.");
        // The nonsense was all that there was to come.
        if (late.text.isEmpty() && io.hasOnlyTimedOut()) m_owed = 0;
        if (io.found.aborted) return false;
    }
    m_doubtful = false;
    return true;
}

void FtpControl::settle(const SocketParams& io, LogBase& log, uint32_t waitMs) {
    if (io.found.aborted) return;  // the next command will see to it
    LogContextExitor context(log, "readRepliesAfterFailedDataConn", isLoud(log));
    FtpReply late;
    for (int replies = 0; m_owed && m_talk; ++replies)
        if (replies == mostUnexpected || !receive(late, waitMs, io, log)) end(io, log);
}

void FtpControl::end(const SocketParams& io, LogBase& log) {
    if (m_talk) m_talk->end("The server owes a reply.", io, log);
    drop();
}

bool FtpControl::simpleCommand(TextView command, TextView argument, int lowest, int highest, FtpReply& reply,
                               const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "simpleCommand", isLoud(log));
    reply = {};
    if (!send(command, argument, io, log)) return false;
    if (command.view().find("INFO FLASH") != std::string_view::npos) return readUnformatted(reply, io, log);
    return receive(reply, io, log) && reply.status >= lowest && reply.status <= highest;
}

// Some servers answer this one with no more than a text.
bool FtpControl::readUnformatted(FtpReply& reply, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "readUnformattedResponse");
    DataBuffer text;
    const AccountingPause pause(io.monitor());
    if (!m_talk->receiveSome(text, io, log)) {
        io.logSocketResults("readUnformattedResponse", log);
        requireConnection(log);
        return fail(log, "Failed to read unformatted FTP control channel response.");
    }
    m_owed = 0;
    reply.text.setString(text.text());
    reply.status = 200;
    note(reply.text);
    return true;
}

void FtpControl::startKeepAlive() { m_lastNoop = ProgressMonitor::clock(); }

bool FtpControl::keepAlive(const SocketParams& io, LogBase& log) {
    const uint32_t now = ProgressMonitor::clock();
    if (!m_settings.largeFileMeasures || now - m_lastNoop < keepAliveMs) return true;
    constexpr std::string_view noop = "NOOP\r\n";
    if (!m_talk || !m_talk->sendBytes({reinterpret_cast<const uint8_t*>(noop.data()), noop.size()}, io, log))
        return false;
    m_lastNoop = now;
    ++m_noops;
    ++m_owed;
    return true;
}

bool FtpControl::receiveFinal(FtpReply& reply, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    const int noops = std::exchange(m_noops, 0);
    // Some servers tell more before they are done, and one of them nothing but that after an abort.
    for (int replies = 0; replies == 0 || reply.isPreliminary(); ++replies) {
        if (replies == mostUnexpected) return m_talk->end("The server sends without being asked.", io, log);
        if (!receive(reply, waitMs, io, log)) return false;
    }
    // A server may answer these during the transfer: so it is their number that counts, not their place.
    const auto answersNoop = [](const FtpReply& each) {
        return each.status == 200 || each.status == 500 || each.status == 502;
    };
    for (int i = 0; i < noops; ++i) {
        FtpReply next;
        if (!receive(next, waitMs, io, log)) return fail(log, "Failed to get large file measure NOOP reply.");
        if (answersNoop(reply)) reply = std::move(next);
    }
    return true;
}

}  // namespace quarvel
