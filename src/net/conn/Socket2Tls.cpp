#include "net/conn/Socket2.h"
#include "net/transport/SocketErrors.h"
#include "net/transport/Turn.h"
#include "net/transport/tls/TlsChannel.h"

namespace quarvel {

Ref<SChannelQuarvel> Socket2::tls() const {
    CritSecExitor lock(m_stackLock);
    return Ref(dynamic_cast<SChannelQuarvel*>(m_top.get()));
}

bool Socket2::isTls() const { return bool(tls()); }

// TLS over what carries the connection now. When it fails, the connection can serve nobody any more and is closed; what
// was found stays as the handshake left it.
bool Socket2::startTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs, TlsStart start,
                       const SocketParams& io, LogBase& log) {
    const Ref<Carrier> below = connectedTop(io, log);
    if (!below) return false;
    // What was read ahead came behind the agreement to start TLS: it belongs to the handshake, and is no plain text.
    DataBuffer readAhead;
    m_received.takeAll(readAhead);
    const Ref<SChannelQuarvel> tls = makeRef<SChannelQuarvel>(below, std::move(readAhead));
    if (!start.tls13) tls->setTls13Enabled(false);
    using Start = SChannelQuarvel::Start;
    const bool success = m_serverSide
                             ? tls->startAsServer(start.withConnection ? Start::accepted : Start::converted,
                                                  m_serverChain, m_acceptableCaDns, settings, timeoutMs, io, log)
                             : tls->startAsClient(start.withConnection ? Start::connected : Start::converted, host,
                                                  settings, timeoutMs, io, log);
    if (success && replaceTop(below, tls)) return true;
    if (top() != below) return failClosed(io, log);
    sockCloseNoLog(Closing::quick, 60);
    return false;
}

bool Socket2::convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                           const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "convertToTls", log.isVerbose());
    Turn writing(m_writeLock, timeoutMs, io, log);  // nobody's data may come between the messages of the handshake
    if (!writing) return false;
    io.found.triedToConnect = true;
    StringBuffer peer(host);
    if (peer.isEmpty()) getHost(peer);
    if (startTls(peer, settings, timeoutMs, {false, true}, io, log)) return true;
    logConnectFailReason(io.found.connectFailReason, log);
    return false;
}

bool Socket2::convertFromTls(uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "convertFromTls");
    const Ref<SChannelQuarvel> tls = this->tls();
    if (!tls) return fail(log, "Not a TLS connection.");
    Turn writing(m_writeLock, timeoutMs, io, log);
    if (!writing) return false;
    DataBuffer unread;
    Ref<Carrier> below = tls->end(unread, timeoutMs, io, log);
    m_received.appendDb(unread);
    // A peer that has said its last words and closed is there until they are read.
    const bool connected = below && (m_received.getViewSize() || below->isConnected(log));
    return (replaceTop(tls, std::move(below)) && connected) ||
           fail(log, "Socket is invalid after converting from TLS.");
}

bool Socket2::isServerCertVerified() const {
    const Ref<SChannelQuarvel> tls = this->tls();
    return tls && tls->isServerCertVerified();
}

Ref<Certificate> Socket2::getRemoteServerCerts(SystemCerts* store, LogBase& log) const {
    const Ref<SChannelQuarvel> tls = this->tls();
    if (!tls) {
        if (log.isVerbose()) log.LogError("Connection is not SSL/TLS.");
        return {};
    }
    LogContextExitor context(log, "getRemoteServerCerts");
    Ref<Certificate> own;
    for (int i = 0; i < tls->protocol().getNumServerCerts(); ++i) {
        Ref<Certificate> each = Certificate::createFromX509(tls->protocol().getServerCert(i));
        if (store) store->addCertificate(each, log);
        if (i == 0) own = std::move(each);
    }
    return own;
}

bool Socket2::getSslSessionInfo(TlsSessionInfo& out) const {
    const Ref<SChannelQuarvel> tls = this->tls();
    return tls && tls->protocol().saveSessionInfo(out);
}

Ref<Certificate> Socket2::getMyCert() const {
    return isTls() && m_serverChain ? m_serverChain->getCertificate(0) : nullptr;
}

int Socket2::getNumReceivedClientCerts() const {
    const Ref<SChannelQuarvel> tls = this->tls();
    return tls ? tls->protocol().getNumClientCerts() : 0;
}

Ref<Certificate> Socket2::getReceivedClientCert(int index, LogBase& log) const {
    const Ref<SChannelQuarvel> tls = this->tls();
    if (const Ref<const QuarvelX509> cert = tls ? tls->protocol().getClientCert(index) : nullptr)
        return Certificate::createFromX509(cert);
    log.LogError("Certificate not available in TlsCertificates object.");
    return {};
}

int Socket2::getNumSslAcceptableClientCAs() const {
    const Ref<SChannelQuarvel> tls = this->tls();
    return tls ? tls->protocol().getNumAcceptableCaDns() : 0;
}

bool Socket2::getSslAcceptableClientCaDn(int index, StringBuffer& out) const {
    const Ref<SChannelQuarvel> tls = this->tls();
    return tls && tls->protocol().getAcceptableCaDn(index, out);
}

bool Socket2::socket2_tlsRenegotiate(const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                                     LogBase& log) {
    LogContextExitor context(log, "socket2_tlsRenegotiate");
    const Ref<SChannelQuarvel> tls = this->tls();
    if (!tls) return fail(log, "This is not a TLS connection.");
    Turn writing(m_writeLock, timeoutMs, io, log);
    if (!writing) return false;
    Turn reading(m_readLock, timeoutMs, io, log);
    return reading && tls->renegotiate(settings, timeoutMs, io, log);
}

}  // namespace quarvel
