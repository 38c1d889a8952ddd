/*
 * Sets up, secures and closes the data connections of FTP transfers. openDataChannel agrees on
 * protection, then setupDataConnection either listens and announces its port (active) or asks for
 * a port and dials it (passive). In active mode there is no connection until startTransfer has
 * sent the command and acceptDataConnection has taken the server's call. The DataChannel carries
 * the socket and the replies through these steps, so that a final reply read early isn't waited
 * for again in finishTransfer. Some findings are written back to the settings, such as passive,
 * useEpsv and passiveUseHostAddr, and shape later transfers.
 */
#include <cstdio>

#include "ftp/Ftp2Engine.h"
#include "net/names/IpAddress.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

// False when the application wants to stop.
bool pause(uint32_t ms, const SocketParams& io, LogBase& log) {
    // Sleeps in steps of 50 ms with a check before each, so that an abort is noticed soon: 1600 ms
    // are 32 steps.
    for (uint32_t waited = 0; waited < ms; waited += 50) {
        if (io.queryAbort(log)) return false;
        platform::sleepMs(50);
    }
    return true;
}

// 229 Entering Extended Passive Mode (|||6446|)
const char* parseEpsv(const StringBuffer& reply, int& port) {
    // Gives nullptr when the port is good, else the text to log. parsePasv does the same.
    const std::string_view text = reply.view();
    const size_t open = text.find('(');
    if (open == std::string_view::npos) return "Unrecognized EPSV reply.";
    const size_t close = text.find(')', open);
    // The shortest usable form, (|||1|), has its parentheses 6 apart.
    if (close == std::string_view::npos || close - open <= 5) return "Unrecognized EPSV reply..";
    size_t at = open + 1;
    // The delimiter is whatever follows the parenthesis. From the first one, two searches lead to
    // the third, behind which the port starts. In (|||6446|) that leaves "6446|", and atoi stops
    // at the last delimiter. A search that finds nothing gives npos, which is beyond close too.
    for (int i = 0; i < 2; ++i) {
        at = text.find(text[open + 1], at + 1);
        if (at >= close) return "Unrecognized EPSV reply....";
    }
    port = std::atoi(std::string(text.substr(at + 1, close - at - 1)).c_str());
    // atoi gives 0 where there are no digits, so that case is turned away here as well.
    return port > 0 && port < 65536 ? nullptr : "Unrecognized EPSV reply...";
}

// 227 Entering Passive Mode (10,0,0,5,19,137). Some leave out the parentheses.
const char* parsePasv(const StringBuffer& reply, StringBuffer& host, int& port) {
    const std::string_view text = reply.view();
    // Serves only to find "MODE " in any case. The position is then used in text, so both must
    // keep the same length.
    StringBuffer upper(reply);
    upper.toUpperCase();
    size_t at = text.find('(');
    if (at != std::string_view::npos)
        ++at;
    else if (at = upper.view().find("MODE "); at != std::string_view::npos)
        at += 5;
    else if (text.starts_with("227 "))
        at = text.find_first_of("0123456789", 4);
    // The search for digits above starts at 4, behind "227 ", or it would find the reply code
    // itself.
    if (at == std::string_view::npos) return "Malformed PASV reply (3)";
    unsigned h[4], p[2];
    // Fewer than six numbers ends the test before any of them is read. Three digits at most rule
    // out an overflow, and what they still allow above 255 is refused, as is port 0.
    if (std::sscanf(std::string(text.substr(at)).c_str(), "%3u,%3u,%3u,%3u,%3u,%3u", h, h + 1, h + 2, h + 3, p,
                    p + 1) != 6 ||
        std::max({h[0], h[1], h[2], h[3], p[0], p[1]}) > 255 || p[0] + p[1] == 0)
        return "Malformed PASV reply (4)";
    host.clear();
    for (int i = 0; i < 4; ++i) {
        if (i) host.appendChar('.');
        host.appendUInt32(h[i]);
    }
    // The high byte comes first: 19,137 is 19 * 256 + 137 = 5001.
    port = int(p[0] * 256 + p[1]);
    return nullptr;
}

bool isPrivateIpv4(const StringBuffer& host) {
    unsigned a, b, c, d;
    char rest;
    // The %c catches anything behind the fourth number and makes the count 5, so only a bare
    // address passes. A host name gives false, and so does an IPv6 address.
    if (std::sscanf(host.getString(), "%3u.%3u.%3u.%3u%c", &a, &b, &c, &d, &rest) != 4) return false;
    // Loopback counts as private too. Of the 172 networks, 172.16 to 172.31 do and 172.32 doesn't.
    return a == 127 || a == 10 || (a == 192 && b == 168) || (a == 172 && b >= 16 && b <= 31);
}

}  // namespace

