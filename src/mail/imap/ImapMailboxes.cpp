#include <algorithm>

#include "mail/imap/ImapSession.h"
#include "mail/imap/MailboxName.h"

namespace quarvel {

void _qvImap::encodeMailboxName(TextView name, StringBuffer& out, LogBase& log) const {
    const StringBuffer separator = settings.read([](auto& all) { return all.separator; });
    quarvel::encodeMailboxName(name, separator, out);
    log.LogData("mailbox", name);
    log.LogData("separatorChar", separator);
    if (!out.equals(name)) log.LogData("utf7EncodedMailboxName", out);
}

// Selecting

_qvImap::Attempt _qvImap::trySelect(TextView name, bool readOnly, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "selectMailboxInner");
    StringBuffer encoded;
    encodeMailboxName(name, encoded, log);
    ImapResultSet answer;
    state.change([](auto& all) { all.numMessages = 0; });
    m_messageCount = 0;
    if (!exchange(ImapCommand(readOnly ? "EXAMINE" : "SELECT", "SELECT/EXAMINE").mailbox(encoded), answer, io, log))
        return Attempt::unanswered;
    return answer.isOK(true, log) ? Attempt::done : Attempt::refused;
}

// Servers differ in what stands between the names of a path. One that refuses a name may know it in another form.
bool _qvImap::selectMailbox(TextView name, bool readOnly, const SocketParams& io, LogBase& log) {
    if (!checkAuthenticated(log)) return false;
    const auto separatorIs = [&](const char* text) {
        return settings.read([&](auto& all) { return all.separator.equals(text); });
    };
    StringBuffer path(name);
    Attempt result = trySelect(path, readOnly, io, log);
    for (const char* other : {"/", "."}) {
        if (result != Attempt::refused || separatorIs(other) || !path.contains(other)) continue;
        const StringBuffer before = settings.change([&](auto& all) { return std::exchange(all.separator, other); });
        StringBuffer hint("Retry using ");
        hint.append2(other, " for the separator char...");
        log.LogInfo(hint);
        result = trySelect(path, readOnly, io, log);
        if (result != Attempt::done) settings.change([&](auto& all) { all.separator = before; });
    }
    if (result == Attempt::refused) {
        // Dots are separators behind INBOX alone: programs write them so that know servers where it has all mailboxes.
        const bool isInInbox = path.beginsWithNoCase("INBOX.") && !path.containsChar('/');
        if (retriesWithDots({&name, 1}, io, log)) {
            path.replaceChar('/', '.');
            result = trySelect(path, readOnly, io, log);
        } else if (isInInbox && serverSeparates("/", io, log)) {
            log.LogInfo("Retry using / instead of . in the mailbox path...");
            path.replaceChar('.', '/');
            result = trySelect(path, readOnly, io, log);
        }
    }

    const bool success = result == Attempt::done;
    forgetMailbox();  // also one that was selected before
    if (success) {
        m_oldCount = m_messageCount;
        state.change([&](ImapState& all) {
            all.isSelected = true;
            all.isReadOnly = readOnly;
            all.selectedMailbox.setString(name);
            all.numMessages = m_messageCount;
        });
    } else {
        log.LogError("Failed to select/examine mailbox");
        log.LogData("mailbox", name);
        logRefusal("imapSelectResponse", log);
    }
    if (success) {
        readSelectResponse(log);
        StringBuffer encoded;
        quarvel::encodeMailboxName(path, settings.read([](auto& all) { return all.separator; }), encoded);
        encoded.removeBackslashEscapes();
        rememberPlace(encoded);
    }
    return success;
}

static std::string_view valueBehind(std::string_view marker, const StringBuffer& response) {
    const size_t at = response.view().find(marker);
    if (at == std::string_view::npos) return {};
    const std::string_view rest = response.view().substr(at + marker.size(), 33);
    return rest.substr(0, std::min(rest.find(']'), rest.size()));
}

