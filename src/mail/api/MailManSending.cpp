// Sends mails, and shows how they would be sent.

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "mail/api/EmailBundle.h"
#include "mail/api/MailManCall.h"
#include "mail/mime/MimeSealing.h"

namespace quarvel {

namespace {

constexpr const char* privatePrefix = "QVX-";  // of fields that stay here

}  // namespace

// A mail as it goes out

// Its content can change from here on: the program may go on with its own.
ClsMailMan::Mail ClsMailMan::copyToSend(ClsEmail& email, LogBase& log) {
    LogContextExitor context(log, "createEmailForSending");
    CritSecExitor lock(email);
    log.LogInfo(get_AutoGenMessageId() ? "Auto-generating Message-ID" : "Not auto-generating Message-ID");
    if (get_AutoGenMessageId()) email.getEmail2().generateMessageId(log);
    Mail mail = email.hasReplacePatterns() ? email.cloneWithReplacements(log) : email.getEmail2().clone_v3();

    StringBuffer value;
    if (mail->getHeaderField("QVX-ReturnReceipt", value) && value.equals("YES") &&
        !mail->root().header().hasField("Disposition-Notification-To")) {
        StringBuffer from;
        mail->getFromAddress(from);
        from.prepend("<");
        from.appendChar('>');
        mail->setHeaderField("Disposition-Notification-To", from, log);
    }
    // A draft with such a field would show its blind recipients to everybody.
    for (const char* name :
         {"QVX-ReturnReceipt", "QVX-FileDistList", "QVX-Bounce-Address", "Return-Path", "Bcc", "Resent-Bcc"})
        mail->removeHeaderField(name);
    if (mail->getHeaderField("QVX-Bcc", value) && !value.isEmpty()) mail->setHeaderField("Bcc", value, log);
    mail->removeHeaderField("QVX-Bcc");

    if (mail->root().header().hasField("DKIM-Signature") || mail->root().header().hasField("DomainKey-Signature")) {
        log.LogError("Warning: DKIM/DomainKey signatures will become invalid when email is sent by calling SendEmail.");
        log.LogError("DKIM signed email MUST be sent using the SendMimeBytes or SendMime methods.");
    }
    if (mail->common.sendSigned || mail->common.sendEncrypted) mergeSysCerts(email, log);
    return mail;
}

// Signed, encrypted or both, as the mail wants it. None when that fails.
ClsMailMan::Mail ClsMailMan::sealToSend(Email2& plain, const MimeSealing& how, LogBase& log) {
    LogContextExitor context(log, "createSecureEmail");
    const bool sign = plain.common.sendSigned, encrypt = plain.common.sendEncrypted;
    log.LogDataBool("sendSigned", sign);
    log.LogDataBool("sendEncrypted", encrypt);
    log.LogInfo(sign && encrypt       ? "Creating signed and encrypted email"
                : encrypt             ? "Creating encrypted email"
                : get_OpaqueSigning() ? "Creating opaque signed email"
                                      : "Creating multipart signed email");
    const Options options = m_options.snapshot();
    const Ref<SystemCerts> store = getSystemCerts();
    MimeSealing sealing(how);
    Mail sealed;
    if (sign) {
        sealing.signing.embedChain = options.embedCertChain;
        sealing.signing.includeRoot = options.includeRootCert;
        sealing.filename.emplace(options.opaqueSigning ? options.p7mSigFilename : options.p7sSigFilename);
        sealed = options.opaqueSigning ? plain.createSignedData(sealing, *store, log)
                                       : plain.createMultipartSigned(sealing, *store, log);
        if (!sealed) return nullptr;
        if (encrypt) log.LogInfo("Email successfully signed.");
    }
    if (encrypt) {
        sealing.filename.emplace(options.p7mEncryptFilename);
        sealed = (sealed ? *sealed : plain).createPkcs7Mime(sealing, *store, log);
        if (!sealed) return nullptr;
    }
    StringBuffer receipt;
    if (plain.getHeaderField("Disposition-Notification-To", receipt))
        sealed->setHeaderField("Disposition-Notification-To", receipt, log);
    return sealed;
}

ClsMailMan::Mail ClsMailMan::prepareToSend(ClsEmail& email, LogBase& log) {
    LogContextExitor context(log, "renderToMime_pt1");
    Mail mail = copyToSend(email, log);
    if (mail->common.sendSigned || mail->common.sendEncrypted) mail = sealToSend(*mail, email.sealing(), log);
    if (!mail) log.LogError("Failed to prepare email");
    return mail;
}

bool ClsMailMan::renderToMime(ClsEmail& email, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "renderToMime");
    const Mail mail = prepareToSend(email, log);
    if (!mail) return false;
    mail->getMimeDb(out, privatePrefix, log);
    return true;
}