// Where the control connection went. Through a proxy that is a name, which the proxy resolves; else the very address,
// since a name may have several.
StringBuffer _qvFtp2::controlHost() const {
    // Stays empty without a connection. getPeerName fills it within the condition; getHost steps
    // in for a proxied connection, whose peer would be the proxy, or when the peer can't be had.
    StringBuffer host;
    int port;
    if (const Ref<Socket2> connection = controlConnection();
        connection && (connection->isProxied() || !connection->getPeerName(host, port)))
        connection->getHost(host);
    return host;
}

// Protection is agreed first, so that a refusal under "private" ends the matter before a port is
// opened. True doesn't promise a connection: in active mode channel.connection is still empty.
bool _qvFtp2::openDataChannel(DataChannel& channel, const char* failure, const SocketParams& io, LogBase& log) {
    if (!pbsz_protp(channel.isPrivate, io, log)) return false;
    if (setupDataConnection(channel, io, log)) return true;
    log.LogError(failure);
    m_control.settle(io, log);
    return false;
}

bool _qvFtp2::setupDataConnection(DataChannel& channel, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "setupDataConnection", isLoud(log));
    if (!m_control.requireConnection(log)) return false;
    io.initFlags();
    if (!settings.passive) {
        if (isLoud(log)) log.LogInfo("active transfer mode");
        int status = 0;
        // The server has accepted the port, but it connects only after the transfer command, so
        // acceptDataConnection has to follow.
        if (setupActiveDataSocket(status, io, log)) return true;
        channel.refusedPort = status == 521;
        // Only a 421 leads on to passive mode, and the setting then stays passive for later
        // transfers. Where no command was sent, for instance because listening failed, status is
        // still 0 and this is an error.
        if (status != 421) {
            log.LogError("Failed to setup active data socket.");
            return fail(log, "Try using passive mode instead.");
        }
        log.LogInfo("Trying passive mode instead..");
        settings.passive = true;
    }
    if (isLoud(log)) log.LogInfo("passive transfer mode");
    channel.connection = setupPassiveDataSocket(io, log);
    return channel.connection || fail(log, "Failed to setup passive data socket");
}

// The reply to PASV or EPSV, whichever the server knows.
bool _qvFtp2::askForPassivePort(FtpReply& reply, const SocketParams& io, LogBase& log) {
    // Bounds all the repeats after a 421 together, not a single reply. An idle timeout of 0 gives
    // 30 seconds.
    const uint32_t start = ProgressMonitor::clock(), limit = settings.idleTimeoutMs ? settings.idleTimeoutMs : 30000;
    // PASV has no form for these addresses.
    if (controlHost().containsChar(':')) return askForReply("EPSV", {}, reply, io, log) && reply.isPositive();
    for (bool changed = false;;) {
        if (!askForReply(settings.useEpsv ? "EPSV" : "PASV", {}, reply, io, log)) return false;
        if (reply.isPositive()) return true;
        const bool namesEpsv = reply.text.containsNoCase("use the EPSV") || reply.text.containsNoCase("use EPSV");
        // Switches once at most, or two refusals could send it back and forth for good. A 500 to
        // EPSV leads to PASV; a refused PASV leads to EPSV only if the reply names it.
        if (!changed && (settings.useEpsv ? reply.status == 500 : reply.isRefusal() && namesEpsv)) {
            // Kept for later transfers, and read again by setupPassiveDataSocket to choose the
            // parser.
            settings.useEpsv = !settings.useEpsv;
            changed = true;
        } else if (reply.status != 421 || !reply.text.containsNoCase("Could not create socket") ||
                   !pause(2000, io, log) || ProgressMonitor::clock() - start > limit) {
            return false;
        }
    }
}

