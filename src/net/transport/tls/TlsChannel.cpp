#include "net/transport/tls/TlsChannel.h"

#include <algorithm>

#include "core/GlobalSettings.h"
#include "core/TextBlock.h"
#include "core/Wildcard.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

constexpr uint32_t longestFarewell = 3000;

bool reported(int reason, const SocketParams& io) {
    io.found.connectFailReason = reason;
    return false;
}

// "*." and a domain also stands for the domain itself.
bool meetsRequirement(TextView value, TextView required) {
    if (value.empty() || required.empty()) return false;
    return matchesWildcard(value, required, true) ||
           (required.view().starts_with("*.") && value.view() == required.view().substr(2));
}

}  // namespace

bool SChannelQuarvel::startAsClient(Start start, TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                                    const SocketParams& io, LogBase& log) {
    auto failed = [&](const char* what) {
        StringBuffer text;
        text.append(what);
        text.append(" (");
        text.appendInt(int(start));
        text.append(")");
        return fail(log, text);
    };
    if (io.monitor()) io.monitor()->progressInfo("SslHandshake", "Starting");
    if (!m_protocol.clientHandshake(host, settings, timeoutMs, io, log)) {
        log.LogDataBool("connectionClosed", io.found.closed);
        return failed("Client handshake failed.");
    }
    if (io.monitor()) io.monitor()->progressInfo("SslHandshake", "Finished");
    if (!checkServerCert(host, settings, io, log)) return failed("Server certificate verification failed.");
    if (!checkServerCertRequirement(settings, io, log))
        return failed("Server certificate did not have the user-specified requirement.");
    if (log.isVerbose())
        log.LogInfo(start == Start::connected ? "SSL/TLS Channel Established." : "Secure Channel Established.");
    return true;
}

bool SChannelQuarvel::startAsServer(Start start, Ref<const SharedCertChain> chain,
                                    const _qvStringTable& acceptableCaDns, const ConnectionSettings& settings,
                                    uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    if (!chain) return (fail(log, "No server certificate has been specified."), reported(noServerCertificate, io));
    StringBuffer name;
    for (int i = 0; name.clear(), acceptableCaDns.getStringSb(i, name); ++i) m_protocol.addAcceptableCaDn(name);
    if (io.monitor()) io.monitor()->progressInfo("SslHandshake", "Starting");
    const bool success = m_protocol.serverHandshake(std::move(chain), settings, timeoutMs, io, log);
    if (io.monitor()) io.monitor()->progressInfo("TlsHandshake", success ? "Finished" : "Failed");
    if (!success)
        return fail(log, start == Start::accepted ? "Server handshake failed." : "Server handshake failed. (1)");
    if (log.isVerbose()) log.LogInfo("Secure Channel Established.");
    return true;
}

bool SChannelQuarvel::checkServerCert(TextView host, const ConnectionSettings& settings, const SocketParams& io,
                                      LogBase& log) {
    LogContextExitor context(log, "checkServerCert");
    if (!settings.tls.requireCertVerify) {
        if (!log.isVerbose()) return true;
        log.LogInfo("Not verifying server certificate...");
        log.LogInfo("Set the RequireSslCertVerify property to enable verification.");
        return true;
    }
    // A resumed session is checked too: it may stem from a time when nothing was.
    const Ref<const QuarvelX509> cert = m_protocol.getServerCert(0);
    if (!cert) return (fail(log, "No server certificate is available."), reported(noServerCertificate, io));
    if (log.isVerbose()) log.LogInfo("Verifying server certificate...");
    if (!m_protocol.validateServerCerts(settings.certs.get(), log) || !isNamedByCert(*cert, host, settings, log))
        return settings.tls.acceptUnverified ||
               (fail(log, "SSL server certificate verification failed."), reported(serverCertificateInvalid, io));
    if (log.isVerbose()) log.LogInfo("Server certificate is verified.");
    m_serverCertVerified = true;
    return true;
}

bool SChannelQuarvel::isNamedByCert(const QuarvelX509& cert, TextView host, const ConnectionSettings& settings,
                                    LogBase& log) const {
    // An application that requires a certain name has said itself who the server is.
    const XString& required = settings.tls.requiredName;
    if (!settings.tls.requiredValue.isEmpty() &&
        (required.equalsIgnoreCaseUsAscii("SAN") || required.equalsIgnoreCaseUsAscii("SubjectCN")))
        return true;
    StringBuffer sent;
    m_protocol.getSniHostname(sent);
    if (cert.matchesHost(host, log) || (!sent.isEmpty() && cert.matchesHost(sent, log))) return true;
    log.LogError("The server's certificate is for another host.");
    log.LogData("hostname", host);
    XString names;
    if (Certificate::createFromX509(Ref(&cert))->getSubjectAltNames(names, log)) log.LogDataX("SAN", names);
    return false;
}

