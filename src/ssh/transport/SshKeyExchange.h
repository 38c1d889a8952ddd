#pragma once

#include <vector>

#include "crypto/Secrets.h"
#include "crypto/pk/DhEngine.h"
#include "crypto/pk/EccKey.h"
#include "ssh/transport/SshNegotiation.h"
#include "ssh/transport/SshPacketCodec.h"

namespace quarvel {

// One key exchange, from both KEXINITs to the server's NEWKEYS. It knows no connection: it takes the server's messages
// of the exchange and gives those that answer them.
class SshKeyExchange {
public:
    using Bytes = std::span<const uint8_t>;
    struct Message {
        const char* name;
        DataBuffer payload;
    };

    // The session is known by the hash of its first exchange, which has none yet.
    SshKeyExchange(const SshSettings& settings, TextView serverVersion, Bytes sessionId, SshSessionLog& sessionLog,
                   LogBase& log);
    ~SshKeyExchange();

    // Our KEXINIT, to be sent first.
    bool begin(Bytes& kexInit, LogBase& log);
    // Takes the server's next message. False ends the connection: it came out of its turn, or proved nothing.
    bool receive(Bytes message, std::vector<Message>& answers, LogBase& log);

    // What the server is to send next.
    enum class Step { kexInit, group, reply, newKeys, done };
    Step step() const { return m_step; }
    // Whether NEWKEYS was among the answers: what we send after it has the outgoing keys, and what comes after the
    // server's own the incoming ones.
    bool hasKeys() const { return m_step >= Step::newKeys; }
    SshProtection outgoing, incoming;

    bool isStrict() const { return m_agreement.isStrict; }
    const DataBuffer& exchangeHash() const { return m_exchangeHash; }
    const StringBuffer& fingerprint() const { return m_fingerprint; }

    // After a failure: what another connection should try.
    bool wantsCompression = false, wantsOtherGexRequest = false;

private:
    using Kind = SshKexMethod::Kind;

    bool agree(Bytes message, std::vector<Message>& answers, LogBase& log);
    void computeDhSizes(LogBase& log);
    bool requestGroup(std::vector<Message>& answers, LogBase& log);
    bool takeGroup(Bytes message, std::vector<Message>& answers, LogBase& log);
    bool sendDhInit(uint8_t type, const char* name, std::vector<Message>& answers, LogBase& log);
    bool sendCurve25519Init(std::vector<Message>& answers, LogBase& log);
    bool sendEcDhInit(std::vector<Message>& answers, LogBase& log);
    bool takeReply(Bytes message, std::vector<Message>& answers, LogBase& log);
    bool computeSecret(ByteReader& in, LogBase& log);
    void computeExchangeHash(Bytes hostKey, LogBase& log);
    void calculateKey(char letter, size_t size, DataBuffer& out) const;
    void calculateKeys(LogBase& log);

    const SshSettings m_settings;
    const StringBuffer m_serverVersion;
    SshSessionLog& m_sessionLog;
    const SshOffer m_offer;
    SshAgreement m_agreement;
    DataBuffer m_clientKexInit, m_serverKexInit;
    Step m_step = Step::kexInit;

    uint32_t m_numBits = 0, m_pbits = 0;  // of the private number and of the group
    QuarvelDh m_dh;
    QuarvelBignum m_dhF;
    _qvEccKey m_ecdhKey;
    SecretBytes m_curve25519Key;
    DataBuffer m_ourPublic, m_serverPublic;  // of both kinds of curves

    SecretBytes m_secret;
    DataBuffer m_exchangeHash, m_sessionId;
    StringBuffer m_fingerprint;
};

}  // namespace quarvel
