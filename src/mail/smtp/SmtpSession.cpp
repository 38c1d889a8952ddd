// The connection, the greeting and what goes with it. SmtpLogins.cpp logs in, SmtpTransaction.cpp sends mails.

#include "mail/smtp/SmtpSession.h"

#include "core/Ascii.h"
#include "crypto/Secrets.h"
#include "net/names/LocalHost.h"
#include "net/names/ServiceHosts.h"
#include "net/transport/TlsDemands.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

namespace {

constexpr uint32_t longestIdleMs = 60000;
constexpr size_t longestReply = 1 << 20;

bool hasCode(std::string_view line) {
    return line.size() >= 3 && isDigit(uint8_t(line[0])) && isDigit(uint8_t(line[1])) && isDigit(uint8_t(line[2]));
}

// What helps with refusals that many people meet
void logProviderHints(int code, const StringBuffer& lastLine, LogBase& log) {
    if (code == 554 && lastLine.contains("SendAsDeniedException.Mapi")) {
        LogContextExitor context(log, "office365_hints");
        log.LogError("Your Office365 account may need to be setup to \"Send email on behalf of another user\"");
        log.LogError(
            "This error occurs if the email address used for authentication is different than the FROM email address.");
        log.LogError(
            "The solution is to update your Office365 account settings to allow for sending on behalf of the FROM "
            "email address.");
    }
    StringBuffer badCredentials;
    if (code == 535) serviceHost(ServiceHost::webMailBadCredentials, badCredentials);
    if (!badCredentials.isEmpty() && lastLine.contains(badCredentials)) {
        LogContextExitor context(log, "gmail_hints");
        log.LogError(
            "To send email via GMail using login/password authentication, your GMail account must be configured to");
        log.LogError("allow for \"less secure apps\", or have an app password.");
        log.LogError("Otherwise you need to use OAuth2 authentication.");
    }
}

}  // namespace

SmtpConnImpl::SmtpConnImpl(Ref<Socket2> connection) : m_connection(std::move(connection)), m_talk(m_connection, this) {}

SmtpConnImpl::~SmtpConnImpl() {
    LogNull quiet;
    quit(SocketParams(), quiet);
}

bool SmtpConnImpl::isConnected() const {
    LogNull quiet;
    return m_connection->isConnected(quiet);
}

void SmtpConnImpl::setFailReason(TextView reason) {
    state.change([&](State& state) { state.failReason.setString(reason); });
}

bool SmtpConnImpl::endCall(bool success, LogBase& log) {
    state.change([&](State& state) {
        if (success)
            state.failReason.setString("Success");
        else if (state.failReason.equals("Success"))
            state.failReason.setString("Failed");
        if (state.lastStatus == 0) return;
        log.updateLastJsonData("smtp.lastResponse", state.lastStatusMsg);
        log.updateLastJsonInt("smtp.lastStatus", state.lastStatus);
    });
    return success;
}

// Commands and replies

void SmtpConnImpl::said(TextView line, const SocketParams& io, LogBase& log) {
    StringBuffer shown(line);
    if (!shown.beginsWith("{")) shown.append("<CRLF>");  // else it stands for something else
    sessionLog.append(shown);
    sessionLog.append("\n");
    log.LogDataSb("SmtpCmdSent", shown);
    if (io.monitor()) io.monitor()->progressInfo("SmtpCmdSent", shown.getString());
}

void SmtpConnImpl::heard(TextView line, const SocketParams& io, LogBase& log) {
    m_lastHeard = ProgressMonitor::clock();
    StringBuffer shown(line);
    shown.appendCrlf();
    sessionLog.append(shown);
    shown.trim();
    log.LogDataSb("SmtpCmdResp", shown);
    if (io.monitor()) io.monitor()->progressInfo("SmtpCmdResp", shown.getString());
    if (!shown.contains("501 Syntax error - line too long")) return;
    log.LogInfo("Try sending this email using the quoted-printable or base64 transfer encoding.");
    log.LogInfo("Do this by:  emailObject.AddHeaderField(\"Content-Transfer-Encoding\", \"quoted-printable\")");
}

