/*
 * Leads the client through a handshake: run() exchanges the hellos and then takes one of three
 * ways, TLS 1.3, a resumed session or the full handshake. The server's messages pass through a
 * queue, which readHandshakeMessages() fills, isNext() looks at and dequeueHandshakeMessage()
 * empties. What is agreed gathers in m_now, and the transcript of the messages feeds the master
 * secret and the signature, so the order of sending, hashing and deriving is fixed. The first step
 * that fails ends the handshake with false.
 */
#include "net/transport/tls/TlsClientHandshake.h"

#include <algorithm>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyHolder.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsSessionInfo.h"
#include "net/transport/tls/TlsSignatures.h"

namespace quarvel {

// TLS 1.3 is offered only if the caller wants it and the settings' range reaches that far. m_range
// has to be declared before m_offersTls13, which is computed from it.
TlsClientHandshake::TlsClientHandshake(const StringBuffer& sniHostname, bool offerTls13, const TlsAgreement* before,
                                       TlsRecordLayer& records, const ConnectionSettings& settings, uint32_t timeoutMs,
                                       const SocketParams& io, LogBase& log)
    : TlsHandshake(TlsSide::client, before, records, settings, timeoutMs, io, log),
      m_range(tlsVersionRange(settings.tls.protocol)),
      m_offersTls13(offerTls13 && m_range.highest == TlsVersion::tls13) {
    m_now.sniHostname.append(sniHostname);
}

bool TlsClientHandshake::run() {
    if (!initClientHello()) return refuse(TlsAlert::internalError, 100, "Failed to build ClientHello");
    if (!sendClientHello()) return failed(101, "Failed to send ClientHello");
    if (!readServerHello()) return false;
    // A HelloRetryRequest comes in the form of a ServerHello but settles nothing yet, so it is
    // answered before the hello is processed.
    if (m_serverHello.isHelloRetryRequest && !answerHelloRetryRequest()) return false;
    if (!processServerHello()) return false;
    // The version is decided first, since the session id tells of a resumption only up to TLS 1.2.
    if (m_now.version == TlsVersion::tls13) return runTls13();
    if (!isSessionAnswered()) return runFullHandshake();

    logTls(m_log, "Server will allow for re-using the session.");
    // An echoed session id isn't the last word: a server that resumes goes on with
    // ChangeCipherSpec, another one with its certificate. Both must be let through here.
    if (!readHandshakeMessages(Awaited::messageOrChange)) return false;
    if (changeCipherSpecReceived()) return finishClientHandshakeForReuse();
    logTls(m_log, "Server sent certificates.  Apparently it is not going to re-use the session.");
    return runFullHandshake();
}

// Resuming

bool TlsClientHandshake::isSessionAnswered() const {
    // Tests the pointer before it is used; finishClientHandshakeForReuse() relies on this and
    // dereferences the session unasked.
    return m_io.resumeSession && m_io.session && m_serverHello.sessionId.equals(m_io.session->sessionId);
}

bool TlsClientHandshake::finishClientHandshakeForReuse() {
    const TlsSessionInfo& session = *m_io.session;
    // The old master secret belongs to the version, suite and derivation it was made with. If the
    // hello settled on anything else, the session can't be continued.
    if (session.version != uint16_t(m_now.version) || session.cipherSuite != m_now.suite->id ||
        session.extendedMasterSecret != m_now.extendedMasterSecret)
        return refuse(TlsAlert::illegalParameter, 102, "The server resumes another session than the one it had.");
    m_now.sessionReused = true;
    m_now.masterSecret.appendDb(session.masterSecret);
    // A resuming server sends no certificate, so the remembered ones take its place, and the pin
    // set is tested against them. There must be at least one, as checkTlsPinSet() looks at the
    // first.
    m_now.serverCerts = session.serverCerts;
    // Here the server finishes first and the client answers, the other way round than in the full
    // handshake.
    if (!checkTlsPinSet() || !receiveChangeAndFinished()) return false;
    m_records.holdRecords();
    if (!sendChangeAndFinished()) return false;
    return m_records.releaseRecords(m_timeoutMs, m_io, m_log) || failed(114, "Failed to send ChangeCipherSpec");
}

// The full handshake

bool TlsClientHandshake::runFullHandshake() {
    return readServerFlight() && sendClientFlight() && receiveChangeAndFinished();
}

// Reads up to ServerHelloDone. Certificate status and certificate request are optional, so each is
// looked for in its place, and only if it was there is another message read.
bool TlsClientHandshake::readServerFlight() {
    if (!readHandshakeMessages() || !receiveServerCertificates() || !readHandshakeMessages()) return false;
    if (isNext(TlsMessageType::certificateStatus)) {
        dequeueHandshakeMessage();
        logTls(m_log, "Received certificate status.");
        if (!readHandshakeMessages()) return false;
    }
    // No read follows before the next test, so this call has to leave the message after the key
    // exchange in the queue.
    if (!receiveServerKeyExchange()) return false;
    if (isNext(TlsMessageType::certificateRequest)) {
        const TlsHandshakeMessage message = dequeueHandshakeMessage();
        // That the optional is filled tells sendClientFlight() later to answer with a certificate,
        // if only an empty one.
        if (!m_certificateRequest.emplace().read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
            noteReason(109);
            return false;
        }
        m_now.requestedCaNames = m_certificateRequest->authorities;
        if (!readHandshakeMessages()) return false;
    }
    if (!isNext(TlsMessageType::serverHelloDone))
        return unexpectedMessage("Expected ServerHelloDone, but did not receive it.");
    dequeueHandshakeMessage();
    return true;
}

// Serves TLS 1.3 too. After success m_now.serverCerts isn't empty, on which the users of its
// front() rely.
bool TlsClientHandshake::receiveServerCertificates() {
    LogContextExitor scope(m_log, "handleServerCert");
    if (!isNext(TlsMessageType::certificate))
        return unexpectedMessage("Expected server certificates, but did not receive it.");
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    TlsCertificates received;
    if (!received.read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
        noteReason(109);
        return false;
    }
    if (received.certificates.empty()) return refuse(TlsAlert::handshakeFailure, 102, "No server certificate.");
    m_now.serverCerts = std::move(received.certificates);
    // Only the first handshake's certificate is checked, by whoever connects.
    if (m_before && !std::ranges::equal(m_before->serverCerts.front()->der(), m_now.serverCerts.front()->der()))
        return refuse(TlsAlert::badCertificate, 106, "The server changed its certificate while renegotiating.");
    return checkTlsPinSet();
}

bool TlsClientHandshake::checkTlsPinSet() {
    if (m_settings.pinSet.isEmpty()) {
        logTls(m_log, "The TlsPinSet is empty.");
        return true;
    }
    // Only the server's own certificate is compared, not those of its issuers.
    return m_now.serverCerts.front()->matchesPinSet(m_settings.pinSet, m_log) ||
           refuse(TlsAlert::handshakeFailure, 126,
                  "Server certificate does not match any SPKI fingerprints in the TlsPinSet");
}

// The order is set by the protocol: certificate, key exchange, proof of the key, change of keys,
// Finished. The records are held back and leave together at the end.
bool TlsClientHandshake::sendClientFlight() {
    const SharedCertChain* chain = m_settings.clientChain.get();
    // The chain may be null or empty. If the server asked, it then gets a list without
    // certificates, and no CertificateVerify follows; if it didn't ask, a chain at hand isn't
    // sent.
    const bool hasCertificate = chain && chain->getNumCerts() > 0;
    m_records.holdRecords();
    if (m_certificateRequest) {
        if (verboseTls() || m_log.isVerbose())
            m_log.LogInfo(hasCertificate ? "Sending client-side certificate(s)..."
                                         : "Sending 0-length certificate (this is normal).");
        if (!sendCertificates(chain))
            return failed(
                110, hasCertificate ? "Failed to send client certificate." : "Failed to send 0-length certificate.");
    } else {
        logTls(m_log, "No client certificate required by the server.");
    }

    SecretBytes premaster;
    DataBuffer exchange;
    if (!buildClientKeyExchange(premaster, exchange))
        return refuse(TlsAlert::internalError, 100, "Failed to build ClientKeyExchange");
    if (!sendClientKeyExchange(exchange)) return failed(111, "Failed to send ClientKeyExchange");
    // Must come after ClientKeyExchange was sent, because the extended master secret covers the
    // transcript including that message, and before CertificateVerify, whose older form takes the
    // master secret.
    computeMasterSecret(m_now.version, m_now.suite->prfHash, premaster.bytes(), m_randoms,
                        m_now.extendedMasterSecret ? &m_transcript : nullptr, m_now.masterSecret);
    if (m_certificateRequest && hasCertificate && !sendCertificateVerify()) return false;
    if (!sendChangeAndFinished()) return false;
    // The flight goes out only here, so trouble with the connection may show now, though each
    // message was accepted before.
    return m_records.releaseRecords(m_timeoutMs, m_io, m_log) || failed(111, "Failed to send ClientKeyExchange");
}

// The proof that the certificate's key is at hand

int TlsClientHandshake::chooseCertVerifyHash(const _qvPublicKey& key) {
    // Before TLS 1.2 there is no choice: the signature covers MD5 and SHA-1 together.
    if (m_now.version < TlsVersion::tls12) return HashId::sslShaMd5;
    // For an elliptic curve the key's size decides, without a look at the server's list: 256 bits
    // give SHA-256, 384 give SHA-384, 521 give SHA-512.
    if (key.isEcc())
        return key.getBitLength() > 480 ? HashId::sha512 : key.getBitLength() > 256 ? HashId::sha384 : HashId::sha256;
    if (m_certificateRequest->schemes.empty()) m_log.LogError("There are no sig and hash algs to choose from..");
    // The order is ours, SHA-1 last. The first one counts that the server listed with the same
    // hash and the same kind of signature. With an empty list nothing matches, and the caller
    // gives up on none.
    for (const int hashId : {HashId::sha256, HashId::sha384, HashId::sha512, HashId::sha1}) {
        const TlsSignatureScheme mine = tlsSignatureScheme(hashId, key);
        if (std::ranges::any_of(m_certificateRequest->schemes, [&](const TlsSignatureScheme& asked) {
                return asked.hash == mine.hash && asked.signature == mine.signature;
            }))
            return hashId;
    }
    m_log.LogError("No valid hash alg chosen...");
    return HashId::none;
}

bool TlsClientHandshake::sendCertificateVerify() {
    LogContextExitor scope(m_log, "certificateVerify");
    logTls(m_log, "Sending CertificateVerify...");
    const Ref<Certificate> certificate = m_settings.clientChain->getCertificate(0);
    const bool isOnDevice = certificate->privateKeyNotExportable();
    // The public half is enough to choose the hash, check the size and name the scheme; the
    // signature itself is then made through the certificate.
    _qvPublicKey key;  // of which a device gives the public half alone
    if (!(isOnDevice ? certificate->getCertPublicKey(key, m_log) : certificate->copyPrivateKeyTo(key, m_log)))
        return refuse(TlsAlert::internalError, 112,
                      "Failed to get certificate's private key for sending the CertificateVerify");
    DataBuffer hash, signature;
    const int hashId = chooseCertVerifyHash(key);
    if (hashId == HashId::none || !checkRsaKeySize(key))
        return failed(113, "Failed to send client certificate verify message.");
    // The hash is taken before send(), since the signature covers the messages up to
    // ClientKeyExchange and not the one that carries it.
    if (m_now.version == TlsVersion::tls12)
        doHashToDb(m_transcript.getData(), m_transcript.getSize(), hash, hashId);
    else
        hashTranscriptOld(m_now.version, "", m_now.masterSecret, m_transcript, hash);
    const TlsSignatureScheme scheme = tlsSignatureScheme(hashId, key);
    const bool isSigned =
        isOnDevice ? signTlsHashOnDevice(m_now.version, hashId, hash.bytes(), *certificate, key, signature, m_log)
                   : signTlsHash(m_now.version, hashId, hash.bytes(), key, signature, m_log);
    const bool sent = isSigned && send(TlsMessageType::certificateVerify, [&](ByteWriter& out) {
                          // Only TLS 1.2 names the scheme ahead of the signature. Older versions
                          // start with the length.
                          if (m_now.version == TlsVersion::tls12) {
                              out.u8(scheme.hash);
                              out.u8(scheme.signature);
                          }
                          out.prefixed16([&] { out.bytes(signature.bytes()); });
                      });
    return sent || failed(113, "Failed to send client certificate verify message.");
}

}  // namespace quarvel
