// The commands for messages.

#include "core/AccountingPause.h"
#include "mail/pop3/PopSession.h"

namespace quarvel {

namespace {

// The words of a line, which blanks part. Numbers that are none, or too large, are -1.
class Words {
public:
    // Keeps a view, not a copy: the line must outlive this object and the words taken from it.
    explicit Words(TextView line) : m_rest(line) {}

    // Past the last word both searches find nothing, the bounds fall back to the end, and the word
    // is empty. "+OK 3 1200" gives "+OK", "3", "1200", then empty words.
    TextView word() {
        const size_t start = std::min(m_rest.find_first_not_of(" \t"), m_rest.size());
        m_rest.remove_prefix(start);
        const size_t size = std::min(m_rest.find_first_of(" \t"), m_rest.size());
        const std::string_view found = m_rest.substr(0, size);
        m_rest.remove_prefix(size);
        return found;
    }
    int64_t number() {
        const StringBuffer digits(word());
        // The largest number of 18 digits is below the int64_t limit of about 9.2e18, so the
        // conversion cannot overflow.
        constexpr size_t most = 18;
        return digits.isDecimalNumber(false) && digits.getSize() <= most ? digits.int64Value() : -1;
    }
    int messageNumber() {
        const int64_t value = number();
        return value > 0 && value <= INT32_MAX ? int(value) : -1;
    }

private:
    std::string_view m_rest;
};

// The name brings its own blank: "DELE " and 7 give "DELE 7". In begin that blank is the sign not
// to repeat a command.
StringBuffer commandFor(const char* name, int number) {
    StringBuffer line(name);
    line.appendInt(number);
    return line;
}

bool failToParse(const char* message, const StringBuffer& reply, LogBase& log) {
    log.LogError(message);
    log.LogDataSb("response", reply);
    return false;
}

}  // namespace

std::vector<int> PopMailbox::numbers() const {
    std::vector<int> found;
    if (count == 0) return found;
    // Marked messages keep their numbers though they are not counted: with a count of 3 taken
    // after 2 was marked, the numbers run to 4 and the result is 1, 3, 4. The sum is made in 64
    // bits, as two large int values could overflow.
    const int64_t last = std::min<int64_t>(int64_t(count) + int64_t(marked.size()), longestNumber);
    for (int number = 1; number <= last; ++number)
        if (!marked.contains(number) && !(hasSizes && getSize(number) < 0)) found.push_back(number);
    return found;
}

int64_t PopMailbox::estimateFetchSize(std::span<const int> numbers) const {
    constexpr int64_t rest = 300;  // of what is said for each
    int64_t total = 0;
    // An unknown size is -1 and counts as 0: a message of 1000 bytes and an unknown one give 1300
    // + 300 = 1600.
    for (const int number : numbers) total += std::max<int64_t>(getSize(number), 0) + rest;
    return total;
}

bool Pop3::getNumMessages(const SocketParams& io, LogBase& log) {
    constexpr size_t longest = 300;
    if (!ask("STAT", io, log)) return fail(log, "Failed to get STAT response");
    if (m_reply.getSize() + 2 > longest) return fail(log, "STAT response too long");
    log.LogDataSb("statResponse", m_reply);
    Words words(m_reply);
    words.word();
    const int64_t count = words.number(), size = words.number();
    // The count is checked before it is narrowed to int, and nothing is stored unless both numbers
    // are readable.
    if (count < 0 || count > INT32_MAX || size < 0) return fail(log, "Failed to parse STAT response");
    m_mailbox.count = int(count);
    m_mailbox.size = size;
    return m_mailbox.isCounted = true;
}

void Pop3::takeSize(const StringBuffer& line) {
    Words words(line);
    const int number = words.messageNumber();
    const int64_t size = words.number();
    // An unreadable message number arrives as -1, which setSize refuses, so such a line is passed
    // over.
    if (size >= 0) m_mailbox.setSize(number, size);
}

bool Pop3::listAll(const SocketParams& io, LogBase& log) {
    if (!begin("LIST", io, log)) return false;
    // Only after begin, which may log in again and so replace the mailbox.
    m_mailbox.clearSizes();
    return m_mailbox.hasSizes = receiveList([this](auto& line) { takeSize(line); }, io, log);
}

bool Pop3::listOne(int number, const SocketParams& io, LogBase& log) {
    if (!begin(commandFor("LIST ", number), io, log)) return false;
    if (m_reply.contains("messages")) {  // some servers list all of them whatever they are asked
        m_mailbox.clearSizes();
        // Success here means that the list came to its end, not that it had the number asked for.
        return m_mailbox.hasSizes = receiveList([this](auto& line) { takeSize(line); }, io, log);
    }
    Words words(m_reply);
    words.word();
    words.word();
    const int64_t size = words.number();
    if (size < 0) return failToParse("Failed to parse POP3 LIST response", m_reply, log);
    return m_mailbox.setSize(number, size) && endReply(io, log);
}

bool Pop3::getAllUidls(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "pop3_getAllUidls");
    if (!isInTransactionState()) return fail(log, "Not in transaction state.");
    if (m_mailbox.lacksUidls) return false;
    m_mailbox.hasUidls = false;
    if (!begin("UIDL", io, log)) {
        // Remembered only when the server itself refuses. A lost connection leaves the reply
        // empty, and the command can be tried again later.
        m_mailbox.lacksUidls = m_reply.beginsWithNoCase("-ERR") || m_reply.containsNoCase("not supported");
        return false;
    }
    m_mailbox.clearUidls();
    const auto take = [this](const StringBuffer& line) {
        Words words(line);
        const int number = words.messageNumber();
        const TextView uidl = words.word();
        if (!uidl.empty()) m_mailbox.setUidl(number, uidl);
    };
    return m_mailbox.hasUidls = receiveList(take, io, log);
}

