#pragma once

#include "net/transport/ConnectionSettings.h"
#include "net/transport/SocketParams.h"
#include "net/transport/tls/TlsEphemeralKey.h"
#include "net/transport/tls/TlsKeySchedule.h"
#include "net/transport/tls/TlsRecordLayer.h"

namespace quarvel {

// What a handshake leaves: for the application, for the next handshake on this connection, and for other connections.
struct TlsAgreement {
    TlsVersion version = TlsVersion::none;
    const TlsCipherSuite* suite = &tlsNullSuite();
    StringBuffer sniHostname;
    TlsCertificateList serverCerts, clientCerts;
    std::vector<StringBuffer> requestedCaNames;  // by the server

    SecretBytes sessionId, masterSecret;
    bool extendedMasterSecret = false, sessionReused = false;

    // Both sides know what the last handshake was (RFC 5746). The data are those of the two Finished messages.
    bool secureRenegotiation = false;
    DataBuffer clientVerifyData, serverVerifyData;
};

// One handshake, of either side: what both have in common. It is made for one call, and wiped after it.
class TlsHandshake {
public:
    virtual ~TlsHandshake() = default;
    TlsHandshake(const TlsHandshake&) = delete;
    TlsHandshake& operator=(const TlsHandshake&) = delete;

    virtual bool run() = 0;
    TlsAgreement& agreement() { return m_now; }

protected:
    using Bytes = std::span<const uint8_t>;

    // Without an agreement from before, it is the connection's first.
    TlsHandshake(TlsSide side, const TlsAgreement* before, TlsRecordLayer& records, const ConnectionSettings& settings,
                 uint32_t timeoutMs, const SocketParams& io, LogBase& log);

    // Endings, all false. The reason tells the application in numbers which step it was.
    bool failed(int reason, TextView message);                  // a reason that a step below has given stays
    bool refuse(TlsAlert alert, int reason, TextView message);  // tells the peer, too
    void noteReason(int reason) {
        if (m_io.found.connectFailReason == 0) m_io.found.connectFailReason = reason;
    }

    // Receiving

    // Waits until a message has arrived or, where it may come, a ChangeCipherSpec.
    enum class Awaited { message, messageOrChange };
    bool readHandshakeMessages(Awaited awaited = Awaited::message, int reason = 109);
    bool changeCipherSpecReceived() const { return m_changeReceived; }
    bool isNext(TlsMessageType type) const { return m_records.peekHandshakeMessageType() == int(type); }
    // It joins the transcript.
    TlsHandshakeMessage dequeueHandshakeMessage();
    // The next message is none that may stand here.
    bool unexpectedMessage(TextView complaint);

    // Sending. A function writes the message's body.
    template <class Write>
    bool send(TlsMessageType type, Write writeBody) {
        DataBuffer message;
        return writeTlsMessage(type, message, writeBody) && sendMessages(message);
    }
    bool sendMessages(const DataBuffer& messages);
    bool sendCertificates(const SharedCertChain* chain);

    // Keys
    bool createRandom(TlsRandom& out);
    bool checkRsaKeySize(const _qvPublicKey& key);
    // What is signed of the parameters of a key exchange, before TLS 1.2 whatever the digest is.
    DataBuffer composeVerifyData(int hashId, Bytes parameters) const;
    bool activateReadKeys(TlsKeys keys);
    bool activateWriteKeys(TlsKeys keys);

    // The end of a handshake up to TLS 1.2, when the master secret is known. Which comes first depends.
    bool sendChangeAndFinished();
    bool receiveChangeAndFinished();

    const TlsSide m_side;
    const TlsAgreement* const m_before;
    TlsAgreement m_now;
    TlsRecordLayer& m_records;
    ConnectionSettings::Tls m_settings;  // with what the allowed ciphers imply
    const Ref<SystemCerts> m_store;
    const TlsAllowedCiphers m_allowed;
    const uint32_t m_timeoutMs;
    const SocketParams& m_io;
    LogBase& m_log;

    TlsRandoms m_randoms;
    DataBuffer m_transcript;

private:
    TlsKeys keysOf(TlsSide sender) const;

    bool m_changeReceived = false;
};

}  // namespace quarvel
