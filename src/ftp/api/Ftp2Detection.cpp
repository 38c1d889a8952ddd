#include "ftp/api/Ftp2Call.h"

// Finds out by trying how a server is to be reached.

namespace quarvel {

namespace {

struct Trial {
    const char* name;
    const char* attributes;  // of its result
    int port;
    bool passive;
    enum Tls { none, authTls, authSsl, implicit } tls;
    // When it runs: always, or after another that failed (by its place), or where nothing has worked
    enum { always = -1, nothingWorked = -2 };
    int afterFailureOf = always;
    bool clearsControl = false, useHostAddr = false, withoutEpsv = false;
};

constexpr Trial trials[] = {
    {"NonSecure_Passive", R"(port="21" mode="passive" connectType="nonsecure")", 21, true, Trial::none},
    {"NonSecure_Passive_UseHostAddr", R"(port="21" mode="passive" connectType="nonsecure" useHostAddr="true")", 21,
     true, Trial::none, 0, false, true},
    {"NonSecure_Active", R"(port="21" mode="active" connectType="nonsecure")", 21, false, Trial::none},
    {"AuthTls_Passive", R"(port="21" mode="passive" connectType="auth tls" ccc="false")", 21, true, Trial::authTls},
    {"AuthTls_Active", R"(port="21" mode="active" connectType="auth tls" ccc="false")", 21, false, Trial::authTls},
    {"ImplicitSSL_Passive_Port990", R"(port="990" mode="passive" connectType="implicit ssl")", 990, true,
     Trial::implicit},
    {"ImplicitSSL_Active_Port990", R"(port="990" mode="active" connectType="implicit ssl")", 990, false,
     Trial::implicit},
    {"AuthSsl_Passive", R"(port="21" mode="passive" connectType="auth ssl")", 21, true, Trial::authSsl},
    {"AuthSsl_Active", R"(port="21" mode="active" connectType="auth ssl")", 21, false, Trial::authSsl},
    {"AuthTls_Active_CCC", R"(port="21" mode="active" connectType="auth tls" ccc="true")", 21, false, Trial::authTls,
     Trial::always, true},
    {"AuthSsl_Active_CCC", R"(port="21" mode="active" connectType="auth ssl" ccc="true")", 21, false, Trial::authSsl,
     Trial::always, true},
    {"ImplicitSSL_Passive_Port21", R"(port="21" mode="passive" connectType="implicit ssl")", 21, true, Trial::implicit,
     5},
    {"ImplicitSSL_Active_Port21", R"(port="21" mode="active" connectType="implicit ssl")", 21, false, Trial::implicit,
     6},
    {"ImplicitSSL_Passive_Port990_NoEpsv", R"(port="990" mode="passive" connectType="implicit ssl" useEpsv="0")", 990,
     true, Trial::implicit, Trial::nothingWorked, false, false, true},
};

constexpr uint32_t trialMs = 4000;

}  // namespace

bool ClsFtp2::DetermineSettings(XString& report, ProgressEvent* progress) {
    Call call(*this, "DetermineSettings", progress);
    if (!call.hasTurn()) return false;
    _qvFtp2& engine = call.engine;
    LogBase& log = call.log();
    engine.Disconnect(false, call.io, log);
    const FtpSettings settings = engine.settings;
    const ConnectionSettings connection = engine.connectionSettings;
    StringBuffer sessionLog;
    engine.getSessionLog(sessionLog);
    const bool fixes = get_AutoFix();
    put_AutoFix(false);  // the ports are meant

    report.setFromUtf8("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<FtpSettingsReport>\r\n");
    std::vector<bool> worked;
    for (const Trial& trial : trials) {
        const bool anyWorked = std::ranges::find(worked, true) != worked.end();
        worked.push_back(false);
        if (trial.afterFailureOf >= 0 ? worked[size_t(trial.afterFailureOf)]
                                      : trial.afterFailureOf == Trial::nothingWorked && anyWorked)
            continue;
        if (call.io.queryAbort(log)) break;
        LogContextExitor context(log, trial.name);
        engine.settings = settings;
        FtpSettings& now = engine.settings;
        now.port = trial.port;
        now.passive = trial.passive;
        now.passiveUseHostAddr = trial.useHostAddr;
        now.authTls = trial.tls == Trial::authTls;
        now.authSsl = trial.tls == Trial::authSsl;
        now.ssl = trial.tls == Trial::implicit;
        now.keepSessionLog = true;
        now.idleTimeoutMs = now.readTimeoutMs = trialMs;
        engine.connectionSettings.connectTimeoutMs = trialMs;
        if (connectLogin(call, true, true)) {
            if (trial.withoutEpsv) now.useEpsv = false;
            StringBuffer text;
            worked.back() = (!trial.clearsControl || engine.clearControlChannel(call.io, log)) &&
                            engine.fetchRawDirListing("*", text, call.io, log);
        }
        engine.Disconnect(true, call.io, log);
        const char* const result = worked.back() ? "Success" : "Failed";
        report.appendUtf8(std::string("<result ") + trial.attributes + ">" + result + "</result>\r\n");
        StringBuffer said;
        engine.getSessionLog(said);
        log.LogDataSb("sessionLog", said);
        log.LogData("result", result);
    }
    report.appendUtf8("</FtpSettingsReport>\r\n");
    engine.settings = settings;
    engine.connectionSettings = connection;
    engine.setSessionLog(sessionLog);
    put_AutoFix(fixes);
    return !call.io.queryAbort(log);
}

int ClsFtp2::DetermineProxyMethod(ProgressEvent* progress) {
    Call call(*this, "DetermineProxyMethod", progress);
    if (!call.hasTurn()) return -1;
    _qvFtp2& engine = call.engine;
    LogBase& log = call.log();
    XBurnAfterUsing password;
    get_ProxyPassword(password);
    engine.Disconnect(false, call.io, log);
    for (const int method : {3, 1, 2, 4, 5, 6, 7, 8}) {
        put_ProxyMethod(method);
        const std::string name = "ProxyMethod_" + std::to_string(method);
        LogContextExitor context(log, name);
        call.connects = true;
        if (!connectLogin(call, true, false)) return -1;
        const bool success = engine.tryLoginProxy(method, choice(&Choices::proxyUsername), password, call.io, log);
        if (call.io.found.aborted || call.io.queryAbort(log)) return -1;
        engine.Disconnect(false, call.io, log);
        if (success) return method;
    }
    return 0;
}

}  // namespace quarvel
