/*
 * Opens, secures and closes the control connection of an FTP session. ftpConnect and ProxyConnect
 * reset what the last session left and then use connectAs, which calls connectOnce once or twice;
 * that dials, reads the greeting and, for explicit TLS, runs authTls. The TLS session is kept in
 * m_control.session for the data connections to resume. pbsz_protp runs before a data connection
 * is opened and settles with the server whether that one is encrypted. A failed attempt drops the
 * connection and leaves its reason in io.found.connectFailReason.
 */
#include "ftp/Ftp2Engine.h"
#include "net/transport/tls/TlsVersions.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

bool allowsOnlyTls13(int protocol) { return tlsVersionRange(protocol).lowest == TlsVersion::tls13; }

}  // namespace

_qvFtp2::~_qvFtp2() {
    if (const Ref<Socket2> connection = controlConnection())
        connection->sockCloseNoLog(Socket2::Closing::quick, pollOnce);
    closeListener();
}

void _qvFtp2::resetSession() {
    state.change([](State& current) { current.connectVerified = current.hasModeZ = false; });
    m_server = {};
    settings.forgetServer();
    m_control.namesAre1252 = false;
    m_control.listedNames.clear();
    if (const Ref<Socket2> old = controlConnection()) old->sockCloseNoLog(Socket2::Closing::quick, 60);
    m_control.drop();
    m_control.clearSessionLog();
    m_timeSetting = TimeSetting::unknown;
    m_sentPbsz = m_controlUsedTls = m_isBinary = m_isModeZ = m_listingIsFresh = false;
    m_madeDataConnection = false;
}

// Many servers take a data connection only with the session of the control connection, and one of TLS 1.3 cannot be
// resumed here. So that is for servers that have nothing older.
bool _qvFtp2::connectAs(TextView host, int port, const SocketParams& io, LogBase& log) {
    // With settings.ssl the connection is TLS from the start, so AUTH is left out even if authTls
    // or authSsl is set.
    const bool explicitTls = !settings.ssl && (settings.authTls || settings.authSsl);
    m_connectedTo = host;
    m_offerTls13 = allowsOnlyTls13(connectionSettings.tls.protocol);
    bool connected = connectOnce(host, port, explicitTls, io, log);
    // Only a missing server hello hints that the server knows nothing older than TLS 1.3.
    // connectOnce has dropped the first connection, so the second attempt begins anew with
    // dialling and greeting.
    if (!connected && !m_offerTls13 && io.found.connectFailReason == noServerHello && !io.queryAbort(log)) {
        log.LogInfo("Connecting once more, with TLS 1.3.");
        // Stays set for the session, so that convertDataConnToSsl offers TLS 1.3 on the data
        // connections as well.
        m_offerTls13 = true;
        connected = connectOnce(host, port, explicitTls, io, log);
    }
    // Renamed only now, because the decision above needs to see noServerHello.
    if (!connected && explicitTls && io.found.connectFailReason == noServerHello)
        io.found.connectFailReason = authFailed;
    return connected;
}

bool _qvFtp2::connectOnce(TextView host, int port, bool explicitTls, const SocketParams& io, LogBase& log) {
    FtpReply greeting;
    for (bool second : {false, true}) {
        const Ref<Socket2> connection = makeRef<Socket2>();
        connection->setTcpNoDelay(true, log);
        m_control.use(connection);
        ConnectionSettings with = connectionSettings;
        with.tls.offerTls13 = m_offerTls13;
        if (!connection->socket2Connect(host, port, settings.ssl, with, settings.idleTimeoutMs, io, log)) {
            log.LogDataLong("ConnectFailReason", io.found.connectFailReason);
            m_control.drop();
            return false;
        }
        connection->setKeepAlive(true);
        m_controlUsedTls = settings.ssl;
        connection->getSslSessionInfo(m_control.session);

        const bool received = m_control.receive(greeting, io, log);
        state.change([&](State& current) { current.greeting = greeting.text; });
        // 221 is the code for a closing connection, so the server is dialled once more after 50
        // ms. A second 221 is not retried and goes through the checks below like any other
        // greeting.
        if (received && greeting.status == 221 && !second) {
            log.LogInfo("Retrying after 221 initial response...");
            connection->sockCloseNoLog(Socket2::Closing::quick, 60);
            m_control.clearSessionLog();
            platform::sleepMs(50);
            continue;
        }
        log.LogDataLong("initialStatus", greeting.status);
        log.LogDataMax("initialResponse", greeting.text, 2000);
        if (!received || !greeting.isPositive()) return refuseConnection(refusingGreeting, io, log);
        break;
    }
    if (!explicitTls) return true;
    log.LogInfo("converting to secure connection...");
    if (authTls(io, log)) {
        log.LogInfo("successfully converted to secure connection...");
        return true;
    }
    // What follows would be in the clear.
    return refuseConnection(io.found.connectFailReason == noServerHello ? int(noServerHello) : authFailed, io, log);
}

