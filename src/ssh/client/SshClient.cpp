#include "ssh/client/SshClient.h"

#include "net/transport/QuarvelSocket.h"
#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

// Connecting

bool SshClient::connect(TextView host, int port, const ConnectionSettings& connection, SshClientSettings& settings,
                        const SocketParams& io, LogBase& log) {
    const auto connect = [&](SshTransport& transport) { return transport.sshConnectAndSetup(connection, io, log); };
    return connectWithRetry(host, port, connect, settings, io, log);
}

bool SshClient::connectThrough(const Ref<SshConnection>& through, TextView host, int port, SshClientSettings& settings,
                               const SocketParams& io, LogBase& log) {
    // Not beside it: "localhost" would then be this machine, and get the password.
    if (!through) return fail(log, "The SSH object to connect through is not connected.");
    const auto connect = [&](SshTransport& transport) {
        const auto openChannel = [&](const SocketParams& channelIo, LogBase& channelLog) -> Ref<Carrier> {
            return SshCarrier::connect(through, host, port, settings.idleTimeoutMs, channelIo, channelLog,
                                       [this] { return m_isGivenUp.load(); });
        };
        return transport.sshConnectAndSetup(openChannel, io, log);
    };
    return connectWithRetry(host, port, connect, settings, io, log);
}

bool SshClient::connectWithRetry(TextView host, int port, const Connect& connect, SshClientSettings& settings,
                                 const SocketParams& io, LogBase& log) {
    const Turn connecting(m_connecting, 0, io, log);
    if (!connecting) return false;
    m_isGivenUp = false;
    const Outcome outcome = connectInner(host, port, connect, settings, io, log);
    if (outcome == Outcome::connected) return true;
    if (!settings.triesAgain || io.found.aborted || m_isGivenUp) return false;
    if (outcome == Outcome::closedDuringKex && !settings.preferRsaHostKey)
        settings.preferRsaHostKey = true;
    else if (outcome == Outcome::lostAfterIgnore && settings.enableCompression)
        settings.enableCompression = false;
    else
        return false;
    log.LogInfo("Connecting again...");
    return connectInner(host, port, connect, settings, io, log) == Outcome::connected;
}

SshClient::Outcome SshClient::connectInner(TextView host, int port, const Connect& connect, SshClientSettings& settings,
                                           const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "connectInner");
    log.LogData("hostname", host);
    log.LogDataLong("port", port);
    dropConnection(log);
    facts.change([](Facts& known) {
        known.disconnectCode = 0;
        known.disconnectReason.clear();
    });

    const Ref<SshTransport> transport = makeRef<SshTransport>();
    transport->settings.hostname.setString(host);
    transport->settings.port = port;
    transport->settings.clientIdentifier.setString(settings.clientIdentifier);
    transport->settings.forceCipher.setString(settings.forceCipher);
    transport->settings.allowCompression = settings.enableCompression;
    transport->settings.compressesLater = settings.compressesLater;
    transport->settings.preferRsaHostKeyAlgorithm = settings.preferRsaHostKey;
    transport->settings.useOldGexRequest = settings.useOldGexRequest;
    transport->idleTimeoutMs = settings.idleTimeoutMs;
    transport->readTimeoutMs = settings.readTimeoutMs;
    transport->sessionLog().keep(settings.keepSessionLog);
    m_attempt.change([&](Ref<SshPackets>& attempt) { attempt = transport; });
    const Outcome outcome = m_isGivenUp ? Outcome::failed : setUp(transport, connect, settings, io, log);
    m_attempt.change([](Ref<SshPackets>& attempt) { attempt = nullptr; });
    return outcome;
}

SshClient::Outcome SshClient::setUp(const Ref<SshTransport>& transport, const Connect& connect,
                                    SshClientSettings& settings, const SocketParams& io, LogBase& log) {
    if (!connect(*transport)) {
        facts.change([&](Facts& known) { transport->sessionLog().copyTo(known.sessionLog); });
        return transport->closedDuringKex() ? Outcome::closedDuringKex : Outcome::failed;
    }
    settings.enableCompression = transport->settings.allowCompression;
    settings.preferRsaHostKey = transport->settings.preferRsaHostKeyAlgorithm;
    if (QuarvelSocket* socket = transport->carrier()->tcp()) socket->logSocketOptions(log);

    const auto connection = makeRef<SshConnection>(transport);
    connection->setKeepAliveMs(settings.keepAliveMs);
    const bool sent = connection->sendIgnore(settings.idleTimeoutMs, io, log);
    if (!transport->isConnected(log)) {
        log.LogError("Lost connection after sending IGNORE.");
        return Outcome::lostAfterIgnore;
    }
    if (!sent) return Outcome::failed;
    m_link.change([&](Link& link) { link = {connection, false}; });
    if (!m_isGivenUp) return Outcome::connected;
    dropConnection(log);
    return Outcome::failed;
}

bool SshClient::isConnected(TextView options) const {
    LogNull log;
    log.setOptions(options);
    const Ref<SshConnection> connection = this->connection();
    return connection && connection->transport()->isConnected(log);
}