Ref<Socket2> _qvFtp2::setupPassiveDataSocket(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "setupPassiveDataSocket", isLoud(log));
    FtpReply reply;
    if (!askForPassivePort(reply, io, log)) return {};
    const StringBuffer host = controlHost();
    StringBuffer named;
    int port = 0;
    // Must be worked out after askForPassivePort, which may have changed useEpsv. For an IPv6 host
    // EPSV was sent whatever the setting says.
    const bool isExtended = settings.useEpsv || host.containsChar(':');
    if (const char* fault = isExtended ? parseEpsv(reply.text, port) : parsePasv(reply.text, named, port)) {
        log.LogError(fault);
        log.LogDataMax("ReplyText", reply.text, 2000);
        return {};
    }
    // An EPSV reply names a port but no address, so the control connection's host is used.
    if (isExtended) return dataConnect(host, port, 0, io, log);

    const Ref<Socket2> control = controlConnection();
    if (!control) return {};
    if (log.isVerbose()) {
        log.LogDataBool("passiveUseHostAddr", settings.passiveUseHostAddr);
        log.LogDataSb("passiveHostAddr", host);
    }
    // Behind a router a server may not know its own address. The first connection finds out, for all that follow.
    if (!m_madeDataConnection && !settings.passiveUseHostAddr && !control->isProxied()) {
        Ref<Socket2> connection;
        {
            // This is a guess that may well fail, so it goes unlogged and gets 5 seconds at most.
            // After a failure the address from the reply has its turn below.
            const SilentLog silence(log);
            connection = dataConnect(host, port, 5000, io, log);
        }
        if (connection) {
            // Later transfers go straight to the control connection's host, without this trial.
            settings.passiveUseHostAddr = true;
            return connection;
        }
        if (io.queryAbort(log)) return {};
    }
    const uint32_t start = ProgressMonitor::clock();
    bool toHost = settings.passiveUseHostAddr;
    // A private address is of no use when the server itself was reached at a public one. If both
    // are private, they may share a network, and the address from the reply is kept.
    if (!toHost && isPrivateIpv4(named) && !isPrivateIpv4(host)) {
        log.LogInfo("Server sent unroutable address in PASV reply.");
        log.LogInfo("Using server address instead.");
        toHost = true;
    }
    Ref<Socket2> connection = dataConnect(toHost ? host : named, port, 0, io, log);
    // A quick rejection costs little time, so the other address is worth a try; after a slow
    // failure the caller would wait twice. With equal addresses there is no other. The clock was
    // started after the 5 second trial, which therefore doesn't count.
    if (!connection && io.found.connectFailReason == connectRejected && ProgressMonitor::clock() - start < 200 &&
        !named.equalsSb(host)) {
        if (log.isVerbose())
            log.LogInfo("Connection rejected quickly, retrying with opposite of PassiveUseHostAddr...");
        connection = dataConnect(toHost ? named : host, port, 0, io, log);
    }
    if (!connection) {
        if (named.beginsWith("192.168.")) log.LogError("Try setting the PassiveUseHostAddr property = true");
        log.LogError("setupPassiveDataSocket dataConnect failed.");
    }
    return connection;
}

Ref<Socket2> _qvFtp2::dataConnect(TextView host, int port, uint32_t atMostMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "dataConnect", isLoud(log));
    if (isLoud(log)) {
        log.LogData("hostname", host);
        log.LogDataLong("port", port);
    }
    ConnectionSettings with = connectionSettings;
    with.clientPort = 0;  // that is the control connection's
    // Only ever shortens the wait: with 5000, a timeout of 30000 or none becomes 5000, and one of
    // 2000 stays.
    if (atMostMs && (with.connectTimeoutMs == 0 || with.connectTimeoutMs > atMostMs)) with.connectTimeoutMs = atMostMs;
    // One of many files isn't given up for one lost packet.
    for (int tries = settings.quiet && !atMostMs ? 2 : 1; tries > 0; --tries) {
        const Ref<Socket2> connection = makeRef<Socket2>();
        connection->setTcpNoDelay(true, log);  // compressed data go in small pieces
        // Connects without TLS, whatever the session uses. convertDataConnToSsl adds it later on
        // the open socket.
        if (connection->socket2Connect(host, port, false, with, settings.readTimeoutMs, io, log)) {
            m_madeDataConnection = true;
            return connection;
        }
        if (io.found.aborted || io.queryAbort(log)) break;
    }
    return {};
}

void _qvFtp2::closeListener() {
    if (m_listener) m_listener->sockCloseNoLog(Socket2::Closing::abortive, 100);
    m_listener = nullptr;
}

