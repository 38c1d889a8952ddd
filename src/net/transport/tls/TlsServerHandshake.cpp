#include "net/transport/tls/TlsServerHandshake.h"

#include <algorithm>

#include "crypto/hash/HashNames.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsSignatures.h"

namespace quarvel {

TlsServerHandshake::TlsServerHandshake(const Identity& identity, Opening opening, const TlsAgreement* before,
                                       TlsRecordLayer& records, const ConnectionSettings& settings, uint32_t timeoutMs,
                                       const SocketParams& io, LogBase& log)
    : TlsHandshake(TlsSide::server, before, records, settings, timeoutMs, io, log),
      m_identity(identity),
      m_opening(opening),
      m_range(tlsVersionRange(settings.tls.protocol)) {}

bool TlsServerHandshake::run() {
    LogContextExitor scope(m_log, "serverHandshake2");
    if (m_opening == Opening::helloRequest) {
        static constexpr uint8_t helloRequest[4] = {};
        if (!m_records.sendHandshakeMessages(helloRequest, m_timeoutMs, m_io, m_log))
            return fail(m_log, "Failed to send HelloRequest.");
    }
    if (!svrReadClientHello()) return failed(119, "Failed to receive ClientHello.");
    if (!svrChooseProtocolVersion()) return fail(m_log, "Unable to agree on a TLS protocol version.");
    if (!buildServerHello()) {
        m_records.sendFatalAlert(TlsAlert::internalError, m_io, m_log);
        m_io.found.connectFailReason = 118;
        return false;
    }
    if (!sendServerFlight() || !readClientFlight()) return false;
    if (!receiveChangeAndFinished()) {
        // Told only now: at the time, it would have shown a stranger what his guess decrypts to.
        if (m_premasterReplaced)
            m_log.LogError(
                "Failed to decrypt premaster secret, but proceeding as described in section 7.4.7.1 of RFC 5256.");
        return false;
    }
    m_records.holdRecords();
    return sendChangeAndFinished() &&
           (m_records.releaseRecords(m_timeoutMs, m_io, m_log) || failed(114, "Failed to send ChangeCipherSpec"));
}

// The hellos

bool TlsServerHandshake::svrReadClientHello() {
    if (!readHandshakeMessages(Awaited::message, 119)) return false;
    if (!isNext(TlsMessageType::clientHello)) return unexpectedMessage("Expected ClientHello but did not receive it.");
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    if (!m_clientHello.read(ByteReader(message.body.bytes()), m_log))
        return m_records.sendFatalAlert(TlsAlert::illegalParameter, m_io, m_log);
    m_randoms.client = m_clientHello.random;
    return checkRenegotiation();
}

// Who renegotiates must be who was there before (RFC 5746). A client that begins says so by an empty extension or a
// number among the suites: in the middle of a connection that means that it is not the one we spoke with.
bool TlsServerHandshake::checkRenegotiation() {
    const auto& info = m_clientHello.renegotiationInfo;
    const bool begins = m_clientHello.offers(TlsClientHello::renegotiationScsv);
    m_now.secureRenegotiation = info || begins;
    const auto refuseIt = [&](TextView why) { return refuse(TlsAlert::handshakeFailure, 119, why); };
    if (!m_before) {
        if (info && !info->isEmpty()) return refuseIt("Client renegotiation verify data does not match.");
        return m_now.secureRenegotiation || !m_settings.secureRenegotiation ||
               refuseIt("Client does not support the secure renegotiation_info extension.");
    }
    if (!m_before->secureRenegotiation)
        return !m_now.secureRenegotiation || refuseIt("This is another client's handshake.");
    if (begins || !info) return refuseIt("Client does not support the secure renegotiation_info extension.");
    if (!info->equals(m_before->clientVerifyData)) return refuseIt("Client renegotiation verify data does not match.");
    logTls(m_log, "Client renegotiation verify data is correct.");
    return true;
}

bool TlsServerHandshake::svrChooseProtocolVersion() {
    const TlsVersion offered = m_clientHello.version;
    if (uint16_t(offered) >> 8 != 3)
        return refuse(TlsAlert::handshakeFailure, 117, "Unexpected SSL/TLS major version number.");
    m_now.version = std::min({offered, m_range.highest, TlsVersion::tls12});
    if (m_now.version >= m_range.lowest) return true;
    m_log.LogDataLong("minMinorVersion", int(m_range.lowest) & 0xFF);
    m_log.LogDataLong("clientMaxMinorVersion", int(offered) & 0xFF);
    return refuse(TlsAlert::handshakeFailure, 117, "Server requires higher TLS version than what client can accept.");
}

bool TlsServerHandshake::buildServerHello() {
    if (!loadOwnKey() || !createRandom(m_randoms.server) || !chooseCipherSuite()) return false;
    const auto methods = m_clientHello.compressionMethods.bytes();
    if (std::ranges::find(methods, 0) == methods.end())
        return fail(m_log, "Unable to select suitable compression method.");
    m_records.setVersion(m_now.version);
    m_io.found.tlsVersion.setFromUtf8(tlsVersionName(m_now.version));
    m_io.found.tlsCipherSuite.setFromUtf8(m_now.suite->name);
    return true;
}

bool TlsServerHandshake::loadOwnKey() {
    const Ref<Certificate> own = m_identity.chain ? m_identity.chain->getCertificate(0) : nullptr;
    if (!own) return fail(m_log, "No server cert chain.");
    if (!own->copyPrivateKeyTo(m_key, m_log)) return fail(m_log, "Failed to get the server certificate private key.");
    logTls(m_log, m_key.isRsa()   ? "Using an RSA-based server certificate..."
                  : m_key.isEcc() ? "Using an ECDSA-based server certificate..."
                  : m_key.isDsa() ? "Using an DSA-based server certificate..."
                                  : "Unknown type of server certificate.");
    return checkRsaKeySize(m_key);
}

bool TlsServerHandshake::suits(const TlsCipherSuite& suite) const {
    if (!suite.fits(m_now.version) || !m_clientHello.offers(suite.id)) return false;
    if (suite.isEcdhe() && !m_group) return false;
    return suite.keyExchange == TlsKeyExchange::ecdheEcdsa ? m_key.isEcc() : m_key.isRsa();
}

bool TlsServerHandshake::chooseCipherSuite() {
    for (const uint16_t mine : {TlsGroup::secp256r1, TlsGroup::secp384r1, TlsGroup::secp521r1, TlsGroup::secp256k1})
        if (!m_group && std::ranges::find(m_clientHello.groups, mine) != m_clientHello.groups.end()) m_group = mine;
    const auto chosen = std::ranges::find_if(m_allowed.suites, [this](auto* suite) { return suits(*suite); });
    if (chosen == m_allowed.suites.end()) {
        if (!m_group) m_log.LogError("Client does not support any ECC curves supported by this server.");
        return fail(m_log, "Unable to select suitable cipher suite.");
    }
    m_now.suite = *chosen;
    logTls(m_log, "chosenCipherSuite", m_now.suite->name);
    return true;
}

// What the server says at once

bool TlsServerHandshake::sendServerFlight() {
    m_records.holdRecords();
    const bool sent = compileServerHello() && sendCertificates(m_identity.chain.get()) && addServerKeyExchange() &&
                      sendCertificateRequest() && send(TlsMessageType::serverHelloDone, [](ByteWriter&) {});
    if (!sent) return refuse(TlsAlert::internalError, 100, "Failed to build the messages up to ServerHelloDone.");
    if (!m_records.releaseRecords(m_timeoutMs, m_io, m_log))
        return failed(120, "Failed to send the messages up to ServerHelloDone.");
    logTls(m_log, "Sent handshake messages up to and including ServerHelloDone.");
    return true;
}

bool TlsServerHandshake::compileServerHello() {
    return send(TlsMessageType::serverHello, [&](ByteWriter& out) {
        out.u16(uint16_t(m_now.version));
        out.bytes(m_randoms.server);
        out.u8(0);  // no session to resume
        out.u16(m_now.suite->id);
        out.u8(0);  // no compression
        if (!m_now.secureRenegotiation) return;
        out.prefixed16([&] {
            out.u16(TlsExtension::renegotiationInfo);
            out.prefixed16([&] {
                out.prefixed8([&] {
                    if (!m_before) return;
                    out.bytes(m_before->clientVerifyData.bytes());
                    out.bytes(m_before->serverVerifyData.bytes());
                });
            });
            if (!m_now.suite->isEcdhe()) return;
            out.u16(TlsExtension::ecPointFormats);
            out.prefixed16([&] { out.prefixed8([&] { out.u8(0); }); });
        });
    });
}

bool TlsServerHandshake::writeServerParameters(DataBuffer& out) {
    ByteWriter writer(out);
    if (m_now.suite->isEcdhe()) {
        if (!m_ephemeral.generate(m_group, m_log)) return false;
        writer.u8(3);  // a curve with a name
        writer.u16(m_group);
        writer.prefixed8([&] { writer.bytes(m_ephemeral.publicKey().bytes()); });
        return writer.isComplete();
    }
    DataBuffer p, g, ys;
    if (!m_dh.useModpGroup(14, m_log) || !m_dh.create_E(2048, m_log) || !m_dh.getPGE(p, g, ys)) return false;
    for (const DataBuffer* number : {&p, &g, &ys}) writer.prefixed16([&] { writer.bytes(number->bytes()); });
    return writer.isComplete();
}

bool TlsServerHandshake::addServerKeyExchange() {
    if (!m_now.suite->isDhe() && !m_now.suite->isEcdhe()) return true;
    constexpr int hashId = HashId::sha256;
    DataBuffer parameters, signature;
    if (!writeServerParameters(parameters)) return false;
    const DataBuffer hash = composeVerifyData(hashId, parameters.bytes());
    if (!signTlsHash(m_now.version, hashId, hash.bytes(), m_key, signature, m_log)) return false;
    return send(TlsMessageType::serverKeyExchange, [&](ByteWriter& out) {
        out.bytes(parameters.bytes());
        if (m_now.version == TlsVersion::tls12) {
            const TlsSignatureScheme scheme = tlsSignatureScheme(hashId, m_key);
            out.u8(scheme.hash);
            out.u8(scheme.signature);
        }
        out.prefixed16([&] { out.bytes(signature.bytes()); });
    });
}

bool TlsServerHandshake::sendCertificateRequest() {
    if (m_identity.acceptableCaNames.empty()) {
        logTls(m_log, "Not sending a CertificateRequest because app did not provide acceptable DN's");
        logTls(m_log, "*** Make sure to call AddSslAcceptableClientCaDn prior to calling InitSslServer.");
        return true;
    }
    return send(TlsMessageType::certificateRequest, [&](ByteWriter& out) {
        out.prefixed8([&] { out.bytes(std::array<uint8_t, 3>{1, 2, 64}); });  // RSA, DSA and ECDSA keys
        if (m_now.version == TlsVersion::tls12)
            out.prefixed16([&] {
                // SHA-256 with RSA and ECDSA, SHA-384 and SHA-512 with ECDSA, SHA-1 with both
                for (uint16_t scheme : {0x0401, 0x0403, 0x0503, 0x0603, 0x0201, 0x0203}) out.u16(scheme);
            });
        out.prefixed16([&] {
            for (const StringBuffer& name : m_identity.acceptableCaNames) {
                logTls(m_log, "AcceptableCA", name);
                DataBuffer der;
                if (dnStringToDer(name, der, m_log)) out.prefixed16([&] { out.bytes(der.bytes()); });
            }
        });
    });
}

}  // namespace quarvel
