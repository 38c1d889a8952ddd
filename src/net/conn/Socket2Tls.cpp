// What a connection has of TLS. Until the engine stands there is none, and whoever asks for it is refused.

#include "net/conn/Socket2.h"
#include "net/transport/tls/TlsProtocol.h"

namespace quarvel {

bool Socket2::isTls() const { return false; }

bool Socket2::startTls(TextView, const ConnectionSettings&, uint32_t, TlsStart, const SocketParams&, LogBase& log) {
    sockCloseNoLog(Closing::quick, 60);
    return fail(log, "TLS is not available yet.");
}

bool Socket2::convertToTls(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                           const SocketParams& io, LogBase& log) {
    return startTls(host, settings, timeoutMs, {false, true}, io, log);
}

bool Socket2::convertFromTls(uint32_t, const SocketParams&, LogBase& log) { return fail(log, "Not a TLS connection."); }

bool Socket2::socket2_tlsRenegotiate(const ConnectionSettings&, uint32_t, const SocketParams&, LogBase& log) {
    return fail(log, "This is not a TLS connection.");
}

bool Socket2::isServerCertVerified() const { return false; }

Ref<Certificate> Socket2::getRemoteServerCerts(SystemCerts*, LogBase&) const { return {}; }

bool Socket2::getSslSessionInfo(TlsSessionInfo&) const { return false; }

Ref<Certificate> Socket2::getMyCert() const { return {}; }

int Socket2::getNumReceivedClientCerts() const { return 0; }

Ref<Certificate> Socket2::getReceivedClientCert(int, LogBase&) const { return {}; }

int Socket2::getNumSslAcceptableClientCAs() const { return 0; }

bool Socket2::getSslAcceptableClientCaDn(int, StringBuffer&) const { return false; }

}  // namespace quarvel
