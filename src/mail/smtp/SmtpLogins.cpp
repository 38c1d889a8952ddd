// Logging in (RFC 4954): which way, and what is said on it.

#include "core/GlobalSettings.h"
#include "crypto/Secrets.h"
#include "mail/smtp/SmtpSession.h"
#include "net/logins/NtlmLogin.h"
#include "net/logins/Sasl.h"
#include "net/names/ServiceHosts.h"

namespace quarvel {

namespace {

// What everybody but the server sees of a secret
constexpr const char* hidden = "{PasswordOrCredentials}";

StringBuffer encoded(TextView text) {
    StringBuffer base64;
    base64.setSecure(true);
    base64.appendBase64(text.data(), text.size());
    return base64;
}

bool isHost(const StringBuffer& host, ServiceHost service) {
    StringBuffer fragment;
    serviceHost(service, fragment);
    return !fragment.isEmpty() && host.containsNoCase(fragment);
}

}  // namespace

struct SmtpConnImpl::Login {
    XString user, domain;
    XBurnAfterUsing password, token;
    StringBuffer firstReply;
};

uint32_t SmtpConnImpl::mechanismOf(TextView name) {
    static constexpr struct {
        const char* name;
        uint32_t mechanism;
    } known[] = {
        {"LOGIN", login},
        {"PLAIN", plain},
        {"CRAM-MD5", cramMd5},
        {"NTLM", ntlm},
        {"MSN", msn},
        {"XOAUTH2", xoauth2},
        {"OAUTH2", xoauth2},
        {"DIGEST-MD5", digestMd5},
        {"GSSAPI", gssapi},
        {"KERBEROS_V4", kerberosV4},
        {"ANONYMOUS", anonymous},
    };
    for (auto& each : known)
        if (StringBuffer(name).equalsNoCase(each.name)) return each.mechanism;
    return none;
}

bool SmtpConnImpl::smtpAuthenticate(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "smtpAuthenticate");
    io.initFlags();
    if (!isConnected()) {
        setFailReason("ConnectionLost");
        return fail(log, "Not connected.");
    }
    if (settings.authMethod.equals("NONE")) {
        log.LogInfo("Not authenticating because SmtpAuthMethod is NONE");
        log.updateLastJsonData("smtpAuth.method", "none");
        return true;
    }
    m_talk.setTimeoutMs(settings.idleTimeoutMs);
    Login login;
    login.user = settings.username;
    login.domain = settings.loginDomain;
    settings.password.get(login.password);
    settings.accessToken.get(login.token);
    for (XString* text : {&login.user, &login.domain, static_cast<XString*>(&login.password)}) text->trim2();

    const bool isSystemLogin = settings.authMethod.equals("NTLM");
    if (isSystemLogin && login.user.isEmpty()) login.user.setFromUtf8("default");
    if (isSystemLogin && login.password.isEmpty() && login.token.isEmpty()) login.password.setFromUtf8("default");
    const bool hasSecret = !login.password.isEmpty() || !login.token.isEmpty();
    if (login.user.isEmpty()) log.LogInfo("No SMTP login provided.");
    if (!hasSecret) log.LogInfo("No SMTP password or OAuth2 access token provided.");

    log.LogDataSb("smtp_host", settings.host);
    log.LogDataLong("smtp_port", settings.port);
    if (!login.domain.isEmpty()) log.LogDataX("domain", login.domain);
    log.LogData("smtp_user", login.user.isEmpty() ? TextView("NULL") : TextView(login.user));
    if (!settings.authMethod.isEmpty()) log.LogDataSb("auth-method", settings.authMethod);

    m_session.credentials = {settings.username, settings.loginDomain, settings.password, settings.accessToken};
    bool success = true;
    if (login.user.isEmpty() || !hasSecret)
        log.LogInfo("Skipping SMTP authentication because no login/password provided.");
    else
        success = authenticateWithBestMethod(login, io, log);
    log.updateLastJsonBool("smtpAuth.success", success);
    m_connection->logConnectionType(log);
    return m_session.isAuthenticated = success;
}

