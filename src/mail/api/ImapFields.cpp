/*
 * Collects name and value pairs that tie a fetched mail to its place on the server, writes them
 * into the mail, and reads them back later. The add methods only gather into m_fields; then setIn
 * puts them into a mail object, or completeHeader writes them behind a raw header as text. The
 * static readers go the other way: getId finds the message and checks that the selected mailbox is
 * still the right one, and getAttachment finds one part of it. Writers and readers share nameOf
 * and nameInField, so a change to either alters both directions.
 */
#include "mail/api/ImapFields.h"

#include <algorithm>

#include "mail/api/Email.h"
#include "mail/email/EmailParts.h"
#include "text/ContentCoding.h"

namespace quarvel {

// Some values come from the server, and what is in them from strangers.
void ImapFields::add(TextView name, TextView value) {
    // Works on a copy, in which control characters become blanks. "a\r\nX: b" turns into "a  X:
    // b", so a value can't begin a header line of its own when completeHeader writes it out. The
    // cast to uint8_t keeps bytes from 0x80 up, which would be negative as signed chars and be
    // replaced too.
    StringBuffer text(value);
    char* const begin = text.dataRw();
    std::replace_if(
        begin, begin + text.getSize(), [](char c) { return uint8_t(c) < ' ' || c == 0x7F; }, ' ');
    m_fields.emplace_back(name, std::move(text));
}

void ImapFields::addNumber(TextView name, uint64_t value) {
    StringBuffer digits;
    digits.appendUInt64(value);
    add(name, digits);
}

// A field would lose blanks at the ends of a name, and take "=?" in it for an encoded word.
static StringBuffer nameInField(const ImapPlace& place) {
    StringBuffer name;
    // "My Box" becomes "My%20Box". getId encodes the selected name the same way and compares the
    // encoded forms.
    ContentCoding::urlEncodeRfc3986(place.mailbox.getString(), place.mailbox.getSize(), name);
    return name;
}

void ImapFields::addId(ImapMessageId id, const ImapMsgSummary& message, const ImapPlace& place) {
    // A UID of 0 means that the server told none; then the id that was asked for stays, be it a
    // UID or a sequence number.
    if (message.uid) id = {message.uid, true};
    addNumber("qvx-imap-uid", id.number);
    add("qvx-imap-isUid", id.isUid ? "YES" : "NO");
    // An unknown mailbox or validity writes no field, and getId then skips that comparison.
    if (!place.mailbox.isEmpty()) add("qvx-imap-mailbox", nameInField(place));
    if (place.uidValidity) addNumber("qvx-imap-uidvalidity", place.uidValidity);
}

void ImapFields::addFlags(const ImapFlags& flags) {
    static constexpr const char* names[][2] = {{"\\Seen", "qvx-imap-seen"},
                                               {"\\Answered", "qvx-imap-answered"},
                                               {"\\Deleted", "qvx-imap-deleted"},
                                               {"\\Flagged", "qvx-imap-flagged"},
                                               {"\\Draft", "qvx-imap-draft"}};
    // Flags that aren't set are written as "NO", so a reader can tell an unset flag from a mail
    // without these fields.
    for (auto& [flag, field] : names) add(field, flags.hasFlag(flag) ? "YES" : "NO");
    StringBuffer all;
    flags.toText(all);
    add("qvx-imap-flags", all);
}

StringBuffer ImapFields::nameOf(const char* name, int attachment) {
    StringBuffer field("qvx-imap-attach-");
    field.append2(name, "-");
    // Callers count from 0, the fields from 1: "nm" with attachment 0 gives
    // "qvx-imap-attach-nm-1".
    field.appendInt64(int64_t(attachment) + 1);
    return field;
}

void ImapFields::addAttachments(const std::vector<ImapMsgPart>& attachments) {
    addNumber("qvx-imap-numAttach", attachments.size());
    int i = 0;
    for (const ImapMsgPart& attachment : attachments) {
        StringBuffer type(attachment.type);
        type.append2("/", attachment.subType);
        add(nameOf("nm", i), attachment.filename.isEmpty() ? filenameOfType(type) : attachment.filename);
        addNumber(nameOf("sz", i), attachment.size);
        add(nameOf("pt", i), attachment.partNumber);
        // The index moves on only in the last of the four calls, so that they share one number. A
        // field added behind this one would get the next.
        add(nameOf("enc", i++), attachment.encoding);
    }
}

void ImapFields::setIn(ClsEmail& email, LogBase& log) const {
    CritSecExitor lock(email);
    for (auto& [name, value] : m_fields) email.getEmail2().setHeaderFieldEx(name, value, false, log);
}

void ImapFields::completeHeader(const DataBuffer& header, StringBuffer& mime) const {
    const auto isPrivate = [](std::string_view line) {
        // Seven characters are enough for the longest name tested, "X-UIDL:" with its colon.
        const StringBuffer name(line.substr(0, 7));
        return name.beginsWithNoCase("qvx-") || name.beginsWithNoCase("qvz-") || name.equalsNoCase("X-UIDL:");
    };
    const std::string_view all = header.text();
    mime.ensureExtraCapacity(all.size() + 64 * m_fields.size());
    bool isLeftOut = false;
    for (size_t at = std::min(all.find_first_not_of("\r\n"), all.size()); at < all.size();) {
        // The end lies just behind the line break. Without one, find returns npos and min brings
        // it to the last character: for "A: b" that gives 3 + 1 = 4, the whole size.
        const size_t end = std::min(all.find('\n', at), all.size() - 1) + 1;
        std::string_view line = all.substr(at, end - at);
        at = end;
        line = line.substr(0, line.find_last_not_of("\r\n") + 1);
        // The first blank line ends the header; anything behind it is not copied.
        if (line.empty()) break;
        // A line that begins with a blank or tab continues the field before it and shares its
        // fate, so a folded private field goes as a whole.
        if (line[0] != ' ' && line[0] != '\t') isLeftOut = isPrivate(line);
        if (!isLeftOut) mime.append2(line, "\r\n");
    }
    for (auto& [name, value] : m_fields) {
        mime.append3(name, ": ", value);
        mime.appendCrlf();
    }
    mime.appendCrlf();
}

bool ImapFields::getId(ClsEmail& email, const ImapPlace& place, ImapMessageId& id, LogBase& log) {
    StringBuffer number, isUid, mailbox, validity;
    if (!email.getHeaderField("qvx-imap-uid", number)) return fail(log, "qvx-imap-uid header field not found.");
    // A mail without the isUid field counts as having a UID.
    id = {number.uintValue(), !email.getHeaderField("qvx-imap-isUid", isUid) || isUid.equalsNoCase("YES")};
    log.LogDataUint32("uid", id.number);
    log.LogDataBool("bIsUid", id.isUid);
    // Mails that were stored long ago know neither.
    if (email.getHeaderField("qvx-imap-mailbox", mailbox) && !mailbox.equals(nameInField(place))) {
        log.LogDataSb("mailboxOfEmail", mailbox);
        log.LogDataSb("selectedMailbox", place.mailbox);
        return fail(log, "The email is in another mailbox than the selected one.");
    }
    // A mail stored under validity 17 is refused once the mailbox has 18, because the same UID may
    // then belong to another message.
    if (email.getHeaderField("qvx-imap-uidvalidity", validity) && validity.uintValue() != place.uidValidity)
        return fail(log, "The mailbox was made anew since the email was fetched: its UID is no longer valid.");
    return true;
}

bool ImapFields::getAttachment(ClsEmail& email, int index, ImapMsgPart& attachment, LogBase& log) {
    StringBuffer size;
    // The part number comes first and is the only one that must be there, so a failure leaves the
    // other outputs as they were.
    const std::pair<const char*, StringBuffer*> wanted[] = {
        {"pt", &attachment.partNumber}, {"nm", &attachment.filename}, {"sz", &size}, {"enc", &attachment.encoding}};
    for (auto& [name, value] : wanted) {
        const StringBuffer field = nameOf(name, index);
        if (email.getHeaderField(field, *value) || value != &attachment.partNumber) continue;  // not all have a name
        log.LogError("Header field not found.");
        log.LogDataSb("headerFieldName", field);
        return false;
    }
    attachment.size = size.uintValue();
    return true;
}

}  // namespace quarvel