// A string has no bytes: they are read in the charset of the mail.
bool ClsMailMan::renderToText(ClsEmail& email, XString& out, LogBase& log) {
    DataBuffer mime;
    if (!renderToMime(email, mime, log)) return false;
    XString charset;
    email.get_Charset(charset);
    charset.trim2();
    if (mime.is7bit(0) || charset.equalsIgnoreCaseUsAscii("utf-8"))
        out.setFromUtf8(mime.text());
    else if (charset.isEmpty())
        out.setFromAnsi(mime.text());
    else
        out.setFromEncodedByName(charset, mime, &log);
    return true;
}

bool ClsMailMan::RenderToMime(ClsEmail& email, XString& out) {
    MethodFrame frame(*this, "RenderToMime");
    return frame.finish(renderToText(email, out, frame.log()));
}

bool ClsMailMan::RenderToMimeSb(ClsEmail& email, ClsStringBuilder& out) {
    MethodFrame frame(*this, "RenderToMimeSb");
    XString text;
    return frame.finish(renderToText(email, text, frame.log()) && out.append(text));
}

bool ClsMailMan::RenderToMimeBytes(ClsEmail& email, DataBuffer& out) {
    MethodFrame frame(*this, "RenderToMimeBytes");
    out.clear();
    return frame.finish(renderToMime(email, out, frame.log()));
}

bool ClsMailMan::RenderToMimeBd(ClsEmail& email, ClsBinData& out) {
    MethodFrame frame(*this, "RenderToMimeBd");
    DataBuffer mime;
    return frame.finish(renderToMime(email, mime, frame.log()) && out.append(mime));
}

// Sending

// Whom the server refused, and who gets it
void ClsMailMan::publish(SmtpSend& send) {
    m_addresses.change([&](Addresses& all) {
        all.bad.removeAllObjects();
        all.sentTo.removeAllObjects();
        all.bad.transferAllFrom(send.badAddresses);
        all.sentTo.transferAllFrom(send.acceptedAddresses);
    });
}

bool ClsMailMan::sendMail(SmtpCall& call, Email2& mail, SmtpSend& send) {
    send.write = [&](_qvOutput& out, const _qvIoParams& io, LogBase& log) {
        return mail.assembleMimeBody(out, privatePrefix, io, log);
    };
    return call.deliver(send);
}

bool ClsMailMan::sendEmailInner(SmtpCall& call, ClsEmail& email, bool isAlone) {
    LogContextExitor context(call.log(), "sendEmailInner");
    SmtpSend send;
    email.getSmtpReversePath(send.reversePath, call.log());
    email.getAllRecipientAddresses(send.recipients);
    const Mail mail = prepareToSend(email, call.log());
    if (!mail) {
        call.session.setFailReason("RenderFailed");
        return fail(call.log(), "Failed to render to mime (1)");
    }
    if (isAlone) call.monitor().progressReset(SmtpCall::progressOf(mail->estimateMimeSize(), send.recipients));
    const bool success = sendMail(call, *mail, send);
    publish(send);
    if (success && isAlone) call.monitor().consumeRemaining(call.log());
    return success;
}

bool ClsMailMan::SendEmail(ClsEmail& email, ProgressEvent* progress) {
    SmtpCall call(*this, "SendEmail", progress);
    if (!call.hasTurn()) return call.finish(false);
    const Ref<ClsEmail> mail = email.asSent();
    XString listPath;
    StringBuffer idBefore, id;
    mail->getHeaderField("Message-ID", idBefore);
    mail->get_FileDistList(listPath);
    const bool isQueued = call.log().hasOption("SendQ");
    SmtpSend none;
    if (!isQueued) publish(none);
    const bool success = isQueued             ? sendQ(call, *mail)
                         : listPath.isEmpty() ? sendEmailInner(call, *mail, true)
                                              : sendToListFile(call, *mail, listPath);
    if (mail.get() != &email && get_AutoGenMessageId() && mail->getHeaderField("Message-ID", id))
        email.renewMessageId(idBefore, id, call.log());
    return call.finish(success);
}