void _qvImap::readSelectResponse(LogBase& log) {
    state.change([&](ImapState& all) {
        const std::string_view modSeq = valueBehind("[HIGHESTMODSEQ ", all.lastResponse);
        if (modSeq.size() <= 32) all.highestModSeq.setString(modSeq);
        all.uidNext = StringBuffer(valueBehind("[UIDNEXT ", all.lastResponse)).uintValue();
        all.uidValidity = StringBuffer(valueBehind("[UIDVALIDITY ", all.lastResponse)).uintValue();
        log.LogDataUint32("UidNext", all.uidNext);
        log.LogDataUint32("UidValidity", all.uidValidity);
    });
}

// With the response to SELECT or EXAMINE
void _qvImap::rememberPlace(TextView encodedName) {
    constexpr std::string_view inbox = "INBOX";  // which alone may be written in any case
    StringBuffer name(encodedName);
    if (name.beginsWithNoCase(inbox)) std::ranges::copy(inbox, name.dataRw());
    state.change([&](ImapState& all) {
        all.place.uidValidity = StringBuffer(valueBehind("[UIDVALIDITY ", all.lastResponse)).uintValue();
        all.place.mailbox.takeSb(name);
    });
}

bool _qvImap::closeMailbox(TextView responseTag, const SocketParams& io, LogBase& log) {
    if (!checkSelected(log)) return false;
    const bool success = command(ImapCommand("CLOSE"), responseTag, io, log);
    forgetMailbox();
    return success;
}

bool _qvImap::expunge(const SocketParams& io, LogBase& log) {
    if (!checkSelected(log) || !checkWritable(log)) return false;
    if (command(ImapCommand("EXPUNGE"), "imapExpungeResponse", io, log)) return true;
    if (state.read([](auto& all) { return all.lastResponse.containsNoCase("invalid state"); }))
        log.LogError(
            "The 'invalid state' error can happen if no mailbox is selected, or if the mailbox was selected for "
            "read-only by calling ExamineMailbox.");
    return false;
}

// Managing

bool _qvImap::changeMailbox(TextView what, std::span<const TextView> names, TextView failure, TextView responseTag,
                            const SocketParams& io, LogBase& log) {
    if (!checkAuthenticated(log)) return false;
    ImapCommand command(what);
    for (const TextView name : names) {
        StringBuffer encoded;
        encodeMailboxName(name, encoded, log);
        command.mailbox(encoded);
    }
    ImapResultSet answer;
    if (!exchange(command, answer, io, log)) return false;
    if (answer.isOK(true, log)) return true;
    log.LogError(failure);
    logRefusal(responseTag, log);
    return false;
}

bool _qvImap::createMailbox(TextView name, const SocketParams& io, LogBase& log) {
    return changeMailbox("CREATE", {&name, 1}, "Failed to create mailbox", "imapCreateMailboxResponse", io, log);
}

bool _qvImap::subscribe(TextView name, bool subscribed, const SocketParams& io, LogBase& log) {
    return subscribed ? changeMailbox("SUBSCRIBE", {&name, 1}, "Failed to subscribe to mailbox",
                                      "imapSubscribeResponse", io, log)
                      : changeMailbox("UNSUBSCRIBE", {&name, 1}, "Failed to unsubscribe to mailbox",
                                      "imapUnsubscribeResponse", io, log);
}

// Whether this is what the server itself has between names, after it has refused one. What is told of that refusal
// stays.
bool _qvImap::serverSeparates(const char* separator, const SocketParams& io, LogBase& log) {
    if (!isConnected()) return false;
    auto refused =
        state.read([](auto& all) { return std::tuple(all.lastResponse, all.lastResponseCode, all.lastCommand); });
    std::vector<ImapMailbox> root;
    const bool isTold = listMailboxes("", "", false, root, io, log);
    state.change(
        [&](auto& all) { std::tie(all.lastResponse, all.lastResponseCode, all.lastCommand) = std::move(refused); });
    return isTold && settings.read([&](auto& all) { return all.separator.equals(separator); });
}

// Whether a refused path with "/" is to be tried with dots: only where the server itself uses them. Another mailbox
// would be opened, deleted or renamed otherwise.
bool _qvImap::retriesWithDots(std::span<const TextView> names, const SocketParams& io, LogBase& log) {
    const auto hasSlash = [](TextView name) { return name.view().find('/') != std::string_view::npos; };
    if (std::ranges::none_of(names, hasSlash) || !serverSeparates(".", io, log)) return false;
    log.LogInfo("Retry using . instead of / in the mailbox path...");
    return true;
}

