// Answers to a mail, with what it said in front of its texts.

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "mail/email/Email2.h"
#include "mail/email/EmailRepairs.h"

namespace quarvel {

namespace {

constexpr std::string_view foldedLine = "\r\n ";

// Who wrote what to whom, as lines of plain text or of HTML
class QuotedHeader {
public:
    explicit QuotedHeader(bool asHtml) : m_asHtml(asHtml) {
        m_text.append(asHtml ? "<p>-----Original Message-----<br>" : "-----Original Message-----\r\n");
    }

    void line(TextView name, const StringBuffer& value) { addLine(name, value, m_asHtml ? "<br>" : "\r\n"); }
    const StringBuffer& end(const StringBuffer& subject) {
        addLine("Subject: ", subject, m_asHtml ? "<p>" : "\r\n\r\n");
        return m_text;
    }

private:
    void addLine(TextView name, const StringBuffer& value, TextView end) {
        StringBuffer text(value);
        if (m_asHtml) text.encodeXmlSpecial4();
        text.replaceAllOccurrences(foldedLine, m_asHtml ? "<br>" : " ");
        m_text.append3(name, text, end);
    }

    const bool m_asHtml;
    StringBuffer m_text;
};

bool isHtml(const MimeMessage2& part) {
    constexpr size_t window = 2000;
    std::string_view start = part.getBodyDb().text().substr(0, window);
    return part.getContentType().equals("text/html") || findIgnoringCase(start, "<html") != start.npos ||
           findIgnoringCase(start, "<body") != start.npos;
}

void prepend(const StringBuffer& text, MimeMessage2& part) {
    StringBuffer body(text);
    body.append(part.getBodyDb().text());
    part.getBodyDb().takeSb(body);
}

}  // namespace

void Email2::quoteHeader(const StringBuffer& subject, LogBase& log) {
    MimeMessage2* enclosure = findEnclosure(root(), Enclosure::alternative);
    MimeMessage2* html = findAlternative(enclosure ? *enclosure : root(), "text/html");
    MimeMessage2* plain = isEnclosure(root(), Enclosure::alternative) ? findAlternative(root(), "text/plain") : nullptr;
    plain = findBodyPart(plain ? *plain : root());
    // Telephones put pictures in front of the text.
    if (!plain || !plain->isText()) plain = findAlternative(root(), "text/plain");
    if (plain && isHtml(*plain)) {
        if (!html) html = plain;
        plain = nullptr;
    }
    // Readers show both where they are no alternatives: a footer, or a page that came as a file.
    const MimeMessage2* mixed = html ? html->getParent() : nullptr;
    if (mixed && isEnclosure(*mixed, Enclosure::related)) mixed = mixed->getParent();
    if (plain && mixed && plain->getParent() == mixed && isEnclosure(*mixed, Enclosure::mixed)) html = nullptr;

    StringBuffer from, date, recipientsOf[2];
    getFromFull(from, log);
    getHeaderField("Date", date);
    for (Kind kind : {to, cc})
        _qvEmailAddress::emitAsMimeField(recipients(kind), recipientsOf[kind - 1], {.encodeNames = false}, log);
    auto quoteIn = [&](MimeMessage2& part, bool asHtml) {
        QuotedHeader header(asHtml);
        header.line("From: ", from);
        header.line("Sent: ", date);
        if (!recipientsOf[0].isEmpty()) header.line("To: ", recipientsOf[0]);
        if (!recipientsOf[1].isEmpty()) header.line("CC: ", recipientsOf[1]);
        const StringBuffer& text = header.end(subject);
        chooseCharsetIfNecessary(text, log);
        prepend(text, part);
    };
    if (plain) {
        log.LogInfo("Prepending to plain-text body");
        quoteIn(*plain, false);
    }
    if (html) {
        log.LogInfo("Prepending to HTML body");
        quoteIn(*html, true);
    }
}

// What a reader puts it under (RFC 5322, 3.6.4)
void Email2::referToOriginal(LogBase& log) {
    StringBuffer id, references;
    getHeaderField("Message-ID", id);
    if (!getHeaderField("References", references)) getHeaderField("In-Reply-To", references);
    removeHeaderField("In-Reply-To");
    id.trim();
    references.trim();
    if (id.isEmpty()) return;
    setHeaderField("In-Reply-To", id, log);
    if (!references.isEmpty()) references.appendChar(' ');
    references.append(id);
    setHeaderField("References", references, log);
}

void Email2::becomeAnswer(bool toSender, LogBase& log) {
    // What others wrote about the way that the mail took, what they want from who gets it, and what programs keep in it
    for (const char* field : {"Authentication-Results", "Auto-Submitted", "Delivered-To", "Disposition-Notification-To",
                              "Disposition-Notification-Options", "DomainKey-Signature", "Errors-To",
                              "Mail-Followup-To", "Precedence", "Received", "Return-Receipt-To", "Sender"})
        removeHeaderField(field);
    for (const char* prefix : {"arc-", "dkim-", "list-", "resent-", "qvx-", "qvz-", "x-"})
        root().removeFieldsWithPrefix(prefix);
    if (toSender) referToOriginal(log);
    if (!findAlternative(root(), "text/plain") && !findAlternative(root(), "text/html")) {
        log.LogInfo("This email has no plain-text or HTML body...");
        DataBuffer empty;
        // Readers would show the file alone if it were an alternative to the text.
        if (isEnclosure(root(), Enclosure::mixed))
            addAlternativeBody(empty, true, "text/plain", log);
        else
            giveEmptyText(root(), log);
    }
    StringBuffer subject, answer(toSender ? "RE: " : "FW: ");
    root().getHeaderField("Subject", subject, log);
    answer.appendSb(subject);
    setHeaderField("Subject", answer, log);
    quoteHeader(subject, log);

    StringBuffer name, address;
    getFromName(name, log);
    getFromAddress(address);
    for (Kind kind : {to, cc, bcc}) clearRecipients(kind);
    if (toSender) addRecipient(to, name, address, log);
    for (const char* field : {"Status", "Return-Path", "From", "Reply-To"}) removeHeaderField(field);
    setHeaderField("MIME-Version", "1.0", log);
    setDateNow(log);
    generateMessageId(log);
    setHeaderField("X-Priority", "3 (Normal)", log);
    // Nobody signed what it says now, and no server has it.
    common.security = {};
    common.pop3Number = -1;
}

void Email2::convertToReply(LogBase& log) {
    LogContextExitor context(log, "convertToReply");
    becomeAnswer(true, log);
}

void Email2::convertToForward(LogBase& log) {
    LogContextExitor context(log, "convertToForward");
    becomeAnswer(false, log);
}

}  // namespace quarvel
