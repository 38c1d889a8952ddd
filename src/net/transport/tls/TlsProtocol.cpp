#include "net/transport/tls/TlsProtocol.h"

#include "core/AccountingPause.h"
#include "net/names/IpAddress.h"
#include "net/names/ServiceHosts.h"
#include "net/transport/tls/TlsClientHandshake.h"
#include "net/transport/tls/TlsEndpoint.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsServerHandshake.h"
#include "net/transport/tls/TlsSessionInfo.h"
#include "net/transport/tls/TlsTrust.h"

namespace quarvel {

namespace {

// Addresses are no server names, and "localhost" is one only when asked for.
bool isServerName(TextView host, LogBase& log) {
    platform::NetworkAddress address;
    if (host.empty() || isDottedIpv4(host) || parseIpv6(host, address)) return false;
    return host.view() != "localhost" || log.hasOption("TlsAllowSniLocalhost");
}

void logClientChain(const SharedCertChain* chain, LogBase& log) {
    if (chain) chain->logCertChainJson("tls.params", log);
    if (!verboseTls() && !log.isVerbose()) return;
    if (chain)
        chain->logCertChain(log);
    else
        log.LogInfo("The client cert chain is NULL.");
}

}  // namespace

// Whoever needs two of the locks takes them in this order: readLock, the record layer's for writing, factsLock.
struct TlsProtocol::Connection {
    explicit Connection(TlsEndpoint& under) : endpoint(under), records(under) {}

