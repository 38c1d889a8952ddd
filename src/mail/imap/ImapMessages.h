#pragma once

#include "mail/imap/ImapMsgSummary.h"
#include "mail/imap/ImapSession.h"

namespace quarvel {

// One message, by its UID or by its place in the mailbox
struct ImapMessageId {
    uint32_t number;
    bool isUid;
};

// What a session does with messages, for one call:
//
//     ImapMessages messages(session, io, log);
//     return messages.fetchComplete({42, true}, nullptr, message, mime);
class ImapMessages {
public:
    ImapMessages(_qvImap& session, const SocketParams& io, LogBase& log) : m_session(session), m_io(io), m_log(log) {}

    // With "(UID BODYSTRUCTURE)" or with these
    static constexpr char headerItems[] = "(UID FLAGS RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER])";

    // Gives each message that the server tells of. True when it had no objection.
    [[nodiscard]] bool fetch(TextView set, bool uid, TextView items, const ImapFetchReader::Take& take);
    // One message; what the server says of others counts for nothing.
    [[nodiscard]] bool fetchSummary(ImapMessageId id, TextView items, ImapMsgSummary& message);
    // Replaces the MIME by the message. Where attachments stay behind, it has the text alone, and the structure, which
    // is fetched unless it is there, tells what is missing.
    [[nodiscard]] bool fetchComplete(ImapMessageId id, ImapMsgSummary* structure, ImapMsgSummary& message,
                                     DataBuffer& mime);
    // As it is transferred
    [[nodiscard]] bool fetchPart(ImapMessageId id, TextView partNumber, DataBuffer& bytes);
    // How many bytes these have together
    [[nodiscard]] bool getSize(const MessageNumbers& numbers, bool uid, uint64_t& size);

    // Does something with any number of messages: with a few commands, if they don't fit in one. It ends with the first
    // that fails.
    using WorkOnSet = std::function<bool(TextView set, bool uid)>;
    [[nodiscard]] bool forSets(const MessageNumbers& numbers, bool uid, const WorkOnSet& work);
    // The same for commands behind which the next messages may have other places.
    [[nodiscard]] bool forMovingSets(const MessageNumbers& numbers, bool uid, const WorkOnSet& work);

    [[nodiscard]] bool storeFlags(TextView set, bool uid, bool on, TextView flags);
    // With the backslash that the flags of IMAP itself have: seen, answered, draft, flagged, deleted
    static void completeFlag(StringBuffer& flag);

    struct Append {
        bool seen = false, flagged = false, answered = false, draft = false;
        StringBuffer date{};  // in any usual form; empty: now
    };
    [[nodiscard]] bool append(TextView mailbox, DataBuffer& mime, const Append& how);

private:
    bool checkId(ImapMessageId id) const;
    void logCommand() const;
    bool fetchOne(ImapMessageId id, TextView items, ImapMsgSummary& message);
    bool fetchWhole(ImapMessageId id, ImapMsgSummary& message, DataBuffer& mime);
    bool fetchText(ImapMessageId id, const ImapMsgSummary& structure, ImapMsgSummary& message, DataBuffer& mime);
    StringBuffer bodyItem(TextView section) const;

    _qvImap& m_session;
    const SocketParams& m_io;
    LogBase& m_log;
};

// As IMAP writes it: " 1-Feb-2021 08:30:00 +0000". False for a text that is no date.
bool toImapDateTime(TextView date, StringBuffer& out, LogBase& log);

}  // namespace quarvel