// Returns false in every case, so that connectOnce can end with it. noServerHello is passed in
// unchanged, since connectAs looks for it.
bool _qvFtp2::refuseConnection(int reason, const SocketParams& io, LogBase& log) {
    if (const Ref<Socket2> connection = controlConnection()) connection->sockCloseNoLog(Socket2::Closing::clean, 100);
    m_control.drop();
    io.found.connectFailReason = reason;
    log.LogDataLong("ConnectFailReason", reason);
    return false;
}

bool _qvFtp2::ftpConnect(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "ftpConnect");
    resetSession();
    log.LogDataSb("Hostname", settings.hostname);
    log.LogDataLong("Port", settings.port);
    if (settings.ssl) log.LogInfo("Connecting via SSL/TLS");
    log.LogDataUint32("IdleTimeoutMs", settings.idleTimeoutMs);
    if (!connectAs(settings.hostname, settings.port, io, log)) return false;
    noteGreeting(log);
    state.change([](State& current) { current.connectVerified = true; });
    return true;
}

// Connects to the proxy in place of the server. noteGreeting is left out, as the greeting comes
// from the proxy and tells nothing of the server behind it.
bool _qvFtp2::ProxyConnect(TextView host, int port, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "ProxyConnect");
    resetSession();
    log.LogData("proxyHostname", host);
    log.LogDataLong("port", port);
    if (settings.ssl) log.LogInfo("Connecting via SSL/TLS");
    log.LogDataUint32("connectTimeoutMs", connectionSettings.connectTimeoutMs);
    log.LogDataUint32("idleTimeoutMs", settings.idleTimeoutMs);
    if (!connectAs(host, port, io, log)) return false;
    state.change([](State& current) { current.connectVerified = true; });
    return true;
}

// Servers that have to be treated in their own way.
void _qvFtp2::noteGreeting(LogBase& log) {
    const StringBuffer greeting = this->greeting();
    if (greeting.containsNoCase("SecurePortal2000") || greeting.contains(" TANDEM") ||
        log.hasOption("IGNORE_INTERMEDIATE_REPLY_BYTE_COUNT"))
        m_server.ignoreIntermediateByteCount = true;
    if (greeting.containsNoCase(" ProFTPD ")) m_server.proFtpd = true;
    if (greeting.containsNoCase("GIS FTP Server (java -1")) {
        log.LogInfo("Skipping the TYPE I command that is normally sent after login.");
        m_server.skipType = true;
    }
}

bool _qvFtp2::authTls(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "authTls");
    FtpReply reply;
    // AUTH goes out in the clear, and the handshake may begin only once the server has agreed. If
    // both settings are on, TLS is asked for.
    if (!simpleCommand("AUTH", settings.authTls ? "TLS" : "SSL", 200, 399, reply, io, log)) return false;
    m_control.session.clearSessionInfo();
    const Ref<Socket2> connection = controlConnection();
    if (!connection) return fail(log, "Not connected.");
    ConnectionSettings with = connectionSettings;
    with.tls.offerTls13 = m_offerTls13 || allowsOnlyTls13(with.tls.protocol);
    if (!connection->convertToTls({}, with, settings.idleTimeoutMs, io, log)) {
        // The reason is carried over the call of requireConnection, because connectAs decides by
        // it whether to try TLS 1.3.
        const int reason = io.found.connectFailReason;
        m_control.requireConnection(log);
        io.found.connectFailReason = reason;
        return fail(log, "Failed to convert channel to SSL/TLS");
    }
    connection->getSslSessionInfo(m_control.session);
    m_controlUsedTls = true;
    // Any status will do here; only a reply that doesn't come is a failure. PBSZ has to precede
    // PROT, and pbsz_protp may send PROT again before a data connection.
    if (!askForReply("PBSZ", "0", reply, io, log)) return false;
    m_sentPbsz = true;
    if (!askForReply("PROT", "P", reply, io, log)) return false;
    if (reply.text.containsNoCase("Fallback")) log.LogInfo("Server chooses to fallback to unencrypted channel..");
    return true;
}