// The talk has closed the connection, unless it only refused to send what no command may have in it.
bool SmtpConnImpl::failLost(const SocketParams& io, LogBase& log) {
    if (isConnected()) return false;
    setFailReason(io.found.aborted ? "Aborted" : io.found.timedOut ? "Timeout" : "ConnectionLost");
    if (io.found.aborted) log.LogError("Aborted by application callback.");
    if (io.found.timedOut) log.LogDataLong("idleTimeoutMs", settings.idleTimeoutMs);
    m_session = {};
    return false;
}

bool SmtpConnImpl::send(std::span<const LineTalk::Command> commands, const SocketParams& io, LogBase& log) {
    return m_talk.send(commands, io, log) || failLost(io, log);
}

bool SmtpConnImpl::receive(SmtpReply& reply, const SocketParams& io, LogBase& log) {
    reply = {};
    StringBuffer line;
    do {
        if (!m_talk.receiveLine(line, io, log)) return failLost(io, log);
        if (!hasCode(line.view()) || (line.getSize() > 3 && line.charAt(3) != ' ' && line.charAt(3) != '-')) {
            log.LogDataSb("responseLine", line);
            m_talk.end("Unrecognized response from SMTP server", io, log);
            return failLost(io, log);
        }
        reply.text.append2(line, "\r\n");
        if (reply.text.getSize() > longestReply) {
            m_talk.end("The server sends too long a reply.", io, log);
            return failLost(io, log);
        }
    } while (line.charAt(3) == '-');

    line.trim();
    reply.code = line.intValue();
    if (log.isVerbose()) log.LogDataLong("smtpStatusCode", reply.code);
    logProviderHints(reply.code, line, log);
    state.change([&](State& state) {
        state.lastStatus = reply.code;
        state.lastStatusMsg = std::move(line);
    });
    return true;
}

bool SmtpConnImpl::ask(TextView line, TextView shown, SmtpReply& reply, const SocketParams& io, LogBase& log) {
    const LineTalk::Command command{line, shown};
    reply = {};
    return send({&command, 1}, io, log) && receive(reply, io, log);
}

// Connecting

bool SmtpConnImpl::ensureSession(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "ensureSmtpSession");
    return smtpConnect(io, log) && (m_session.isAuthenticated || smtpAuthenticate(io, log));
}

bool SmtpConnImpl::Credentials::equals(const SmtpSettings& settings) const {
    return username.equalsX(settings.username) && loginDomain.equalsX(settings.loginDomain) &&
           password.equals(settings.password) && accessToken.equals(settings.accessToken);
}

// Who has no secret and didn't ask for TLS is better off with any certificate than in the clear: a machine's own mail
// server often made it itself.
bool SmtpConnImpl::takesAnyCert() const {
    return !settings.ssl && !settings.startTls && settings.username.isEmpty() && !settings.authMethod.equals("NTLM");
}

// A connection from a time when less was asked of the server gets no password of today.
bool SmtpConnImpl::isTlsFit() const {
    const ConnectionSettings::Tls& tls = connectionSettings.tls;
    if (!m_connection->isTls()) return !settings.ssl && !settings.startTls;
    return m_session.tlsDemands == tlsDemands(tls) &&
           (!tls.requireCertVerify || m_connection->isServerCertVerified() || takesAnyCert());
}

// When a connection is there, and what becomes of it:
//
//     the server has closed it, or has said something unasked    a new one
//     another host or port is wanted                             a new one
//     somebody else has logged in, or tried                      a new one
//     it is in the clear, and TLS is wanted                      a new one
//     its server has proven less than is wanted                  a new one
//     it was silent for a minute                                 a new one
//     none of that                                               it is used, after a RSET if that is wanted
bool SmtpConnImpl::isConnectionFit(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "connectionIsReady");
    if (!isConnected()) {
        log.LogInfo("No connection, need new SMTP connection.");
        return false;
    }
    if (!m_session.host.equalsNoCase(settings.host) || m_session.port != settings.port ||
        (m_session.credentials && !m_session.credentials->equals(settings)) || !isTlsFit()) {
        log.LogInfo("Need new SMTP connection");
        return false;
    }
    if (ProgressMonitor::clock() - m_lastHeard >= longestIdleMs) {
        log.LogInfo("Reconnecting because the connection has been idle for too long.");
        return false;
    }
    SocketParams look(io.monitor());
    look.logTimeouts = false;
    LogNull quiet;
    if (m_talk.awaitLine(pollOnce, look, quiet) || !look.hasOnlyTimedOut()) {
        SmtpReply farewell;
        if (isConnected()) (void)receive(farewell, look, log);
        log.LogInfo("The server has ended the session, need new SMTP connection.");
        return false;
    }
    if (settings.autoRset && !smtpRset(io, log)) return false;
    log.LogInfo("Using existing/open SMTP connection to send email.");
    return true;
}

