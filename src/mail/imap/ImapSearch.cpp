/*
 * Sends SEARCH, SORT, THREAD, UID FETCH, COPY and MOVE to the server and turns the answers into
 * message numbers, JSON or plain success. The searching commands begin with their name and
 * charset, then sendSearch adds the criteria and runs the exchange. A true from there means that
 * an answer came, so the callers still ask isOK whether the server agreed. Numbers are appended to
 * the caller's list before that check, so the list may hold some after a failure. Looking for new
 * mail selects the mailbox again and compares what was remembered before with what is known after.
 */
#include <algorithm>
#include <set>

#include "json/Document.h"
#include "mail/imap/ImapMsgSummary.h"
#include "mail/imap/ImapSession.h"
#include "text/EncodingConvert.h"
#include "text/UnicodeInfo.h"

namespace quarvel {

namespace {

// The criteria come in this code page, so sendSearch copies their bytes unchanged when it is also
// the target.
constexpr int utf8 = 65001;

// The name is what the server is told, the code page is what sendSearch converts literals to. Both
// must mean the same charset, or the server compares other letters than the caller wrote. An empty
// name makes search leave out CHARSET.
struct SearchCharset {
    StringBuffer name;
    int codePage = utf8;
};

// The charset of the first script that the text has
SearchCharset chooseCharset(const XString& criteria) {
    using U = UnicodeInfo;
    // The order decides: the first entry whose script occurs in the text is taken, and later ones
    // are not tried even where it cannot hold the rest. Greek text with Cyrillic letters in it
    // picks ISO-8859-7, cannot keep the Cyrillic there and so ends as UTF-8.
    static constexpr struct {
        U::Script script;
        int codePage;
        const char* name;
    } choices[] = {
        {U::centralEuropean, 28592, "ISO-8859-2"},
        {U::greek, 28597, "ISO-8859-7"},
        {U::hebrew, 28598, "ISO-8859-8"},
        {U::arabic, 28596, "ISO-8859-6"},
        {U::japanese, 932, "SHIFT_JIS"},
        {U::korean, 949, "KS_C_5601-1987"},
        {U::chinese, 950, "BIG5"},
        {U::thai, 874, "WINDOWS-874"},
        {U::cyrillic, 28595, "ISO-8859-5"},
        {U::latin1, 28591, "ISO-8859-1"},
    };
    UnicodeInfo info;
    info.countChars(criteria.getUtf16View());
    for (auto& choice : choices) {
        DataBuffer converted;
        // What the charset lacks would find nothing.
        if (info.getCount(choice.script))
            return EncodingConvert::convertWithoutLoss(choice.codePage, criteria, converted)
                       ? SearchCharset{choice.name, choice.codePage}
                       : SearchCharset{"UTF-8"};
    }
    // Reached where none of the scripts above was counted.
    return {"UTF-8"};
}

// A name that is not known, or that has no code page, still goes to the server as given, while the
// literals stay in UTF-8.
SearchCharset charsetByName(TextView name) {
    SearchCharset charset{name};
    _qvCharset known;
    if (known.setByName(name) && known.getCodePage()) charset.codePage = known.getCodePage();
    return charset;
}

// SORT and THREAD always name one.
SearchCharset namedCharset(TextView name) {
    // Blanks and case are evened out before the lookup, so " utf-8 " goes out as "UTF-8".
    StringBuffer wanted(name);
    wanted.trim();
    wanted.toUpperCase();
    return wanted.isEmpty() ? SearchCharset{"UTF-8"} : charsetByName(wanted);
}

// Appends the numbers in the server's order, which for SORT is the result itself. `* SEARCH 4 7 9`
// adds 4, 7 and 9, and a line without numbers adds nothing. What the list already holds stays, and
// duplicates are not looked for.
void collectNumbers(const ImapResultSet& answer, MessageNumbers& found) {
    for (const ImapLine& line : answer.lines) {
        if (!line.isUntagged()) continue;
        // Starts behind the "*", so that the first token is the word that tells the kind of line.
        ImapTokens tokens(line, 1);
        tokens.next();
        const StringBuffer kind(tokens.text());
        if (!kind.equalsNoCase("SEARCH") && !kind.equalsNoCase("SORT")) continue;
        // A bracket ends the numbers: in `* SEARCH 4 7 (MODSEQ 90)` the 90 is no message.
        while (tokens.next() == ImapTokens::atom) {
            const std::string_view digits = tokens.text();
            if (digits.find_first_not_of("0123456789") != digits.npos) break;
            const uint32_t number = StringBuffer(digits).uintValue();
            // Zero is no message number in IMAP, so the rest of the line is given up there.
            if (!number) break;
            found.push_back(number);
        }
    }
}

}  // namespace

// Words that are not ASCII go out as literals, without their quotes. The rest stays as it is.
bool _qvImap::sendSearch(ImapCommand& command, TextView criteria, int codePage, ImapResultSet& answer,
                         const SocketParams& io, LogBase& log) {
    const auto isBlank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
    StringBuffer text(criteria);
    text.trim();
    const std::string_view all = text.view();
    // The blank sets the criteria off from what the command already holds. Parts behind a literal
    // need none of their own, since they begin with the blank or bracket that ended the literal's
    // word.
    StringBuffer plain(" ");
    for (size_t at = 0; at < all.size();) {
        // Tabs and line ends between words become blanks, because sendCommand refuses a line end
        // in the text of a command.
        if (isBlank(all[at]) || all[at] == '(' || all[at] == ')') {
            plain.appendChar(uint8_t(isBlank(all[at]) ? ' ' : all[at]));
            ++at;
            continue;
        }
        const size_t begin = at;
        // A word goes on to the next blank or bracket outside quotes. A backslash takes the
        // character behind it along, so `"a \" b"` stays one word: the quote in the middle does
        // not end the quoting.
        for (bool isQuoted = false; at < all.size(); ++at) {
            const char c = all[at];
            if (c == '"') isQuoted = !isQuoted;
            if (c == '\\')
                ++at;
            else if (!isQuoted && (isBlank(c) || c == '(' || c == ')'))
                break;
        }
        // A backslash as the last character moves the index one past the end.
        at = std::min(at, all.size());
        StringBuffer word(all.substr(begin, at - begin));
        if (word.is7bit()) {
            plain.append(word);
            continue;
        }
        // A literal is taken byte for byte, so quotes and backslashes left in it would be searched
        // for as part of the word.
        if (word.beginsWith("\"")) {
            word.removeChunk(0, 1);
            if (word.endsWith("\"")) word.shorten(1);
            word.removeBackslashEscapes();
        }
        // `SUBJECT "Grüße" UNSEEN` becomes " SUBJECT", a literal of 7 bytes in UTF-8 or 5 in
        // ISO-8859-1, and " UNSEEN". The word in UTF-8 goes along for showing.
        DataBuffer bytes;
        if (codePage == utf8)
            bytes.append(word.getString(), word.getSize());
        else
            EncodingConvert().EncConvert(utf8, codePage, word.getString(), word.getSize(), bytes, log);
        if (plain.endsWith(" ")) plain.shorten(1);  // comes with the literal
        command.join(plain).literal(std::move(bytes), word);
        plain.clear();
    }
    // The words behind the last literal, or the whole criteria where there was none.
    command.join(plain);
    StringBuffer shown;
    command.getShown(shown);
    log.LogData("Command", shown);

    if (exchange(command, answer, io, log)) return true;
    if (io.found.timedOut) {
        log.LogError("The IMAP server is taking a long time to respond to the SEARCH command.");
        log.LogError("It took longer than the value of the Imap.ReadTimeout property.");
        log.LogError(
            "It is likely the SEARCH command was over a large mailbox and takes the server quite some time to "
            "respond.");
        log.LogError("Try increasing the value of the Imap.ReadTimeout property.");
    }
    return false;
}

bool _qvImap::search(TextView criteria, bool uid, MessageNumbers& found, const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    log.LogData("criteria", criteria);
    log.LogDataBool("bUid", uid);
    ImapCommand command(uid ? "UID SEARCH" : "SEARCH", "SEARCH/SORT");
    // ASCII criteria leave this without a name, and then no CHARSET is sent.
    SearchCharset charset;
    if (!StringBuffer(criteria).is7bit()) {
        const StringBuffer wanted = settings.read([](auto& all) { return all.searchCharset; });
        // AUTO looks at the text itself. Another setting is taken as the name of a charset.
        charset = wanted.equalsNoCase("AUTO") ? chooseCharset(XString(criteria)) : charsetByName(wanted);
        if (!charset.name.isEmpty()) command.add("CHARSET").add(charset.name);
    }
    ImapResultSet answer;
    if (!sendSearch(command, criteria, charset.codePage, answer, io, log)) return false;
    collectNumbers(answer, found);
    log.LogDataLong("numMessages", int64_t(found.size()));
    if (answer.isOK(false, log)) return true;
    logRefusal("imapSearchResponse", log);
    return false;
}

bool _qvImap::sort(TextView sortCriteria, TextView charset, TextView criteria, bool uid, MessageNumbers& found,
                   const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    StringBuffer keys(sortCriteria);
    // Brackets are taken out and put back once, so "REVERSE DATE" and "(REVERSE DATE)" both go out
    // as "(REVERSE DATE)".
    keys.removeCharOccurrences('(');
    keys.removeCharOccurrences(')');
    keys.trim();
    keys.prepend("(");
    keys.append(")");
    const SearchCharset chosen = namedCharset(charset);
    ImapCommand command(uid ? "UID SORT" : "SORT", "SEARCH/SORT");
    // SORT wants the keys, the charset and the criteria in this order, so these two come before
    // sendSearch joins the rest.
    command.add(keys).add(chosen.name);
    ImapResultSet answer;
    if (!sendSearch(command, criteria, chosen.codePage, answer, io, log)) return false;
    collectNumbers(answer, found);
    log.LogDataLong("numMessages", int64_t(found.size()));
    if (answer.isOK(false, log)) return true;
    logRefusal("imapSortResponse", log);
    return false;
}

// The groups of a THREAD line as arrays
static bool threadsToJson(const ImapLine& line, StringBuffer& json, LogBase& log) {
    // Eight is the length of "* THREAD". Behind it, `(5)(8 (9)(11 12))` becomes
    // `[5],[8,[9],[11,12]]`; the array around that is the caller's.
    ImapTokens tokens(line, 8);
    int depth = 0;
    // True at the start and right behind a "[", the places where no comma may stand.
    for (bool isFirst = true;;) {
        const ImapTokens::Kind kind = tokens.next();
        // The line may end only where no group is open: `(5 6` fails.
        if (kind == ImapTokens::end) return !depth || fail(log, "Unexpected end of string.");
        if (kind == ImapTokens::close) {
            // With no group open a ")" fails; otherwise it takes the depth down by one.
            if (!depth--) return fail(log, "Expected to be at opening '(' of the next thread.");
            json.append("]");
            isFirst = false;
            continue;
        }
        if (!isFirst) json.append(",");
        isFirst = kind == ImapTokens::open;
        if (isFirst) {
            // The object and the "threads" array that thread() writes around the groups take two
            // levels already.
            if (++depth > maxJsonDepth - 2) return fail(log, "The threads nest too deeply.");
            json.append("[");
        } else if (depth && StringBuffer(tokens.text()).isDecimalNumber(false))
            json.append(tokens.text());
        else
            return fail(log, "Expected to be at opening '(' of the next thread.");
    }
}

bool _qvImap::thread(TextView algorithm, TextView charset, TextView criteria, bool uid, StringBuffer& json,
                     const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    const SearchCharset chosen = namedCharset(charset);
    ImapCommand command(uid ? "UID THREAD" : "THREAD", "SEARCH/SORT");
    command.add(algorithm).add(chosen.name);
    ImapResultSet answer;
    if (!sendSearch(command, criteria, chosen.codePage, answer, io, log)) return false;
    if (!answer.isOK(false, log)) {
        logRefusal("threadResponse", log);
        return false;
    }
    // Without a THREAD line the array stays empty, and that is success. A line that cannot be read
    // returns false and leaves json half written.
    json.setString("{\"threads\":[");
    const auto line =
        std::ranges::find_if(answer.lines, [](auto& line) { return line.text.beginsWithNoCase("* THREAD"); });
    if (line != answer.lines.end() && !threadsToJson(*line, json, log)) return false;
    json.append("]}");
    return true;
}

// Of each message the server tells its flags, which nobody wants, and once more where they have changed.
bool _qvImap::getAllUids(MessageNumbers& found, const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    ImapResultSet answer;
    std::set<uint32_t> known;  // a server could choose numbers for a hash table
    ImapFetchReader reader(
        answer,
        [&](ImapMsgSummary&& message) {
            // Zero stands for a message without a UID. A later line about the same message finds
            // its UID in the set and adds nothing.
            if (message.uid && known.insert(message.uid).second) found.push_back(message.uid);
        },
        log);
    // receiveAnswer hands lines over as they come, so the reader has to exist before the exchange
    // starts.
    const bool success = exchange(ImapCommand("UID FETCH 1:* (FLAGS)", "FETCH"), answer, io, log);
    log.LogDataLong("numMessages", int64_t(found.size()));
    if (success && answer.isOK(false, log)) return true;
    log.LogError("FetchAll failed.");
    if (success) logRefusal("imapFetchResponse", log);
    return false;
}

// Where no next UID is told. RECENT alone is what no other command and no other client has heard of.
static StringBuffer newsBehind(uint32_t oldCount, uint32_t count) {
    StringBuffer criteria("RECENT");
    // In a mailbox of 10 messages the range 11:* would still match message 10, so it is left out
    // unless the count has grown.
    if (count <= oldCount) return criteria;
    criteria.setString("OR RECENT ");
    // With 10 messages before and 12 now this gives "OR RECENT 11:*".
    criteria.appendUInt32(oldCount + 1);
    criteria.append(":*");
    return criteria;
}

// Selects anew, since that tells the next UID: CLOSE would delete for good what is marked as deleted.
bool _qvImap::checkForNewEmail(MessageNumbers& found, const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    // Copied before selectMailbox, since the new UIDNEXT is read from the same place afterwards.
    const auto [mailbox, isReadOnly, oldNext] =
        state.read([](auto& all) { return std::tuple(all.selectedMailbox, all.isReadOnly, all.uidNext); });
    log.LogDataUint32("currentUidNext", oldNext);
    if (!oldNext && !noop(io, log)) return false;  // which tells what is gone
    // receiveLine lowers m_oldCount when one of the old messages is expunged, so after the NOOP it
    // counts those still there.
    const uint32_t oldCount = m_oldCount;
    log.LogInfo("Re-selecting the mailbox to get an updated UIDNEXT...");
    if (!selectMailbox(mailbox, isReadOnly, io, log)) return false;
    const uint32_t next = state.read([](auto& all) { return all.uidNext; });
    log.LogDataUint32("newUidNext", next);
    if (!oldNext) return search(newsBehind(oldCount, m_messageCount), true, found, io, log);
    if (next == oldNext) {
        log.LogInfo("No new messages.");
        return true;
    }
    StringBuffer criteria("UID ");
    // With 120 as the old value and 118 as the last UID in the mailbox, "UID 120:*" finds 118,
    // which is dropped below.
    criteria.appendUInt32(oldNext);
    criteria.append(":*");
    if (!search(criteria, true, found, io, log)) return false;
    // "*" is the last message, however old.
    std::erase_if(found, [first = oldNext](uint32_t uid) { return uid < first; });
    return true;
}

// Copies

bool _qvImap::copyMessages(TextView set, bool uid, TextView mailbox, TextView responseTag, const SocketParams& io,
                           LogBase& log) {
    if (!checkSelected(log)) return false;
    StringBuffer encoded;
    encodeMailboxName(mailbox, encoded, log);
    return command(ImapCommand(uid ? "UID COPY" : "COPY", "COPY").add(set).mailbox(encoded), responseTag, io, log);
}

bool _qvImap::moveMessages(TextView set, bool uid, TextView mailbox, const SocketParams& io, LogBase& log) {
    StringBuffer encoded;
    encodeMailboxName(mailbox, encoded, log);
    ImapResultSet answer;
    if (!exchange(ImapCommand(uid ? "UID MOVE" : "MOVE", "MOVE").add(set).mailbox(encoded), answer, io, log))
        return false;
    // An untagged NO counts as failure even where the tagged line says OK.
    if (answer.isOK(true, log) && !answer.hasUntaggedNo()) return true;
    logRefusal("imapResponse", log);
    return false;
}

}  // namespace quarvel