bool _qvFtp2::listenForData(const StringBuffer& localAddress, const SocketParams& io, LogBase& log) {
    // With persistDataListenSocket one listener, and so one port, serves several transfers.
    // Otherwise a leftover is closed before a new one is made.
    if (m_listener && settings.persistDataListenSocket) return true;
    closeListener();
    ConnectionSettings with = connectionSettings;
    with.clientPort = 0;
    // The listener has to be of the same address family as the control connection.
    with.preferIpv6 = localAddress.containsChar(':');
    if (settings.bindToForcedAddress && !settings.forcePortIpAddress.isEmpty())
        with.clientIpAddress.setFromUtf8(
            settings.forcePortIpAddress.equalsNoCase("control") ? localAddress : settings.forcePortIpAddress);
    const int first = settings.activePortRangeStart, last = settings.activePortRangeEnd;
    int port = first;
    m_listener = makeRef<Socket2>();
    // A range needs both ends, and different ones: 5000 to 5010 is searched, while 5000 to 5000,
    // or 5000 with no end, means port 5000 alone.
    const bool listens = first && last && last != first
                             ? m_listener->bindAndListenPortRange(first, last, 1, port, with, log)
                             : m_listener->listenOnPort(port, 1, with, io, log);
    if (!listens) {
        closeListener();
        return false;
    }
    if (first && isLoud(log)) log.LogDataLong("selectedPort", port);
    return true;
}

// The server is told where to connect to. Several refuse a port now and then, and take the next one.
bool _qvFtp2::setupActiveDataSocket(int& status, const SocketParams& io, LogBase& log) {
    // On success m_listener is left open for acceptDataConnection. On failure status holds the
    // last reply's code, or stays 0 if no command was sent.
    LogContextExitor context(log, "setupActiveDataSocket", isLoud(log));
    StringBuffer local, ignored;
    int port = 0;
    const Ref<Socket2> control = controlConnection();
    if (!control || !control->getSockName(local, port, log))
        return fail(log, "Failed to get control socket's IP address. Socket may already be disconnected.");
    StringBuffer announced = settings.forcePortIpAddress.isEmpty()                 ? local
                             : settings.forcePortIpAddress.equalsNoCase("control") ? controlHost()
                                                                                   : settings.forcePortIpAddress;
    FtpReply reply;
    int otherAddresses = 0, sameAgain = 0, newPorts = 0;
    for (bool listening = false;;) {
        // Runs at the start and after a port was given up. The other retries announce the port
        // that is already open. getSockName tells which port it really is.
        if (!listening && (!listenForData(local, io, log) || !m_listener->getSockName(ignored, port, log)))
            return false;
        listening = true;
        if (io.monitor()) io.monitor()->progressInfoInt("DataPort", port);
        if (isLoud(log)) {
            log.LogDataLong("dataPort", port);
            log.LogDataSb("portIpAddress", announced);
        }
        StringBuffer argument;
        const bool isIpv6 = announced.containsChar(':');
        if (isIpv6) {
            argument.append3("|2|", announced, "|");
            argument.appendInt(port);
            argument.append("|");
        } else {
            argument.append(announced);
            argument.replaceChar('.', ',');
            argument.append(("," + std::to_string(port / 256) + "," + std::to_string(port % 256)).c_str());
        }
        if (!askForReply(isIpv6 ? "EPRT" : "PORT", argument, reply, io, log)) break;
        if (reply.isPositive()) return true;

        StringBuffer only;
        // The server names the address it would connect to, and that is announced next, if it has
        // the three dots of an IPv4 address. The counter is raised last, so only usable offers
        // count, and two are followed at most.
        if (!isIpv6 && reply.status == 500 && reply.text.contains("I won't open a connection") &&
            reply.text.getBetween("(only to", ")", only) && (only.trim(), only.countCharOccurrences('.') == 3) &&
            ++otherAddresses <= 2) {
            announced = only;
        } else if (reply.text.containsNoCase("command not understood") ||
                   reply.text.containsNoCase("Command ORT not implemented")) {
            // The same command goes out again after 1.6 seconds, up to seven times.
            if (!pause(1600, io, log) || ++sameAgain > 7) break;
        } else if (reply.text.containsNoCase("Illegal PORT Command")) {
            if (!pause(1600, io, log) || ++newPorts > 7) break;
            log.LogInfo("Retrying with new port.");
            // Without this a kept listener would be used again in listenForData, and the same port
            // announced once more.
            closeListener();
            listening = false;
            continue;
        } else {
            break;
        }
        log.LogInfo("Retrying PORT command.");
    }
    status = reply.status;
    if (status == 504) {
        log.LogError(
            "Possible solutions: (1) try calling ClearControlChannel (if using AuthTls/AuthSsl) or (2) try using "
            "passive mode.");
        log.LogError("or.. (3) try setting the ForcePortIpAddress property equal to the keyword \"control\"");
    }
    if (!settings.persistDataListenSocket) closeListener();
    return false;
}

