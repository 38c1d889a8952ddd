#pragma once

#include <memory>
#include <span>
#include <vector>

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class QuarvelX509;
class SharedCertChain;
class SocketParams;
class SystemCerts;
class TlsEndpoint;
class TlsSessionInfo;
struct ConnectionSettings;

// The module's own TLS: as a client SSL 3.0 to TLS 1.3, as a server up to TLS 1.2. It serves one connection, whose
// records it reads and writes through the endpoint that it is made for.
//
// One thread may receive while another sends. A handshake keeps both waiting. What is asked below "The connection" is
// answered at once, from any thread.
//
// Time-outs are those of the endpoint. A step that fails says why in the log, and sets a connect-fail reason from 100
// on unless a layer below has set one. What a handshake chose (version and suite) goes to the SocketParams.
class TlsProtocol final {
public:
    explicit TlsProtocol(TlsEndpoint& endpoint);
    ~TlsProtocol();

    // Forgets the connection before. A server keeps the names of the certificate authorities that it accepts unless it
    // is told to clear them.
    void resetTlsState(bool clearCaNames);
    // Whether a client may offer TLS 1.3, until the next reset. The option "DisableTls13" rules it out in any case.
    void setTls13Enabled(bool enabled);

    // The host as its caller wrote it: it becomes the server name that is sent, unless it is an address. The session in
    // the SocketParams is offered, and the pins are checked; the certificate is not (see validateServerCerts).
    bool clientHandshake(TextView host, const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                         LogBase& log);
    // The chain's first certificate is the server's own, and comes with its key.
    bool serverHandshake(Ref<const SharedCertChain> chain, const ConnectionSettings& settings, uint32_t timeoutMs,
                         const SocketParams& io, LogBase& log);
    // Another handshake on the same connection, by whichever side this is.
    bool initiateRenegotiate(const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io,
                             LogBase& log);

    // Whether the server's chain leads to a trusted root. The store may be null. Says nothing of the host's name.
    bool validateServerCerts(SystemCerts* certs, LogBase& log);

    // Appends what the next record brings. True without a byte when the peer has closed its side (closeNotify in the
    // SocketParams) or renegotiated. A time-out loses nothing.
    bool receiveApplicationData(DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendApplicationData(std::span<const uint8_t> bytes, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool sendCloseNotify(uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Waits for the peer's, at most this long in all. Data that still arrive are kept for the next receive, or dropped.
    enum class Late { keep, drop };
    bool readCloseNotify(Late data, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // The connection
    bool isRenegotiating() const;
    bool isCloseNotifyReceived() const;
    // Whether data wait that were received already: the endpoint does not know of them.
    bool holdsApplicationData() const;
    bool wasSessionReused() const;
    // False when there is nothing that could be resumed.
    bool saveSessionInfo(TlsSessionInfo& out) const;
    // "TLS 1.2", or "NONE"; and the suite's standard name.
    void getVersionAndSuiteNames(StringBuffer& version, StringBuffer& suite) const;
    // The server name that was sent; empty when none was.
    void getSniHostname(StringBuffer& out) const;

    // The peer's certificates, its own first. None outside.
    int getNumServerCerts() const;
    Ref<const QuarvelX509> getServerCert(int index) const;
    int getNumClientCerts() const;
    Ref<const QuarvelX509> getClientCert(int index) const;

    // The authorities whose client certificates a server accepts: with at least one, a client must show a certificate.
    // A client is told here what the server's request named.
    void addAcceptableCaDn(TextView name);
    int getNumAcceptableCaDns() const;
    bool getAcceptableCaDn(int index, StringBuffer& out) const;

private:
    template <class Read>
    auto readFacts(Read read) const;
    const std::vector<StringBuffer>& acceptableCaNames() const;

    struct Connection;
    std::unique_ptr<Connection> m_connection;
};

}  // namespace quarvel
