// Sends one mail to a list of addresses, which may be long.

#include <algorithm>

#include "api/StringArray.h"
#include "mail/api/Email.h"
#include "mail/api/MailManCall.h"
#include "mail/mime/MimeSealing.h"

namespace quarvel {

namespace {

constexpr int mostRecipients = 100;  // of one mail

bool loadList(const XString& path, ExtPtrArraySb& out, LogBase& log) {
    log.LogDataX("distListFilePath", path);
    StringBuffer text;
    if (!text.loadFromFile(path, &log)) return false;
    text.ansiToUtf8();
    auto lines = makeRef<ClsStringArray>();
    lines->put_Unique(true);
    lines->put_Trim(true);
    lines->appendLinesFromSb(text);
    for (int i = 0; i < lines->get_Count(); ++i)
        if (!lines->sbAt(i)->isEmpty()) out.appendString(*lines->sbAt(i));
    return out.getSize() > 0 || fail(log, "The distribution list is empty.");
}

// What many mails have come to. Addresses that the server refuses are no failure, unless all are; anything else is.
class Mailing {
public:
    explicit Mailing(SmtpCall& call) : m_call(call) {}

    // True: the next one may follow.
    bool add(bool success, SmtpSend& send) {
        all.badAddresses.transferAllFrom(send.badAddresses);
        all.acceptedAddresses.transferAllFrom(send.acceptedAddresses);
        if (success) return true;
        const StringBuffer reason = m_call.session.state.snapshot().failReason;
        m_call.session.setFailReason("Success");
        if (reason.equals("NoValidRecipients")) return true;
        if (!m_failed) m_reason = reason;
        m_failed = true;
        // The server didn't want this one. Any other trouble is that of all that follow.
        return reason.equals("DataFailure") || reason.equals("SomeBadRecipients");
    }
    bool end() {
        const bool success = !m_failed && all.acceptedAddresses.getSize() > 0;
        if (!success) m_call.session.setFailReason(m_failed ? TextView(m_reason) : "NoValidRecipients");
        return success;
    }

    SmtpSend all;  // the addresses of all mails

private:
    SmtpCall& m_call;
    bool m_failed = false;
    StringBuffer m_reason;
};

}  // namespace

bool ClsMailMan::sendToDL(SmtpCall& call, ClsEmail& email, const ExtPtrArraySb& list) {
    LogBase& log = call.log();
    LogContextExitor context(log, "sendToDL");
    // The program's mail keeps its own recipients.
    const Mail mail = copyToSend(email, log);
    const bool isSealed = mail->common.sendSigned || mail->common.sendEncrypted;
    const bool isIndividual = get_SendIndividual();
    const int atOnce = isIndividual ? 1 : mostRecipients;
    const int64_t numMails = (list.getSize() + atOnce - 1) / atOnce;
    call.monitor().progressReset(int64_t(mail->estimateMimeSize()) * numMails + SmtpCall::progressOf(0, list));
    call.session.settings.allOrNone = false;

    StringBuffer reversePath;
    email.getSmtpReversePath(reversePath, log);
    Mailing mailing(call);
    for (int next = 0; next < list.getSize();) {
        for (Email2::Kind kind : {Email2::to, Email2::cc, Email2::bcc}) mail->clearRecipients(kind);
        for (const int end = std::min(next + atOnce, list.getSize()); next < end; ++next)
            mail->addRecipientsFromList(isIndividual ? Email2::to : Email2::bcc, *list.sbAt(next), log);
        if (next > atOnce && get_AutoGenMessageId()) mail->generateMessageId(log);
        const Mail sealed = isSealed ? sealToSend(*mail, email.sealing(), log) : nullptr;
        if (isSealed && !sealed) {
            call.session.setFailReason("RenderFailed");
            log.LogError("Failed to render email object to MIME");
        }
        SmtpSend send;
        send.reversePath = reversePath;
        mail->getAllRecipientAddressesA({}, send.recipients);
        const bool success = (!isSealed || sealed) && sendMail(call, sealed ? *sealed : *mail, send);
        if (mailing.add(success, send)) continue;
        log.LogError("Failed to send to email address in distribution list.");
        break;
    }
    const bool success = mailing.end();
    publish(mailing.all);
    if (success) call.monitor().consumeRemaining(log);
    return success;
}

bool ClsMailMan::sendToListFile(SmtpCall& call, ClsEmail& email, const XString& listPath) {
    ExtPtrArraySb list;
    return loadList(listPath, list, call.log()) && sendToDL(call, email, list);
}

bool ClsMailMan::SendToDistributionList(ClsEmail& email, ClsStringArray& addresses, ProgressEvent* progress) {
    SmtpCall call(*this, "SendToDistributionList", progress);
    if (!call.hasTurn()) return call.finish(false);
    SmtpSend none;
    publish(none);
    ExtPtrArraySb list;
    {
        CritSecExitor lock(addresses);
        for (int i = 0; i < addresses.get_Count(); ++i)
            if (!addresses.sbAt(i)->isEmpty()) list.appendString(*addresses.sbAt(i));
    }
    if (list.getSize() == 0) {
        call.session.setFailReason("Failed");
        return call.finish(fail(call.log(), "Distribution list is empty."));
    }
    return call.finish(sendToDL(call, *email.asSent(), list));
}

bool ClsMailMan::SendMimeToList(const XString& from, const XString& listPath, const XString& mime,
                                ProgressEvent* progress) {
    SmtpCall call(*this, "SendMimeToList", progress);
    SmtpSend none;
    ExtPtrArraySb list;
    if (!call.hasTurn()) return call.finish(false);
    publish(none);
    if (!hasOnlyVisible(from, "", call.log()) || !loadList(listPath, list, call.log())) return call.finish(false);
    const int64_t numMails = (list.getSize() + mostRecipients - 1) / mostRecipients;
    call.monitor().progressReset(int64_t(mime.getSizeUtf8()) * numMails + SmtpCall::progressOf(0, list));

    Mailing mailing(call);
    for (int next = 0; next < list.getSize();) {
        _qvEmailAddress::List addresses;
        for (const int end = std::min(next + mostRecipients, list.getSize()); next < end; ++next)
            _qvEmailAddress::parseEmailAddressList(*list.sbAt(next), addresses, 0, call.log());
        SmtpSend send;
        setSender(from, send, call.log());
        _qvEmailAddress::appendAddresses(addresses, send.recipients);
        send.mime = {reinterpret_cast<const uint8_t*>(mime.getUtf8()), mime.getSizeUtf8()};
        if (!mailing.add(call.deliver(send), send)) break;
    }
    const bool success = mailing.end();
    publish(mailing.all);
    if (success) call.monitor().consumeRemaining(call.log());
    return call.finish(success);
}

}  // namespace quarvel
