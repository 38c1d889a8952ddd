#include "ftp/api/Ftp2.h"

#include "api/SecureString.h"
#include "ftp/api/Ftp2Call.h"
#include "pki/api/Cert.h"
#include "platform/Clock.h"

// Settings that are more than a value, and the session.

namespace quarvel {

ClsFtp2::ClsFtp2() {
    m_choices.change([](auto& all) {
        all.password.set(all.session.password);
        all.session.password.secureClear();
    });
}

void ClsFtp2::forgetLogin(bool alsoConnect) {
    m_engine.state.change([&](auto& state) {
        state.loginVerified = false;
        if (alsoConnect) state.connectVerified = false;
    });
}

void ClsFtp2::put_Account(const XString& account) {
    set(&FtpSettings::account, account);
    forgetLogin();
}

void ClsFtp2::put_Username(const XString& name) {
    set(&FtpSettings::username, name);
    forgetLogin();
}

void ClsFtp2::put_Password(const XBurnAfterUsing& password) {
    m_choices.change([&](auto& all) { all.password.set(password); });
    forgetLogin();
}

void ClsFtp2::put_ProxyPassword(const XBurnAfterUsing& password) {
    m_choices.change([&](auto& all) { all.proxyPassword.set(password); });
}

// People give a whole URL.
void ClsFtp2::put_Hostname(const XString& host) {
    StringBuffer name(host);
    if (name.is7bit(200)) {
        name.trim();
        name.removeCharOccurrences('/');
        name.toLowerCase();
        if (name.beginsWith("ftp:")) name.replaceAllOccurrences("ftp:", "");
    }
    m_choices.change([&](auto& all) {
        if (!all.session.hostname.equalsNoCase(name)) all.session.forgetTls();
        all.session.hostname = name;
    });
    forgetLogin(true);
}

void ClsFtp2::put_ProxyHostname(const XString& host) {
    StringBuffer name(host);
    name.toLowerCase();
    for (const char* part : {"http://", "https://", "/"}) name.replaceAllOccurrences(part, "");
    choose(&Choices::proxyHostname, XString(name));
}

void ClsFtp2::put_Port(int port) {
    m_choices.change([=](auto& all) {
        if (port && port != all.session.port) all.session.forgetTls();
        if (port) all.session.port = port;
    });
}

void ClsFtp2::put_ProxyMethod(int method) {
    if (method >= 0) choose(&Choices::proxyMethod, method);
}

void ClsFtp2::put_DataProtection(const XString& protection) {
    StringBuffer word(protection);
    word.trim();
    word.toLowerCase();
    for (const char* known : {"control", "clear", "private"})
        if (word.equals(known)) set(&FtpSettings::dataProtection, word);
}

void ClsFtp2::put_CommandCharset(const XString& charset) {
    StringBuffer name(charset);
    name.trim();
    name.toLowerCase();
    if (name.equals("utf8")) name.setString("utf-8");
    m_choices.change([&](auto& all) { all.session.commandCharset = all.session.own.commandCharset = name; });
}

void ClsFtp2::put_ForcePortIpAddress(const XString& address) {
    constexpr std::string_view bind = "bind-";
    std::string_view text = address.view();
    const bool binds = text.starts_with(bind);
    if (binds) text.remove_prefix(bind.size());
    m_choices.change([&](auto& all) {
        all.session.forcePortIpAddress.setString(text);
        all.session.bindToForcedAddress = binds;
    });
}

void ClsFtp2::put_ListPattern(const XString& pattern) {
    StringBuffer text(pattern);
    text.trim();
    set(&FtpSettings::listPattern, text);
}

void ClsFtp2::put_UseEpsv(bool use) {
    m_choices.change(
        [&](auto& all) { all.session.useEpsv = all.session.own.useEpsv = use, all.session.useEpsvSet = true; });
}

void ClsFtp2::put_ReadTimeout(int seconds) {
    const int64_t ms = std::clamp<int64_t>(int64_t(seconds) * 1000, 0, INT32_MAX);
    set(&FtpSettings::readTimeoutMs, uint32_t(ms));
}

int ClsFtp2::get_ProgressMonSize() const {
    const int64_t size = get_ProgressMonSize64();
    return size >= 0 && size <= INT32_MAX ? int(size) : -1;
}

void ClsFtp2::get_SyncedFiles(XString& out) const {
    out = m_syncedFiles.snapshot();
    out.trim2();
}

void ClsFtp2::get_LastReply(XString& out) const {
    StringBuffer reply;
    m_engine.getLastReply(reply);
    out.setFromAnsi(reply);
}

void ClsFtp2::get_SessionLog(XString& out) const {
    StringBuffer text;
    m_engine.getSessionLog(text);
    out.setFromAnsi(text);
}

bool ClsFtp2::get_SslServerCertVerified() const {
    const Ref<Socket2> connection = m_engine.controlConnection();
    return connection && connection->isServerCertVerified();
}

void ClsFtp2::SleepMs(int ms) { platform::sleepMs(uint32_t(std::max(ms, 0))); }

bool ClsFtp2::SetSecurePassword(ClsSecureString& password) {
    MethodFrame frame(*this, "SetSecurePassword", MethodFrame::waiting);
    XBurnAfterUsing text;
    if (!password.getSecureString(text, frame.log())) return false;
    put_Password(text);
    return true;
}

bool ClsFtp2::SetOption(const XString& option) {
    MethodFrame frame(*this, "SetOption", MethodFrame::waiting);
    for (const auto& [name, on] :
         {std::pair("Microsoft-TLS-1.2-Workaround", true), {"No-Microsoft-TLS-1.2-Workaround", false}})
        if (option.equalsIgnoreCaseUsAscii(name)) {
            set(&FtpSettings::microsoftTls12Workaround, on);
            return true;
        }
    return false;
}

Ref<ClsCert> ClsFtp2::GetSslServerCert() {
    MethodFrame frame(*this, "GetSslServerCert", MethodFrame::waiting);
    const Ref<Socket2> connection = m_engine.controlConnection();
    // What a peer showed must not become what this object trusts.
    const Ref<SystemCerts> store = makeRef<SystemCerts>(getSystemCerts(), CertificateIndex());
    if (!connection) frame.log().LogError("Must be connected to get the server cert.");
    const Ref<Certificate> found = connection ? connection->getRemoteServerCerts(store.get(), frame.log()) : nullptr;
    if (!found) frame.log().LogError("Failed to get remote server cert.");
    Ref<ClsCert> cert = found ? ClsCert::createFromCert(found, frame.log()) : nullptr;
    if (found && !cert) frame.log().LogError("Failed to create cert.");
    if (cert) cert->setSystemCerts(store);
    frame.finish(bool(cert));
    return cert;
}

// Connecting and logging in

bool ClsFtp2::Connect(ProgressEvent* progress) { return connectMethod("Connect_Ftp2", true, true, progress); }
bool ClsFtp2::ConnectOnly(ProgressEvent* progress) { return connectMethod("ConnectOnly_Ftp2", true, false, progress); }
bool ClsFtp2::LoginAfterConnectOnly(ProgressEvent* progress) {
    return connectMethod("LoginAfterConnectOnly", false, true, progress);
}

bool ClsFtp2::connectMethod(const char* method, bool connect, bool login, ProgressEvent* progress) {
    Call call(*this, method, progress);
    call.connects = connect;
    return call.finish(call.hasTurn() && connectLogin(call, connect, login));
}

bool ClsFtp2::connectLogin(Call& call, bool connect, bool login) {
    if (connect) {
        autoFixSettings(call);
        if (!connectOnce(call)) {
            // Some servers hang up on the first caller in a while, before they say a word.
            const bool hungUp = call.io.found.connectFailReason == _qvFtp2::refusingGreeting &&
                                !call.io.found.timedOut &&
                                call.engine.state.read([](auto& all) { return all.greeting.isEmpty(); });
            if (!hungUp || call.io.queryAbort(call.log())) return false;
            platform::sleepMs(500);
            if (!connectOnce(call)) return false;
        }
        call.io.found.connectFailReason = noFailure;
    }
    return !login || loginOnce(call);
}

// A port tells how TLS begins there.
void ClsFtp2::autoFixSettings(Call& call) {
    FtpSettings& settings = call.engine.settings;
    if (!get_AutoFix()) return;
    const auto say = [&](const char* what) {
        call.log().LogInfo(what);
        call.log().LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
    };
    if (settings.port == 990) {
        if (settings.authTls || settings.authSsl || !settings.ssl)
            say("AutoFix: Using implicit SSL/TLS because port is 990.");
        settings.authTls = settings.authSsl = false;
        settings.ssl = true;
    } else if (settings.port == 21 && settings.ssl && !get_ProxyMethod()) {  // a proxy has a port of its own
        say("AutoFix: Port is 21, thefore should not be implicit SSL/TLS.");
        settings.ssl = false;
        settings.authTls = !settings.authSsl;  // who wanted TLS has it
    }
}

bool ClsFtp2::connectOnce(Call& call) {
    const FtpSettings& settings = call.engine.settings;
    LogBase& log = call.log();
    if (settings.ssl) log.LogInfo("Using Implicit SSL");
    log.LogDataLong("ImplicitSsl", settings.ssl);
    log.LogDataLong("AuthTls", settings.authTls);
    log.LogDataLong("AuthSsl", settings.authSsl);
    const XString& clientIp = call.engine.connectionSettings.clientIpAddress;
    if (!clientIp.isEmpty()) log.LogDataX("ClientIpAddr", clientIp);
    if (get_ProxyMethod())
        return call.engine.ProxyConnect(choice(&Choices::proxyHostname), get_ProxyPort(), call.io, log) ||
               fail(log, "Failed to connect to FTP proxy.");
    return call.engine.ftpConnect(call.io, log) || fail(log, "Failed to connect to FTP server.");
}

bool ClsFtp2::loginOnce(Call& call) {
    _qvFtp2& engine = call.engine;
    LogBase& log = call.log();
    const SocketParams& io = call.io;
    constexpr int loginFailed = 301;
    StringBuffer user(engine.settings.username);
    user.trim();
    if (user.equalsNoCase("site-auth")) {
        log.LogInfo("Sending SITE AUTH ");
        return engine.site("AUTH", io, log);
    }
    const int method = get_ProxyMethod();
    bool success = true;
    if (method) {
        XBurnAfterUsing password;
        get_ProxyPassword(password);
        log.LogDataLong("ProxyMethod", method);
        log.LogDataX("ProxyUsername", choice(&Choices::proxyUsername));
        success = engine.loginProxy(method, choice(&Choices::proxyUsername), password, io, log);
    } else if (engine.settings.username.isEmpty()) {
        log.LogInfo("Skipping authentication, no username");
    } else {
        log.LogInfo("Logging in...");
        success = engine.Login(io, log);
        if (!success) engine.Disconnect(false, io, log);
    }
    if (!success) {
        call.connects = true;
        io.found.connectFailReason = loginFailed;
        return false;
    }
    log.LogInfo("Login successful.");

    StringBuffer text;
    bool sendsFeat = get_AutoFeat();
    if (!get_AutoSyst()) {
        log.LogInfo("Did not automatically send SYST command after connect.");
    } else if (!engine.syst(text, io, log)) {
        log.LogError("SYST command failed");
    } else {
        log.LogDataSb("Syst", text);
        if (text.contains("MVS z/OS")) {
            log.LogInfo("FEAT command not supported on this type of FTP server.");
            sendsFeat = false;
        }
    }
    if (!sendsFeat)
        log.LogInfo("Did not automatically send FEAT command after connect.");
    else if (!engine.feat(method != 0, text, io, log))
        log.LogError("FEAT command failed");
    if (get_AutoOptsUtf8() && engine.server().utf8) {
        log.LogInfo("Sending OPTS UTF8 ON");
        FtpReply reply;
        if (engine.simpleCommand("OPTS", "UTF8 ON", 200, 299, reply, io, log))
            engine.settings.commandCharset.setString("utf-8");
        else if (io.found.aborted || io.found.fatal || io.found.closed)
            return false;
    }
    return engine.isConnected() || fail(log, "The server has closed the connection.");
}

bool ClsFtp2::Disconnect(ProgressEvent* progress) {
    const TurnLine::Closing closing(m_turn);
    Call call(*this, "Disconnect", progress);
    const Ref<Socket2> connection = call.hasTurn() && closing.hasStopped() ? call.engine.controlConnection() : nullptr;
    if (connection) connection->sockCloseNoLog(Socket2::Closing::abortive, 1);
    if (call.hasTurn()) call.engine.Disconnect(true, call.io, call.log());
    return call.finish(true);
}

bool ClsFtp2::ConvertToTls(ProgressEvent* progress) {
    return run("ConvertToTls", progress, [](auto& engine, auto& io, auto& log) { return engine.authTls(io, log); });
}

bool ClsFtp2::ClearControlChannel(ProgressEvent* progress) {
    return run("ClearControlChannel", progress,
               [](auto& engine, auto& io, auto& log) { return engine.clearControlChannel(io, log); });
}

}  // namespace quarvel
