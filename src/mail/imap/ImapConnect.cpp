/*
 * Opens and ends the connection of an IMAP session and keeps the session's state in step with it.
 * connect drops the old connection, starts again from the settings that were asked for, has the
 * port corrected or refused, and then lets talkFirst open the socket, read the greeting and change
 * to TLS if STARTTLS is wanted. closeConnection ends the talk before the socket, and keeps a
 * socket that has an SSH tunnel for the next connect. What is known of the mailbox goes with
 * forgetMailbox, the login with endSession.
 */
#include <algorithm>

#include "mail/imap/ImapSession.h"
#include "net/names/ServiceHosts.h"
#include "ssh/transport/SshConnection.h"

namespace quarvel {

// Whether a host belongs to a service. Services without a name match nothing.
static bool isService(TextView host, ServiceHost service, bool whole) {
    StringBuffer name;
    serviceHost(service, name);
    const StringBuffer given(host);
    // If whole is false, the service's name may stand anywhere in the host, so subdomains match as
    // well.
    return !name.isEmpty() && (whole ? given.equalsNoCase(name) : given.containsNoCase(name));
}

void _qvImap::autoFixPorts(TextView host, LogBase& log) {
    settings.change([&](ImapSettings& all) {
        if (!all.autoFix) return;
        const auto tell = [&](const char* what) {
            log.LogInfo(what);
            log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
        };
        // The POP3 ports are exchanged first, so that the rules below apply to the result: 110
        // with ssl set becomes 143 and then ends up with startTls in place of ssl.
        if (all.port == 995) {
            tell("AutoFix: Port 995 is for POP3 over SSL/TLS.  Using standard IMAP SSL/TLS port 993.");
            all.port = 993;
        } else if (all.port == 110) {
            tell("AutoFix: Port 110 is for POP3.  Using standard IMAP port 143.");
            all.port = 143;
        }
        if (all.port == 993) {
            // Tells only of a real change; the two assignments below do nothing if the settings
            // were right.
            if (!all.ssl || all.startTls) tell("AutoFix: IMAP port 993 is traditionally for implicit SSL/TLS.");
            all.ssl = true;
            all.startTls = false;
        } else if (all.port == 143 && isService(host, ServiceHost::imapTlsHost, true)) {
            log.LogError("GMail does not allow unencrypted connections, auto-fixing to use TLS/SSL...");
            all.port = 993;
            all.ssl = true;
            all.startTls = false;
        } else if (all.port == 143 && all.ssl) {  // TLS was asked for, so nothing goes out in the clear
            tell("AutoFix: IMAP port 143 is traditionally NOT for implicit SSL/TLS.");
            all.ssl = false;
            all.startTls = true;
        }
    });
}

bool _qvImap::checkPort(TextView host, LogBase& log) {
    static constexpr struct {
        int port;
        const char* error;
    } others[] = {
        {25, "Port 25 is the SMTP port, not IMAP."},           {110, "Port 110 is the POP3 port, not IMAP."},
        {465, "Port 465 is the SMTP SSL/TLS port, not IMAP."}, {587, "Port 587 is the SMTP port, not IMAP."},
        {995, "Port 995 is the POP3 SSL/TLS port, not IMAP."},
    };
    const bool isTlsService = isService(host, ServiceHost::imapTlsDomain, false);
    return settings.change([&](ImapSettings& all) {
        // connect calls autoFixPorts before this, so 110 and 995 get here only with autoFix off.
        // The SMTP ports 25, 465 and 587 are refused either way.
        for (auto& other : others) {
            if (all.port != other.port) continue;
            log.LogError(other.error);
            return fail(log,
                        "An IMAP client must connect to the IMAP service.  (The client and server must speak the same "
                        "protocol.)");
        }
        // Also possible only with autoFix off. For the known TLS service ssl is turned on all the
        // same; for other hosts the setting stands and a warning is logged.
        if (all.port == 993 && !all.ssl) {
            all.ssl = isTlsService;
            if (!isTlsService) log.LogInfo("Warning: Port 993 is normally SSL. Set the imap.Ssl property = True");
        }
        // Holds for this connection, since connect starts again from own.separator.
        if (isTlsService) all.separator.setString("/");
        return true;
    });
}

bool _qvImap::connect(TextView host, const ConnectionSettings& connection, const SocketParams& io, LogBase& log) {
    const LogContextExitor context(log, "connectInner");
    closeConnection(io, log);
    endSession();
    state.change([](auto& all) {
        for (StringBuffer* text : {&all.lastAppendedMime, &all.lastCommand, &all.lastIntermediateResponse})
            text->clear();
    });
    setLastResponse(StringBuffer());
    // What was corrected for one host must not carry over to the next. If own.port is 143 and was
    // changed to 993 for the last host, this one starts from 143 again.
    settings.change([](ImapSettings& all) {
        all.port = all.own.port;
        all.ssl = all.own.ssl;
        all.startTls = all.own.startTls;
        all.separator = all.own.separator;
    });
    autoFixPorts(host, log);
    if (!checkPort(host, log)) return false;
    if (!talkFirst(host, connection, io, log)) {
        // talkFirst may fail with the socket already open, as after a refused greeting or
        // STARTTLS.
        closeConnection(io, log);
        return fail(log, "connect failed.");
    }
    // Set only now, when the greeting has been read and TLS, if wanted, is in place.
    state.change([&](auto& all) { all.connectedToHost.setString(host); });
    return true;
}

// Connects, reads the greeting, and starts TLS where that comes after it.
bool _qvImap::talkFirst(TextView host, const ConnectionSettings& connection, const SocketParams& io, LogBase& log) {
    // One copy for all steps, so that port, TLS and timeout belong together even if the settings
    // change meanwhile.
    const ImapSettings now = settings.snapshot();
    log.LogData("hostname", host);
    log.LogDataLong("port", now.port);
    StringBuffer start("Connecting to IMAP server at ");
    start.append2(host, ":");
    start.appendInt(now.port);
    note(start);

    Ref<Socket2> socket = this->connection();  // one that has a tunnel
    if (!socket) {
        socket = makeRef<Socket2>();
        m_connection.change([&](auto& all) { all = socket; });
    }
    if (!socket->socket2Connect(host, now.port, now.ssl, connection, now.readTimeoutMs, io, log)) {
        addToSessionLog("----ERROR----\r\n", "Connect Failed.");
        return false;
    }
    socket->setTcpNoDelay(true, log);
    socket->setKeepAlive(true);
    socket->logConnectionType(log);
    if (!useConnection(socket, io, log)) return false;
    if (!now.startTls) return true;

    // The greeting is put back after the STARTTLS exchange, so that it is what counts as the last
    // response of a connect.
    const StringBuffer greeting = state.read([](auto& all) { return all.lastResponse; });
    const bool isReady = command(ImapCommand("STARTTLS"), "startTlsResponse", io, log);
    setLastResponse(greeting);
    // If the command fails, so does the connect; it doesn't go on unencrypted.
    return isReady && socket->convertToTls(host, connection, now.readTimeoutMs, io, log);
}

bool _qvImap::useConnection(const Ref<Socket2>& socket, const SocketParams& io, LogBase& log) {
    // A socket from talkFirst is there already; setting it here makes the method work for one
    // opened elsewhere too.
    m_connection.change([&](auto& all) { all = socket; });
    m_talk.emplace(socket, static_cast<LineTalk::Listener*>(this), longestLine);
    m_talk->setTimeoutMs(settings.read([](auto& all) { return all.readTimeoutMs; }));
    ImapResultSet greeting;
    // The greeting answers no command, so there is no tag to wait for, and exactly one line is
    // read. line refers to the element itself, so the vector must not grow after this.
    greeting.lines.resize(1);
    const ImapLine& line = greeting.lines[0];
    addToSessionLog("----IMAP RESPONSE----\r\n", "");
    if (!receiveLine(greeting.lines[0], greeting, io, log)) {
        addToSessionLog("----ERROR----\r\n", "Connect Failed (3)");
        return fail(log, "Failed to get greeting.");
    }
    setLastResponse(greeting);
    log.LogDataTrimmed("greeting", line.text);
    // A server may greet with BYE to turn a client away. Any other greeting passes.
    return !line.text.beginsWithNoCase("* BYE") || fail(log, "The server refuses to talk.");
}

void _qvImap::closeConnection(const SocketParams& io, LogBase& log) {
    constexpr uint32_t longestLeave = 1000;  // servers close at once
    m_talk.reset();
    // A tag left over would make endIdle send DONE on the next connection, which isn't idling.
    m_idleTag.clear();
    m_messageCount = 0;
    state.change([](auto& all) { all.numMessages = 0; });
    const Ref<Socket2> socket = connection();
    // The state above is reset even without a socket, so this may be called at any time. Login and
    // selected mailbox are not touched; that is up to endSession.
    if (!socket) return;
    note("Disconnecting...");
    socket->sockClose(Socket2::Closing::clean, longestLeave, io.monitor(), log);
    // One with a tunnel opens the next channel through it.
    if (!socket->getSshTunnel()) m_connection.change([](auto& all) { all = nullptr; });
}

void _qvImap::disconnect(const SocketParams& io, LogBase& log) {
    closeConnection(io, log);
    endSession();
}

// Leaves numMessages alone; closeConnection and logout set that to zero themselves.
void _qvImap::forgetMailbox() {
    state.change([](ImapState& all) {
        all.isSelected = all.isReadOnly = false;
        all.selectedMailbox.clear();
        all.highestModSeq.clear();
        all.uidNext = all.uidValidity = 0;
        all.place = {};
    });
}

void _qvImap::endSession() {
    forgetMailbox();
    state.change([](ImapState& all) {
        all.loggedInUser.clear();
        all.connectedToHost.clear();
        all.isAuthenticated = false;
    });
}

// The server says goodbye, and ends the connection.
bool _qvImap::logout(const SocketParams& io, LogBase& log) {
    // Forgotten before anything is sent, so the session counts as logged out even if the server
    // can't be reached.
    forgetMailbox();
    state.change([](ImapState& all) {
        all.loggedInUser.clear();
        all.isAuthenticated = false;
        all.numMessages = 0;
    });
    if (!hasConnection(log)) return false;
    note("Logout...");
    ImapResultSet answer;
    bool isAnswered = false;
    if (!sendCommand(ImapCommand("LOGOUT"), answer, isAnswered, io, log)) return false;
    // Reads a single line and doesn't wait for the tagged one, because the server may close right
    // after its untagged BYE.
    answer.lines.resize(1);
    const bool success = receiveLine(answer.lines[0], answer, io, log);
    setLastResponse(answer);
    // A failed read gives false here and an untagged line true; only a tagged line has to say OK.
    if (!success || answer.lines[0].isUntagged() || answer.isOK(true, log)) return success;
    logRefusal("imapLogoutResponse", log);
    return false;
}

void _qvImap::useTunnel(Ref<SshConnection> tunnel) {
    // The talk is tied to the old socket, so it goes before that is replaced. The new one has only
    // its tunnel so far; talkFirst finds it in m_connection and connects to the IMAP host through
    // it.
    m_talk.reset();
    endSession();
    Ref<Socket2> socket = makeRef<Socket2>();
    socket->setSshTunnel(std::move(tunnel));
    m_connection.change([&](auto& all) { all = std::move(socket); });
}

// Like useTunnel, but the new socket opens the tunnel itself. Host and port are those of the SSH
// server; the IMAP host comes with connect.
bool _qvImap::openTunnel(TextView host, int port, const ConnectionSettings& connection, const SocketParams& io,
                         LogBase& log) {
    m_talk.reset();
    endSession();
    const Ref<Socket2> socket = makeRef<Socket2>();
    m_connection.change([&](auto& all) { all = socket; });
    return socket->sshTunnel(host, port, connection, io, log);
}

}  // namespace quarvel