bool SChannelQuarvel::checkServerCertRequirement(const ConnectionSettings& settings, const SocketParams& io,
                                                 LogBase& log) const {
    const XString &name = settings.tls.requiredName, &required = settings.tls.requiredValue;
    if (name.isEmpty() || required.isEmpty()) return true;
    LogContextExitor context(log, "checkServerCertRequirement");
    const Ref<const QuarvelX509> x509 = m_protocol.getServerCert(0);
    if (!x509) return (fail(log, "No server cert."), reported(noServerCertificate, io));
    const Ref<Certificate> cert = Certificate::createFromX509(x509);
    log.LogDataX("reqName", name);
    log.LogDataX("reqValue", required);

    struct Requirement {
        const char *name, *tag, *missing;
        bool (*get)(const Certificate&, XString&, LogBase&);
    };
    static constexpr Requirement requirements[] = {
        {"SAN", "SAN", "Failed to get SAN (Subject Alternative Name)",
         [](auto& cert, auto& out, auto& log) { return cert.getSubjectAltNames(out, log); }},
        {"SubjectDN", "subjectDN", "Failed to get subject DN",
         [](auto& cert, auto& out, auto& log) { return cert.getSubjectDN(out, log); }},
        {"SubjectCN", "subjectCN", "Failed to get subject CN",
         [](auto& cert, auto& out, auto& log) { return cert.getSubjectPart("CN", out, log); }},
        {"IssuerDN", "issuerDN", "Failed to get issuer DN",
         [](auto& cert, auto& out, auto& log) { return cert.getIssuerDN(out, log); }},
        {"IssuerCN", "issuerCN", "Failed to get issuer CN",
         [](auto& cert, auto& out, auto& log) { return cert.getIssuerPart("CN", out, log); }},
    };
    const auto wanted = std::ranges::find_if(
        requirements, [&](const Requirement& each) { return name.equalsIgnoreCaseUsAscii(each.name); });
    if (wanted == std::end(requirements)) return true;

    XString value;
    if (!wanted->get(*cert, value, log)) return (fail(log, wanted->missing), reported(serverRequirementUnmet, io));
    bool met = false;
    if (wanted != std::begin(requirements)) {
        met = meetsRequirement(value, required);
    } else {
        log.LogDataX("SAN", value);
        ExtPtrArraySb names;
        value.getUtf8Sb().split(names, ',', false, false);
        for (int i = 0; i < names.getSize() && !met; ++i) {
            StringBuffer& each = *names.elementAt(i);
            each.trim();
            met = meetsRequirement(each, required);
            if (met) log.LogDataSb("sanMatched", each);
        }
    }
    if (met) return (log.LogInfo("SSL server cert matches the requirement."), true);
    log.LogError("SSL server requirement does not match.");
    log.LogDataX(wanted->tag, value);
    return reported(serverRequirementUnmet, io);
}

bool SChannelQuarvel::renegotiate(const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                                  LogBase& log) {
    CritSecExitor reading(m_receiving);
    return m_protocol.initiateRenegotiate(settings, timeoutMs, io, log);
}

bool SChannelQuarvel::receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "scReceiveBytes", globalSettings().verboseTls);
    io.initFlags();
    if (most == 0) return true;
    CritSecExitor reading(m_receiving);
    const size_t before = out.getSize();
    if (m_surplus.copyViewData(out, most), out.getSize() > before) {
        m_surplus.addToViewIdx(out.getSize() - before);
        return true;
    }
    // A record may bring nothing: another handshake, or the peer's farewell.
    while (out.getSize() == before) {
        if (!m_protocol.receiveApplicationData(out, timeoutMs, io, log)) {
            if ((m_endWasRead = m_protocol.isCloseNotifyReceived())) io.setConnectionClosed();
            return false;
        }
        if (out.getSize() == before && m_protocol.isCloseNotifyReceived()) {
            m_endWasRead = true;
            io.setConnectionClosed();
            return false;
        }
    }
    if (const size_t came = out.getSize() - before; came > most) {
        m_surplus.append(out.bytes().subspan(before + most));
        out.shorten(came - most);
    }
    return true;
}

// What of a record went out when a send failed nobody knows, and the peer takes no other record in its middle.
bool SChannelQuarvel::send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
                           LogBase& log) {
    constexpr size_t piece = 65536;
    io.initFlags();
    sent = 0;
    if (!awaitRenegotiation(timeoutMs, io, log)) return false;
    while (sent < bytes.size()) {
        if (m_sendBroken)
            return (fail(log, "An earlier send failed: TLS cannot go on from there."), io.found.fatal = true, false);
        const auto next = bytes.subspan(sent, std::min(piece, bytes.size() - sent));
        if (!m_protocol.sendApplicationData(next, timeoutMs, io, log)) {
            m_sendBroken = true;
            return false;
        }
        sent += next.size();
    }
    return true;
}

bool SChannelQuarvel::awaitRenegotiation(uint32_t timeoutMs, const SocketParams& io, LogBase& log) const {
    constexpr uint32_t sixHours = 21'600'000, step = 10;
    uint32_t left = timeoutMs == pollOnce ? 0 : timeoutMs ? timeoutMs : sixHours;
    while (m_protocol.isRenegotiating()) {
        const uint32_t wait = std::min(step, left);
        platform::sleepMs(wait);
        left -= wait;
        if (left == 0) {
            io.setTimedOut();
            return fail(log, "Timeout waiting for another thread to finish renegotiation.");
        }
        if (io.queryAbort(log)) {
            io.found.aborted = true;
            return fail(log,
                        "Application aborted while waiting for another thread "
                        "to finish renegotiation.");
        }
    }
    return true;
}

