// What the SMTP session does beside sending mails.

#include "api/StringArray.h"
#include "crypto/Secrets.h"
#include "header/EmailAddress.h"
#include "io/SystemSettings.h"
#include "mail/api/MailManCall.h"
#include "net/names/DnsQuery.h"
#include "pki/api/Cert.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// The frame

SmtpCall::SmtpCall(ClsMailMan& mailMan, TextView method, ProgressEvent* progress)
    : PeerCall(mailMan, method, progress), session(mailMan.m_smtp), m_mailMan(mailMan) {
    if (!takeTurn(mailMan.m_smtpTurn)) return;
    takeSettings();
    session.setFailReason("Success");
}

// AutoFix is for good: the application sees what it should have set.
void SmtpCall::takeSettings() {
    const bool autoFix = m_mailMan.get_AutoFix();
    m_mailMan.m_smtpSettings.change([&](SmtpSettings& settings) {
        if (autoFix) settings.autoFix(log());
        settings.chooseTlsStart();
    });
    session.settings = m_mailMan.m_smtpSettings.snapshot();
    session.connectionSettings = m_mailMan.settings();
    m_wantsStartTls = session.settings.startTls;
}

bool SmtpCall::connect() {
    if (!hasTurn()) return false;
    session.settings.logHints(log());
    return session.smtpConnect(io, log());
}

bool SmtpCall::authenticate() {
    if (!hasTurn()) return false;
    // The connection that is there may be in the clear when TLS is wanted now, or somebody else's.
    const bool isThere = session.isAuthenticated() || session.isConnected();
    return isThere ? ensureSession() : session.smtpAuthenticate(io, log());
}

bool SmtpCall::ensureSession() {
    return connect() && (session.isAuthenticated() || session.smtpAuthenticate(io, log()));
}

bool SmtpCall::deliver(SmtpSend& send) {
    // Without recipients it fails at once, and needs no connection for that.
    if (send.recipients.getSize() > 0 && !ensureSession()) return false;
    if (session.sendSmtpEmail(send, io, log())) return true;
    if (!send.serverClosing) return false;
    constexpr uint32_t pauseMs = 500;
    log().LogInfo("Reconnecting to the SMTP server and retrying...");
    sleepWithAbort(pauseMs, &monitor(), log());
    if (io.checkAborted(log())) {
        session.setFailReason("Aborted");
        return fail(log(), "SMTP send aborted by application callback");
    }
    if (!ensureSession()) return false;
    session.setFailReason("Success");
    send.badAddresses.removeAllObjects();
    return session.sendSmtpEmail(send, io, log());
}

bool SmtpCall::finish(bool success) {
    if (hasTurn()) {
        session.endCall(success, log());
        // The server wanted TLS before a login: later connections have it from the start.
        if (session.settings.startTls && !m_wantsStartTls)
            m_mailMan.m_smtpSettings.change([&](auto& all) {
                if (all.host.equals(session.settings.host)) all.startTls = true;
            });
    }
    return PeerCall::finish(success);
}

// The members

bool ClsMailMan::OpenSmtpConnection(ProgressEvent* progress) {
    SmtpCall call(*this, "OpenSmtpConnection", progress);
    return call.finish(call.ensureSession() || fail(call.log(), "Failed to connect to SMTP server"));
}

bool ClsMailMan::SmtpConnect(ProgressEvent* progress) {
    SmtpCall call(*this, "SmtpConnect", progress);
    return call.finish(call.connect());
}

bool ClsMailMan::SmtpAuthenticate(ProgressEvent* progress) {
    SmtpCall call(*this, "SmtpAuthenticate", progress);
    return call.finish(call.authenticate());
}

bool ClsMailMan::SmtpNoop(ProgressEvent* progress) {
    SmtpCall call(*this, "SmtpNoop", progress);
    return call.finish((call.ensureSession() || fail(call.log(), "Failed to connect to SMTP server")) &&
                       call.session.smtpNoop(call.io, call.log()));
}

bool ClsMailMan::SmtpReset(ProgressEvent* progress) {
    SmtpCall call(*this, "SmtpReset", progress);
    return call.finish((call.ensureSession() || fail(call.log(), "Failed to connect to SMTP server")) &&
                       call.session.smtpRset(call.io, call.log()));
}

