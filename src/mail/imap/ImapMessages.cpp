#include "mail/imap/ImapMessages.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "header/MimeHeader.h"
#include "io/SysTime.h"

namespace quarvel {

bool ImapMessages::checkId(ImapMessageId id) const {
    return id.number || id.isUid || fail(m_log, "Invalid sequence number. IMAP sequence numbers begin at 1 (not 0).");
}

// Fetching marks a message as read, unless it only peeks.
StringBuffer ImapMessages::bodyItem(TextView section) const {
    const bool peeks = m_session.settings.read([](auto& all) { return all.peekMode; }) ||
                       m_session.state.read([](auto& all) { return all.isReadOnly; });
    StringBuffer item(peeks ? "BODY.PEEK[" : "BODY[");
    item.append2(section, "]");
    return item;
}

bool ImapMessages::fetch(TextView set, bool uid, TextView items, const ImapFetchReader::Take& take) {
    ImapResultSet answer;
    const ImapFetchReader reader(answer, take, m_log);
    return m_session.command(ImapCommand(uid ? "UID FETCH" : "FETCH", "FETCH").add(set).add(items), answer,
                             "imapFetchResponse", m_io, m_log);
}

// Servers tell of other messages, too, and of flags in front of the answer or once more behind it.
bool ImapMessages::fetchOne(ImapMessageId id, TextView items, ImapMsgSummary& message) {
    bool isFound = false;
    StringBuffer set;
    set.appendUInt32(id.number);
    ImapResultSet answer;
    ImapFetchReader reader(
        answer,
        [&](ImapMsgSummary&& told) {
            if ((id.isUid ? told.uid : told.sequenceNumber) != id.number) return;
            if (!std::exchange(isFound, true))
                message = std::move(told);
            else
                message.add(std::move(told));
        },
        m_log);
    reader.bodyBegins = [&](uint64_t size) {
        // Who fetches many has asked for their sizes.
        if (m_io.monitor() && m_io.monitor()->getRemaining() <= 0) m_io.monitor()->addToTotal(int64_t(size));
    };
    const bool isAnswered =
        m_session.command(ImapCommand(id.isUid ? "UID FETCH" : "FETCH", "FETCH").add(set).add(items), answer,
                          "imapFetchResponse", m_io, m_log);
    if (m_log.isVerbose()) logCommand();
    if (!isAnswered) return false;
    return isFound || fail(m_log, "No email received.  No email exists with the given UID or sequence number.");
}

void ImapMessages::logCommand() const {
    m_log.LogDataSb("fetchCommand", m_session.state.read([](auto& all) { return all.lastCommand; }));
}

bool ImapMessages::fetchSummary(ImapMessageId id, TextView items, ImapMsgSummary& message) {
    return checkId(id) && fetchOne(id, items, message);
}

bool ImapMessages::fetchComplete(ImapMessageId id, ImapMsgSummary* structure, ImapMsgSummary& message,
                                 DataBuffer& mime) {
    mime.clear();
    if (!checkId(id)) return false;
    if (m_session.settings.read([](auto& all) { return all.autoDownloadAttachments; }))
        return fetchWhole(id, message, mime);
    ImapMsgSummary own;
    ImapMsgSummary& known = structure ? *structure : own;
    if (known.parts.empty() && !fetchOne(id, "(UID BODYSTRUCTURE)", known))
        return fail(m_log, "Failed to fetch message summary (UID BODYSTRUCTURE)");
    if (known.attachments.empty()) return fetchWhole(id, message, mime);

    const ImapMsgPart& whole = known.parts[0];
    const bool isUsual =
        whole.type.equalsNoCase("multipart") &&
        (whole.subType.equalsNoCase("mixed") || (whole.subType.equalsNoCase("alternative") && known.parts.size() > 1 &&
                                                 known.parts[1].type.equalsNoCase("text")));
    if (isUsual) return fetchText(id, known, message, mime);
    m_log.LogError(
        "This message contains attachments but is structured in an unusual way.  The full email will be downloaded...");
    known.logParts(m_log);
    return fetchWhole(id, message, mime);
}

bool ImapMessages::fetchWhole(ImapMessageId id, ImapMsgSummary& message, DataBuffer& mime) {
    StringBuffer items(id.isUid ? "(FLAGS INTERNALDATE " : "(UID FLAGS INTERNALDATE ");
    items.append2(bodyItem(""), ")");
    if (!fetchOne(id, items, message)) return false;
    DataBuffer* const body = message.getBody("");
    if (!body) return fail(m_log, "The server has sent no message.");
    mime.takeDb(*body);
    return true;
}

// The message as it would be with one of its parts alone
static bool assembleTextOnlyMime(const DataBuffer& header, const DataBuffer& partHeader, const DataBuffer& body,
                                 DataBuffer& mime, LogBase& log) {
    MimeHeader fields;
    StringBuffer boundary;
    fields.loadMimeHeaderText(header.text(), nullptr, 0, StringBuffer(), log);
    if (!fields.getMimeFieldUtf8("Content-Type", boundary)) return fail(log, "Failed to get content-type header.");
    if (!fields.getSubFieldUtf8("Content-Type", "boundary", boundary) || boundary.isEmpty())
        return fail(log, "Failed to get boundary subfield.");
    boundary.trim();
    std::string_view own = partHeader.text();
    while (own.starts_with("\r\n")) own.remove_prefix(2);
    mime.ensureBuffer(header.getSize() + own.size() + body.getSize() + 2 * boundary.getSize() + 16);
    const auto add = [&](TextView text) { mime.append(text.data(), text.size()); };
    add(header.text());
    for (const TextView text : {TextView("--"), TextView(boundary), TextView("\r\n"), TextView(own)}) add(text);
    add(body.text());
    if (!mime.text().ends_with("\r\n")) add("\r\n");
    for (const TextView text : {TextView("--"), TextView(boundary), TextView("--\r\n")}) add(text);
    return true;
}

bool ImapMessages::fetchText(ImapMessageId id, const ImapMsgSummary& structure, ImapMsgSummary& message,
                             DataBuffer& mime) {
    StringBuffer number("1");
    const ImapMsgPart* const first = structure.findPartByNumber("1");
    if (first && first->type.equalsNoCase("message") && first->subType.equalsNoCase("rfc822"))
        if (const ImapMsgPart* const text = structure.findTextBodyPart()) number = text->partNumber;
    StringBuffer items(id.isUid ? "(FLAGS INTERNALDATE " : "(UID FLAGS INTERNALDATE "), ownHeader(number);
    ownHeader.append(".MIME");
    items.append3(bodyItem("HEADER"), " ", bodyItem(ownHeader));
    items.append3(" ", bodyItem(number), ")");
    if (!fetchOne(id, items, message)) return false;
    const DataBuffer *header = message.getBody("HEADER"), *partHeader = message.getBody(ownHeader),
                     *body = message.getBody(number);
    if (!header || !partHeader || !body) return fail(m_log, "The server has sent no message.");
    return assembleTextOnlyMime(*header, *partHeader, *body, mime, m_log);
}

bool ImapMessages::fetchPart(ImapMessageId id, TextView partNumber, DataBuffer& bytes) {
    ImapMsgSummary message;
    StringBuffer items("(");
    items.append2(bodyItem(partNumber), ")");
    if (!fetchOne(id, items, message)) {
        if (!m_log.isVerbose()) logCommand();
        return false;
    }
    DataBuffer* const body = message.getBody(partNumber);
    if (!body) return fail(m_log, "The server has sent no attachment.");
    bytes.takeDb(*body);
    return true;
}

bool ImapMessages::getSize(const MessageNumbers& numbers, bool uid, uint64_t& size) {
    size = 0;
    return forSets(numbers, uid, [&](TextView set, bool uid) {
        return fetch(set, uid, "(RFC822.SIZE)", [&](ImapMsgSummary&& message) { size += message.totalSize; });
    });
}

bool ImapMessages::forSets(const MessageNumbers& numbers, bool uid, const WorkOnSet& work) {
    const auto sets = writeMessageSets(numbers);
    return std::ranges::all_of(sets, [&](const StringBuffer& set) { return work(set, uid); });
}

bool ImapMessages::forMovingSets(const MessageNumbers& numbers, bool uid, const WorkOnSet& work) {
    if (uid || writeMessageSets(numbers).size() < 2) return forSets(numbers, uid, work);
    std::map<uint32_t, uint32_t> uids;  // a server could choose numbers for a hash table
    const auto learn = [&](TextView set, bool) {
        return fetch(set, false, "(UID)", [&](ImapMsgSummary&& told) { uids[told.sequenceNumber] = told.uid; });
    };
    if (!forSets(numbers, false, learn)) return false;
    MessageNumbers known;
    for (const uint32_t place : numbers)
        if (const auto at = uids.find(place); at != uids.end() && at->second) known.push_back(at->second);
    return forSets(known, true, work);
}

// Flags

void ImapMessages::completeFlag(StringBuffer& flag) {
    flag.trim();
    for (const char* own : {"seen", "answered", "draft", "flagged", "deleted"})
        if (flag.equalsNoCase(own)) flag.prepend("\\");
}

bool ImapMessages::storeFlags(TextView set, bool uid, bool on, TextView flags) {
    if (!m_session.checkWritable(m_log)) return false;
    StringBuffer list("(");
    list.append2(flags, ")");
    ImapCommand store(uid ? "UID STORE" : "STORE", "STORE");
    store.add(set).add(on ? "+FLAGS.SILENT" : "-FLAGS.SILENT").add(list);
    ImapResultSet answer;
    if (!m_session.exchange(store, answer, m_io, m_log)) return false;
    if (answer.isOK(true, m_log) && !answer.hasUntaggedNo()) return true;
    m_session.logRefusal("imapResponse", m_log);
    return false;
}

// Storing mails

static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

bool toImapDateTime(TextView date, StringBuffer& out, LogBase& log) {
    StringBuffer text(date);
    text.trim();
    if (text.containsChar(',')) text.removeUpToChar(',', true);
    for (const auto& [name, offset] :
         {std::pair("(GMT)", " +0000"), std::pair("(UTC)", " +0000"), std::pair("(BST)", " +0100"),
          std::pair("GMT", " +0000"), std::pair("UTC", " +0000"), std::pair("UT", " +0000")})
        if (text.endsWith(name)) {
            text.shorten(strlen(name));
            text.trim();
            // "+0000 (GMT)" says it twice.
            const std::string_view rest = text.view();
            if (rest.size() < 5 || (rest[rest.size() - 5] != '+' && rest[rest.size() - 5] != '-')) text.append(offset);
        }
    char month[16], zone[8];
    int day, year, hour, minute, second;
    const int found = sscanf(text.getString(), " %2d%*1[- ]%15[A-Za-z]%*1[- ]%4d %2d:%2d:%2d %5[-+0-9]", &day, month,
                             &year, &hour, &minute, &second, zone);
    const auto known = std::ranges::find_if(
        months, [&](const char* name) { return found > 1 && StringBuffer(month).beginsWithNoCase(name); });
    char written[40];
    if (found == 7 && known != std::end(months) && strlen(zone) == 5 && (*zone == '+' || *zone == '-') && year > 999 &&
        day > 0 && day < 32) {
        snprintf(written, sizeof written, "%2d-%s-%04d %02d:%02d:%02d %s", day, *known, year, hour, minute, second,
                 zone);
        out.setString(written);
        return true;
    }
    // Other forms, whose months setFromRfc822String knows by their short names
    for (const char* name : {"January", "February", "March", "April", "June", "July", "August", "September", "October",
                             "November", "December"})
        text.replaceFirstOccurrence(name, StringBuffer(std::string_view(name).substr(0, 3)), true);
    QuarvelSysTime time;
    LogNull quiet;
    if (!time.setFromRfc822String(text, quiet)) {
        log.LogData("invalidDate", date);
        return false;
    }
    time.toGmtTime();
    snprintf(written, sizeof written, "%2d-%s-%04d %02d:%02d:%02d +0000", time.day, months[(time.month + 11) % 12],
             time.year, time.hour, time.minute, time.second);
    out.setString(written);
    return true;
}

bool ImapMessages::append(TextView mailbox, DataBuffer& mime, const Append& how) {
    const LogContextExitor context(m_log, "appendMimeUtf8");
    StringBuffer encoded, date, text;
    m_session.encodeMailboxName(mailbox, encoded, m_log);
    ImapCommand append("APPEND");
    append.mailbox(encoded);
    StringBuffer flags;
    for (const auto& [isSet, name] : {std::pair(how.seen, "\\Seen"), std::pair(how.flagged, "\\Flagged"),
                                      std::pair(how.answered, "\\Answered"), std::pair(how.draft, "\\Draft")}) {
        if (!isSet) continue;
        flags.append2(flags.isEmpty() ? "(" : " ", name);
    }
    if (!flags.isEmpty()) {
        flags.append(")");
        append.add(flags);
    }
    if (!how.date.isEmpty() && toImapDateTime(how.date, date, m_log)) {
        m_log.LogDataSb("dateInCommand", date);
        append.quoted(date);
    }
    text.takeDataBuffer(mime);
    text.trim();
    text.toCRLF();
    text.appendCrlf();
    m_log.LogDataInt64("mimeLength", int64_t(text.getSize()));
    if (m_io.monitor()) m_io.monitor()->addToTotal(int64_t(text.getSize()));
    append.literal(std::span(reinterpret_cast<const uint8_t*>(text.getString()), text.getSize()), "");

    ImapResultSet answer;
    const bool success = m_session.exchange(append, answer, m_io, m_log);
    const auto wasAsked = std::ranges::find_if(answer.lines, [](auto& line) { return line.text.beginsWith("+"); });
    const ImapLine* const first = wasAsked != answer.lines.end() ? &*wasAsked : answer.getTaggedLine();
    m_session.state.change([&](ImapState& all) {
        if (first) all.lastIntermediateResponse = first->text;
        if (wasAsked != answer.lines.end()) {
            text.shorten(2);
            all.lastAppendedMime.takeSb(text);
        }
        const std::string_view code = all.lastResponse.view();
        if (const size_t at = code.find("APPENDUID "); at != code.npos) {
            unsigned validity = 0, uid = 0;
            const int found = sscanf(std::string(code.substr(at + 10, 32)).c_str(), "%u %u", &validity, &uid);
            if (found > 0) all.uidValidity = validity;
            all.appendUid = found > 1 ? uid : 0;
        }
    });
    if (success && answer.isOK(true, m_log)) return true;
    if (success) m_session.logRefusal("errorResponse", m_log);
    return false;
}

}  // namespace quarvel