bool SmtpConnImpl::smtpConnect(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "smtpConnect");
    io.initFlags();
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    settings.host.trim();
    if (settings.host.isEmpty()) {
        setFailReason("NoSmtpHostname");
        return fail(log, "Application did not provide an SMTP hostname.");
    }
    log.LogDataSb("smtpHostname", settings.host);
    log.LogDataLong("smtpPort", settings.port);
    if (isConnectionFit(io, log)) {
        m_connection->logConnectionType(log);
        return true;
    }
    closeSmtpSocket();
    sessionLog.clear();
    state.change([](State& state) {
        state.lastStatus = 0;
        state.lastStatusMsg.clear();
        state.failReason.setString("Success");  // what was found of the old one
    });
    if (!openConnection(io, log)) return false;
    if (startSession(io, log)) return true;
    if (m_session.wasGreeted || io.found.aborted) return false;
    log.LogError("Failed to get initial SMTP response..");
    log.LogInfo("Will re-try one time...");
    if (!openConnection(io, log)) return false;
    if (startSession(io, log)) return true;
    if (!m_session.wasGreeted) log.LogError("Failed to get initial SMTP response again.");
    return false;
}

bool SmtpConnImpl::openConnection(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "smtpSocketConnect");
    closeSmtpSocket();
    if (!m_connection->socket2Connect(settings.host, settings.port, settings.ssl, connectionSettings,
                                      settings.idleTimeoutMs, io, log)) {
        setFailReason(io.found.aborted ? "Aborted" : "ConnectFailed");
        return fail(log, "Failed to connect to SMTP server..");
    }
    m_connection->setTcpNoDelay(true, log);
    m_connection->setKeepAlive(true);
    if (log.isVerbose()) m_connection->logSocketOptions(log);
    return true;
}

// A session that cannot be started leaves no connection: a login would go over it in the clear.
bool SmtpConnImpl::startSession(const SocketParams& io, LogBase& log) {
    m_session = {};
    m_session.host.setString(settings.host);
    m_session.port = settings.port;
    m_session.tlsDemands = tlsDemands(connectionSettings.tls);
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    if (greet(io, log) && hello(io, log) && secure(io, log)) return true;
    const bool wasGreeted = m_session.wasGreeted;
    closeSmtpSocket();
    m_session.wasGreeted = wasGreeted;
    return false;
}

bool SmtpConnImpl::greet(const SocketParams& io, LogBase& log) {
    SmtpReply greeting;
    if (!receive(greeting, io, log)) return false;
    m_session.wasGreeted = greeting.isPositive();
    if (m_session.wasGreeted) return true;
    setFailReason("GreetingError");
    return fail(log, "Failed SMTP greeting response code.");
}

// EHLO, and HELO for servers that don't know it.
bool SmtpConnImpl::hello(const SocketParams& io, LogBase& log) {
    for (;;) {
        LogContextExitor context(log, m_session.usesHelo ? "heloCommand" : "ehloCommand");
        StringBuffer line(m_session.usesHelo ? "HELO " : "EHLO ");
        if (settings.heloHostname.isEmpty()) {
            StringBuffer name;
            getLocalHostname(name, log);
            name.removeHighBytes();
            name.removeCharOccurrences('_');
            line.append(name.isEmpty() ? TextView("localhost") : TextView(name));
        } else {
            line.append(settings.heloHostname);
        }
        SmtpReply reply;
        if (!ask(line, reply, io, log)) return fail(log, "Failed to send EHLO");
        if (reply.isPositive()) {
            readCapabilities(reply);
            return true;
        }
        log.LogError("Non-success EHLO response.");
        if (std::exchange(m_session.usesHelo, true)) {
            setFailReason("GreetingError");
            return false;
        }
    }
}

