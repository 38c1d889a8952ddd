// Leaves mails to a service that sends them later, and sends them for it.

#include "mail/api/Email.h"
#include "mail/api/MailManCall.h"
#include "mail/smtp/QueueFile.h"

namespace quarvel {

bool ClsMailMan::sendQ(SmtpCall& call, ClsEmail& email) {
    LogBase& log = call.log();
    LogContextExitor context(log, "sendQ");
    QueueFile file;
    ExtPtrArraySb recipients;
    email.getAllRecipientAddresses(recipients);
    const Mail mail = prepareToSend(email, log);
    if (!mail) return fail(log, "Failed to prepare email for SendQ");
    for (auto& address : recipients) file.recipients.append2(file.recipients.isEmpty() ? "" : ",", *address);
    if (file.recipients.isEmpty()) return fail(log, "The email has no TO, CC, or BCC recipients.");
    mail->getFromAddress(file.from);
    XString bounceAddress;
    email.get_BounceAddress(bounceAddress);
    file.bounceAddress.setString(bounceAddress.isEmpty() ? TextView(file.from) : TextView(bounceAddress));
    log.LogDataSb("smtp_from", file.from);
    log.LogDataSb("smtp_recipients", file.recipients);
    call.session.settings.logHints(log);
    file.smtp = call.session.settings;
    file.connection = call.session.connectionSettings;
    file.sendIndividual = get_SendIndividual();
    file.autoGenMessageId = get_AutoGenMessageId();
    DataBuffer mime;
    mail->getMimeDb(mime, "QVX-", log);
    return file.save(mime.text(), log);
}

bool ClsMailMan::isQueued(TextView from, TextView recipients, TextView mime) {
    return from.empty() && recipients.empty() && QueueFile::isOne(mime);
}

// The settings in the file become the object's.
bool ClsMailMan::spoolqSend(SmtpCall& call, TextView text) {
    LogBase& log = call.log();
    log.LogInfo("Found SPOOLQ headers...");
    LogContextExitor context(log, "spoolq_send");
    if (!call.hasTurn()) return false;
    QueueFile file;
    file.smtp = m_smtpSettings.snapshot();
    file.connection = m_settings.snapshot();
    TextView mime;
    if (!file.load(text, mime, log)) return false;
    m_smtpSettings.change([&](SmtpSettings& settings) {
        settings = file.smtp;
        settings.own = {settings.ssl, settings.startTls};
    });
    m_settings.change([&](ConnectionSettings& settings) {
        settings.socks = file.connection.socks;
        settings.httpProxy = file.connection.httpProxy;
        settings.clientIpAddress = file.connection.clientIpAddress;
    });
    call.takeSettings();
    return sendMimeInner(call, file.bounceAddress, file.recipients,
                         {reinterpret_cast<const uint8_t*>(mime.data()), mime.size()});
}

}  // namespace quarvel