void SshClient::disconnect(LogBase& log) {
    m_isGivenUp = true;
    if (const Ref<SshPackets> attempt = m_attempt.snapshot()) attempt->end(log);
    dropConnection(log);
}

void SshClient::dropConnection(LogBase& log) {
    const Ref<SshConnection> connection = this->connection();
    if (!connection) return;
    letGo(connection);
    connection->packets().end(log);
}

// Whoever connected anew meanwhile keeps his connection.
bool SshClient::letGo(const Ref<SshConnection>& connection) {
    facts.change([&](Facts& known) { connection->packets().sessionLog().copyTo(known.sessionLog); });
    return m_link.change([&](Link& link) {
        const bool isMine = link.connection == connection;
        if (isMine) link = {};
        return isMine;
    });
}

bool SshClient::handleLostConnection(const Ref<SshConnection>& connection, LogBase& log) {
    if (!connection || !connection->packets().hasEnded()) return false;
    uint32_t code;
    StringBuffer reason;
    if (connection->packets().getDisconnect(code, reason)) {
        log.LogError("Received SSH disconnect!");
        log.LogDataUint32("disconnectCode", code);
        log.LogDataSb("disconnectReason", reason);
        facts.change([&](Facts& known) {
            known.disconnectCode = code;
            known.disconnectReason.setString(reason);
        });
    } else {
        log.LogError("Socket connection lost, all channels closed.");
    }
    letGo(connection);
    return true;
}

void SshClient::lookForLoss(LogBase& log) {
    const Ref<SshConnection> connection = this->connection();
    if (!connection) return;
    LogNull quiet;
    const SocketParams io;
    (void)connection->await([] { return false; }, pollOnce, io, quiet);
    if (!connection->transport()->isConnected(quiet)) connection->packets().end(quiet);
    handleLostConnection(connection, log);
}

// Logging in

bool SshClient::authenticate(const Attempt& attempt, const SocketParams& io, LogBase& log) {
    return tryLogin(
        attempt, [] { return true; }, io, log);
}

bool SshClient::startKeyboardAuth(const XString& user, XString& xml, const SocketParams& io, LogBase& log) {
    return tryLogin([&](SshLogin& login) { return login.startKeyboardAuth(user, xml); },
                    [&] { return xml.view().starts_with("<success>"); }, io, log);
}

bool SshClient::continueKeyboardAuth(const XBurnAfterUsing& response, XString& xml, const SocketParams& io,
                                     LogBase& log) {
    return tryLogin([&](SshLogin& login) { return login.continueKeyboardAuth(response, xml); },
                    [&] { return xml.view().starts_with("<success>"); }, io, log);
}

bool SshClient::tryLogin(const Attempt& attempt, const std::function<bool()>& isLogin, const SocketParams& io,
                         LogBase& log) {
    const Link link = m_link.snapshot();
    if (!link.connection) return fail(log, "Not connected.");
    if (link.isAuthenticated) {
        facts.change([](Facts& known) { known.authFailReason = alreadyAuthenticated; });
        return fail(log, "Already authenticated.");
    }
    SshLogin login(*link.connection, io, log);
    const bool success = attempt(login);
    facts.change([&](Facts& known) {
        known.authFailReason = login.failReason;
        known.passwordChangeRequested = login.passwordChangeRequested;
        known.userAuthBanner = login.banner;
    });
    if (success && isLogin())
        m_link.change([&](Link& now) { now.isAuthenticated |= now.connection == link.connection; });
    if (!success) handleLostConnection(link.connection, log);
    return success;
}

// What applications read and set

void SshClient::getSessionLog(StringBuffer& out) const {
    if (const Ref<SshConnection> connection = this->connection())
        connection->packets().sessionLog().copyTo(out);
    else
        facts.read([&](const Facts& known) { out.setString(known.sessionLog); });
}

void SshClient::getFingerprint(StringBuffer& out) const {
    out.clear();
    if (const Ref<SshConnection> connection = this->connection()) connection->transport()->getFingerprint(out);
}

void SshClient::getServerVersion(StringBuffer& out) const {
    out.clear();
    if (const Ref<SshConnection> connection = this->connection()) out.setString(connection->packets().serverVersion());
}

void SshClient::apply(const SshClientSettings& settings) const {
    const Ref<SshConnection> connection = this->connection();
    if (!connection) return;
    SshPackets& packets = connection->packets();
    packets.idleTimeoutMs = settings.idleTimeoutMs;
    packets.readTimeoutMs = settings.readTimeoutMs;
    packets.sessionLog().keep(settings.keepSessionLog);
}

void SshClient::applyToSocket(const std::function<void(QuarvelSocket&)>& change) const {
    const Ref<SshConnection> connection = this->connection();
    const Ref<Carrier> carrier = connection ? connection->transport()->carrier() : nullptr;
    if (QuarvelSocket* socket = carrier ? carrier->tcp() : nullptr) change(*socket);
}

}  // namespace quarvel