// The first way that both sides know. One that the application names is taken whatever the server lists.
bool SmtpConnImpl::authenticateWithBestMethod(Login& login, const SocketParams& io, LogBase& log) {
    const bool hasPassword = !login.password.isEmpty(), hasToken = !login.token.isEmpty();
    const bool isSystemLogin = login.user.equalsUtf8("default") && login.password.equalsUtf8("default");
    if (isSystemLogin) log.LogInfo("Username/password is default/default, therefore using NTLM.");
    const uint32_t chosen = isSystemLogin ? uint32_t(ntlm) : mechanismOf(settings.authMethod);
    uint32_t offered = chosen ? chosen : m_session.mechanisms;
    if (!offered && hasPassword) {
        log.LogInfo("This SMTP server did not list authentication methods.");
        if (log.hasOption("SmtpForceLoginMethod")) {
            log.LogInfo("Defaulting to LOGIN authentication method.");
            offered = SmtpConnImpl::login;
        } else {
            log.LogInfo("Perhaps this server controls access by IP address.");
            log.LogInfo("Defaulting to no explicit authentication...");
        }
    }

    static constexpr struct {
        uint32_t offered;
        bool byToken;
        Mechanism mechanism;
        const char* name;
        const char* unsupported = nullptr;
    } ways[] = {
        {SmtpConnImpl::login | xoauth2, true, xoauth2, "XOAUTH2"},
        {SmtpConnImpl::login, false, SmtpConnImpl::login, "LOGIN"},
        {ntlm, false, ntlm, "NTLM"},
        {msn, false, msn, "MSN"},
        {cramMd5, false, cramMd5, "CRAM_MD5"},
        {plain, false, plain, "PLAIN"},
        {digestMd5, false, digestMd5, "DIGEST-MD5", "DIGEST-MD5 login method not supported"},
        {gssapi, false, gssapi, "GSSAPI", "GSSAPI login method not supported"},
        {kerberosV4, false, kerberosV4, "Kerberos-V4", "Kerberos v4 login method not supported"},
        {anonymous, false, anonymous, "anonymous", "Anonymous login method not supported"},
    };
    for (auto& way : ways) {
        if (!(offered & way.offered) || !(way.byToken ? hasToken : hasPassword)) continue;
        log.LogData("login_method", way.name);
        if (way.unsupported) return fail(log, way.unsupported);
        if (loginBy(way.mechanism, login, io, log)) return true;
        if (StringBuffer(login.firstReply).containsNoCase("STARTTLS") && autoStartTls(io, log) &&
            loginBy(way.mechanism, login, io, log))
            return true;
        StringBuffer message("Failed to login using ");
        message.append2(way.mechanism == cramMd5 ? "CRAM-MD5" : way.name, " method");
        log.LogInfo(message);
        return false;
    }
    log.LogData("login_method", "NONE or already authenticated");
    return true;
}

bool SmtpConnImpl::loginBy(Mechanism mechanism, Login& login, const SocketParams& io, LogBase& log) {
    login.firstReply.clear();
    log.updateLastJsonData("smtpAuth.user", login.user);
    const bool isSystemLogin = login.user.equalsIgnoreCaseUsAscii("default");
    switch (mechanism) {
        case xoauth2:
            return authXoauth2(login, io, log);
        case cramMd5:
            return authCramMd5(login, io, log);
        case plain:
            return authPlain(login, io, log);
        case ntlm:
            if (!isSystemLogin) return authNtlm(login, io, log);
            [[fallthrough]];
        case msn:
            // These are logins by the system itself, which has none here.
            log.LogData("alt_login_method", "LOGIN");
            [[fallthrough]];
        default:
            return authLogin(login, io, log);
    }
}

bool SmtpConnImpl::askLogin(TextView line, TextView shown, SmtpReply& reply, Login& login, const SocketParams& io,
                            LogBase& log) {
    if (!ask(line, shown, reply, io, log)) return false;
    if (login.firstReply.isEmpty()) login.firstReply = reply.text;
    return true;
}

bool SmtpConnImpl::endLogin(const SmtpReply& reply, LogBase& log) {
    log.updateLastJsonInt("smtpAuth.statusCode", reply.code);
    if (reply.isPositive()) return true;
    setFailReason("AuthFailure");
    log.updateLastJsonData("smtpAuth.error", "AuthFailure");
    return false;
}

