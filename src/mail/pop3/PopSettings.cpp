#include "mail/pop3/PopSettings.h"

namespace quarvel {

void PopSettings::autoFix(LogBase& log) {
    const auto say = [&](const char* reason) {
        log.LogInfo(reason);
        log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
    };
    if (port == 993) say("AutoFix: Port 993 is for IMAP using implicit SSL/TLS.  Using POP3 port 995.");
    if (port == 143) say("AutoFix: Port 143 is the standard IMAP port.  Using standard POP3 port 110.");
    if (port == 25) say("AutoFix: Port 25 is the standard SMTP port.  Using standard POP3 port 110.");
    if (port == 993) port = 995;
    if (port == 143 || port == 25) port = 110;

    if (port == 995 && !ssl) {
        say("AutoFix: Port 995 is the standard implicit SSL/TLS POP3 port.");
        ssl = true;
    } else if (port == 110 && ssl) {
        say("AutoFix: Port 110 is for unencrypted POP3 or explicit SSL/TLS.");
        ssl = false;
        stls = true;  // since TLS was asked for
    }
    if (!stls || !ssl) return;
    log.LogInfo("AutoFix: Application is requesting both implicit and explicit SSL/TLS.  Must choose one...");
    log.LogInfo("(The Pop3Stls property is for explicit SSL/TLS.  The PopSsl property is for implicit SSL/TLS.)");
    if (port == 995) {
        say("AutoFix: Port 995 is for POP3 implicit SSL/TLS.  Turning off Pop3Stls.");
        stls = false;
    } else {
        say("AutoFix: Choosing Pop3Stls for this non-standard POP3 port.");
        ssl = false;
    }
}

}  // namespace quarvel
