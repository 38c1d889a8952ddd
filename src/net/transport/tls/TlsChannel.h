#pragma once

#include "core/DataBufferView.h"
#include "net/transport/ConnectionSettings.h"
#include "net/transport/tls/TlsEndpoint.h"
#include "net/transport/tls/TlsProtocol.h"

namespace quarvel {

class _qvStringTable;

// TLS as a layer of a connection, over whatever carries the bytes. The engine shakes hands and forms the records; here
// is what a connection wants besides: the checks of the server's certificate, and the orderly end.
class SChannelQuarvel final : public Carrier {
public:
    // What was read already from the layer below, and belongs to TLS, comes with it.
    explicit SChannelQuarvel(Ref<Carrier> below, DataBuffer readAhead = {})
        : m_endpoint(std::move(below), std::move(readAhead)), m_protocol(m_endpoint) {}

    // On what occasion: the log tells it by these numbers.
    enum class Start { accepted = 0, converted = 1, connected = 3 };
    // The host is the one connected to, as the caller wrote it: the server's certificate must name it, or the name that
    // was asked for in the handshake.
    bool startAsClient(Start start, TextView host, const ConnectionSettings& settings, uint32_t timeoutMs,
                       const SocketParams& io, LogBase& log);
    bool startAsServer(Start start, Ref<const SharedCertChain> chain, const _qvStringTable& acceptableCaDns,
                       const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    // Before it is started
    void setTls13Enabled(bool enabled) { m_protocol.setTls13Enabled(enabled); }
    bool renegotiate(const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // Takes leave of the peer, waits for its answer, and gives back what carried TLS, still connected. What was
    // received and not yet read is appended to the output. None when the connection is gone.
    Ref<Carrier> end(DataBuffer& unread, uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    bool receive(size_t most, DataBuffer& out, uint32_t timeoutMs, const SocketParams& io, LogBase& log) override;
    bool send(std::span<const uint8_t> bytes, size_t& sent, uint32_t timeoutMs, const SocketParams& io,
              LogBase& log) override;
    bool waitReadable(uint32_t timeoutMs, const SocketParams& io, LogBase& log) override;
    bool holdsReceived() const override;
    bool addWaits(QuarvelFdSet& set, int id, bool forReading) override;
    bool isConnected(LogBase& log) override;
    bool sendFinOnly(LogBase& log) override;
    bool close(uint32_t waitMs, bool abortive, const SocketParams& io, LogBase& log) override;
    Carrier* below() const override { return m_endpoint.carrier().get(); }

    const TlsProtocol& protocol() const { return m_protocol; }
    bool isServerCertVerified() const { return m_serverCertVerified; }

private:
    bool checkServerCert(TextView host, const ConnectionSettings& settings, const SocketParams& io, LogBase& log);
    bool isNamedByCert(const QuarvelX509& cert, TextView host, const ConnectionSettings& settings, LogBase& log) const;
    bool checkServerCertRequirement(const ConnectionSettings& settings, const SocketParams& io, LogBase& log) const;
    bool awaitRenegotiation(uint32_t timeoutMs, const SocketParams& io, LogBase& log) const;
    bool sendCloseNotify(uint32_t limitMs, const SocketParams& io, LogBase& log);
    bool readCloseNotify(TlsProtocol::Late data, uint32_t waitMs, const SocketParams& io, LogBase& log);

    TlsEndpoint m_endpoint;
    TlsProtocol m_protocol;
    DataBufferView m_surplus;    // of the last record, beyond what was asked for
    QuarvelCritSec m_receiving;  // held while somebody reads records
    std::atomic<bool> m_sendBroken{false}, m_endWasRead{false};
    std::atomic<bool> m_serverCertVerified{false};
};

}  // namespace quarvel