// A record is no data yet: TLS 1.3 begins with some for itself. So those that came are read here.
bool SChannelQuarvel::waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const uint32_t start = ProgressMonitor::clock();
    for (uint32_t left = timeoutMs;;) {
        if (m_surplus.getViewSize() || m_protocol.holdsApplicationData() || m_protocol.isCloseNotifyReceived())
            return true;
        if (!m_endpoint.waitReadable(left, io, log)) return false;
        if (!m_receiving.tryEnterCriticalSection()) return true;  // somebody reads it already
        DataBuffer arrived;
        const bool received = m_protocol.receiveApplicationData(arrived, pollOnce, io, log);
        m_surplus.appendDb(arrived);
        m_receiving.leaveCriticalSection();
        if (!received && !io.hasOnlyTimedOut()) return true;  // the next receive says what is wrong
        if (!arrived.isEmpty() || m_protocol.isCloseNotifyReceived()) continue;
        const uint32_t waited = ProgressMonitor::clock() - start;
        if (timeoutMs == pollOnce || (timeoutMs && waited >= timeoutMs)) return (io.setTimedOut(), false);
        if (timeoutMs) left = timeoutMs - waited;
    }
}

bool SChannelQuarvel::holdsReceived() const {
    return m_surplus.getViewSize() || m_protocol.holdsApplicationData() || m_endpoint.holdsReceived();
}

bool SChannelQuarvel::addWaits(QuarvelFdSet& set, int id, bool forReading) {
    if (!forReading || !m_protocol.isCloseNotifyReceived()) return Carrier::addWaits(set, id, forReading);
    if (!m_endWasRead) set.addReady(id);
    return !m_endWasRead;
}

bool SChannelQuarvel::isConnected(LogBase& log) {
    if (m_surplus.getViewSize() || m_protocol.holdsApplicationData()) return true;
    return !m_protocol.isCloseNotifyReceived() && m_endpoint.isConnected(log);
}

// The peer learns that nothing was cut off.
bool SChannelQuarvel::sendCloseNotify(uint32_t limitMs, const SocketParams& io, LogBase& log) {
    if (log.isVerbose()) log.LogInfo("sending close notify...");
    return m_protocol.sendCloseNotify(limitMs, io, log) || fail(log, "Failed to send SSL/TLS close notify.");
}

bool SChannelQuarvel::readCloseNotify(TlsProtocol::Late data, uint32_t waitMs, const SocketParams& io, LogBase& log) {
    if (!m_receiving.tryEnterCriticalSection()) return false;  // the thread that reads will see it
    if (log.isVerbose()) log.LogInfo("reading SSL/TLS close notify...");
    LogNull quiet;
    const bool received = m_protocol.readCloseNotify(data, waitMs, io, globalSettings().verboseTls ? log : quiet);
    m_receiving.leaveCriticalSection();
    if (!received && log.isVerbose())
        log.LogInfo(
            "Did not receive SSL/TLS close notify (this is common and not "
            "an error).");
    return received;
}

bool SChannelQuarvel::sendFinOnly(LogBase& log) {
    return sendCloseNotify(longestFarewell, SocketParams(), log) && Carrier::sendFinOnly(log);
}

bool SChannelQuarvel::close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) {
    constexpr uint32_t usualWait = 30'000;  // the TCP socket's
    constexpr uint32_t longestBelow = 300;  // everything has been said
    LogContextExitor context(log, "shutdownChannel");
    const bool answered = !abortive && m_endpoint.isConnected(log) &&
                          sendCloseNotify(waitMs ? std::min(waitMs, longestFarewell) : longestFarewell, io, log) &&
                          Carrier::sendFinOnly(log) &&
                          readCloseNotify(TlsProtocol::Late::drop, waitMs ? waitMs : usualWait, io, log);
    return m_endpoint.closeEndpoint(waitMs ? std::min(waitMs, longestBelow) : longestBelow, abortive, io, log) &&
           answered;
}

Ref<Carrier> SChannelQuarvel::end(DataBuffer& unread, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr uint32_t longest = 10'000;  // many a peer never answers
    if (sendCloseNotify(longestFarewell, io, log) &&
        !readCloseNotify(TlsProtocol::Late::keep, timeoutMs ? std::min(timeoutMs, longest) : longest, io, log) &&
        io.found.fatal)
        return (fail(log, "The peer goes on sending TLS records."), nullptr);  // they are no plain text
    m_surplus.takeAll(unread);
    while (m_protocol.holdsApplicationData() && m_protocol.receiveApplicationData(unread, pollOnce, io, log)) {
    }
    return m_endpoint.takeCarrier(unread);
}

}  // namespace quarvel
