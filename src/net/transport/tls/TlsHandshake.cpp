#include "net/transport/tls/TlsHandshake.h"

#include <ctime>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/random/Random.h"
#include "net/transport/tls/TlsLog.h"

namespace quarvel {

TlsHandshake::TlsHandshake(TlsSide side, const TlsAgreement* before, TlsRecordLayer& records,
                           const ConnectionSettings& settings, uint32_t timeoutMs, const SocketParams& io, LogBase& log)
    : m_side(side),
      m_before(before),
      m_records(records),
      m_settings(settings.tls),
      m_store(settings.certs),
      m_allowed(settings.tls.allowedCiphers, settings.tls.minRsaBits, log),
      m_timeoutMs(timeoutMs),
      m_io(io),
      m_log(log) {
    m_settings.minRsaBits = m_allowed.minRsaBits;
    m_settings.secureRenegotiation |= m_allowed.secureRenegotiation;
}

bool TlsHandshake::failed(int reason, TextView message) {
    noteReason(reason);
    return fail(m_log, message);
}

bool TlsHandshake::refuse(TlsAlert alert, int reason, TextView message) {
    m_log.LogError(message);
    m_records.sendFatalAlert(alert, m_io, m_log);
    m_io.found.connectFailReason = reason;
    return false;
}

// Receiving

bool TlsHandshake::readHandshakeMessages(Awaited awaited, int reason) {
    using Arrival = TlsRecordLayer::Arrival;
    constexpr size_t longestTranscript = 4 << 20;
    for (;;) {
        if (m_transcript.getSize() > longestTranscript)
            return refuse(TlsAlert::unexpectedMessage, 102, "The peer's handshake has no end.");
        const int type = m_records.peekHandshakeMessageType();
        if (type >= 0 && isKnownTlsMessage(TlsMessageType(type))) return true;
        if (type >= 0) {
            dequeueHandshakeMessage();
            continue;
        }
        switch (m_records.readIncomingMessages(m_timeoutMs, m_io, m_log)) {
            case Arrival::changeCipherSpec:
                // Keys change at one point only: whoever moves it makes both sides use keys that he knows.
                if (awaited == Awaited::messageOrChange && !m_changeReceived && m_records.isBetweenMessages())
                    return m_changeReceived = true;
                return refuse(TlsAlert::unexpectedMessage, 102,
                              "Sending fatal alert because we received a ChangeCipherSpec before more handshake "
                              "messages..");
            case Arrival::fatalAlert:
                return failed(reason, "Aborting handshake because of fatal alert.");
            case Arrival::closeNotify:
                return failed(reason, "The peer has ended the TLS connection.");
            case Arrival::noRenegotiation:
                return failed(reason, "The peer refuses to renegotiate.");
            case Arrival::failure:
                noteReason(reason);
                return false;
            default:
                break;
        }
    }
}

TlsHandshakeMessage TlsHandshake::dequeueHandshakeMessage() {
    TlsHandshakeMessage message = m_records.dequeueHandshakeMessage();
    if (message.type != TlsMessageType::helloRequest)
        writeTlsMessage(message.type, m_transcript, [&](ByteWriter& out) { out.bytes(message.body.bytes()); });
    return message;
}

bool TlsHandshake::unexpectedMessage(TextView complaint) {
    m_log.LogDataLong("handshakeMessageType", m_records.peekHandshakeMessageType());
    return refuse(TlsAlert::unexpectedMessage, 102, complaint);
}

// Sending

bool TlsHandshake::sendMessages(const DataBuffer& messages) {
    m_transcript.appendDb(messages);
    return m_records.sendHandshakeMessages(messages.bytes(), m_timeoutMs, m_io, m_log);
}

bool TlsHandshake::sendCertificates(const SharedCertChain* chain) {
    int count = chain ? chain->getNumCerts() : 0;
    if (count > 1 && m_log.options().contains("NoTlsClientCertChain")) count = 1;
    logTls(m_log, "numCerts", count);
    return send(TlsMessageType::certificate, [&](ByteWriter& out) {
        out.prefixed24([&] {
            for (int i = 0; i < count; ++i) {
                const auto certificate = chain->getCertificate(i);
                if (certificate) out.prefixed24([&] { out.bytes(certificate->x509()->der()); });
            }
        });
    });
}

// Keys

bool TlsHandshake::createRandom(TlsRandom& out) {
    writeUInt32(false, uint32_t(std::time(nullptr)), out.data());
    return fillRandomBytes(out.size() - 4, out.data() + 4) || fail(m_log, "Failed to generate random bytes.");
}

bool TlsHandshake::checkRsaKeySize(const _qvPublicKey& key) {
    return !key.isRsa() || m_settings.checkMinRsaKeySize(uint32_t(key.getBitLength()), m_log);
}

DataBuffer TlsHandshake::composeVerifyData(int hashId, Bytes parameters) const {
    DataBuffer data, out;
    data.append(m_randoms.client);
    data.append(m_randoms.server);
    data.append(parameters);
    if (m_now.version == TlsVersion::tls12) {
        doHashToDb(data.getData(), data.getSize(), out, hashId);
    } else {
        doHashToDb(data.getData(), data.getSize(), out, HashId::md5);
        doHashToDb(data.getData(), data.getSize(), out, HashId::sha1);
    }
    return out;
}

bool TlsHandshake::activateReadKeys(TlsKeys keys) {
    if (!m_records.isBetweenMessages())
        return refuse(TlsAlert::unexpectedMessage, 102, "A handshake message goes on beyond a change of keys.");
    auto params = TlsSecurityParams::create(false, m_now.version, *m_now.suite, std::move(keys), m_log);
    if (!params) return refuse(TlsAlert::internalError, 100, "Failed to derive keys.");
    m_records.activateReadParams(std::move(params));
    return true;
}

bool TlsHandshake::activateWriteKeys(TlsKeys keys) {
    auto params = TlsSecurityParams::create(true, m_now.version, *m_now.suite, std::move(keys), m_log);
    if (!params) return refuse(TlsAlert::internalError, 100, "Failed to derive keys.");
    m_records.activateWriteParams(std::move(params));
    return true;
}

TlsKeys TlsHandshake::keysOf(TlsSide sender) const {
    TlsKeys client, server;
    derive_keys(m_now.version, *m_now.suite, m_now.masterSecret, m_randoms, client, server);
    return sender == TlsSide::client ? std::move(client) : std::move(server);
}

bool TlsHandshake::sendChangeAndFinished() {
    if (!m_records.sendChangeCipherSpec(m_timeoutMs, m_io, m_log))
        return failed(114, "Failed to send ChangeCipherSpec");
    if (!activateWriteKeys(keysOf(m_side))) return false;
    const bool client = m_side == TlsSide::client;
    DataBuffer& verifyData = client ? m_now.clientVerifyData : m_now.serverVerifyData;
    calc_finished(m_now.version, m_now.suite->prfHash, m_side, m_now.masterSecret, m_transcript, verifyData);
    if (!send(TlsMessageType::finished, [&](ByteWriter& out) { out.bytes(verifyData.bytes()); }))
        return failed(client ? 115 : 114,
                      client ? "Failed to send client Finished message." : "Failed to send server Finished message.");
    logTls(m_log, "Sent FINISHED message..");
    return true;
}

bool TlsHandshake::receiveChangeAndFinished() {
    const bool fromClient = m_side == TlsSide::server;
    if (!m_changeReceived && !readHandshakeMessages(Awaited::messageOrChange)) return false;
    if (!m_changeReceived) return unexpectedMessage("Did not receive the expected ChangeCipherSpec");
    const TlsSide peer = fromClient ? TlsSide::client : TlsSide::server;
    if (!activateReadKeys(keysOf(peer)) || !readHandshakeMessages()) return false;
    if (!isNext(TlsMessageType::finished))
        return unexpectedMessage(fromClient ? "Expected FINISHED message from client, but received something else."
                                            : "Expected FINISHED message from server, but received something else.");
    DataBuffer& verifyData = fromClient ? m_now.clientVerifyData : m_now.serverVerifyData;
    calc_finished(m_now.version, m_now.suite->prfHash, peer, m_now.masterSecret, m_transcript, verifyData);
    const TlsHandshakeMessage finished = dequeueHandshakeMessage();
    if (finished.body.getSize() == verifyData.getSize() &&
        equalInConstantTime(finished.body.getData(), verifyData.getData(), verifyData.getSize()))
        return true;
    return refuse(TlsAlert::handshakeFailure, 116,
                  fromClient ? "Verify data in client FINISHED message is invalid."
                             : "Verify data in Server FINISHED message is invalid.");
}

}  // namespace quarvel
