#pragma once

#include "net/transport/tls/TlsMessages.h"
#include "net/transport/tls/TlsSecurityParams.h"

namespace quarvel {

// From the secret that a key exchange gives to the keys of both directions, and what proves that both sides have had
// the same handshake. A transcript is every message of it, one after the other.

enum class TlsSide : uint8_t { client, server };

// Up to TLS 1.2

struct TlsRandoms {
    TlsRandom client = {}, server = {};
};

// The expansion function of TLS 1.2 (RFC 5246, 5), and that of the negotiated version.
void prfPHash(int hashId, std::span<const uint8_t> secret, TextView label, std::span<const uint8_t> seed,
              std::span<uint8_t> out);
void tlsPrf(TlsVersion version, int prfHash, std::span<const uint8_t> secret, TextView label,
            std::span<const uint8_t> seed, std::span<uint8_t> out);

// 48 bytes. With a transcript, up to the ClientKeyExchange, it is the extended master secret (RFC 7627).
void computeMasterSecret(TlsVersion version, int prfHash, std::span<const uint8_t> premaster, const TlsRandoms& randoms,
                         const DataBuffer* transcript, SecretBytes& out);
void derive_keys(TlsVersion version, const TlsCipherSuite& suite, const SecretBytes& masterSecret,
                 const TlsRandoms& randoms, TlsKeys& client, TlsKeys& server);
// What a Finished message holds. The output is replaced.
void calc_finished(TlsVersion version, int prfHash, TlsSide sender, const SecretBytes& masterSecret,
                   const DataBuffer& transcript, DataBuffer& out);
// MD5 and SHA-1 of the transcript, 36 bytes: what is signed, and in SSL 3.0 also what Finished holds, with a sender.
void hashTranscriptOld(TlsVersion version, const char* ssl3Sender, const SecretBytes& masterSecret,
                       const DataBuffer& transcript, DataBuffer& out);

// TLS 1.3 (RFC 8446, 7.1)

void Tls13HkdfExtract(int hashId, std::span<const uint8_t> salt, std::span<const uint8_t> keyMaterial,
                      SecretBytes& out);
void hkdfExpand(int hashId, std::span<const uint8_t> key, std::span<const uint8_t> info, std::span<uint8_t> out);
void hkdfExpandLabel(int hashId, std::span<const uint8_t> secret, TextView label, std::span<const uint8_t> context,
                     std::span<uint8_t> out);

// The secrets of one connection, step by step. The keys are those of the step reached.
class Tls13Secrets {
public:
    explicit Tls13Secrets(int hashId) : m_hashId(hashId) {}
    Tls13Secrets(const Tls13Secrets& other);

    // The transcript ends with the ServerHello.
    void deriveHandshakeSecret(std::span<const uint8_t> sharedSecret, const DataBuffer& transcript);
    // The transcript ends with the server's Finished.
    void deriveMasterSecret(const DataBuffer& transcript);
    const SecretBytes& secret() const { return m_secret; }

    TlsKeys keys(TlsSide sender, const TlsCipherSuite& suite) const;
    // Of the handshake: before the step to the master secret.
    void calcFinished(TlsSide sender, const DataBuffer& transcript, DataBuffer& out) const;

private:
    void deriveNext(std::span<const uint8_t> keyMaterial);
    void deriveTrafficSecrets(TextView clientLabel, TextView serverLabel, const DataBuffer& transcript);
    const SecretBytes& trafficSecret(TlsSide sender) const { return sender == TlsSide::client ? m_client : m_server; }

    int m_hashId;
    SecretBytes m_secret, m_client, m_server;
};

}  // namespace quarvel