void SmtpConnImpl::readCapabilities(const SmtpReply& reply) {
    m_session.startTls = m_session.pipelining = m_session.dsn = false;
    m_session.mechanisms = 0;
    ExtPtrArraySb lines;
    reply.text.splitOnSubstr("\r\n", lines);
    for (auto& line : lines) {
        ExtPtrArraySb words;
        if (line->getSize() > 4) StringBuffer(line->view().substr(4)).tokenize(words, " \t=");
        if (words.getSize() == 0) continue;
        const StringBuffer& keyword = *words.sbAt(0);
        if (keyword.equalsNoCase("STARTTLS")) m_session.startTls = true;
        if (keyword.equalsNoCase("PIPELINING")) m_session.pipelining = true;
        if (keyword.equalsNoCase("DSN")) m_session.dsn = true;
        if (!keyword.equalsNoCase("AUTH")) continue;
        for (int i = 1; i < words.getSize(); ++i) m_session.mechanisms |= mechanismOf(*words.sbAt(i));
    }
}

// TLS, where it was asked for or is to be had.
bool SmtpConnImpl::secure(const SocketParams& io, LogBase& log) {
    if (m_connection->isTls()) return true;
    const bool isOffered = m_session.startTls && settings.startTlsIfPossible && !m_connection->getSshTunnel();
    if (!settings.startTls && !isOffered) return true;
    if (!settings.startTls) log.LogInfo("This SMTP server supports STARTTLS.  Automatically doing STARTTLS...");
    bool refused = false;
    if (!startTls(refused, io, log) && (settings.startTls || !refused)) return false;
    return hello(io, log);
}

bool SmtpConnImpl::startTls(bool& refused, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "startTLS");
    SmtpReply reply;
    refused = false;
    if (!ask("STARTTLS", reply, io, log)) return false;
    if (!reply.isPositive()) {
        refused = true;
        if (settings.startTls) setFailReason("StartTlsFailed");
        return fail(log, "Non-success STARTTLS response.");
    }
    ConnectionSettings how = connectionSettings;
    how.tls.acceptUnverified = takesAnyCert();
    if (!m_connection->convertToTls(settings.host, how, settings.idleTimeoutMs, io, log)) {
        setFailReason(io.found.aborted ? "Aborted" : "StartTlsFailed");
        return fail(log, "Failed to establish TLS connection.");
    }
    log.LogInfo("TLS connection established.");
    if (how.tls.requireCertVerify && !m_connection->isServerCertVerified())
        log.LogInfo("The server's certificate is not trusted.  The session goes on, since there is no login.");
    return true;
}

// The server wants TLS before a login. From now on it has it from the start.
bool SmtpConnImpl::autoStartTls(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "autoStartTls");
    if (settings.startTls || m_connection->isTls()) return false;
    settings.startTls = true;
    bool refused;
    if (startTls(refused, io, log) && hello(io, log)) return true;
    settings.startTls = false;
    closeSmtpSocket();
    return false;
}

// Small things

bool SmtpConnImpl::smtpNoop(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "smtpNoop");
    SmtpReply reply;
    if (ask("NOOP", reply, io, log) && reply.isPositive()) return true;
    closeSmtpSocket();
    return false;
}

// What it finds is no result of the mail before it.
bool SmtpConnImpl::smtpRset(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "smtpRset");
    log.LogInfo("Sending RSET command.");
    const State before = state.snapshot();
    SmtpReply reply;
    const bool success = ask("RSET", reply, io, log) && reply.isPositive();
    state.change([&](State& state) { state = before; });
    if (!success) closeSmtpSocket();
    return success;
}

void SmtpConnImpl::quit(const SocketParams& io, LogBase& log) {
    if (!isConnected()) return;
    m_talk.setTimeoutMs(pollOnce);
    if (m_talk.send("QUIT", io, log)) m_connection->sockCloseNoLog(Socket2::Closing::quick, pollOnce);
}

bool SmtpConnImpl::smtpRawCommand(TextView command, TextView shown, SmtpReply& reply, const SocketParams& io,
                                  LogBase& log) {
    LogContextExitor context(log, "smtpRawCommand");
    SecretBytes line;
    line.appendStr(command);
    line.appendStr("\r\n");
    said(shown, io, log);
    return (m_talk.sendBytes(line.bytes(), io, log) || failLost(io, log)) && receive(reply, io, log);
}

void SmtpConnImpl::closeSmtpSocket() {
    constexpr uint32_t waitMs = 60;
    m_session = {};
    m_connection->sockCloseNoLog(Socket2::Closing::quick, waitMs);
    m_connection->rumGetBuffer()->clear();
}

}  // namespace quarvel