bool ClsMailMan::SendBundle(ClsEmailBundle& bundle, ProgressEvent* progress) {
    SmtpCall call(*this, "SendBundle", progress);
    if (!call.hasTurn()) return call.finish(false);
    SmtpSend none;
    publish(none);
    const Ref<ClsEmailBundle> mails = bundle.asSent();
    const int count = mails->get_MessageCount();
    call.log().LogDataLong("MessageCount", count);
    int64_t total = 0;
    for (int i = 0; i < count; ++i)
        if (const Ref<ClsEmail> email = mails->getEmailReference(i, call.log()))
            total += int64_t(email->estimateSendSize());
    call.monitor().progressReset(total);
    bool success = true;
    for (int i = 0; success && i < count; ++i) {
        LogContextExitor context(call.log(), "sendEmail");
        call.log().LogDataLong("emailIndexInBundle", i);
        const Ref<ClsEmail> email = mails->getEmailReference(i, call.log());
        StringBuffer idBefore;
        if (email) email->getHeaderField("Message-ID", idBefore);
        success = email && sendEmailInner(call, *email, false);
        if (get_AutoGenMessageId()) mails->showMessageId(i, idBefore, call.log());
    }
    if (success) call.monitor().consumeRemaining(call.log());
    return call.finish(success);
}

bool ClsMailMan::QuickSend(const XString& from, const XString& to, const XString& subject, const XString& body,
                           const XString& smtpServer, ProgressEvent* progress) {
    SmtpCall call(*this, "QuickSend", progress);
    if (!call.hasTurn() || !hasOnlyVisible(from, to, call.log())) return call.finish(false);
    Mail mail = Email2::createNewObject(call.log());
    mail->setHeaderField("Subject", subject, call.log());
    DataBuffer text;
    text.appendStr(body);
    mail->setBody(text, true, "text/plain", call.log());
    mail->addRecipientsFromList(Email2::to, to, call.log());
    mail->setFrom(from, call.log());
    call.session.settings.host.setString(smtpServer);
    return call.finish(sendEmailInner(call, *ClsEmail::wrapEmail2(std::move(mail)), true));
}

// Where a line ends that nothing goes on behind, or npos. A blank at the start of the next one makes it a fold.
static size_t findLineEnd(std::string_view text, size_t from) {
    for (size_t at; (at = text.find_first_of("\r\n", from)) != text.npos;) {
        from = text.find_first_not_of("\r\n", at);
        if (from == text.npos || (text[from] != ' ' && text[from] != '\t')) return at;
    }
    return text.npos;
}

// Whether no address goes on in the next line.
static bool hasWholeAddresses(std::string_view line) {
    bool isQuoted = false, isInAngle = false;
    for (size_t i = 0; i < line.size(); ++i) {
        const bool isAngle = !isQuoted && (line[i] == '<' || line[i] == '>');
        if (isQuoted && line[i] == '\\')
            ++i;
        else if (line[i] == '"')
            isQuoted = !isQuoted;
        else if (isAngle && std::exchange(isInAngle, line[i] == '<') == isInAngle)
            return false;
    }
    return !isQuoted && !isInAngle && (line.find('@') != line.npos || line.find_first_not_of(" \t,") == line.npos);
}

// Text from a form can hide more addresses behind a line end, where nobody who looked at the first line has seen them.
bool ClsMailMan::hasOnlyVisible(TextView sender, TextView recipients, LogBase& log) {
    const auto trimmed = [](std::string_view text) {
        const size_t from = std::min(text.find_first_not_of(" \t\r\n"), text.size());
        return text.substr(from, text.find_last_not_of(" \t\r\n") + 1 - from);
    };
    const std::string_view from = trimmed(sender), to = trimmed(recipients);
    bool isSafe = from.find('\0') == from.npos && to.find('\0') == to.npos && findLineEnd(from, 0) == from.npos;
    if (findLineEnd(to, 0) != to.npos)
        for (size_t at = 0; isSafe && at < to.size();) {
            const size_t end = std::min(findLineEnd(to, at), to.size());
            isSafe = hasWholeAddresses(to.substr(at, end - at));
            at = std::min(to.find_first_not_of("\r\n", end), to.size());
        }
    return isSafe || fail(log, "An address cannot have a line end or a zero byte in it.");
}

