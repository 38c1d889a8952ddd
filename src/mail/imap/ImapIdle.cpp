/*
 * Runs the IMAP command IDLE, during which the server reports changes in the selected mailbox
 * unasked. idleStart sends it and keeps its tag in m_idleTag; the session counts as idling while
 * that isn't empty. idleCheck may then be called repeatedly and gathers the news as XML. idleDone
 * ends the state and judges the server's answer, while endIdle ends it on behalf of another
 * command.
 */
#include <algorithm>

#include "mail/imap/ImapSession.h"

namespace quarvel {

bool _qvImap::idleStart(const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    ImapResultSet answer;
    bool isAnswered = false;
    const bool success = sendCommand(ImapCommand("IDLE"), answer, isAnswered, io, log) &&
                         receiveAnswer(answer, Until::continuation, io, log);
    setLastResponse(answer);
    if (!success) return false;
    if (answer.getTaggedLine()) {  // refused
        logRefusal("imapIdleStartResponse", log);
        return false;
    }
    // Kept only after the server's go-ahead, so a refused IDLE leaves the session as it was.
    m_idleTag.setString(answer.tag);
    return true;
}

static bool checkIdling(const StringBuffer& idleTag, LogBase& log) {
    return !idleTag.isEmpty() || fail(log, "Not in the IDLE state. Make sure the call to IdleStart succeeded.");
}

// False means that the line gave no XML, as with a FETCH that has no flags; the caller logs it and
// goes on. "5 EXISTS" becomes an exists element with 5 in it, and numbered lines of an unknown
// kind go out raw.
static bool newsToXml(const ImapLine& line, StringBuffer& xml) {
    uint32_t number;
    TextView rest;
    if (!line.getNumbered(number, rest)) return false;
    const StringBuffer words(rest);
    for (const char* name : {"expunge", "exists", "recent"}) {
        if (!words.equalsNoCase(name)) continue;
        xml.append3("<", name, ">");
        xml.appendUInt32(number);
        xml.append3("</", name, ">");
        return true;
    }
    if (!words.beginsWithNoCase("FETCH ")) {
        xml.append("<raw>");
        xml.appendXmlEscaped(line.text);
        xml.append("\r\n</raw>");
        return true;
    }
    // rest points into the text of the line, so the difference is its offset; 6 more skips "FETCH
    // " and leads to the parenthesis.
    ImapTokens tokens(line, size_t(rest.data() - line.text.getString()) + 6);
    StringBuffer uid, flags;
    bool hasFlags = false;
    if (tokens.next() != ImapTokens::open) return false;
    while (tokens.next() == ImapTokens::atom) {
        const StringBuffer item(tokens.text());
        if (item.equalsNoCase("UID")) {
            tokens.next();
            uid.setString(tokens.text());
        } else if (item.equalsNoCase("FLAGS") && tokens.peek() == ImapTokens::open) {
            hasFlags = true;
            tokens.next();
            // Also takes the closing parenthesis of the flags, so the outer loop goes on with the
            // next item.
            while (tokens.next() == ImapTokens::atom) {
                flags.append("<flag>");
                flags.appendXmlEscaped(tokens.text());
                flags.append("</flag>");
            }
        } else
            tokens.skipValue();
    }
    if (!hasFlags) return false;
    xml.append("<flags seqnum=\"");
    xml.appendUInt32(number);
    xml.append("\"");
    // Not escaped, so only digits may pass.
    if (uid.isDecimalNumber(false)) xml.append3(" uid=\"", uid, "\"");
    xml.append3(">", flags, "</flags>");
    return true;
}

// Waits in short steps: who wants the session meanwhile gets it, and this returns what has come. Neither that nor the
// end of the time ends the connection, and a line that has come in part stays for the next call.
bool _qvImap::idleCheck(uint32_t waitMs, StringBuffer& xml, const SocketParams& call, LogBase& log) {
    constexpr uint32_t step = 50, burst = 1, longestBurst = 1000;
    if (!checkSelected(log) || !checkIdling(m_idleTag, log)) return false;
    xml.setString("<idle>");
    SocketParams io(call.monitor());
    io.logTimeouts = false;
    const uint32_t start = ProgressMonitor::clock();
    StringBuffer idleMarker(m_idleTag);
    idleMarker.appendChar(' ');
    for (bool hasNews = false;;) {
        const uint32_t waited = ProgressMonitor::clock() - start;
        // Stops at 0, since an unsigned difference would wrap to a huge wait.
        const uint32_t rest = waited < waitMs ? waitMs - waited : 0;
        // Steady news ends a second after waitMs at the latest, with 5000 after 6000 ms. The
        // subtraction avoids a sum that could overflow.
        if (hasNews && waited > longestBurst && waited - longestBurst > waitMs) break;
        // After news, only lines that follow within 1 ms are added. Before that, a waitMs of 120
        // is spent in steps of 50, 50 and 20 at most, then one last poll.
        if (!m_talk->awaitLine(hasNews ? burst : rest ? std::min(rest, step) : pollOnce, io, log)) {
            if (!io.hasOnlyTimedOut()) {
                io.logSocketResults("idleCheck", log);
                if (!io.found.aborted) {
                    failNoted("Failed to receive IDLE data on socket.", log);
                    closeConnection(io, log);
                }
                if (xml.endsWith("<idle>")) return false;
                break;  // what came first counts; the next call finds out
            }
            // Ends with success and perhaps an empty list: the burst is over, the time is up, or
            // somebody else wants the session.
            if (hasNews || !rest || (m_isAwaited && m_isAwaited())) break;
            continue;
        }
        ImapLine line;
        if (!receiveLine(line, ImapResultSet(), io, log))
            return failNoted("Failed to receive IDLE data on socket.", log);
        hasNews = true;
        // The blank in the marker keeps a tag such as "A1" from matching "A12".
        if (line.text.beginsWith(idleMarker)) {  // the server has had enough of it
            m_idleTag.clear();
            setLastResponse(line.text);
            return fail(log, "The server has ended the IDLE state.");
        }
        if (!newsToXml(line, xml)) log.LogDataTrimmed("idleResponseParseError", line.text);
    }
    xml.append("</idle>");
    return true;
}

bool _qvImap::sendDone(ImapResultSet& answer, const SocketParams& io, LogBase& log) {
    // DONE has no tag of its own; the server's final answer bears that of the IDLE command.
    answer.tag.takeSb(m_idleTag);
    m_continuesRequest = false;
    m_talk->setTimeoutMs(settings.read([](auto& all) { return all.readTimeoutMs; }));
    return m_talk->send("DONE", io, log) && receiveAnswer(answer, Until::tagged, io, log);
}

// Before any other command: a server in IDLE takes nothing else.
bool _qvImap::endIdle(const SocketParams& io, LogBase& log) {
    ImapResultSet answer;
    // Only a failure to send or receive counts here; whether the answer says OK isn't looked at.
    return m_idleTag.isEmpty() || sendDone(answer, io, log);
}

bool _qvImap::idleDone(const SocketParams& io, LogBase& log) {
    if (!checkSelected(log) || !checkIdling(m_idleTag, log)) return false;
    ImapResultSet answer;
    // Set by hand, because DONE doesn't go through sendCommand.
    state.change([](auto& all) { all.lastCommand.setString("DONE"); });
    const bool success = sendDone(answer, io, log);
    setLastResponse(answer);
    if (!success) return false;
    if (answer.isOK(true, log)) return true;
    logRefusal("imapIdleDoneResponse", log);
    return false;
}

}  // namespace quarvel
