// What client and server agree on: version, suite, and in TLS 1.3 the secret.

#include "crypto/hash/HashDispatch.h"
#include "net/transport/tls/TlsClientHandshake.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsSessionInfo.h"

namespace quarvel {

bool TlsClientHandshake::initClientHello() {
    TlsClientHello& hello = m_clientHello;
    hello.version = m_range.offered;
    if (!createRandom(hello.random)) return false;
    m_randoms.client = hello.random;
    hello.compressionMethods.appendChar(0);
    if (m_io.resumeSession) {
        const bool usable =
            m_io.session && m_io.session->containsValidSessionInfo() && !m_log.hasOption("TlsNoReuseSession");
        if (usable) {
            logTls(m_log, "Attempting to re-use SSL/TLS session.");
            hello.sessionId.appendDb(m_io.session->sessionId);
        }
        m_io.resumeSession = usable;
    }
    for (const TlsCipherSuite* suite : m_allowed.suites) {
        if (suite->isGcm() && hello.version < TlsVersion::tls12) continue;
        logTls(m_log, "cipherSuite", suite->name);
        hello.cipherSuites.push_back(suite->id);
    }

    TlsClientHello::Extensions& extensions = hello.extensions;
    extensions.tls13 = m_offersTls13;
    extensions.ecc = m_allowed.allowEcdhe;
    extensions.sniHostname.append(m_now.sniHostname);
    extensions.alpnProtocols.append(m_settings.alpnProtocol);
    if (m_before && m_before->secureRenegotiation) extensions.verifyData.appendDb(m_before->clientVerifyData);
    if (!m_offersTls13) return true;
    const bool wantsP256 = m_log.hasOption("Tls13KeyShareSecp256r1");
    return m_keyShare.generate(wantsP256 ? TlsGroup::secp256r1 : TlsGroup::x25519, m_log);
}

bool TlsClientHandshake::sendClientHello() {
    m_clientHello.extensions.keyShareGroup = m_keyShare.group();
    m_clientHello.extensions.keyShare.copyFrom(m_keyShare.publicKey());
    DataBuffer message;
    if (!m_clientHello.buildMessage(message)) return m_records.sendFatalAlert(TlsAlert::handshakeFailure, m_io, m_log);
    return sendMessages(message);
}

bool TlsClientHandshake::readServerHello() {
    constexpr int noReply = 103;
    if (!readHandshakeMessages(Awaited::message, noReply)) return false;
    if (isNext(TlsMessageType::helloRequest)) {
        // The server, too, wanted to renegotiate. It gets what it asked for.
        dequeueHandshakeMessage();
        if (!readHandshakeMessages(Awaited::message, noReply)) return false;
    }
    if (isNext(TlsMessageType::helloRequest)) {
        m_records.sendAlert(TlsAlertLevel::warning, TlsAlert::noRenegotiation, m_timeoutMs, m_io, m_log);
        return failed(102, "Has waiting HELLO_REQUEST. The server is also trying to renegotiate;");
    }
    if (!isNext(TlsMessageType::serverHello)) return unexpectedMessage("Did not receive the ServerHello.");
    m_beforeServerHello = m_transcript.getSize();
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    m_serverHello = {};
    if (!m_serverHello.read(ByteReader(message.body.bytes()), m_offersTls13, m_log)) {
        m_records.sendFatalAlert(TlsAlert::illegalParameter, m_io, m_log);
        noteReason(noReply);
        return false;
    }
    m_randoms.server = m_serverHello.random;
    return !(m_serverHello.isDowngraded && m_offersTls13) ||
           refuse(TlsAlert::illegalParameter, 102, "The TLS 1.3 server was made to choose an older version.");
}

// The first ClientHello again, with what the server asks for.
bool TlsClientHandshake::answerHelloRetryRequest() {
    LogContextExitor scope(m_log, "ProcessHelloRetryRequest");
    if (!checkVersion() || !setCipherSuiteById()) return false;
    const TlsCipherSuite* suite = m_now.suite;
    const uint16_t group = m_serverHello.keyShareGroup;
    if (group == m_keyShare.group() || (!group && m_serverHello.cookie.isEmpty()))
        return refuse(TlsAlert::illegalParameter, 102, "The HelloRetryRequest asks for nothing new.");
    if (group && !m_keyShare.generate(group, m_log))
        return refuse(TlsAlert::internalError, 100, "Failed to build 2nd TLS 1.3 ClientHello");

    // In the transcript its hash stands for the first ClientHello.
    DataBuffer hash, transcript;
    doHashToDb(m_transcript.getData(), m_beforeServerHello, hash, suite->prfHash);
    writeTlsMessage(TlsMessageType::messageHash, transcript, [&](ByteWriter& out) { out.bytes(hash.bytes()); });
    transcript.append(m_transcript.bytes().subspan(m_beforeServerHello));
    m_transcript.takeDb(transcript);

    m_records.setVersion(TlsVersion::tls13);
    m_clientHello.extensions.cookie.takeDb(m_serverHello.cookie);
    if (!sendClientHello()) return failed(101, "Failed to send 2nd TLS 1.3 ClientHello");
    if (!readServerHello()) return false;
    if (m_serverHello.isHelloRetryRequest)
        return refuse(TlsAlert::unexpectedMessage, 102, "The server sent a second HelloRetryRequest.");
    return m_serverHello.cipherSuite == suite->id ||
           refuse(TlsAlert::illegalParameter, 102, "The server changed the cipher suite after its HelloRetryRequest.");
}

bool TlsClientHandshake::processServerHello() {
    if (!checkVersion() || !setCipherSuiteById()) return false;
    if (m_serverHello.compression != 0)
        return refuse(TlsAlert::illegalParameter, 102, "The server chose a compression that was not offered.");
    m_records.setVersion(m_now.version);
    m_now.sessionId.appendDb(m_serverHello.sessionId);
    m_now.extendedMasterSecret = m_serverHello.extendedMasterSecret;

    const TextView version = tlsVersionName(m_now.version);
    m_io.found.tlsVersion.setFromUtf8(version);
    m_io.found.tlsCipherSuite.setFromUtf8(m_now.suite->name);
    m_log.updateLastJsonData("tls.negotiatedTlsVersion", version);
    if (verboseTls() || m_log.isVerbose()) {
        m_log.LogData("negotiatedTlsVersion", version);
        m_log.LogData("negotiatedCipherSuite", m_now.suite->name);
        m_log.LogDataLong("minAcceptableRsaKeySize", m_settings.minRsaBits);
    }
    if (m_now.version == TlsVersion::tls13) return true;
    return limitRecords(m_serverHello.recordSizeLimit) && checkRenegotiationInfo();
}

bool TlsClientHandshake::checkVersion() {
    const TlsVersion version = m_serverHello.version;
    if (uint16_t(version) >> 8 != 3)
        return refuse(TlsAlert::unexpectedMessage, 105, "Unexpected major version number received from server.");
    const char* complaint = nullptr;
    if (m_range.exact && version != m_range.lowest)
        complaint = "Server did not choose the exact version of SSL/TLS that is required.";
    else if (version < m_range.lowest)
        complaint = "Server did not choose a high enough version of SSL/TLS.";
    else if (version > m_range.highest || (version >= TlsVersion::tls13 && !m_offersTls13))
        complaint = "Server chose a higher version of SSL/TLS than what we want";
    if (complaint) return refuse(TlsAlert::handshakeFailure, 107, complaint);
    m_now.version = version;
    return true;
}

bool TlsClientHandshake::setCipherSuiteById() {
    const uint16_t id = m_serverHello.cipherSuite;
    const TlsCipherSuite* suite = findCipherSuiteById(id);
    if (!suite || !m_clientHello.offers(id) || !suite->fits(m_now.version)) {
        m_log.LogHex("cipherSuiteId", id);
        return refuse(TlsAlert::illegalParameter, 102,
                      suite ? "The server chose a cipher suite that was not offered for this version."
                            : "Did not find cipher suite!");
    }
    m_now.suite = suite;
    return true;
}

// Who renegotiates must be the same as before, on both sides: else a stranger's connection is continued (RFC 5746).
bool TlsClientHandshake::checkRenegotiationInfo() {
    const auto& info = m_serverHello.renegotiationInfo;
    m_now.secureRenegotiation = info.has_value();
    if (!info && (m_before ? m_before->secureRenegotiation : m_settings.secureRenegotiation))
        return refuse(TlsAlert::handshakeFailure, 102, "The server does not support secure renegotiation.");
    if (!info) return true;
    DataBuffer expected;
    if (m_before && m_before->secureRenegotiation) {
        expected.appendDb(m_before->clientVerifyData);
        expected.appendDb(m_before->serverVerifyData);
    }
    return (info->equals(expected) && !(m_before && !m_before->secureRenegotiation)) ||
           refuse(TlsAlert::handshakeFailure, 102, "Error in renegotiate extension data.");
}

// We announce a limit, so the server's holds, too (RFC 8449).
bool TlsClientHandshake::limitRecords(uint16_t recordSizeLimit) {
    if (recordSizeLimit == 0) return true;
    if (recordSizeLimit < 64)
        return refuse(TlsAlert::illegalParameter, 102, "The server's record size limit is too small.");
    // In TLS 1.3 the type inside counts.
    m_records.limitPlainText(recordSizeLimit - (m_now.version == TlsVersion::tls13));
    return true;
}

}  // namespace quarvel