// A mail that is written already. Its addresses may have names.
bool ClsMailMan::sendMimeInner(SmtpCall& call, TextView from, TextView recipients, std::span<const uint8_t> mime) {
    if (!call.hasTurn()) return false;
    SmtpSend send;
    publish(send);
    if (!hasOnlyVisible(from, recipients, call.log())) return false;
    setSender(from, send, call.log());
    _qvEmailAddress::List list;
    _qvEmailAddress::parseEmailAddressList(recipients, list, 0, call.log());
    _qvEmailAddress::appendAddresses(list, send.recipients);
    if (send.recipients.getSize() == 0) {
        call.session.setFailReason("NoRecipients");
        return fail(call.log(), recipients.empty() ? "No email recipients" : "No valid email recipients");
    }
    send.mime = mime;
    call.monitor().progressReset(SmtpCall::progressOf(mime.size(), send.recipients));
    const bool success = call.deliver(send);
    publish(send);
    if (success) call.monitor().consumeRemaining(call.log());
    return success;
}

void ClsMailMan::setSender(TextView text, SmtpSend& send, LogBase& log) {
    _qvEmailAddress from;
    const bool isAddress = from.loadSingleEmailAddr(text, 0, log) && !from.address.isEmpty();
    send.reversePath.setString(isAddress ? TextView(from.address) : text);
}

static std::span<const uint8_t> bytesOf(TextView text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

bool ClsMailMan::SendMime(const XString& from, const XString& recipients, const XString& mime,
                          ProgressEvent* progress) {
    SmtpCall call(*this, "SendMime", progress);
    return call.finish(sendMimeInner(call, from, recipients, bytesOf(mime)));
}

bool ClsMailMan::SendMimeBytes(const XString& from, const XString& recipients, const DataBuffer& mime,
                               ProgressEvent* progress) {
    SmtpCall call(*this, "SendMimeBytes", progress);
    return call.finish(isQueued(from, recipients, mime.text()) ? spoolqSend(call, mime.text())
                                                               : sendMimeInner(call, from, recipients, mime.bytes()));
}

bool ClsMailMan::SendMimeBd(const XString& from, const XString& recipients, ClsBinData& data, ProgressEvent* progress) {
    SmtpCall call(*this, "SendMimeBd", progress);
    const DataBuffer mime = data.copy();
    return call.finish(isQueued(from, recipients, mime.text()) ? spoolqSend(call, mime.text())
                                                               : sendMimeInner(call, from, recipients, mime.bytes()));
}

bool ClsMailMan::VerifyRecips(ClsEmail& email, ClsStringArray& badAddresses, ProgressEvent* progress) {
    SmtpCall call(*this, "VerifyRecipients", progress);
    badAddresses.Clear();
    SmtpSend send;
    send.verifyOnly = true;
    const Ref<ClsEmail> mail = email.asSent();
    mail->getSmtpReversePath(send.reversePath, call.log());
    mail->getAllRecipientAddresses(send.recipients);
    const bool success = call.deliver(send);
    for (auto& address : send.badAddresses) badAddresses.appendUtf8(*address);
    publish(send);
    return call.finish(success);
}

// What came of it

void ClsMailMan::ClearBadEmailAddresses() {
    m_addresses.change([](Addresses& all) { all.bad.removeAllObjects(); });
}

Ref<ClsStringArray> ClsMailMan::copyOf(ExtPtrArraySb Addresses::*list) const {
    auto copy = makeRef<ClsStringArray>();
    copy->put_Unique(true);
    m_addresses.read([&](auto& all) {
        for (auto& address : all.*list) copy->appendUtf8(*address);
    });
    return copy;
}
Ref<ClsStringArray> ClsMailMan::GetBadEmailAddrs() { return copyOf(&Addresses::bad); }
Ref<ClsStringArray> ClsMailMan::GetSentToEmailAddrs() { return copyOf(&Addresses::sentTo); }

}  // namespace quarvel