// True with whatever reply.
bool _qvFtp2::askForReply(TextView command, TextView argument, FtpReply& reply, const SocketParams& io, LogBase& log) {
    return simpleCommand(command, argument, 0, 999, reply, io, log);
}

bool _qvFtp2::pbsz_protp(bool& isPrivate, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "pbsz_protp", isLoud(log));
    if (log.isVerbose()) {
        log.LogDataSb("dataProtection", settings.dataProtection);
        log.LogDataBool("control_is_tls", m_controlUsedTls);
    }
    const bool mustBePrivate = settings.dataProtection.equals("private");
    // "private" asks for encryption even on a plain control connection, and "clear" doesn't ask
    // for it even on an encrypted one; anything else follows the control connection.
    const bool wanted = mustBePrivate || (m_controlUsedTls && !settings.dataProtection.equals("clear"));
    isPrivate = wanted;
    if (!wanted && !m_controlUsedTls) return true;
    const StringBuffer greeting = this->greeting();
    for (const char* family : {"Global eXchange Services Secure FTP", "RBCNG FTPS", "EAS File Service"})
        if (greeting.contains(family)) return true;

    FtpReply reply;
    if (wanted && !m_sentPbsz && !askForReply("PBSZ", "0", reply, io, log)) return false;
    if (!askForReply("PROT", wanted ? "P" : "C", reply, io, log)) return false;
    const auto fallsBack = [&] { return reply.text.containsNoCase("Fallback"); };
    // This has to come before the 5xx case, which would accept the opposite: with "private", a 534
    // to PROT P would lead to PROT C and an unencrypted transfer.
    if (mustBePrivate && (!reply.isPositive() || fallsBack())) {
        log.LogDataSb("reply", reply.text);
        return fail(log, "The server refuses to protect the data connection, as DataProtection asks.");
    }
    // Without "private" the server has its way. A 5xx to PROT P leads to PROT C and isPrivate
    // false; one to PROT C leads to PROT P and isPrivate true.
    if (reply.status >= 500 && reply.status <= 599) {
        if (!askForReply("PROT", wanted ? "C" : "P", reply, io, log)) return false;
        isPrivate = !wanted;
    }
    if (fallsBack()) {
        log.LogInfo("Server chooses to fallback to unencrypted channel.");
        isPrivate = false;
    }
    return true;
}

// TLS is taken off only after a 2xx reply, on the same socket. m_controlUsedTls stays true, so
// pbsz_protp decides about data connections as before.
bool _qvFtp2::clearControlChannel(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "clearControlChannel");
    FtpReply reply;
    if (!simpleCommand("CCC", {}, 200, 299, reply, io, log)) return false;
    const Ref<Socket2> connection = controlConnection();
    return connection ? connection->convertFromTls(settings.idleTimeoutMs, io, log) : fail(log, "Not connected.");
}

void _qvFtp2::Disconnect(bool sendQuit, const SocketParams& io, LogBase& log) {
    const Ref<Socket2> connection = controlConnection();
    if (!connection) return;
    // An idle timeout of 0 sets no limit, so ms itself is used. With 60000, QUIT gets 3000 ms and
    // the close 2000; with 1000, both get 1000.
    const auto atMost = [&](uint32_t ms) { return settings.idleTimeoutMs ? std::min(settings.idleTimeoutMs, ms) : ms; };
    if (sendQuit && isConnected()) {
        LogContextExitor context(log, "Disconnect");
        // simpleCommand is given no time of its own, so the setting is lowered for QUIT and has to
        // be put back afterwards.
        const uint32_t before = std::exchange(settings.idleTimeoutMs, atMost(3000));
        FtpReply reply;
        if (!simpleCommand("QUIT", {}, 200, 299, reply, io, log)) log.LogInfo("The server did not say goodbye.");
        settings.idleTimeoutMs = before;
    }
    connection->sockClose(Socket2::Closing::clean, atMost(2000), io.monitor(), log);
    m_control.drop();
    m_timeSetting = TimeSetting::unknown;
    m_sentPbsz = false;
}

}  // namespace quarvel
