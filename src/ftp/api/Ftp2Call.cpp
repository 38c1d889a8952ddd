#include "ftp/api/Ftp2Call.h"

namespace quarvel {

ClsFtp2::Call::Call(ClsFtp2& ftp, TextView method, ProgressEvent* progress, int64_t total)
    : PeerCall(ftp, method, progress, total), engine(ftp.m_engine), listener(progress), m_ftp(ftp) {
    if (!takeTurn(ftp.m_turn)) return;
    m_ftp.m_choices.read([&](auto& all) {
        m_before = all.session;
        all.password.get(m_before.password);
    });
    engine.settings = m_before;
    engine.connectionSettings = ftp.settings();
    if (log().hasOption("PersistDataListenSocket"))
        engine.settings.persistDataListenSocket = !log().hasOption("NoPersistDataListenSocket");
    if (m_ftp.m_forgetsListing.exchange(false)) engine.clearDirCache();
}

ClsFtp2::Call::~Call() {
    io.found.triedToConnect = connects;
    if (!hasTurn()) return;
    m_ftp.m_choices.learn([&](auto& all) { all.session.takeChanges(m_before, engine.settings); });
    m_ftp.m_choices.change([&](auto& all) { all.session.takeUsed(m_before, engine.settings); });
    engine.settings.password.secureClear();
}

void ClsFtp2::Call::prepareData() {
    {
        LogContextExitor context(log(), "ProgressMonitoring");
        log().LogData("enabled", listener ? "yes" : "no");
        log().LogDataLong("heartbeatMs", m_ftp.get_HeartbeatMs());
        log().LogDataInt64("sendBufferSize", int64_t(engine.settings.sendBufferSize));
    }
    if (engine.settings.passive || !engine.connectionSettings.httpProxy.hasHttpProxy()) return;
    log().LogInfo("Forcing passive mode because an HTTP proxy is used.");
    engine.settings.passive = true;
}

void ClsFtp2::Call::logServerInfo() {
    LogContextExitor context(log(), "ftpServerInfo");
    const StringBuffer greeting = engine.state.read([](auto& all) { return all.greeting; });
    for (const auto& [tag, text] :
         {std::pair("greeting", &greeting), {"features", &engine.server().feat}, {"syst", &engine.server().syst}})
        if (!text->isEmpty()) log().LogDataMax(tag, *text, 4000);
}

}  // namespace quarvel
