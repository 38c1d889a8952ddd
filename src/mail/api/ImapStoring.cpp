#include "api/StringBuilder.h"
#include "header/MimeHeader.h"
#include "mail/api/Email.h"
#include "mail/api/Imap.h"
#include "mail/imap/MimeAsText.h"

namespace quarvel {

bool ClsImap::append(TextView method, const XString& mailbox, DataBuffer& mime, const ImapMessages::Append& how,
                     ProgressEvent* progress) {
    return run(method, progress, [&](auto& io, auto& log) {
        return m_session.checkAuthenticated(log) && ImapMessages(m_session, io, log).append(mailbox, mime, how);
    });
}

// What the mail tells of its place on another server goes along, but for its fields.
bool ClsImap::AppendMail(const XString& mailbox, ClsEmail& email, ProgressEvent* progress) {
    ImapMessages::Append how{.seen = get_AppendSeen()};
    DataBuffer mime;
    {
        LogNull quiet;
        const Ref<ClsEmail> mail = email.asSent();
        CritSecExitor lock(*mail);
        mail->getEmail2().getMimeDb(mime, "qvx-", quiet);
        const auto isSet = [&](const char* field) {
            StringBuffer value;
            return mail->getHeaderField(field, value) && value.equals("YES");
        };
        how.answered = isSet("qvx-imap-answered");
        how.draft = isSet("qvx-imap-draft");
        how.flagged = isSet("qvx-imap-flagged");
        mail->getHeaderField("qvx-imap-internaldate", how.date);
    }
    return append("AppendMail", mailbox, mime, how, progress);
}

bool ClsImap::AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* progress) {
    DataBuffer bytes = textToMime(mime);
    return append("AppendMime", mailbox, bytes, {.seen = get_AppendSeen()}, progress);
}

bool ClsImap::AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date,
                                    ProgressEvent* progress) {
    if (mailbox.getSizeUtf8() > 1024 || date.getSizeUtf8() > 256 || mailbox.getUtf8Sb().contains("Subject:") ||
        date.getUtf8Sb().contains("Subject:")) {
        MethodFrame frame(*this, "AppendMimeWithDateStr", MethodFrame::waiting);
        return frame.finish(fail(frame.log(), "The MIME string was passed in the wrong argument."));
    }
    DataBuffer bytes = textToMime(mime);
    return append("AppendMimeWithDateStr", mailbox, bytes, {.seen = get_AppendSeen(), .date = date.getUtf8Sb()},
                  progress);
}

// The server's date becomes that of the mail.
bool ClsImap::appendWithFlags(TextView method, const XString& mailbox, const XString& mime, ImapMessages::Append how,
                              ProgressEvent* progress) {
    LogNull quiet;
    MimeHeader header;
    std::string_view text = mime.view();
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    header.loadMimeHeaderText(text, nullptr, 0, StringBuffer(), quiet);
    header.getMimeFieldUtf8("Date", how.date);
    DataBuffer bytes = textToMime(mime);
    return append(method, mailbox, bytes, how, progress);
}

bool ClsImap::AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                                  bool draft, ProgressEvent* progress) {
    return appendWithFlags("AppendMimeWithFlags", mailbox, mime,
                           {.seen = seen, .flagged = flagged, .answered = answered, .draft = draft}, progress);
}

bool ClsImap::AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder& mime, bool seen, bool flagged,
                                    bool answered, bool draft, ProgressEvent* progress) {
    return appendWithFlags("AppendMimeWithFlagsSb", mailbox, mime.copy(),
                           {.seen = seen, .flagged = flagged, .answered = answered, .draft = draft}, progress);
}

}  // namespace quarvel
