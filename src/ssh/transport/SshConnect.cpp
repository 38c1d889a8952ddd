/*
 * Brings an SSH connection from nothing to its first keys: a TCP connection, straight or through a
 * SOCKS or HTTP proxy, then the identification lines of both sides, then the first key exchange.
 * sshConnectAndSetup runs this course as one attempt and repeats it with a new carrier when
 * sshSetupConnection names a setting worth changing. The attempts share the object's settings, so
 * what a retry or the server's version changes there stays for later ones. m_lock guards
 * m_carrier, since another thread may end the connection meanwhile; the buffers and counters are
 * reset without it.
 */
#include "core/AccountingPause.h"
#include "net/transport/HttpProxyClient.h"
#include "net/transport/SocksClient.h"
#include "platform/Clock.h"
#include "ssh/transport/SshTransport.h"

// How a connection comes about: the way to the server, who both sides are, the first keys.

namespace quarvel {

bool SshTransport::sshConnectAndSetup(const ConnectionSettings& connection, const SocketParams& io, LogBase& log) {
    return sshConnectAndSetup(
        [&](const SocketParams& socketIo, LogBase& socketLog) { return sshConnect(connection, socketIo, socketLog); },
        io, log);
}

// Up to three attempts: one with the settings as they are, one with compression allowed, one with
// the other form of the group exchange request. The order matters, as the second attempt may
// itself ask for the third, while a wish for compression after the flip is not followed.
bool SshTransport::sshConnectAndSetup(const Connect& connect, const SocketParams& io, LogBase& log) {
    m_closedDuringKex = false;
    if (!m_wakeup) return fail(log, "The system has no more handles.");
    Retry retry = Retry::none;
    const auto attempt = [&] {
        // Cleared for each attempt, because a connect that fails leaves it untouched and an old
        // wish would cause another attempt.
        retry = Retry::none;
        const Ref<Carrier> carrier = connect(io, log);
        return carrier && sshSetupConnection(carrier, retry, io, log);
    };
    bool success = attempt();
    if (!success && retry == Retry::compression) {
        settings.allowCompression = true;
        success = attempt();
    }
    if (!success && retry == Retry::otherGexRequest) {
        settings.useOldGexRequest = !settings.useOldGexRequest;
        success = attempt();
    }
    // An end by another thread shows up as the failure of some step, so it is told apart here and
    // reported as aborted.
    if (success || !wasEnded()) return success;
    io.found.aborted = true;
    return fail(log, "Closed by another thread while connecting.");
}

Ref<Carrier> SshTransport::sshConnect(const ConnectionSettings& connection, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sshConnect");
    io.initFlags();
    io.found.triedToConnect = true;
    io.found.throughProxy = false;
    const Ref<QuarvelSocket> socket = makeRef<QuarvelSocket>();
    {
        std::lock_guard lock(m_lock);
        m_carrier = socket;  // already now: who ends the connection ends this, too
    }
    // Asked after m_carrier is set: an end that came earlier is seen here, and one that comes
    // later finds the socket there. The other way round, an end in between would be missed.
    if (wasEnded()) return {};
    socket->setThrottleDown(connection.throttleDown);
    socket->setThrottleUp(connection.throttleUp);
    const TextView host = settings.hostname;
    const int port = settings.port;
    const bool isProxied = connection.socks.version != 0 || connection.httpProxy.hasHttpProxy();
    // SOCKS goes before an HTTP proxy where both are set.
    const bool connected =
        connection.socks.version == 4   ? socks4Connect(host, port, *socket, connection, idleTimeoutMs, io, log)
        : connection.socks.version == 5 ? socks5Connect(host, port, *socket, connection, idleTimeoutMs, io, log)
        : isProxied ? httpProxyConnect(host, port, false, *socket, connection, idleTimeoutMs, io, log)
                    : socket->connectSocket(host, port, connection, io, log);
    if (!connected) {
        log.LogError("Failed to establish initial TCP/IP connection");
        log.LogDataSb("hostname", settings.hostname);
        log.LogDataLong("port", port);
        return {};
    }
    if (isProxied) {
        io.found.throughProxy = true;
        io.found.proxiedHost.setString(host);
        io.found.proxiedPort = port;
    }
    log.LogInfo("Established TCP/IP connection with SSH server");
    socket->setTcpNoDelay(true, log);
    // Cleared only now, so a failed connect leaves the log of the connection before, while a retry
    // that gets this far starts it anew.
    sessionLog().clear();
    sessionLog().event("Established TCP/IP connection with SSH server");
    return socket;
}

bool SshTransport::sshSetupConnection(Ref<Carrier> carrier, Retry& retry, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "sshSetupConnection");
    {
        std::lock_guard lock(m_lock);
        m_carrier = std::move(carrier);
    }
    if (!restart()) {
        close(0, log);
        return false;
    }
    constexpr uint64_t mostWaits = 10;  // some have slow processors
    // One end for the whole setup, however many waits it takes: a limit of 30000 ms for one wait
    // gives 300000 ms in all.
    m_setupEnd = platform::tickCount64() + mostWaits * waitLimit(idleTimeoutMs);
    // Nobody else uses the rest yet.
    m_writer.emplace();
    m_reader.emplace();
    // A retry runs on the same object, so bytes, positions and flags of the failed attempt must
    // go, or the new server's stream would be read from the wrong place.
    m_unsent.clear();
    m_sending.clear();
    m_arrived.clear();
    m_sendingAt = m_arrivedAt = 0;
    m_packed = m_sendingUpTo = 0;
    m_held.clear();
    m_heldSize = 0;
    m_holds = m_isLoggedIn = m_isCutOff = m_isStrict = false;
    m_received = 0;
    m_exchange.reset();
    m_exchanges = 0;
    // The session identifier comes from the first exchange of a connection and then stays, so a
    // new connection must begin without one.
    m_sessionId.clear();
    m_serverVersion.clear();