bool _qvImap::deleteMailbox(TextView name, const SocketParams& io, LogBase& log) {
    const auto attempt = [&](TextView path) {
        return changeMailbox("DELETE", {&path, 1}, "Failed to delete mailbox...", "imapDeleteResponse", io, log);
    };
    if (attempt(name)) return true;
    if (!retriesWithDots({&name, 1}, io, log)) return false;
    StringBuffer dotted(name);
    dotted.replaceChar('/', '.');
    return attempt(dotted);
}

bool _qvImap::renameMailbox(TextView from, TextView to, const SocketParams& io, LogBase& log) {
    const auto attempt = [&](TextView before, TextView after) {
        const TextView names[] = {before, after};
        return changeMailbox("RENAME", names, "Failed to rename mailbox...", "imapRenameResponse", io, log);
    };
    const TextView names[] = {from, to};
    if (attempt(from, to)) return true;
    if (!retriesWithDots(names, io, log)) return false;
    StringBuffer dottedFrom(from), dottedTo(to);
    dottedFrom.replaceChar('/', '.');
    dottedTo.replaceChar('/', '.');
    return attempt(dottedFrom, dottedTo);
}

// Listing

static bool isAscii(TextView text) { return StringBuffer(text).is7bit(); }

bool _qvImap::listMailboxes(TextView reference, TextView pattern, bool subscribedOnly, std::vector<ImapMailbox>& found,
                            const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "listMailboxes");
    log.LogDataBool("bSubscribedOnly", subscribedOnly);
    log.LogData("reference", reference);
    StringBuffer encodedReference(reference), encodedPattern;
    // References mostly come as the server wrote them.
    if (!isAscii(reference)) encodeMailboxName(reference, encodedReference, log);
    encodeMailboxName(pattern, encodedPattern, log);
    const char* const name = subscribedOnly ? "LSUB" : "LIST";
    ImapCommand list(name, "LIST/LSUB");
    list.mailbox(encodedReference).mailbox(encodedPattern);
    ImapResultSet answer;
    if (!exchange(list, answer, io, log) || !answer.isOK(true, log)) return false;
    for (const ImapLine& line : answer.lines) {
        ImapTokens tokens(line);
        if (tokens.next() != ImapTokens::atom || tokens.text().view() != "*") continue;
        tokens.next();
        const StringBuffer kind(tokens.text());
        if (!kind.equalsNoCase("LIST") && !kind.equalsNoCase("LSUB")) continue;
        ImapMailbox mailbox;
        if (tokens.peek() == ImapTokens::open) {
            tokens.next();
            while (tokens.next() != ImapTokens::close && tokens.kind() != ImapTokens::end)
                if (!mailbox.hasFlag(tokens.text())) mailbox.flags.emplace_back(tokens.text());
        }
        tokens.next();
        if (tokens.text().size() == 1) settings.learn([&](auto& all) { all.separator.setString(tokens.text()); });
        // A name without quotes may have parentheses, though it should not.
        if (tokens.peek() == ImapTokens::quoted || tokens.peek() == ImapTokens::literal) {
            tokens.next();
            decodeMailboxName(tokens.text(), mailbox.name);
        } else {
            StringBuffer rest(line.text.view().substr(tokens.position()));
            rest.trim();
            decodeMailboxName(rest, mailbox.name);
        }
        found.push_back(std::move(mailbox));
    }
    return true;
}

// Figures

