// What the client answers: its certificate where one is asked for, its part of the secret, its proof.

#include <cstring>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsServerHandshake.h"
#include "net/transport/tls/TlsSignatures.h"
#include "net/transport/tls/TlsTrust.h"

namespace quarvel {

bool TlsServerHandshake::readClientFlight() {
    if (!readHandshakeMessages()) return false;
    if (isNext(TlsMessageType::certificate)) {
        LogContextExitor scope(m_log, "handleClientCert");
        if (!svrProcessCertificate() || !readHandshakeMessages()) return false;
    }
    if (isNext(TlsMessageType::certificateUrl)) {
        dequeueHandshakeMessage();
        if (!readHandshakeMessages()) return false;
    }
    if (m_now.clientCerts.empty() && !m_identity.acceptableCaNames.empty())
        return failed(121, "The server requires a valid client cert, but the client provided none.");
    if (!isNext(TlsMessageType::clientKeyExchange))
        return unexpectedMessage("Expected to receive the ClientKeyExchange message.");
    if (!svrProcessClientKeyExchange()) {
        noteReason(123);
        return false;
    }
    if (!readHandshakeMessages(Awaited::messageOrChange)) return false;
    if (m_now.clientCerts.empty() && changeCipherSpecReceived()) return true;
    if (!isNext(TlsMessageType::certificateVerify))
        return unexpectedMessage("Expected CertifificateVerify, but did not receive it..");
    return svrProcessCertificateVerify();
}

bool TlsServerHandshake::svrProcessCertificate() {
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    TlsCertificates received;
    if (!received.read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
        noteReason(109);
        return false;
    }
    m_now.clientCerts = std::move(received.certificates);
    if (m_identity.acceptableCaNames.empty()) {
        m_log.LogInfo(
            "The acceptable client cert DN authorities is empty.  Client certs from any authority will be accepted.");
        return true;
    }
    return validateClientCerts(m_now.clientCerts, m_identity.acceptableCaNames, m_store.get(), m_log) ||
           refuse(TlsAlert::unsupportedCertificate, 121, "Client certificate not verified.");
}

bool TlsServerHandshake::svrProcessClientKeyExchange() {
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    ByteReader in(message.body.bytes());
    const bool ecdhe = m_now.suite->isEcdhe(), dhe = m_now.suite->isDhe();
    // SSL 3.0 had no length before what RSA encrypts.
    const size_t lengthSize = ecdhe ? 1 : dhe || m_now.version > TlsVersion::ssl30 ? 2 : 0;
    if (in.left() < 2 || !in.skip(lengthSize)) return fail(m_log, "Zero-length ClientKeyExchange message");

    SecretBytes premaster;
    if (ecdhe) {
        if (!m_ephemeral.sharedSecret(in.rest(), premaster, m_log))
            return refuse(TlsAlert::internalError, 123, "Failed to load clients's ECDH public key.");
    } else if (dhe) {
        QuarvelBignum peer;
        if (!peer.loadBigEndian(in.rest()) || !m_dh.find_K(peer) || !m_dh.K.appendBigEndian(premaster))
            return fail(m_log, "Failed to compute the Diffie-Hellman secret.");
    } else if (!decryptPremaster(in.rest(), premaster)) {
        return refuse(TlsAlert::internalError, 123, "Failed to generate random bytes.");
    }
    computeMasterSecret(m_now.version, m_now.suite->prfHash, premaster.bytes(), m_randoms, nullptr, m_now.masterSecret);
    return true;
}

// A secret that was not encrypted properly becomes a random one, and the handshake fails at its end as with any wrong
// secret. Nothing tells the two apart on the way, nor the time: who could ask whether a text decrypts would decrypt
// every recorded connection.
bool TlsServerHandshake::decryptPremaster(Bytes encrypted, SecretBytes& premaster) {
    constexpr size_t size = 48;
    premaster.clear();
    premaster.appendUint16BE(uint16_t(m_clientHello.version));
    if (!appendRandomBytes(size - 2, premaster)) return false;

    LogNull quiet;
    SecretBytes block;
    const size_t blockSize = m_key.rsaKey()->getModulusByteLen();
    if (encrypted.size() != blockSize || blockSize < size + 11 ||
        !Rsa2::rsaExptMod(encrypted, *m_key.rsaKey(), RsaHalf::privateKey, true, block, quiet) ||
        block.getSize() != blockSize)
        return m_premasterReplaced = true;

    // 00 02, bytes that are not zero, 00, the secret, which begins with the version that the client offered
    const uint8_t *at = block.getData(), *secret = at + blockSize - size;
    unsigned wrong =
        at[0] | (at[1] ^ 2) | secret[-1] | (secret[0] ^ premaster.getData()[0]) | (secret[1] ^ premaster.getData()[1]);
    for (const uint8_t* padding = at + 2; padding < secret - 1; ++padding) wrong |= (*padding - 1u) >> 8 & 1;
    const uint8_t keep = uint8_t((wrong - 1) >> 8);  // all bits, when nothing is wrong
    for (size_t i = 0; i < size; ++i)
        premaster.getData()[i] = uint8_t((secret[i] & keep) | (premaster.getData()[i] & ~keep));
    m_premasterReplaced = !keep;
    return true;
}

bool TlsServerHandshake::svrProcessCertificateVerify() {
    if (m_now.clientCerts.empty())
        return refuse(TlsAlert::unexpectedMessage, 124,
                      "Unable to check CertificateVerify message: did not receive client certificate.");
    DataBuffer hash;
    const DataBuffer transcript(m_transcript);
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    TlsCertificateVerify verify;
    if (!verify.read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
        noteReason(124);
        return false;
    }
    const int hashId = tlsSchemeHash(verify.scheme);
    if (m_now.version < TlsVersion::tls12) {
        hashTranscriptOld(m_now.version, "", m_now.masterSecret, transcript, hash);
    } else if (hashId != HashId::none) {
        doHashToDb(transcript.getData(), transcript.getSize(), hash, hashId);
    } else {
        m_log.LogDataLong("unsupportedHashAlg", verify.scheme.hash);
        return refuse(TlsAlert::unexpectedMessage, 124, "Failed to calculate the certificate verify message.");
    }

    _qvPublicKey key;
    if (!key.loadAnyDer(m_now.clientCerts.front()->subjectPublicKeyInfo(), m_log))
        return refuse(TlsAlert::certificateUnknown, 124, "Failed to get public key from client certificate.");
    if (!checkRsaKeySize(key)) return refuse(TlsAlert::insufficientSecurity, 124, "The client's key is too small.");
    bool valid = false;
    if (!verifyTlsHash(m_now.version, verify.scheme, hash.bytes(), verify.signature.bytes(), key, valid, m_log))
        return refuse(TlsAlert::badCertificate, 124, "Failed to decode CertificateVerify signature.");
    if (!valid) return refuse(TlsAlert::badCertificate, 124, "CertificateVerify signature is invalid.");
    logTls(m_log, "CertificateVerify signature is valid.");
    return readHandshakeMessages(Awaited::messageOrChange);
}

}  // namespace quarvel
