#include "ssh/api/SFtp.h"

#include "platform/Clock.h"
#include "ssh/api/Ssh.h"
#include "ssh/transport/SshCarrier.h"

// Settings, and the way to a session.

namespace quarvel {

// Properties

void ClsSFtp::put_MaxPacketSize(int size) {
    if (!isInitialized()) m_maxPacketSize = std::max(size, 256);
}

void ClsSFtp::put_UploadChunkSize(int size) {
    if (size >= 1 && size <= 999'999) m_uploadChunkSize = size;
}

void ClsSFtp::get_AccumulateBuffer(DataBuffer& out) const {
    m_accumulated.read([&](auto& bytes) { out.copyFrom(bytes); });
}

int ClsSFtp::get_InitializeFailCode() const {
    return m_initializeFailure.read([](auto& failure) { return int(failure.code); });
}

void ClsSFtp::get_InitializeFailReason(XString& out) const {
    m_initializeFailure.read([&](auto& failure) { return out.setFromUtf8(failure.reason); });
}

int ClsSFtp::get_LastStatusCode() const {
    return m_lastStatus.read([](auto& status) { return int(status.code); });
}

void ClsSFtp::get_LastStatusMessage(XString& out) const {
    m_lastStatus.read([&](auto& status) { out = status.message; });
}

void ClsSFtp::get_SyncedFiles(XString& out) const {
    out = m_syncedFiles.snapshot();
    out.trim2();
}

uint32_t ClsSFtp::get_XferByteCount() const { return uint32_t(std::min<uint64_t>(m_xferByteCount, UINT32_MAX)); }

void ClsSFtp::applySettings(SftpSession& session) const {
    session.idleTimeoutMs = uint32_t(get_IdleTimeoutMs());
    session.keepsAttributes = m_enableCache;
    session.filenameCharset.change([&](XString& charset) { get_FilenameCharset(charset); });
}

void ClsSFtp::keepSettings(KeptSettings& kept) const {
    _clsSshClient::keepSettings(kept.keep(m_enableCache, m_forceV3, m_includeDotDirs, m_preserveDate,
                                          m_syncCreateAllLocalDirs, m_utcMode, m_maxPacketSize, m_uploadChunkSize));
    kept.keep(m_filenameCharset, m_readDirMustMatch, m_readDirMustNotMatch, m_syncDirectives, m_syncMustMatch,
              m_syncMustMatchDir, m_syncMustNotMatch, m_syncMustNotMatchDir);
}

size_t ClsSFtp::getHeapSize() const {
    return m_accumulated.read([](auto& bytes) { return bytes.getSize(); });
}

void ClsSFtp::ClearSessionLog() {
    m_client.facts.change([](auto& facts) { facts.sessionLog.clear(); });
    if (const Ref<SshConnection> connection = m_client.connection()) connection->packets().sessionLog().clear();
}

// Connecting

Ref<SshConnection> ClsSFtp::checkConnected(LogBase& log) {
    Ref<SshConnection> connection = m_client.connection();
    if (!connection) log.LogError("Must first connect to the SSH server.");
    return connection;
}

bool ClsSFtp::isInitialized() const {
    const Link link = m_link.snapshot();
    return link.session && !link.session->hasEnded() && link.connection == m_client.connection();
}

// The server's DISCONNECT, if there was one, is kept. So is a new connection that somebody has made meanwhile.
void ClsSFtp::dropConnection(const Ref<SshConnection>& connection, LogBase& log) {
    if (!m_client.handleLostConnection(connection, log) && m_client.connection() == connection)
        m_client.dropConnection(log);
}

// What a user copies from elsewhere
static XString bareHostname(const XString& hostname) {
    XString bare(hostname);
    if (bare.view().starts_with("sftp://")) bare.replaceFirstOccuranceUtf8("sftp://", "", false);
    bare.replaceFirstOccuranceUtf8("ftp://", "", false);
    return bare;
}

static int portOf(int port, LogBase& log) {
    if (port != 21) return port ? port : 22;
    const LogContextExitor context(log, "warning");
    log.LogError("SFTP is a subsystem of SSH and requires connecting to an SSH server.");
    log.LogError("Connecting to an FTP server is incorrect.");
    log.LogError("The FTP protocol is unrelated to SSH.");
    return port;
}

bool ClsSFtp::Connect(const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "Connect_SFtp", progress);
    LogBase& log = call.log();
    set(m_serverIdentifier, XString());
    forgetSession();
    port = portOf(port, log);
    constexpr int mostRetries = 3;
    constexpr uint32_t pauseMs = 500;
    bool success = false;
    for (int retry = 0; !(success = connectTo(bareHostname(hostname), port, call)) && retry < mostRetries; ++retry) {
        // Some servers sign wrongly now and then.
        StringBuffer errors;
        log.LastErrorText(errors);
        const auto tells = [&](const char* server, const char* reason) {
            return errors.contains(server) && errors.contains(reason);
        };
        if (call.io.found.aborted || (!tells("Mocana SSH", "Invalid PKCS v1.5 PS separator") &&
                                      !tells("mod_sftp", "Invalid r/s in DSA signature validation")))
            break;
        platform::sleepMs(pauseMs);
    }
    if (success) {
        StringBuffer version;
        m_client.getServerVersion(version);
        set(m_serverIdentifier, XString(version));
    }
    return call.finish(success);
}

bool ClsSFtp::ConnectThroughSsh(ClsSsh& ssh, const XString& hostname, int port, ProgressEvent* progress) {
    PeerCall call(*this, "Connect_SFtp", progress);
    forgetSession();
    return call.finish(connectThrough(ssh, bareHostname(hostname), portOf(port, call.log()), call));
}

// What was learned of another server holds no more.
void ClsSFtp::forgetSession() {
    m_link.change([](Link& link) { link = {}; });
    m_initializeFailure.change([](auto& failure) { failure = {}; });
    m_lastStatus.change([](auto& status) { status = {}; });
    m_protocolVersion = 0;
}

// Starting SFTP

bool ClsSFtp::InitializeSftp(ProgressEvent* progress) {
    PeerCall call(*this, "InitializeSftp", progress);
    if (!call.takeTurn(m_turn)) return false;
    bool endedInstead = false;
    if (initSftp(endedInstead, call)) return call.finish(true);
    // Some servers end the channel when they don't like the version that is offered.
    if (!endedInstead || !checkConnected(call.log())) return call.finish(false);
    m_forceV3 = !m_forceV3;
    const bool success = initSftp(endedInstead, call);
    if (!success) m_forceV3 = !m_forceV3;
    return call.finish(success);
}

bool ClsSFtp::initSftp(bool& endedInstead, PeerCall& call) {
    LogBase& log = call.log();
    const LogContextExitor context(log, "initSftp");
    endedInstead = false;
    SftpSession::Server server;
    m_client.getServerVersion(server.identifier);
    log.LogDataSb("sshServerVersion", server.identifier);
    const Ref<SshConnection> connection = checkConnected(log);
    if (!connection) return false;
    if (!m_client.isAuthenticated())
        return fail(log,
                    "Not yet authenticated.  Call AuthenticatePw or AuthenticatePk prior to calling InitialilzeSftp.  "
                    "Make sure the authenticate method returns a success status.");
    if (isInitialized()) return fail(log, "InitializeSftp was already called once for this connection.");

    set(m_serverCharset, XString());
    int maxPacketSize = m_maxPacketSize;
    const auto serverIs = [&](const char* name) { return server.identifier.containsNoCase(name); };
    if (serverIs("VShell_3")) {
        log.LogInfo("Using 32K max download chunk size because of old VShell server limitations.");
        maxPacketSize = std::min(maxPacketSize, 32768);
    } else if (serverIs("comForte")) {
        log.LogInfo("Using 24K max download chunk size...");
        maxPacketSize = std::min(maxPacketSize, 24576);
    }
    const Ref<SftpSession> session = openSession(connection, server, maxPacketSize, call);
    if (!session) {
        m_client.handleLostConnection(connection, log);
        return false;
    }

    const bool takesOnlyV3 = serverIs("SSH-2.0-VShell_0") || serverIs("SSH-2.0-VShell_1") ||
                             serverIs("SSH-2.0-VShell_2") || serverIs("mod_sftp") || serverIs("SSH-2.0-Maverick_SSHD");
    if (m_forceV3)
        log.LogInfo("Using SFTP v3 because of ForceV3 property.");
    else if (takesOnlyV3)
        log.LogInfo("Using SFTP v3 for VShell, mod_sftp, and Maverick servers...");
    const uint32_t highest = m_forceV3 || takesOnlyV3 ? 3 : 6;
    log.LogDataUint32("highestAcceptableSftpProtocolVersion", highest);
    if (!session->initialize(highest, call.io, log)) {
        endedInstead = call.io.found.sshChannelEof || call.io.found.sshChannelClosed;
        session->end(log);
        // A server that is silent or talks nonsense will not be better for a second question.
        if (!endedInstead) dropConnection(connection, log);
        return false;
    }
    m_protocolVersion = session->version();
    const XString charset = session->filenameCharset.snapshot();
    if (!charset.equalsX(m_filenameCharset.snapshot())) set(m_serverCharset, charset);
    m_link.change([&](Link& now) { now = {session, connection}; });
    return true;
}

Ref<SftpSession> ClsSFtp::openSession(const Ref<SshConnection>& connection, SftpSession::Server& server,
                                      int maxPacketSize, PeerCall& call) {
    LogBase& log = call.log();
    const uint32_t idleMs = uint32_t(get_IdleTimeoutMs());
    SshChannelOpening opening;
    opening.maxPacketSize = uint32_t(maxPacketSize);
    opening.isSftp = true;
    SshChannel::Refusal refusal;
    const Ref<SshChannel> channel = connection->openChannel(opening, idleMs, call.io, log, &refusal);
    m_initializeFailure.change([&](auto& failure) { failure = refusal; });
    if (!channel) return nullptr;
    log.LogInfo("Session channel successfully opened.");
    log.LogDataUint32("channelNum", channel->number());
    server.windowSize = uint32_t(std::min<uint64_t>(channel->serverWindow(), UINT32_MAX));
    if (!channel->sendReqSubsystem("sftp", idleMs, call.io, log)) return nullptr;

    const auto session =
        makeRef<SftpSession>(makeRef<SshCarrier>(connection, channel), server, &connection->packets().sessionLog());
    applySettings(*session);
    return session;
}

}  // namespace quarvel
