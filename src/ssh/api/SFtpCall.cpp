#include "ssh/api/SFtpCall.h"

namespace quarvel {

ClsSFtp::Call::Call(ClsSFtp& object, TextView method, ProgressEvent* progress, int64_t total)
    : PeerCall(object, method, progress, total), m_object(object) {
    StringBuffer version;
    object.m_client.getServerVersion(version);
    if (!version.isEmpty()) log().LogDataSb("SshVersion", version);
    log().LogDataLong("SftpVersion", object.get_ProtocolVersion());
}

ClsSFtp::Call::~Call() {
    // Left in the middle of something, nobody knows where the conversation stands.
    if (m_session && !m_isFinished) m_session->end(log());
}

bool ClsSFtp::Call::begin() {
    m_connection = m_object.checkConnected(log());
    if (!m_connection) return false;
    const Link link = m_object.m_link.snapshot();
    if (!link.session || link.connection != m_connection || link.session->hasEnded())
        return fail(log(), "Must first have an open SFTP channel (by calling InitializeSftp).");
    if (!takeTurn(m_object.m_turn)) return false;
    if (link.session->hasEnded()) return fail(log(), "The SFTP session has ended.");
    m_session = link.session;
    m_object.applySettings(*m_session);
    return true;
}

bool ClsSFtp::Call::finish(bool success) {
    if (m_session) {
        m_object.m_lastStatus.change([&](auto& status) { status = m_session->lastStatus.snapshot(); });
        if (m_session->hasEnded()) m_object.dropConnection(m_connection, log());
    }
    m_isFinished = true;
    return PeerCall::finish(success);
}

void ClsSFtp::Call::disconnectIfAborted() {
    if (!io.found.aborted && !monitor().isAborted(log())) return;
    log().LogInfo("The upload was aborted by an application callback.");
    log().LogInfo("disconnecting..");
    log().LogInfo("The application must reconnect and re-authenticate after aborting.");
    m_session->end(log());
}

SftpTransfers::Settings ClsSFtp::Call::transferSettings(PerformanceMon& rate) {
    SftpTransfers::Settings settings;
    settings.preserveDate = m_object.m_preserveDate;
    settings.byteCount = &m_object.m_xferByteCount;
    settings.rate = &rate;
    m_object.m_xferByteCount = 0;
    rate.resetPerformanceMon();

    XString directives;
    m_object.get_SyncDirectives(directives);
    const StringBuffer& server = m_session->server().identifier;
    const bool treadsLightly = log().hasOption("TreadLightly") || server.contains("xlightftpd") ||
                               server.contains("8.1.0.0_openssh Globalscape");
    if (treadsLightly) m_object.m_uploadChunkSize = std::min<int>(m_object.m_uploadChunkSize, 8192);
    if (treadsLightly || directives.containsSubstringNoCaseUtf8("NoUploadPreSend")) settings.sendAheadMaxCount = 1;
    settings.uploadChunkSize = uint32_t(m_object.m_uploadChunkSize);
    return settings;
}

}  // namespace quarvel