    if (!exchangeIdentifications(io, log)) return (close(0, log), false);
    // Stands between the two because the quirks need the server's version and must change the
    // settings before startExchange runs.
    applyVersionQuirks(log);
    if (startExchange(log) && awaitFirstKeys(io, log)) return true;
    io.logSocketResults("sshKeyExchange", log);
    // A retry is considered only while there is time left and nobody has aborted.
    if (!io.found.aborted && m_exchange && platform::tickCount64() < m_setupEnd) {
        const SshKeyExchange::Step step = m_exchange->step();
        const bool isUnanswered = step == SshKeyExchange::Step::group || step == SshKeyExchange::Step::reply;
        if (isUnanswered) log.LogError("Failed to read KEX init response");
        m_closedDuringKex = step == SshKeyExchange::Step::reply && io.found.closed;
        if (m_exchange->wantsCompression && !settings.allowCompression) retry = Retry::compression;
        // Comes last and so wins over compression if both apply. A server that leaves the group or
        // reply step unanswered is tried with the other request form, too.
        if (m_exchange->wantsOtherGexRequest || isUnanswered) retry = Retry::otherGexRequest;
    }
    close(0, log);
    return false;
}

// Identifications

bool SshTransport::exchangeIdentifications(const SocketParams& io, LogBase& log) {
    const AccountingPause pause(io.monitor());
    const ReceiverPause receiverPause(io);
    std::string line(TextView(settings.clientIdentifier).view());
    line += "\r\n";
    log.LogData("clientIdentifier", line);
    log.LogInfo("Sending client identifier...");
    size_t sent = 0;
    if (!m_carrier->send({reinterpret_cast<const uint8_t*>(line.data()), line.size()}, sent, idleTimeoutMs, io, log))
        return fail(log, "Failed to send initial protocol version string ");
    log.LogInfo("Done sending client identifier.");
    sessionLog().sent(settings.clientIdentifier);

    log.LogInfo("Reading server version...");
    if (!readServerIdentification(io, log)) {
        // Although the read failed, m_serverVersion holds the line if it was a greeting with 220,
        // which is how FTP servers begin.
        if (!m_serverVersion.beginsWith("220 ")) return false;
        m_serverVersion.trim();
        log.LogDataSb("received", m_serverVersion);
        for (const char* hint :
             {"You are trying to connect to an FTP server.",
              "An FTP server expects to communicate using the FTP protocol.",
              "However, this is trying to establish a connection to an SSH server using the SSH protocol.",
              "(The SFTP protocol is the Secure File Transfer over SSH, whereas FTPS is the FTP protocol over SSL/TLS)",
              "You should instead use Quarvel FTP2 to connect to an FTP server."})
            log.LogError(hint);
        return false;
    }
    log.updateLastJsonData("serverVersion", m_serverVersion);
    // Version 1.99 is how a server says that it speaks both 2.0 and the older protocol: SSH-1.5 is
    // turned away here, SSH-1.99 goes on.
    if (m_serverVersion.beginsWith("SSH-1") && !m_serverVersion.beginsWith("SSH-1.99")) {
        log.LogError("The older SSH v1.* protocol is not supported.");
        return fail(log, "Quarvel only implements the SSH v2.0 (or greater) protocol.");
    }
    sessionLog().received(m_serverVersion);
    log.LogDataSb("serverVersion", m_serverVersion);
    return true;
}

