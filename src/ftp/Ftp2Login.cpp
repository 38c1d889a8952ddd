#include "ftp/Ftp2Engine.h"
#include "ftp/OneTimePassword.h"

namespace quarvel {

namespace {

// The server sets how long we compute.
constexpr int mostOtpSteps = 9999;

}  // namespace

void _qvFtp2::setLoginVerified(bool verified) {
    state.change([&](State& current) { current.loginVerified = verified; });
}

// USER, then PASS and ACCT as far as the server asks for them. Those that are none are sent without an argument.
bool _qvFtp2::sendUserPass(TextView user, TextView password, TextView account, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sendUserPass");
    const std::pair<const char*, TextView> steps[] = {{"USER", user}, {"PASS", password}, {"ACCT", account}};
    for (const auto& [command, argument] : steps) {
        FtpReply reply;
        if (!m_control.send(command, argument, io, log) || !m_control.receive(reply, io, log)) return false;
        if (reply.isPositive()) return true;
        if (!reply.wantsMore()) return false;
    }
    return false;
}

bool _qvFtp2::Login(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "Login");
    setLoginVerified(false);
    if (!settings.username.is7bit() && !settings.commandCharset.equalsNoCase("utf-8") &&
        !FtpControl::canWrite(settings.username, settings.commandCharset)) {
        log.LogInfo(
            "Auto-setting command charset to utf-8 because username cannot be converted to the command charset.");
        settings.commandCharset.setString("utf-8");
    }
    FtpReply reply;
    if (!m_control.send("USER", settings.username, io, log) || !m_control.receive(reply, io, log)) return false;
    if (reply.wantsMore()) {
        StringBuffer password;
        password.setSecure(true);
        password.append(settings.password);
        if (OtpChallenge challenge; challenge.parse(reply.text)) {
            log.LogDataSb("OtpAlgorithm", challenge.algorithm);
            log.LogDataLong("OtpCount", challenge.count);
            log.LogDataSb("OtpSeed", challenge.seed);
            if (challenge.count < 0 || challenge.count > mostOtpSteps)
                return fail(log, "The count of the one-time password is out of range.");
            log.LogInfo("Using OTP...");
            computeOtpResponse(settings.password, challenge, password);
        }
        if (!m_control.send("PASS", password, io, log) || !m_control.receive(reply, io, log)) return false;
        if (reply.wantsMore() &&
            (!m_control.send("ACCT", settings.account, io, log) || !m_control.receive(reply, io, log)))
            return false;
    }
    if (!reply.isPositive()) return false;
    setLoginVerified(true);
    return finishLogin(io, log);
}

bool _qvFtp2::finishLogin(const SocketParams& io, LogBase& log) {
    log.LogInfo("FTP authentication successful.");
    if (!m_server.skipType) return setTransferMode(settings.binary, true, true, io, log);
    log.LogInfo("Skipping mode selection, authentication is successful.");
    return m_isBinary = true;
}

bool _qvFtp2::loginProxy(int method, const XString& proxyUser, const XBurnAfterUsing& proxyPassword,
                         const SocketParams& io, LogBase& log) {
    if (!tryLoginProxy(method, proxyUser, proxyPassword, io, log)) return false;
    setLoginVerified(true);
    return finishLogin(io, log);
}

bool _qvFtp2::tryLoginProxy(int method, const XString& proxyUser, const XBurnAfterUsing& proxyPassword,
                            const SocketParams& io, LogBase& log) {
    setLoginVerified(false);
    if (method < 1 || method > 9) return false;
    const std::string contextName = "LoginProxy" + std::to_string(method);
    LogContextExitor context(log, contextName);

    const auto joined = [](std::initializer_list<TextView> pieces) {
        StringBuffer all;
        for (TextView piece : pieces) all.append(piece);
        return all;
    };
    const auto trimmed = [&](std::initializer_list<TextView> pieces) {
        StringBuffer all = joined(pieces);
        all.trim();
        return all;
    };
    const StringBuffer& host = settings.hostname;
    const std::string always = ":" + std::to_string(settings.port), port = settings.port == 21 ? "" : always;
    const auto login = [&](TextView user, TextView password, TextView account = {}) {
        return sendUserPass(user, password, account, io, log);
    };
    const auto loginToProxy = [&] { return login(proxyUser, proxyPassword); };
    const auto loginToServer = [&] { return login(settings.username, settings.password); };
    FtpReply reply;

    switch (method) {
        case 1:
            return loginToProxy() && site(host, io, log) && loginToServer();
        case 2:
            return login(joined({settings.username, "@", host, port}), settings.password);
        case 3:
            return loginToProxy() && login(trimmed({trimmed({settings.username}), "@", host, port}), settings.password);
        case 4:
            return login(trimmed({trimmed({settings.username}), "@", host, port, " ", proxyUser}), settings.password,
                         proxyPassword);
        case 5:
            return loginToProxy() && simpleCommand("OPEN", host, 200, 399, reply, io, log) && loginToServer();
        case 6:
            return login(trimmed({trimmed({proxyUser}), "@", host}), {}) && loginToServer();
        case 7:
            return loginToProxy() && site(joined({host, always}), io, log) && loginToServer();
        case 8: {
            XBurnAfterUsing both(settings.password);
            both.appendUtf8("@");
            both.appendX(proxyPassword);
            return login(joined({settings.username, "@", proxyUser, "@", host, port}), both);
        }
        default:
            return loginToProxy() && loginToServer();
    }
}

}  // namespace quarvel
