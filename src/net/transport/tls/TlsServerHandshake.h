#pragma once

#include "crypto/pk/DhEngine.h"
#include "crypto/pk/KeyHolder.h"
#include "net/transport/tls/TlsHandshake.h"

namespace quarvel {

// The server's side, from SSL 3.0 to TLS 1.2. Every handshake is a full one. With names of acceptable authorities a
// client must show a certificate.
class TlsServerHandshake final : public TlsHandshake {
public:
    struct Identity {
        Ref<const SharedCertChain> chain;  // one's own certificate first, with its key
        std::vector<StringBuffer> acceptableCaNames;
    };
    enum class Opening { clientHello, helloRequest };  // who begins

    TlsServerHandshake(const Identity& identity, Opening opening, const TlsAgreement* before, TlsRecordLayer& records,
                       const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io, LogBase& log);
    bool run() override;

private:
    bool svrReadClientHello();
    bool checkRenegotiation();
    bool svrChooseProtocolVersion();
    bool buildServerHello();
    bool loadOwnKey();
    bool chooseCipherSuite();
    bool suits(const TlsCipherSuite& suite) const;

    bool sendServerFlight();
    bool compileServerHello();
    bool addServerKeyExchange();
    bool writeServerParameters(DataBuffer& out);
    bool sendCertificateRequest();

    bool readClientFlight();
    bool svrProcessCertificate();
    bool svrProcessClientKeyExchange();
    bool decryptPremaster(Bytes encrypted, SecretBytes& premaster);
    bool svrProcessCertificateVerify();

    const Identity& m_identity;
    const Opening m_opening;
    const TlsVersionRange& m_range;
    TlsClientHello m_clientHello;
    _qvPublicKey m_key;
    uint16_t m_group = TlsGroup::none;  // of a curve that both sides know
    TlsEphemeralKey m_ephemeral;
    QuarvelDh m_dh;
    bool m_premasterReplaced = false;
};

}  // namespace quarvel