bool Pop3::uidlOne(int number, const SocketParams& io, LogBase& log) {
    if (!ask(commandFor("UIDL ", number), io, log)) return false;
    Words words(m_reply);
    words.word();
    words.word();
    const TextView uidl = words.word();
    if (uidl.empty()) return failToParse("Failed to parse POP3 UIDL response", m_reply, log);
    return m_mailbox.setUidl(number, uidl);
}

int Pop3::getMsgnumByUidl(TextView uidl, const SocketParams& io, LogBase& log) {
    int number = m_mailbox.lookupMsgnum(uidl);
    // A miss may only mean that the list is old or was not fetched yet, so it is fetched once and
    // searched again. Without a list the result is -1 and no "not found" is logged, as nothing was
    // proven.
    if (number > 0 || m_mailbox.lacksUidls || !getAllUidls(io, log)) return number;
    number = m_mailbox.lookupMsgnum(uidl);
    if (number > 0) return number;
    log.LogError("UIDL not found on POP3 server");
    log.LogData("uidl", uidl);
    return -1;
}

bool Pop3::markForDelete(int number, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "markForDelete");
    if (m_mailbox.marked.contains(number)) {
        log.LogError("Message already marked for delete");
        log.LogDataLong("msgNum", number);
        return false;
    }
    if (!ask(commandFor("DELE ", number), io, log)) {
        log.LogInfo("message may not have been successfully marked for delete");
        return false;
    }
    log.LogInfo("message successfully marked for delete");
    // The UIDL is kept because the number is void in another session; markAgain finds the message
    // by it.
    m_mailbox.marked.emplace(number, m_mailbox.getUidl(number).view());
    return true;
}

bool Pop3::rset(const SocketParams& io, LogBase& log) {
    if (!ask("RSET", io, log)) return false;
    m_mailbox.marked.clear();
    return true;
}

// Leaves text empty on failure. A marked message is refused before anything is sent, and size, or
// -1 if unknown, tells receiveMessage how much text to expect at least.
bool Pop3::retrieve(TextView command, int number, int64_t size, DataBuffer& text, const SocketParams& io,
                    LogBase& log) {
    text.clear();
    if (!isInTransactionState()) return fail(log, "Not in transaction state.");
    if (m_mailbox.marked.contains(number)) {
        log.LogError("Message already marked for delete.");
        log.LogDataLong("msgNum", number);
        return false;
    }
    if (!begin(command, io, log) || !receiveMessage(text, size, io, log)) {
        log.LogDataLong("FailedMsgNum", number);
        text.clear();  // half a message is none
        return false;
    }
    // Drops up to two empty lines at the end and keeps one line end: "abc\r\n\r\n" becomes
    // "abc\r\n". The longer ending is tested first because it also ends with the shorter.
    text.shorten(text.endsWithStr("\r\n\r\n\r\n") ? 4 : text.endsWithStr("\r\n\r\n") ? 2 : 0);
    return true;
}

bool Pop3::fetchSingleMime(int number, DataBuffer& mime, const SocketParams& io, LogBase& log) {
    return retrieve(commandFor("RETR ", number), number, m_mailbox.getSize(number), mime, io, log);
}

bool Pop3::fetchTop(int number, int bodyLines, DataBuffer& mime, const SocketParams& io, LogBase& log) {
    const AccountingPause pause(io.monitor());
    StringBuffer command = commandFor("TOP ", number);
    command.append(" ");
    command.appendInt(std::max(bodyLines, 1));
    // A size learned from LIST is that of the whole message and would not fit a part of it, hence
    // -1.
    return retrieve(command, number, -1, mime, io, log);
}

}  // namespace quarvel