bool _qvImap::getMailboxStatus(TextView name, StringBuffer& xml, const SocketParams& io, LogBase& log) {
    if (!checkAuthenticated(log)) return false;
    StringBuffer encoded;
    encodeMailboxName(name, encoded, log);
    ImapCommand status("STATUS");
    status.mailbox(encoded).add("(MESSAGES RECENT UIDNEXT UIDVALIDITY UNSEEN)");
    ImapResultSet answer;
    if (!command(status, answer, "imapStatusResponse", io, log)) return false;
    xml.setString("<status");
    for (const ImapLine& line : answer.lines) {
        if (!line.text.beginsWithNoCase("* STATUS ")) continue;
        ImapTokens tokens(line, 9);
        tokens.next();  // the name
        while (tokens.peek() == ImapTokens::atom) tokens.next();
        if (tokens.next() != ImapTokens::open) {
            log.LogError("unexpected response.");
            log.LogDataTrimmed("responseLine", line.text);
            xml.clear();
            return false;
        }
        std::vector<std::pair<StringBuffer, uint32_t>> counts;
        while (tokens.next() == ImapTokens::atom) {
            StringBuffer item(tokens.text());
            item.toLowerCase();
            tokens.next();
            counts.emplace_back(item, StringBuffer(tokens.text()).uintValue());
        }
        for (const char* item : {"messages", "recent", "uidnext", "uidvalidity", "unseen"})
            for (const auto& [own, count] : counts) {
                if (!own.equals(item)) continue;
                xml.append3(" ", item, "=\"");
                xml.appendUInt32(count);
                xml.append("\"");
                break;
            }
        break;
    }
    xml.append(" />");
    return true;
}

// Quotas (RFC 2087)

static void appendJsonText(TextView text, StringBuffer& json) {
    json.append("\"");
    json.appendJsonEscaped(text);
    json.append("\"");
}

static void appendJsonNumber(TextView text, StringBuffer& json) {
    const StringBuffer number(text);
    if (number.isDecimalNumber(false))
        json.append(number);
    else
        appendJsonText(number, json);
}

bool _qvImap::quotaCommand(const ImapCommand& quota, StringBuffer& json, const SocketParams& io, LogBase& log) {
    ImapResultSet answer;
    if (!command(quota, answer, "imapQuotaResponse", io, log)) return false;
    json.setString("{");
    for (const ImapLine& line : answer.lines) {
        if (!line.text.beginsWithNoCase("* QUOTA")) continue;
        ImapTokens tokens(line, 2);
        tokens.next();
        StringBuffer member(tokens.text());
        member.toUpperCase();
        if (json.getSize() > 1) json.append(",");
        appendJsonText(member, json);
        json.append(":{");
        tokens.next();
        if (member.equals("QUOTAROOT")) {
            json.append("\"mailbox\":");
            appendJsonText(tokens.text(), json);
            tokens.next();
            json.append(",\"root\":");
            appendJsonText(tokens.text(), json);
        } else {
            const StringBuffer root(tokens.text());
            if (tokens.next() == ImapTokens::open && tokens.next() == ImapTokens::atom) {
                json.append("\"root\":");
                appendJsonText(root, json);
                json.append(",\"resource\":");
                appendJsonText(tokens.text(), json);
                for (const char* name : {",\"used\":", ",\"max\":"}) {
                    tokens.next();
                    json.append(name);
                    appendJsonNumber(tokens.text(), json);
                }
            }
        }
        json.append("}");
    }
    json.append("}");
    return true;
}

bool _qvImap::getQuota(TextView root, StringBuffer& json, const SocketParams& io, LogBase& log) {
    return quotaCommand(ImapCommand("GETQUOTA").quoted(root), json, io, log);
}

// The name may come as the server wrote it, and with its quotes.
bool _qvImap::getQuotaRoot(TextView mailbox, StringBuffer& json, const SocketParams& io, LogBase& log) {
    const StringBuffer given(mailbox);
    StringBuffer encoded;
    if (!isAscii(mailbox)) encodeMailboxName(mailbox, encoded, log);
    const bool isQuoted = given.getSize() > 1 && given.beginsWith("\"") && given.endsWith("\"");
    ImapCommand quota("GETQUOTAROOT");
    if (!encoded.isEmpty())
        quota.mailbox(encoded);
    else if (isQuoted)
        quota.add(given);
    else
        quota.quoted(given);
    return quotaCommand(quota, json, io, log);
}

bool _qvImap::setQuota(TextView root, TextView resource, int limit, const SocketParams& io, LogBase& log) {
    StringBuffer list("(");
    list.append2(resource, " ");
    list.appendInt(limit);
    list.append(")");
    ImapResultSet answer;
    if (!exchange(ImapCommand("SETQUOTA").quoted(root).add(list), answer, io, log)) return false;
    return answer.isOK(true, log) || fail(log, "Response did not indicate success.");
}

}  // namespace quarvel