void _qvFtp2::DataChannel::take(FtpReply reply) {
    // After 150 and 226, first is 150 and last is 226. A lone 550 becomes both, so first is set
    // after any reply, and last only once the command is over. The copy for first has to be made
    // before reply is moved from.
    if (reply.isPreliminary() || !first) first = reply;
    if (!reply.isPreliminary()) last = std::move(reply);
}

// In active mode the server's connection and its replies come in any order.
bool _qvFtp2::acceptDataConnection(DataChannel& channel, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "acceptDataConnection", isLoud(log));
    constexpr uint32_t afterLastReplyMs = 3000;
    const uint32_t start = ProgressMonitor::clock();
    // Six minutes when no idle timeout is set.
    uint32_t limit = settings.idleTimeoutMs ? settings.idleTimeoutMs : 360000;
    // Most of these short waits simply run out, which is no error and isn't worth logging. Between
    // them the control connection is looked at.
    const auto isCalled = [&] {
        const SilentLog silence(log);
        return m_listener->waitReadable(50, io, log);
    };
    while (m_listener && !isCalled()) {
        if (io.hasNonTimeoutError()) return fail(log, "Failed while waiting to accept the data connection.");
        if (ProgressMonitor::clock() - start >= limit) {
            io.found.timedOut = true;
            // The command ended without a data connection. That isn't logged as an error, as
            // startTransfer goes on with the reply.
            if (channel.last) return false;  // there is none to come
            log.LogError("Timeout waiting to accept the active-mode FTP data connection.");
            return fail(log, "*** Try using Passive mode instead.");
        }
        // After the final reply nothing more is read, since no other reply belongs to this
        // command.
        if (channel.last || !m_control.hasNews(io, log)) continue;
        FtpReply reply;
        if (!m_control.receive(reply, io, log)) return fail(log, "Failed to read intermediate response.");
        const bool refused = reply.isRefusal();
        channel.take(std::move(reply));
        if (refused) return fail(log, "Final response indicates error.");
        // A connection may still be on its way when the final reply is read. If that comes at
        // 10000 ms, the wait ends at 13000, or at the old limit if that is sooner.
        if (channel.last) limit = std::min(limit, ProgressMonitor::clock() - start + afterLastReplyMs);
    }
    if (!m_listener) return false;
    channel.connection = m_listener->acceptNextConnectionHB(false, connectionSettings, settings.idleTimeoutMs, io, log);
    if (!settings.persistDataListenSocket) closeListener();
    if (!channel.connection) return fail(log, "Failed to accept data connection");
    channel.connection->setTcpNoDelay(true, log);
    channel.connection->setServerSide(false);  // of TLS we are the client all the same
    channel.connection->setBandwidthThrottleDown(connectionSettings.throttleDown);
    channel.connection->setBandwidthThrottleUp(connectionSettings.throttleUp);
    if (isLoud(log)) log.LogInfo("Data connection accepted.");
    return m_madeDataConnection = true;
}

bool _qvFtp2::startTransfer(TextView command, TextView argument, DataChannel& channel, const SocketParams& io,
                            LogBase& log) {
    // A passive connection is open already, whereas an active one can come only after this
    // command. True means that a reply is there, not that it is a good one: callers must look at
    // channel.first and channel.last, and at whether there is a connection.
    if (!m_control.send(command, argument, io, log)) return false;
    if (!channel.connection && !acceptDataConnection(channel, io, log) && !channel.last) {
        log.LogError("Failed to complete data connection.");
        closeListener();
        m_control.settle(io, log);
        return false;
    }
    if (channel.connection) channel.connection->setIdleTimeoutMs(settings.idleTimeoutMs);
    // acceptDataConnection may have read the reply already; reading again would then wait for one
    // that belongs to a later step.
    if (!channel.first) {
        FtpReply reply;
        if (!m_control.receive(reply, io, log)) {
            closeData(channel, 50, io, log);
            LogNull quiet;
            // The wait gets a SocketParams of its own, as io carries the abort and would end it at
            // once.
            if (io.found.aborted || io.queryAbort(log)) m_control.settle(SocketParams(), quiet, waitAfterAbort());
            return fail(log, "Failed to read the reply to a transfer command.");
        }
        tellOfSessions(channel, reply, log);
        channel.take(std::move(reply));
    }
    return true;
}

