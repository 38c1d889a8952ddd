#pragma once

#include <utility>
#include <vector>

#include "mail/imap/ImapMessages.h"

namespace quarvel {

class ClsEmail;

// What a fetched mail tells of its place on the server, in header fields of its own: "qvx-imap-uid", "qvx-imap-seen"
// and so on. They are how the mail is found there again, so none that came with it may stay.
class ImapFields {
public:
    void add(TextView name, TextView value);
    void addNumber(TextView name, uint64_t value);
    // Its UID, where the server has told it, and where that holds
    void addId(ImapMessageId id, const ImapMsgSummary& message, const ImapPlace& place);
    void addFlags(const ImapFlags& flags);
    void addAttachments(const std::vector<ImapMsgPart>& attachments);

    void setIn(ClsEmail& email, LogBase& log) const;
    // Makes a header, and nothing behind it, of one that came from a server.
    void completeHeader(const DataBuffer& header, StringBuffer& mime) const;

    // These read them; the outputs are replaced.
    // False also where the mail is not from there: its number is another one's in other mailboxes.
    static bool getId(ClsEmail& email, const ImapPlace& place, ImapMessageId& id, LogBase& log);
    static StringBuffer nameOf(const char* name, int attachment);  // the latter from 0
    static bool getAttachment(ClsEmail& email, int index, ImapMsgPart& attachment, LogBase& log);

private:
    std::vector<std::pair<StringBuffer, StringBuffer>> m_fields;
};

}  // namespace quarvel