bool ClsMailMan::SmtpSendRawCommand(const XString& text, const XString& charset, bool base64, XString& out,
                                    ProgressEvent* progress) {
    SmtpCall call(*this, "SmtpSendRawCommand", progress);
    out.clear();
    SecretBytes bytes;
    text.getConvertedByName(charset, bytes);
    StringBuffer command(bytes.text());
    command.setSecure(true);
    if (command.endsWith("\r\n")) command.shorten(2);
    if (command.isEmpty()) return call.finish(fail(call.log(), "Zero-length command!"));
    // Logins go this way, too.
    StringBuffer shown(command);
    if (base64) {
        command.clear();
        command.appendBase64(shown.getString(), shown.getSize());
        shown.setString("{PasswordOrCredentials}");
    } else if (shown.beginsWithNoCase("AUTH ")) {
        shown.setString("AUTH ...");
    }
    if (!call.ensureSession()) return call.finish(fail(call.log(), "Failed to connect to SMTP server"));
    constexpr int wantsLogin = 334;  // what follows is a part of it
    if (get_LastSmtpStatus() == wantsLogin) shown.setString("{PasswordOrCredentials}");
    SmtpReply reply;
    const bool success = call.session.smtpRawCommand(command, shown, reply, call.io, call.log());
    call.log().LogDataLong("smtpStatus", reply.code);
    call.log().LogDataSb("smtpResponse", reply.text);
    out.setFromAnsi(reply.text);
    return call.finish(success);
}

bool ClsMailMan::CloseSmtpConnection(ProgressEvent* progress) {
    const TurnLine::Closing closing(m_smtpTurn, &ProgressMonitor::requestAbortWhenSilent);
    SmtpCall call(*this, "CloseSmtpConnection", progress);
    if (call.hasTurn()) {
        call.session.quit(call.io, call.log());
        call.session.closeSmtpSocket();
    }
    return call.finish(true);
}

bool ClsMailMan::IsSmtpDsnCapable(ProgressEvent* progress) {
    SmtpCall call(*this, "IsSmtpDsnCapable", progress);
    return call.finish(call.connect()) && call.session.isDsnCapable();
}

// Tries the settings on a session of their own: the one that is open stays as it is.
bool ClsMailMan::verifySmtp(TextView method, bool withLogin, ProgressEvent* progress) {
    PeerCall call(*this, method, progress);
    SmtpConnImpl trial;
    trial.settings = m_smtpSettings.snapshot();
    if (get_AutoFix()) trial.settings.autoFix(call.log());
    trial.settings.chooseTlsStart();
    trial.connectionSettings = settings();
    if (Ref<SshConnection> tunnel = m_smtp.connection().getSshTunnel())
        trial.connection().setSshTunnel(std::move(tunnel));
    const bool success =
        trial.smtpConnect(call.io, call.log()) && (!withLogin || trial.smtpAuthenticate(call.io, call.log()));
    if (!success) call.io.logSocketResults("initSmtp", call.log());
    return call.finish(success);
}
bool ClsMailMan::VerifySmtpConnection(ProgressEvent* progress) {
    return verifySmtp("VerifySmtpConnection", false, progress);
}
bool ClsMailMan::VerifySmtpLogin(ProgressEvent* progress) { return verifySmtp("VerifySmtpLogin", true, progress); }

Ref<ClsCert> ClsMailMan::getServerCert(TextView method, Socket2& connection) {
    MethodFrame frame(*this, method);
    // What a peer showed must not become what this object trusts.
    const Ref<SystemCerts> store = makeRef<SystemCerts>(getSystemCerts(), CertificateIndex());
    Ref<Certificate> shown = connection.getRemoteServerCerts(store.get(), frame.log());
    Ref<ClsCert> cert = shown ? ClsCert::createFromCert(std::move(shown), frame.log()) : nullptr;
    if (cert) cert->setSystemCerts(store);
    frame.finish(bool(cert));
    return cert;
}
Ref<ClsCert> ClsMailMan::GetSmtpSslServerCert() { return getServerCert("GetSmtpSslServerCert", m_smtp.connection()); }
Ref<ClsCert> ClsMailMan::GetPop3SslServerCert() { return getServerCert("GetPop3SslServerCert", m_pop.connection()); }

// The servers that take a domain's mail

bool ClsMailMan::lookUpMx(const XString& address, std::vector<MxRecord>& out, LogBase& log) {
    log.LogDataX("emailAddr", address);
    StringBuffer domain;
    if (!_qvEmailAddress::getEmailDomain(address, domain, log) || domain.isEmpty())
        return fail(log, "Invalid email address, cannot parse domain.");
    if (!dnsQueryMx(domain, out, log)) return false;
    std::ranges::stable_sort(out, {}, &MxRecord::preference);
    return true;
}

bool ClsMailMan::MxLookup(const XString& address, XString& out) {
    WaitingCall call(*this, "MxLookup", nullptr);
    std::vector<MxRecord> servers;
    out.clear();
    if (!lookUpMx(address, servers, call.log())) return call.finish(false);
    if (!servers.empty()) out.setFromUtf8(servers.front().exchange);
    call.log().LogDataX("hostname", out);
    return call.finish(true);
}

Ref<ClsStringArray> ClsMailMan::MxLookupAll(const XString& address) {
    WaitingCall call(*this, "MxLookupAll", nullptr);
    std::vector<MxRecord> servers;
    if (!call.finish(lookUpMx(address, servers, call.log()))) return nullptr;
    auto hosts = makeRef<ClsStringArray>();
    for (auto& server : servers) hosts->appendUtf8(server.exchange);
    return hosts;
}

}  // namespace quarvel
