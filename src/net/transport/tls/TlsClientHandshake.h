#pragma once

#include "net/transport/tls/TlsHandshake.h"

namespace quarvel {

// The client's side, from SSL 3.0 to TLS 1.3: full, resumed, and on a connection that has had one.
//
//     TLS 1.2:  hello(s), the server's certificate and key exchange, the client's, a change of keys and Finished from
//               both; resumed without all that is between the hellos and the change
//     TLS 1.3:  hello(s) with the key exchange; from then on encrypted: the server's certificate, its proof, Finished
class TlsClientHandshake final : public TlsHandshake {
public:
    // The server name may be empty. TLS 1.3 is offered when the settings allow it, too.
    TlsClientHandshake(const StringBuffer& sniHostname, bool offerTls13, const TlsAgreement* before,
                       TlsRecordLayer& records, const ConnectionSettings& settings, uint32_t timeoutMs,
                       const SocketParams& io, LogBase& log);
    bool run() override;

private:
    // The hellos
    bool initClientHello();
    bool sendClientHello();
    bool readServerHello();
    bool answerHelloRetryRequest();
    bool processServerHello();
    bool checkVersion();
    bool setCipherSuiteById();
    bool checkRenegotiationInfo();
    bool limitRecords(uint16_t recordSizeLimit);

    // Up to TLS 1.2
    bool isSessionAnswered() const;
    bool finishClientHandshakeForReuse();
    bool runFullHandshake();
    bool readServerFlight();
    bool receiveServerCertificates();
    bool checkTlsPinSet();
    bool receiveServerKeyExchange();
    bool sendClientFlight();
    bool loadServerKey(_qvPublicKey& out);
    bool verifyServerKeyExchange();
    bool buildClientKeyExchange(SecretBytes& premaster, DataBuffer& exchange);
    bool buildClientKeyExchangeRsa(SecretBytes& premaster, DataBuffer& exchange);
    bool buildClientKeyExchangeDh(SecretBytes& premaster, DataBuffer& exchange);
    bool buildClientKeyExchangeECDHE(SecretBytes& premaster, DataBuffer& exchange);
    bool sendClientKeyExchange(const DataBuffer& exchange);
    bool sendCertificateVerify();
    int chooseCertVerifyHash(const _qvPublicKey& key);

    // TLS 1.3
    bool runTls13();
    bool handleCertificateRequest13(const Tls13Secrets& secrets);
    bool tls13ProcessCertificateVerify();
    bool tls13ProcessFinished(const Tls13Secrets& secrets);
    bool tls13SendFinished(const Tls13Secrets& secrets);

    const TlsVersionRange& m_range;
    const bool m_offersTls13;
    TlsClientHello m_clientHello;
    TlsServerHello m_serverHello;
    size_t m_beforeServerHello = 0;  // in the transcript
    TlsEphemeralKey m_keyShare;
    std::optional<TlsServerKeyExchange> m_serverKeyExchange;
    std::optional<TlsCertificateRequest> m_certificateRequest;
};

}  // namespace quarvel
