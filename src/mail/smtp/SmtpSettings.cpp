#include "mail/smtp/SmtpSettings.h"

#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

namespace {

bool isOneOf(const StringBuffer& host, ServiceHost service) {
    StringBuffer text;
    ExtPtrArraySb fragments;
    serviceHost(service, text);
    text.splitAndTrim(fragments, ',', false, false);
    for (auto& fragment : fragments)
        if (!fragment->isEmpty() && host.containsNoCase(*fragment)) return true;
    return false;
}

}  // namespace

void SmtpSettings::autoFix(LogBase& log) {
    auto say = [&](const char* reason) {
        log.LogInfo(reason);
        log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
    };
    if (port == 110) say("AutoFix: Port 110 is for POP3.  Using port 25 for SMTP.");
    if (port == 143) say("AutoFix: Port 143 is for IMAP.  Using port 25 for SMTP.");
    if (port == 110 || port == 143) port = 25;

    if (port == 465) {
        if (!ssl || startTls) say("AutoFix: SMTP port 465 is typically for implicit SSL/TLS.");
        ssl = true;
        startTls = false;
    } else if (port == 25) {
        if (ssl) {
            say("AutoFix: SMTP port 25 is typically for unencrypted or explicit SSL/TLS.");
            startTls = true;  // since TLS was asked for
        }
        ssl = false;
        if (!startTls && isOneOf(host, ServiceHost::startTlsOn25)) startTls = true;
    } else if (port == 587 && isOneOf(host, ServiceHost::startTlsOn587)) {
        if (ssl || !startTls) say("AutoFix: SMTP port 587 requires explicit SSL/TLS for this mail server.");
        ssl = false;
        startTls = true;
    }
}

void SmtpSettings::chooseTlsStart() {
    if (!ssl || !startTls) return;
    (port == 465 ? startTls : ssl) = false;
}

void SmtpSettings::logHints(LogBase& log) const {
    LogContextExitor context(log, "smtpParams");
    log.LogDataSb("SmtpHost", host);
    log.LogDataLong("SmtpPort", port);
    if (port == 443)
        log.LogError(
            "Warning: Port 443 is the HTTPS port.  MailMan expects to be talking to an SMTP server using the SMTP "
            "protocol, not an HTTP server using the HTTP protocol.");
    log.LogDataX("SmtpUsername", username);
    log.LogDataBool("SmtpSsl", ssl);
    log.LogDataBool("StartTLS", startTls);
    if (port == 587 && ssl)
        log.LogInfo(
            "Port 587 is the customary explicit SSL/TLS SMTP port.  For explicit SSL/TLS, set SmtpSsl equal to "
            "0/false, and set StartTLS equal to 1/true");
    StringBuffer oldHost, newHost;
    serviceHost(ServiceHost::oldSubmissionHost, oldHost);
    serviceHost(ServiceHost::newSubmissionHost, newHost);
    if (!host.equalsNoCase(oldHost)) return;
    newHost.prepend("Perhaps this server has another name now: ");
    log.LogInfo(newHost);
}

}  // namespace quarvel