// A server may say other things before it says who it is.
bool SshTransport::readServerIdentification(const SocketParams& io, LogBase& log) {
    constexpr int mostLines = 1000;
    for (int i = 0; i <= mostLines; ++i) {
        StringBuffer line;
        if (!readLine(line, io, log)) {
            log.LogError("Failed to read initial server version string");
            const auto received = m_arrived.bytes().subspan(m_arrivedAt);
            if (!received.empty())
                log.LogDataQP("bytesReceived", received.data(), std::min<size_t>(received.size(), 1024));
            return fail(log,
                        "Hint: One possible cause for this error is if the SSH/SFTP server has banned (or temporarily "
                        "banned) your IP address.  Perhaps a login failed too many times in a brief time period.");
        }
        if (line.beginsWith("SSH-")) return m_serverVersion.setString(line);
        if (line.beginsWith("220 ")) {
            m_serverVersion.setString(line);
            return fail(log, "Not an SSH server.");
        }
        log.LogDataSb("initialDataFromSshServer", line);
    }
    return fail(log, "The server sends too many lines before its version.");
}

// What follows the line stays for the packets.
bool SshTransport::readLine(StringBuffer& line, const SocketParams& io, LogBase& log) {
    constexpr size_t longestLine = 8192;
    for (size_t looked = 0;;) {
        // Taken anew in each round, since receiving may move the bytes. Positions count from
        // m_arrivedAt: for SSH-2.0-x, CR, LF and more, end is 10, the line keeps 9 characters and
        // m_arrivedAt moves on by 11.
        const std::string_view arrived = m_arrived.text().substr(m_arrivedAt);
        if (const size_t end = arrived.find('\n', looked); end != std::string_view::npos) {
            line.setString(arrived.substr(0, end));
            while (line.endsWith("\r")) line.shorten(1);
            m_arrivedAt += end + 1;
            return true;
        }
        // The next search starts behind what was already looked through. 8192 bytes without a line
        // end still allow another read, 8193 do not.
        looked = arrived.size();
        if (looked > longestLine) return fail(log, "The server's first line is too long.");
        if (!mayStillSetUp(io, log) || !m_carrier->receive(longestLine, m_arrived, idleTimeoutMs, io, log))
            return false;
    }
}

// False: a server that always sends a little more has had its time.
bool SshTransport::mayStillSetUp(const SocketParams& io, LogBase& log) const {
    if (platform::tickCount64() < m_setupEnd) return true;
    io.found.timedOut = true;
    return fail(log, "The server takes too long to set up the connection.");
}

// Each text may stand anywhere in the server's version and works as a beginning: OpenSSH_7 takes
// in 7.0 to 7.9. A match overrides what the settings said before.
void SshTransport::applyVersionQuirks(LogBase& log) {
    const auto is = [&](std::initializer_list<const char*> versions) {
        return std::ranges::any_of(versions, [&](const char* text) { return m_serverVersion.contains(text); });
    };
    if (is({"FlowSsh", "XFB.Gateway", "RemotelyAnywhere"})) {
        settings.preferRsaHostKeyAlgorithm = true;
        log.LogInfo("Preference automatically given to RSA host key algorithm for some servers...");
    }
    if (is({"SSH-2.0-OpenSSH_4.0", "SSH-2.0-OpenSSH_4.1", "SSH-2.0-OpenSSH_4.2", "SSH-2.0-OpenSSH_3."}))
        settings.preferCtrCiphers = false;
    if (is({"OpenSSH_7", "OpenSSH_6", "OpenSSH_8", "OpenSSH_9", "OpenSSH_10", "Erlang", "WS_FTP-SSH_8", "WS_FTP-SSH_9",
            "WS_FTP-SSH_1", "SSH-2.0-Cisco-1.2", "SSH-1.99-Cisco-1", "Devart-6.0"}))
        settings.useOldGexRequest = false;
}

}  // namespace quarvel
