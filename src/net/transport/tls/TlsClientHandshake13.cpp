// TLS 1.3 from the ServerHello on. The secret is there with it, and all that follows is encrypted.

#include <cstring>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaPadding.h"
#include "net/transport/tls/TlsClientHandshake.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsSignatures.h"

namespace quarvel {

// The server's share must answer the one that we sent.
static bool isShareForUs(const TlsServerHello& server, const TlsEphemeralKey& ours, LogBase& log) {
    // x25519 is tested apart because namedCurveName() may give null for it; any other group
    // without a name is refused.
    const char* curve = namedCurveName(server.keyShareGroup);
    if (!curve && server.keyShareGroup != TlsGroup::x25519) return fail(log, "Invalid ServerHello key_share group");
    const std::string name = curve ? curve : "x25519";
    // We hold one private key, for one group, so a share of another group can't be used, even if
    // the group is known.
    if (server.keyShareGroup != ours.group()) return fail(log, "Missing our auto-generated " + name + " private key");
    // Shares of one group have one length, so our own serves as the measure: 32 bytes for x25519.
    return server.keyShare.getSize() == ours.publicKey().getSize() ||
           fail(log, "ServerHello " + name + " public key is missing or not the correct size.");
}

bool TlsClientHandshake::runTls13() {
    constexpr int failure13 = 127;
    // In TLS 1.3 the server merely echoes the session id, which says nothing of a resumption. Both
    // are cleared so that nobody takes this for a resumed session.
    m_io.resumeSession = false;
    m_now.sessionId.clear();
    SecretBytes shared;
    if (!isShareForUs(m_serverHello, m_keyShare, m_log) ||
        !m_keyShare.sharedSecret(m_serverHello.keyShare.bytes(), shared, m_log)) {
        m_log.LogDataLong("key_share_group", m_serverHello.keyShareGroup);
        return refuse(TlsAlert::illegalParameter, failure13, "Failed to compute TLS 1.3 shared secret.");
    }
    Tls13Secrets secrets(m_now.suite->prfHash);
    // The transcript must end with the ServerHello here, as the handshake keys are derived from
    // it. So this stands before the next message is read.
    secrets.deriveHandshakeSecret(shared.bytes(), m_transcript);
    // We read with the server's keys and write with our own. Both are switched now, for
    // EncryptedExtensions already comes encrypted.
    if (!activateReadKeys(secrets.keys(TlsSide::server, *m_now.suite)) ||
        !activateWriteKeys(secrets.keys(TlsSide::client, *m_now.suite)))
        return false;

    if (!readHandshakeMessages(Awaited::message, failure13)) return false;
    if (!isNext(TlsMessageType::encryptedExtensions))
        return unexpectedMessage("Expected EncryptedExtensions, but did not receive it.");
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    TlsEncryptedExtensions extensions;
    if (!extensions.read(ByteReader(message.body.bytes()), m_log)) {
        noteReason(failure13);
        return false;
    }
    // The record limit is applied first, then the server's flight is read to its end, and only
    // then do we answer.
    return limitRecords(extensions.recordSizeLimit) && handleCertificateRequest13(secrets) &&
           tls13SendFinished(secrets);
}

// The server shows who it is.
bool TlsClientHandshake::handleCertificateRequest13(const Tls13Secrets& secrets) {
    // Goes through the rest of the server's flight: an optional request, then certificate, proof
    // and Finished, in this order and with a read before each.
    if (!readHandshakeMessages()) return false;
    if (isNext(TlsMessageType::certificateRequest)) {
        const TlsHandshakeMessage message = dequeueHandshakeMessage();
        // The request is kept, for tls13SendFinished() must answer it and give back its context.
        if (!m_certificateRequest.emplace().read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
            noteReason(109);
            return false;
        }
        if (!readHandshakeMessages()) return false;
    }
    return receiveServerCertificates() && readHandshakeMessages() && tls13ProcessCertificateVerify() &&
           readHandshakeMessages() && tls13ProcessFinished(secrets);
}

bool TlsClientHandshake::tls13ProcessCertificateVerify() {
    if (!isNext(TlsMessageType::certificateVerify)) {
        m_log.LogError("Expected CertifificateVerify, but did not receive it..");
        return m_records.sendFatalAlert(TlsAlert::handshakeFailure, m_io, m_log);
    }
    // sizeof counts the ending zero, which belongs to the signed content. With SHA-256 that makes
    // 64 spaces, 34 bytes of context and 32 of hash, 130 in all.
    static constexpr char context[] = "TLS 1.3, server CertificateVerify";  // with its zero byte
    DataBuffer content;
    content.appendCharN(' ', 64);
    content.append(context, sizeof context);
    // Hashed before the message is dequeued: the signature covers the transcript up to the
    // certificate, not CertificateVerify itself.
    doHashToDb(m_transcript.getData(), m_transcript.getSize(), content, m_now.suite->prfHash);

    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    TlsCertificateVerify verify;
    if (!verify.read(ByteReader(message.body.bytes()), m_now.version, m_log)) {
        noteReason(109);
        return false;
    }
    const int hashId = tlsSchemeHash(verify.scheme);
    if (hashId == HashId::none) {
        m_log.LogDataLong("unsupportedHashAlg", verify.scheme.hash);
        return m_records.sendFatalAlert(TlsAlert::handshakeFailure, m_io, m_log);
    }
    _qvPublicKey key;
    if (!loadServerKey(key)) return m_records.sendFatalAlert(TlsAlert::badCertificate, m_io, m_log);
    // The RSA-PSS schemes have 8 as their first byte, as 0x0804 does. 0x0807 shares that byte but
    // is Ed25519, hence the exception.
    const int padding = verify.scheme.hash == 8 && verify.scheme.signature != 7 ? RsaPadding::pss : RsaPadding::pkcs1;
    bool valid = false;
    // A check that couldn't be made and a signature that is wrong are logged apart. Since valid
    // starts as false, both end in the same alert.
    if (!key.verifyTls13Signature(padding, hashId, content.bytes(), verify.signature.bytes(), valid, m_log))
        m_log.LogError("Unable to verify the CertificateVerify signature.");
    else if (!valid)
        m_log.LogError("The CertificateVerify signature was invalid.");
    if (!valid) return m_records.sendFatalAlert(TlsAlert::badCertificate, m_io, m_log);
    logTls(m_log, "CertificateVerify signature is valid.");
    return true;
}

bool TlsClientHandshake::tls13ProcessFinished(const Tls13Secrets& secrets) {
    if (!isNext(TlsMessageType::finished)) {
        m_log.LogError("Expected Finished, but did not receive it..");
        return m_records.sendFatalAlert(TlsAlert::handshakeFailure, m_io, m_log);
    }
    DataBuffer expected;
    // Computed before the message is dequeued, because the server's Finished covers what came
    // before it and not itself.
    secrets.calcFinished(TlsSide::server, m_transcript, expected);
    const TlsHandshakeMessage finished = dequeueHandshakeMessage();
    // The comparison below reads as many bytes from both as were expected, so the lengths must
    // agree first.
    if (finished.body.getSize() != expected.getSize()) {
        m_log.LogDataLong("verifyDataSz", int64_t(finished.body.getSize()));
        m_log.LogDataLong("hashSz", int64_t(expected.getSize()));
        return refuse(TlsAlert::handshakeFailure, 116, "The verify data is not the expected size.");
    }
    // Takes the same time wherever the first difference lies, so that the time tells nothing about
    // the expected value.
    return equalInConstantTime(finished.body.getData(), expected.getData(), expected.getSize()) ||
           refuse(TlsAlert::handshakeFailure, 116, "Finished verify data does not match calculated verify data.");
}

bool TlsClientHandshake::tls13SendFinished(const Tls13Secrets& secrets) {
    // The keys for data rest on what the server's Finished ended; ours goes out under those of the handshake.
    Tls13Secrets dataSecrets = secrets;
    // Must come before the first send(), which would lengthen the transcript. It works on a copy,
    // as calcFinished() below still needs the secrets of the handshake.
    dataSecrets.deriveMasterSecret(m_transcript);

    m_records.holdRecords();
    if (m_certificateRequest) {
        // A client that has a certificate doesn't offer TLS 1.3.
        if (verboseTls() || m_log.isVerbose()) m_log.LogInfo("Sending 0-length certificate (this is normal).");
        const bool sent = send(TlsMessageType::certificate, [&](ByteWriter& out) {
            // The server's context goes back with its length in one byte, followed by an empty
            // list whose length takes three. An empty context thus gives a body of four zero
            // bytes.
            out.prefixed8([&] { out.bytes(m_certificateRequest->context.bytes()); });
            out.prefixed24([] {});
        });
        if (!sent) return failed(110, "Failed to send 0-length certificate.");
    }
    DataBuffer verifyData;
    // Computed after the certificate was sent, if one was asked for, since our Finished covers
    // that message too.
    secrets.calcFinished(TlsSide::client, m_transcript, verifyData);
    if (!send(TlsMessageType::finished, [&](ByteWriter& out) { out.bytes(verifyData.bytes()); }) ||
        !m_records.releaseRecords(m_timeoutMs, m_io, m_log))
        return failed(127, "Failed to send our TLS 1.3 Finished message.");
    // The keys change only when the held records are out. Switched earlier, our Finished could go
    // under keys that the server doesn't expect for it.
    return activateReadKeys(dataSecrets.keys(TlsSide::server, *m_now.suite)) &&
           activateWriteKeys(dataSecrets.keys(TlsSide::client, *m_now.suite));
}

}  // namespace quarvel
