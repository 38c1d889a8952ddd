#include "core/LogBase.h"
#include "io/DateParser.h"
#include "mail/email/Email2.h"
#include "mail/email/EmailRepairs.h"
#include "pki/cms/Cades.h"

namespace quarvel {

namespace {

void logSecurity(const UnwrapInfo& info, LogBase& log) {
    const bool isSigned = info.numSignedLayers > 0, isEncrypted = info.numEncryptedLayers > 0;
    if (isSigned || isEncrypted)
        log.LogInfo(isSigned && isEncrypted ? "A signed and encrypted email was received"
                    : isSigned              ? "A digitally signed email was received"
                                            : "An encrypted email was received");
    info.logOutcome(log);
}

// Fields that tell this program what to do: which file has the recipients, which message to delete.
void removePrivateFields(MimeMessage2& root) {
    for (const char* prefix : {"QVX-", "QVZ-"}) root.removeFieldsWithPrefix(prefix);
    root.removeHeaderField("X-UIDL", true);
}

}  // namespace

class Email2::Reader {
public:
    // Which repairs of the whole a mail gets depends on where it comes from. Those of single parts it always gets.
    struct Repairs {
        bool arranges = false, joinsRelated = false, stripsFolders = false;
    };

    static Part parse(TextView mime, bool isText, const Reading& how, LogBase& log) {
        Part root = MimeMessage2::createNewObject();
        root->setMailMode();
        return root->loadMimeComplete(mime, isText, how.headerIsUtf8, log) ? std::move(root) : nullptr;
    }

    static Mail read(Part root, const Repairs& repairs, const Reading& how, LogBase& log) {
        if (!root) return nullptr;
        LogContextExitor context(log, "createFromMimeObject");
        Mail mail(new Email2);
        mail->m_root = std::move(root);
        Reader reader(*mail, log);
        if (repairs.stripsFolders) mail->root().stripPathsFromNames(log);
        if (how.keys) reader.unwrapSecurity(*how.keys);
        if (how.isForeign) removePrivateFields(mail->root());
        if (repairs.arranges) arrangeMail(mail->root(), log);
        reader.findTextOfFileAlone();
        reader.readSenderAndRecipients();
        if (repairs.joinsRelated) joinRelated(mail->root());
        mendParts(*mail, log);
        if (mail->common.security.numSignedLayers > 0) mail->common.signedContent = mail->sumOfContent();
        return mail;
    }

private:
    Reader(Email2& mail, LogBase& log) : m_mail(mail), m_log(log) {}

    // Layers around the whole mail count. Deeper ones are opened, and tell nothing: anybody can put a mail that
    // somebody signed beside a text of his own.
    void unwrapSecurity(SystemCerts& keys) {
        LogContextExitor context(m_log, "unwrapSecurity");
        UnwrapInfo& info = m_mail.common.security;
        m_mail.root().unwrapSecurity(info, _clsCades(), keys, m_log);
        info.deeper.clear();
        if (info.unwrapAttempted) logSecurity(info, m_log);
    }

    void findTextOfFileAlone() {
        const MimeMessage2& root = m_mail.root();
        if (!isAttachmentAlone(root) || root.getFilename().isEmpty() ||
            !root.header().hasFieldWithValue("X-MS-Has-Attach", "yes"))
            return;
        m_log.LogInfo("This email has no body and is simply an attachment...");
        giveEmptyText(m_mail.root(), m_log);
    }

    // Of a mail that this program has stored: as XML, with angle brackets
    void readBounceAddress() {
        constexpr char field[] = "QVX-Bounce-Address";
        StringBuffer bounce;
        if (!m_mail.getHeaderField(field, bounce)) return;
        if (bounce.beginsWith("<")) {
            for (char bracket : {'<', '>'}) bounce.removeCharOccurrences(bracket);
            m_mail.root().setHeaderField(field, bounce, m_log);
        }
        if (bounce.equals(m_mail.m_from.address)) m_mail.m_bounceOfFrom = bounce;
    }

    void readSenderAndRecipients() {
        const MimeMessage2& root = m_mail.root();
        StringBuffer from, date;
        root.header().getMimeFieldUtf8("From", from);
        if (!from.isEmpty() && m_mail.m_from.loadSingleEmailAddr(from, 0, m_log))
            m_mail.m_from.displayName.qbDecodeToUtf8();
        readBounceAddress();
        constexpr const char* names[] = {"To", "Cc", "Bcc"};
        for (Kind kind : {to, cc, bcc}) root.getHeaderAddresses(names[kind - 1], m_mail.m_recipients[kind - 1], m_log);
        root.header().getMimeFieldUtf8("Date", date);
        if (date.isEmpty()) root.header().getMimeFieldUtf8("Delivery-Date", date);
        m_mail.m_date.getCurrentGmt();
        if (!date.isEmpty()) _qvDateParser::parseRfc822Date(date, m_mail.m_date, m_log);
    }

    Email2& m_mail;
    LogBase& m_log;
};

Email2::Mail Email2::createFromMimeDb(const DataBuffer& mime, const Reading& how, LogBase& log) {
    LogContextExitor context(log, "createFromMimeDb");
    return Reader::read(Reader::parse(mime.text(), false, how, log), {.arranges = true, .joinsRelated = true}, how,
                        log);
}

Email2::Mail Email2::createFromMimeText(TextView mime, const Reading& how, LogBase& log) {
    LogContextExitor context(log, "createFromMimeText");
    return Reader::read(Reader::parse(mime, true, how, log), {.arranges = true}, how, log);
}

Email2::Mail Email2::createFromPop3(const DataBuffer& mime, SystemCerts* keys, LogBase& log) {
    LogContextExitor context(log, "createFromPop3");
    const Reading how{.keys = keys, .isForeign = true};
    return Reader::read(Reader::parse(mime.text(), false, how, log), {.stripsFolders = true}, how, log);
}

Email2::Mail Email2::createFromMimeObject(Part mime, const Reading& how, LogBase& log) {
    if (mime) mime->setMailMode();
    return Reader::read(std::move(mime), {}, how, log);
}

// They come from anybody, also in a mail of one's own.
Email2::Mail Email2::readInner(const MimeMessage2* message, SystemCerts* keys, LogBase& log) {
    return message ? createFromMimeDb(message->getBodyDb(), {.keys = keys, .isForeign = true}, log) : nullptr;
}

Email2::Mail Email2::getAttachedMessage(int index, SystemCerts* keys, LogBase& log) {
    LogContextExitor context(log, "getAttachedMessage");
    return readInner(findAttachedMessage(root(), index), keys, log);
}

Email2::Mail Email2::getDigestMessage(int index, SystemCerts* keys, LogBase& log) {
    MimeMessage2* digest = findEnclosure(root(), Enclosure::digest);
    return digest ? readInner(findDigestMessage(*digest, index), keys, log) : nullptr;
}

}  // namespace quarvel