    bool runHandshake(TlsHandshake& handshake, uint32_t timeoutMs, const SocketParams& io);
    bool runClientHandshake(const StringBuffer& sniHostname, bool offerTls13, uint32_t timeoutMs,
                            const SocketParams& io, LogBase& log);
    bool runServerHandshake(TlsServerHandshake::Opening opening, uint32_t timeoutMs, const SocketParams& io,
                            LogBase& log);
    bool renegotiateAsAsked(TlsMessageType request, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool receive(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool processMessages(uint32_t timeoutMs, bool& renegotiated, const SocketParams& io, LogBase& log);
    bool sendReadingAhead(std::span<const uint8_t> piece, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool receiveWhileSending(const SocketParams& io, LogBase& log);
    const TlsAgreement* before() const { return isComplete ? &agreement : nullptr; }

    TlsEndpoint& endpoint;
    std::atomic<bool> isComplete = false, isRenegotiating = false, tls13Disabled = false;

    std::recursive_mutex readLock;  // held while records are read, and all through a handshake
    TlsRecordLayer records;
    ConnectionSettings settings;  // of the last handshake, for one that the peer asks for
    bool isServer = false;

    mutable std::mutex factsLock;
    TlsAgreement agreement;  // changed under both locks, so that either is enough to read it
    TlsServerHandshake::Identity identity;
};

TlsProtocol::TlsProtocol(TlsEndpoint& endpoint) : m_connection(std::make_unique<Connection>(endpoint)) {}
TlsProtocol::~TlsProtocol() = default;

void TlsProtocol::resetTlsState(bool clearCaNames) {
    Connection& c = *m_connection;
    c.tls13Disabled = false;
    std::lock_guard reading(c.readLock);
    c.records.reset();
    c.settings = {};
    c.isComplete = c.isRenegotiating = false;
    std::lock_guard lock(c.factsLock);
    c.agreement = {};
    c.identity.chain = nullptr;
    if (clearCaNames) c.identity.acceptableCaNames.clear();
}

void TlsProtocol::setTls13Enabled(bool enabled) { m_connection->tls13Disabled = !enabled; }

// Handshakes

bool TlsProtocol::Connection::runHandshake(TlsHandshake& handshake, uint32_t timeoutMs, const SocketParams& io) {
    const CritSecExitor writing(records.writeLock());
    const AccountingPause pause(io.monitor());
    isRenegotiating = isComplete.load();
    // As a whole it may take as long as one wait, or three seconds: else a byte now and then would hold us for good.
    constexpr uint32_t shortest = 3000;
    endpoint.setReadLimit(std::max(waitLimit(timeoutMs), shortest));
    const bool success = handshake.run();
    endpoint.setReadLimit(0);
    if (success) {
        std::lock_guard lock(factsLock);
        agreement = std::move(handshake.agreement());
        records.setEstablished();
        isComplete = true;
    }
    isRenegotiating = false;
    return success;
}

bool TlsProtocol::Connection::runClientHandshake(const StringBuffer& sniHostname, bool offerTls13, uint32_t timeoutMs,
                                                 const SocketParams& io, LogBase& log) {
    TlsClientHandshake handshake(sniHostname, offerTls13, before(), records, settings, timeoutMs, io, log);
    return runHandshake(handshake, timeoutMs, io);
}

bool TlsProtocol::Connection::runServerHandshake(TlsServerHandshake::Opening opening, uint32_t timeoutMs,
                                                 const SocketParams& io, LogBase& log) {
    std::unique_lock lock(factsLock);
    const TlsServerHandshake::Identity now = identity;
    lock.unlock();
    TlsServerHandshake handshake(now, opening, before(), records, settings, timeoutMs, io, log);
    return runHandshake(handshake, timeoutMs, io);
}

bool TlsProtocol::clientHandshake(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                                  const SocketParams& io, LogBase& log) {
    LogContextExitor scope(log, "clientHandshake");
    Connection& c = *m_connection;
    std::lock_guard reading(c.readLock);
    c.isServer = false;
    c.settings.tls = settings.tls;
    c.settings.certs = settings.certs;

    StringBuffer sniHostname;
    if (isServerName(host, log)) sniHostname.append(host);
    sniHostname.trim();
    bool offerTls13 =
        settings.tls.offerTls13 && !c.tls13Disabled && (log.hasOption("EnableTls13") || !log.hasOption("DisableTls13"));
    StringBuffer without;
    serviceHost(ServiceHost::domainWithoutTls13, without);
    if (!without.isEmpty() && sniHostname.containsNoCase(without)) offerTls13 = false;
    if (sniHostname.isEmpty()) sniHostname.append(settings.tls.sniHostname);
    if (!sniHostname.isEmpty()) log.updateLastJsonData("tls.params.sniHostname", sniHostname);

    const SharedCertChain* chain = settings.tls.clientChain.get();
    logClientChain(chain, log);
    if (chain) offerTls13 = false;  // a client proves its certificate's key up to TLS 1.2
    const TextView versions = tlsVersionRange(settings.tls.protocol).logName;
    logTls(log, "tlsProtocol", versions);
    log.updateLastJsonData("tls.params.allowConnectionOnlyIfServerChooses", versions);
    return c.runClientHandshake(sniHostname, offerTls13, timeoutMs, io, log);
}

bool TlsProtocol::serverHandshake(Ref<const SharedCertChain> chain, const ConnectionSettings& settings,
                                  uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor scope(log, "serverHandshake");
    Connection& c = *m_connection;
    std::lock_guard reading(c.readLock);
    c.isServer = true;
    c.settings.tls = settings.tls;
    c.settings.certs = settings.certs;
    if (chain) {
        std::lock_guard lock(c.factsLock);
        c.identity.chain = std::move(chain);
    }
    log.updateLastJsonData("tls.params.allowConnectionOnlyIfServerChooses",
                           tlsVersionRange(settings.tls.protocol).logName);
    return c.runServerHandshake(TlsServerHandshake::Opening::clientHello, timeoutMs, io, log);
}

bool TlsProtocol::initiateRenegotiate(const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                                      LogBase& log) {
    LogContextExitor scope(log, "initiateRenegotiate");
    Connection& c = *m_connection;
    std::lock_guard reading(c.readLock);
    if (!c.isComplete) return fail(log, "There is no TLS connection to renegotiate.");
    if (c.agreement.version == TlsVersion::tls13) return fail(log, "TLS 1.3 knows no renegotiation.");
    c.settings.tls = settings.tls;
    c.settings.certs = settings.certs;
    return c.isServer ? c.runServerHandshake(TlsServerHandshake::Opening::helloRequest, timeoutMs, io, log)
                      : c.runClientHandshake(c.agreement.sniHostname, false, timeoutMs, io, log);
}

bool TlsProtocol::Connection::renegotiateAsAsked(TlsMessageType request, uint32_t timeoutMs, const SocketParams& io,
                                                 LogBase& log) {
    LogContextExitor scope(log, "handshake_hello_request");
    logTls(log, "Need to re-negotiate the security parameters.");
    if (ProgressMonitor* monitor = io.monitor()) monitor->progressInfo("TlsRenegotiate", "starting");
    bool success;
    if (request == TlsMessageType::helloRequest) {
        records.dequeueHandshakeMessage();
        logTls(log, "Not re-using the session for re-negotiation...");
        io.resumeSession = false;
        if (io.session) io.session->clearSessionInfo();
        success = runClientHandshake(agreement.sniHostname, false, timeoutMs, io, log);
    } else {
        success = runServerHandshake(TlsServerHandshake::Opening::clientHello, timeoutMs, io, log);
    }
    if (ProgressMonitor* monitor = io.monitor()) monitor->progressInfo("TlsRenegotiate", "finished");
    if (success) io.found.renegotiated = true;
    return success;
}

bool TlsProtocol::validateServerCerts(SystemCerts* certs, LogBase& log) {
    Connection& c = *m_connection;
    std::lock_guard reading(c.readLock);
    TlsCertificateList chain = c.agreement.serverCerts;
    if (!quarvel::validateServerCerts(chain, certs, log)) return false;
    std::lock_guard lock(c.factsLock);
    c.agreement.serverCerts = std::move(chain);
    return true;
}

// Data

bool TlsProtocol::receiveApplicationData(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    std::lock_guard reading(m_connection->readLock);
    return m_connection->receive(out, timeoutMs, io, log);
}

bool TlsProtocol::Connection::receive(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    using Arrival = TlsRecordLayer::Arrival;
    if (!records.holdsApplicationData() && records.isCloseNotifyReceived()) {
        log.LogError("Already received close-notify.");
        endpoint.closeEndpoint(50, false, io, log);
        io.found.closeNotify = io.found.closed = true;
        return false;
    }
    for (bool renegotiated = false; !records.holdsApplicationData();) {
        switch (records.readIncomingMessages(timeoutMs, io, log)) {
            case Arrival::handshake:
                if (!processMessages(timeoutMs, renegotiated, io, log)) return false;
                if (renegotiated) return true;
                break;
            case Arrival::closeNotify:
                if (log.isVerbose()) log.LogInfo("Received close-notify.");
                return true;
            case Arrival::changeCipherSpec:
                log.LogError("Received a ChangeCipherSpec outside a handshake.");
                return records.sendFatalAlert(TlsAlert::unexpectedMessage, io, log);
            case Arrival::fatalAlert:
                return false;
            case Arrival::failure:
                if (io.hasOnlyTimedOut() && !io.logTimeouts) return false;
                log.LogError("Failed to receive more TLS application data.");
                io.logSocketResults("tlsApp", log);
                return false;
            default:
                break;
        }
    }
    records.takeApplicationData(out);
    return true;
}

// Handshake messages between data: the peer wants to renegotiate, or says what nobody needs.
bool TlsProtocol::Connection::processMessages(uint32_t timeoutMs, bool& renegotiated, const SocketParams& io,
                                              LogBase& log) {
    for (int next; (next = records.peekHandshakeMessageType()) >= 0;) {
        const auto type = TlsMessageType(next);
        const TlsMessageType request = isServer ? TlsMessageType::clientHello : TlsMessageType::helloRequest;
        if (type == request && agreement.version < TlsVersion::tls13) {
            renegotiated = true;
            return renegotiateAsAsked(type, timeoutMs, io, log);
        }
        if (type != TlsMessageType::newSessionTicket && isKnownTlsMessage(type)) {
            log.LogError("Received unexpected handshake message when expecting application data..");
            return records.sendFatalAlert(TlsAlert::unexpectedMessage, io, log);
        }
        records.dequeueHandshakeMessage();
    }
    return true;
}

bool TlsProtocol::sendApplicationData(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io,
                                      LogBase& log) {
    Connection& c = *m_connection;
    if (bytes.empty()) return false;
    while (!bytes.empty()) {
        const auto piece = bytes.first(std::min(bytes.size(), TlsSecurityParams::maxPlainText));
        // A server may answer before it has all. Where another thread receives, that one will see it.
        std::unique_lock reading(c.readLock, std::defer_lock);
        if (!io.receiver || !reading.try_lock()) {
            if (!c.records.sendApplicationData(piece, timeoutMs, io, log)) return false;
        } else if (!c.sendReadingAhead(piece, timeoutMs, io, log) ||
                   (piece.size() < bytes.size() && !c.receiveWhileSending(io, log))) {
            return false;
        }
        bytes = bytes.subspan(piece.size());
    }
    return true;
}

bool TlsProtocol::Connection::sendReadingAhead(std::span<const uint8_t> piece, uint32_t timeoutMs,
                                               const SocketParams& io, LogBase& log) {
    endpoint.readWhileSending(true);
    const bool sent = records.sendApplicationData(piece, timeoutMs, io, log);
    endpoint.readWhileSending(false);
    if (sent) return true;
    // A server that refuses says so and closes.
    const SocketFindings found = io.found;
    if (endpoint.holdsReceived()) receiveWhileSending(io, log);
    io.found = found;
    return false;
}

bool TlsProtocol::Connection::receiveWhileSending(const SocketParams& io, LogBase& log) {
    while (records.holdsApplicationData() || endpoint.pollDataAvailable(io, log)) {
        DataBuffer received;
        if (!receive(received, 10, io, log))
            return io.hasOnlyTimedOut() || fail(log, "Failed to receive TLS application data while sending.");
        if (!received.isEmpty() && !io.receiver->socketDataReceived(received.bytes(), io, log))
            return fail(log, "Aborting the TLS send..");
        if (records.isCloseNotifyReceived())
            return fail(log, "Aborting the TLS send because the peer sent the TLS close-notify alert.");
    }
    return true;
}

bool TlsProtocol::sendCloseNotify(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor scope(log, "sendCloseNotify");
    Connection& c = *m_connection;
    c.endpoint.setTcpNoDelay(true, log);
    return c.records.sendCloseNotify(timeoutMs, io, log);
}

bool TlsProtocol::readCloseNotify(Late data, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    using Arrival = TlsRecordLayer::Arrival;
    Connection& c = *m_connection;
    std::lock_guard reading(c.readLock);
    const uint32_t limit = waitLimit(timeoutMs), start = ProgressMonitor::clock();
    DataBuffer dropped;
    while (!c.records.isCloseNotifyReceived()) {
        const uint32_t waited = ProgressMonitor::clock() - start;
        if (waited >= limit) {
            io.found.fatal = true;  // unlike one that says nothing
            return fail(log, "The peer goes on sending.");
        }
        const Arrival arrival = c.records.readIncomingMessages(limit - waited, io, log);
        if (arrival == Arrival::failure || arrival == Arrival::fatalAlert)
            return fail(log, "Failed to read TLS close-notify");
        if (data == Late::keep) continue;
        c.records.takeApplicationData(dropped);
        dropped.clear();
    }
    return true;
}

// The connection

bool TlsProtocol::isRenegotiating() const { return m_connection->isRenegotiating; }
bool TlsProtocol::isCloseNotifyReceived() const { return m_connection->records.isCloseNotifyReceived(); }
bool TlsProtocol::holdsApplicationData() const { return m_connection->records.holdsApplicationData(); }

template <class Read>
auto TlsProtocol::readFacts(Read read) const {
    std::lock_guard lock(m_connection->factsLock);
    return read(std::as_const(m_connection->agreement));
}

bool TlsProtocol::wasSessionReused() const {
    return readFacts([](auto& agreement) { return agreement.sessionReused; });
}

bool TlsProtocol::saveSessionInfo(TlsSessionInfo& out) const {
    out.clearSessionInfo();
    return readFacts([&](auto& agreement) {
        out.sessionId.appendDb(agreement.sessionId);
        out.masterSecret.appendDb(agreement.masterSecret);
        out.serverCerts = agreement.serverCerts;
        out.version = uint16_t(agreement.version);
        out.cipherSuite = agreement.suite->id;
        out.extendedMasterSecret = agreement.extendedMasterSecret;
        return out.containsValidSessionInfo();
    });
}

void TlsProtocol::getVersionAndSuiteNames(StringBuffer& version, StringBuffer& suite) const {
    readFacts([&](auto& agreement) {
        version.setString(tlsVersionName(agreement.version));
        suite.setString(agreement.suite->name);
    });
}

void TlsProtocol::getSniHostname(StringBuffer& out) const {
    readFacts([&](auto& agreement) { out = agreement.sniHostname; });
}

namespace {

template <class T>
T atOrNone(const std::vector<T>& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? list[size_t(index)] : T();
}

}  // namespace

int TlsProtocol::getNumServerCerts() const {
    return readFacts([](auto& agreement) { return int(agreement.serverCerts.size()); });
}
Ref<const QuarvelX509> TlsProtocol::getServerCert(int index) const {
    return readFacts([&](auto& agreement) { return atOrNone(agreement.serverCerts, index); });
}
int TlsProtocol::getNumClientCerts() const {
    return readFacts([](auto& agreement) { return int(agreement.clientCerts.size()); });
}
Ref<const QuarvelX509> TlsProtocol::getClientCert(int index) const {
    return readFacts([&](auto& agreement) { return atOrNone(agreement.clientCerts, index); });
}

void TlsProtocol::addAcceptableCaDn(TextView name) {
    StringBuffer trimmed(name);
    trimmed.trim();
    if (trimmed.isEmpty()) return;
    std::lock_guard lock(m_connection->factsLock);
    m_connection->identity.acceptableCaNames.push_back(std::move(trimmed));
}

// A client's own list counts only while no server has asked.
const std::vector<StringBuffer>& TlsProtocol::acceptableCaNames() const {
    const Connection& c = *m_connection;
    return c.agreement.requestedCaNames.empty() ? c.identity.acceptableCaNames : c.agreement.requestedCaNames;
}

int TlsProtocol::getNumAcceptableCaDns() const {
    return readFacts([this](auto&) { return int(acceptableCaNames().size()); });
}

bool TlsProtocol::getAcceptableCaDn(int index, StringBuffer& out) const {
    return readFacts([&](auto&) {
        const auto& names = acceptableCaNames();
        if (index < 0 || size_t(index) >= names.size()) return false;
        out = names[size_t(index)];
        return true;
    });
}

}  // namespace quarvel