// The server may want to see the session of the control connection here, as a proof that we are the same.
bool _qvFtp2::convertDataConnToSsl(DataChannel& channel, bool isUpload, const SocketParams& io, LogBase& log) {
    // Nothing to do for a transfer in the clear, or when the command ended without a connection.
    if (!channel.isPrivate || !channel.connection) return true;
    LogContextExitor context(log, "convertDataConnToSsl", isLoud(log));
    ConnectionSettings with = connectionSettings;
    constexpr int tls10OrHigher = 331, tls11OrHigher = 332, tls10OrLower = 100;
    int& protocol = with.tls.protocol;
    if (settings.microsoftTls12Workaround && greeting().contains("Microsoft") &&
        (protocol == 0 || protocol == tls10OrHigher || protocol == tls11OrHigher)) {
        if (log.isVerbose()) log.LogInfo("Using TLS 1.0 for this FTP server.");
        protocol = tls10OrLower;
    }
    with.tls.offerTls13 = m_offerTls13;
    // Resumes the control connection's session if it has one to offer. Both fields are cleared
    // after the handshake, so that io doesn't carry them into its next use.
    io.session = m_control.session.containsValidSessionInfo() ? &m_control.session : nullptr;
    io.resumeSession = io.session != nullptr;
    // Reset so that the test below sees the reason of this handshake and not an older one.
    io.found.connectFailReason = noFailure;
    const bool success = channel.connection->convertToTls(m_connectedTo, with, settings.idleTimeoutMs, io, log);
    io.session = nullptr;
    io.resumeSession = false;
    if (success) return true;
    if (isUpload && io.found.connectFailReason == noServerHello)
        log.LogError(
            "An FTP server might abort the TLS handshake if the upload targets a remote file that cannot be "
            "overwritten because it is in use or permissions prevent overwriting.");
    m_control.note("Failed to convert data connection to TLS.\r\n");
    return fail(log, "Failed to convert data connection to TLS");
}

void _qvFtp2::tellOfSessions(const DataChannel& channel, const FtpReply& reply, LogBase& log) const {
    // Only gives advice in the log. With a valid session the handshake did offer it, so the advice
    // wouldn't fit.
    if (!channel.isPrivate || m_control.session.containsValidSessionInfo()) return;
    if (reply.status != 425 && reply.status != 522) return;
    log.LogError(
        "The server may want the TLS session of the control connection resumed, which TLS 1.3 doesn't do here.");
    log.LogError("Allow TLS 1.2, or have the server take new sessions.");
}

void _qvFtp2::closeData(DataChannel& channel, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    if (channel.connection) channel.connection->sockClose(Socket2::Closing::clean, waitMs, io.monitor(), log);
    // Makes a second call harmless, and tells others that the connection is gone.
    channel.connection = nullptr;
}

// After an abort, replies are waited for all the same, for a short time. Some servers have none to give then.
uint32_t _qvFtp2::waitAfterAbort() const {
    constexpr uint32_t longest = 3000;
    return settings.idleTimeoutMs ? std::min(settings.idleTimeoutMs, longest) : longest;
}

// The last reply, unless it is there already. Where it doesn't come, the connection ends.
bool _qvFtp2::finishTransfer(DataChannel& channel, const SocketParams& io, LogBase& log, bool wasCutHere) {
    // True only says that a final reply is there, whatever its status. A missing one is a failure
    // even if the data came through.
    if (channel.last) return true;
    FtpReply reply;
    LogNull quiet;
    bool received;
    if (io.found.aborted || io.queryAbort(log)) {
        received = m_control.receiveFinal(reply, waitAfterAbort(), SocketParams(), quiet);
        if (received) log.LogDataMax("commandResponse", reply.text, 2000);
    } else {
        // When the transfer was cut off on this side, the server may not answer, so the wait is as
        // short as after an abort.
        received = m_control.receiveFinal(reply, wasCutHere ? waitAfterAbort() : settings.idleTimeoutMs, io, log);
    }
    if (!received) {
        if (!io.found.aborted && isConnected()) log.LogError("Closing the control connection...");
        // A reply that came late would be taken for the answer to the next command, so the
        // connection can't be used any further.
        m_control.end(SocketParams(), quiet);
        return false;
    }
    // Has to look at the reply before it is moved into the channel.
    tellOfSessions(channel, reply, log);
    channel.take(std::move(reply));
    return true;
}

}  // namespace quarvel