bool SmtpConnImpl::authLogin(Login& login, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "auth_login");
    log.updateLastJsonData("smtpAuth.method", "login");
    constexpr const char* advice = "Check your username/password or your SMTP server's auth settings";
    SmtpReply reply;
    if (!askLogin("AUTH LOGIN", "AUTH LOGIN", reply, login, io, log)) return false;
    if (reply.code != 334 && !reply.isPositive()) return (void)fail(log, "AUTH LOGIN failed"), endLogin(reply, log);
    if (!ask(encoded(login.user), reply, io, log)) return fail(log, "Failed to send login name");
    if (reply.code != 334 && !reply.isPositive()) {
        log.LogError("SMTP authentication failed after sending username.");
        log.LogError(advice);
        return endLogin(reply, log);
    }
    if (!ask(encoded(login.password), hidden, reply, io, log)) return fail(log, "Failed to send login password");
    if (endLogin(reply, log)) return true;
    log.LogError("SMTP authentication failed after sending password.");
    if (isHost(settings.host, ServiceHost::officeMail)) {
        LogContextExitor tips(log, "office365_tips");
        log.LogError("Your office365 account might be requiring MFA (multi-factor authentication).");
        log.LogError(
            "Change your office365 account settings to allow single-factor authentication (allow legacy "
            "authentication).");
        log.LogError("Also, you may need to create an App password.");
    }
    return fail(log, advice);
}

bool SmtpConnImpl::authPlain(Login& login, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "auth_plain");
    log.updateLastJsonData("smtpAuth.method", "plain");
    SecretBytes message;
    message.appendStr(login.user);
    message.appendChar('\0');
    message.appendStr(login.user);
    message.appendChar('\0');
    message.appendStr(login.password);
    StringBuffer line = encoded(message.text());
    line.prepend("AUTH PLAIN ");
    SmtpReply reply;
    return askLogin(line, hidden, reply, login, io, log) && endLogin(reply, log);
}

bool SmtpConnImpl::authCramMd5(Login& login, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "auth_cram_md5");
    log.updateLastJsonData("smtpAuth.method", "cram-md5");
    SmtpReply reply;
    if (!askLogin("AUTH CRAM-MD5", "AUTH CRAM-MD5", reply, login, io, log)) return false;
    if (reply.code != 334) return endLogin(reply, log);
    DataBuffer challenge;
    StringBuffer answer;
    answer.setSecure(true);
    reply.value().decodeBinary("base64", challenge, log);
    cramMd5Response(login.user, login.password, challenge.text(), answer);
    return ask(encoded(answer), hidden, reply, io, log) && endLogin(reply, log);
}

bool SmtpConnImpl::authXoauth2(Login& login, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "auth_xoauth2");
    log.LogDataX("username", login.user);
    log.updateLastJsonData("smtpAuth.method", "xoauth2");
    StringBuffer message;
    message.setSecure(true);
    message.append3("user=", login.user,
                    "\x01"
                    "auth=");
    message.append3(login.token.beginsWithUtf8("Bearer ", false) ? "" : "Bearer ", login.token, "\x01\x01");
    StringBuffer line = encoded(message);
    line.prepend("AUTH XOAUTH2 ");
    SmtpReply reply;
    if (!askLogin(line, hidden, reply, login, io, log)) return false;
    // The server tells why it refuses, and waits for an answer before it does.
    return (reply.code != 334 || ask("", reply, io, log)) && endLogin(reply, log);
}

// Its answers are no passwords, but passwords are guessed from them.
bool SmtpConnImpl::authNtlm(Login& login, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "auth_ntlm");
    log.LogInfo("Using Quarvel NTLM...");
    NtlmLogin ntlm(login.user, login.password, login.domain);
    log.updateLastJsonData("smtpAuth.domain", login.domain);
    log.updateLastJsonData("smtpAuth.method", "ntlm");
    log.updateLastJsonData("smtpAuth.ntlmImpl", "quarvel");
    log.updateLastJsonInt("smtpAuth.ntlmVersion", ntlm.version);
    log.updateLastJsonData("smtpAuth.computerName", ntlm.workstation);

    SmtpReply reply;
    if (!askLogin("AUTH NTLM", "AUTH NTLM", reply, login, io, log)) return false;
    if (reply.code != 334) return (void)fail(log, "AUTH NTLM failed"), endLogin(reply, log);
    StringBuffer hello, proof;
    if (!ntlm.genType1Base64(hello, log) || !ask(hello, reply, io, log)) return false;
    if (reply.code != 334) {
        log.LogError("Failed to get NTLM successful TYPE1 response from SMTP server.");
        return endLogin(reply, log);
    }
    if (!ntlm.genType3Base64(reply.value(), proof, log)) {
        setFailReason("AuthFailure");
        return ask("*", reply, io, log) && false;  // ends the exchange
    }
    if (!ask(proof, hidden, reply, io, log)) return false;
    if (endLogin(reply, log)) {
        log.LogInfo("NTLM authentication succeeded.");
        return true;
    }
    return fail(log, "Logon denied.  Check username, password, and domain");
}

}  // namespace quarvel
