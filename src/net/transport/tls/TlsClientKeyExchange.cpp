// Up to TLS 1.2: how client and server come to a secret, and the server's signature on its part.

#include "crypto/hash/HashNames.h"
#include "crypto/pk/DhEngine.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"
#include "net/transport/tls/TlsClientHandshake.h"
#include "net/transport/tls/TlsLog.h"
#include "net/transport/tls/TlsSignatures.h"

namespace quarvel {

bool TlsClientHandshake::receiveServerKeyExchange() {
    const bool ecdhe = m_now.suite->isEcdhe(), needed = ecdhe || m_now.suite->isDhe();
    if (!isNext(TlsMessageType::serverKeyExchange))
        return !needed || unexpectedMessage("Expected ServerKeyExchange message, but did not receive it.");
    if (!needed) return unexpectedMessage("Unexpected ServerKeyExchange message.");
    const TlsHandshakeMessage message = dequeueHandshakeMessage();
    if (!m_serverKeyExchange.emplace().read(ByteReader(message.body.bytes()), ecdhe, m_now.version, m_log)) {
        noteReason(109);
        return false;
    }
    return readHandshakeMessages();
}

bool TlsClientHandshake::loadServerKey(_qvPublicKey& out) {
    return (out.loadAnyDer(m_now.serverCerts.front()->subjectPublicKeyInfo(), m_log) ||
            fail(m_log, "Invalid public key DER.")) &&
           checkRsaKeySize(out);
}

bool TlsClientHandshake::verifyServerKeyExchange() {
    LogContextExitor scope(m_log, "verifyServerKeyExchange");
    const TlsServerKeyExchange& exchange = *m_serverKeyExchange;
    _qvPublicKey key;
    if (!loadServerKey(key)) return false;
    const int hashId = tlsSchemeHash(exchange.scheme);
    if (m_now.version == TlsVersion::tls12 && hashId == HashId::none) {
        m_log.LogDataLong("hashAlg", exchange.scheme.hash);
        return fail(m_log, "Unsupported server key exchange hash algorithm");
    }
    const DataBuffer hash = composeVerifyData(hashId, exchange.parameters.bytes());
    bool valid = false;
    if (!verifyTlsHash(m_now.version, exchange.scheme, hash.bytes(), exchange.signature.bytes(), key, valid, m_log))
        return fail(m_log, "Failed to verify server key exchange signature with server certificate's public key.");
    if (!valid) return fail(m_log, "Server key exchange signature was not valid.");
    logTls(m_log, "ServerKeyExchange signature is valid.");
    return true;
}

bool TlsClientHandshake::buildClientKeyExchange(SecretBytes& premaster, DataBuffer& exchange) {
    if (!m_serverKeyExchange) return buildClientKeyExchangeRsa(premaster, exchange);
    if (!verifyServerKeyExchange()) return false;
    return m_now.suite->isEcdhe() ? buildClientKeyExchangeECDHE(premaster, exchange)
                                  : buildClientKeyExchangeDh(premaster, exchange);
}

bool TlsClientHandshake::buildClientKeyExchangeRsa(SecretBytes& premaster, DataBuffer& exchange) {
    _qvPublicKey key;
    // The version is the one offered: a server sees whether somebody changed it on the way.
    premaster.appendUint16BE(uint16_t(m_clientHello.version));
    if (!appendRandomBytes(46, premaster)) return fail(m_log, "Failed to generate random bytes.");
    if (!loadServerKey(key)) return false;
    if (!key.isRsa()) return fail(m_log, "Expected an RSA key here..");
    return Rsa2::rsaEncrypt(premaster.bytes(), *key.rsaKey(), RsaHalf::publicKey, exchange, {}, m_log) ||
           fail(m_log, "Failed to encrypt with server certificate's public key.");
}

bool TlsClientHandshake::buildClientKeyExchangeDh(SecretBytes& premaster, DataBuffer& exchange) {
    const TlsServerKeyExchange& server = *m_serverKeyExchange;
    QuarvelDh dh;
    QuarvelBignum peer;
    if (!dh.setPGBytes(server.dhP, server.dhG) || !peer.loadBigEndian(server.dhYs.bytes()))
        return fail(m_log, "Invalid Diffie-Hellman group.");
    // Groups of this size were broken in practice. Whoever still allows RSA keys of 512 bits is not stopped here.
    const uint32_t primeBits = dh.p.bitLength(), fewest = m_settings.minRsaBits <= 512 ? 512 : 1024;
    if (primeBits < fewest) {
        m_log.LogDataLong("dh_p_bits", primeBits);
        return fail(m_log, "The server's Diffie-Hellman prime is too small.");
    }
    return dh.create_E(uint32_t(server.dhYs.getSize() * 8), m_log) && dh.find_K(peer) &&
           dh.E.appendBigEndian(exchange) && dh.K.appendBigEndian(premaster);
}

bool TlsClientHandshake::buildClientKeyExchangeECDHE(SecretBytes& premaster, DataBuffer& exchange) {
    const TlsServerKeyExchange& server = *m_serverKeyExchange;
    TlsEphemeralKey key;
    if (!key.generate(server.namedCurve, m_log)) return false;
    exchange.appendDb(key.publicKey());
    return key.sharedSecret(server.ecPoint.bytes(), premaster, m_log) ||
           fail(m_log, server.namedCurve == TlsGroup::x25519 ? "Server's x25519 public key is missing or not valid."
                                                             : "Failed to load server's ECDH public key.");
}

bool TlsClientHandshake::sendClientKeyExchange(const DataBuffer& exchange) {
    return send(TlsMessageType::clientKeyExchange, [&](ByteWriter& out) {
        const auto bytes = [&] { out.bytes(exchange.bytes()); };
        if (m_now.suite->isEcdhe())
            out.prefixed8(bytes);
        else if (m_now.version == TlsVersion::ssl30 && !m_serverKeyExchange)
            bytes();  // SSL 3.0 had no length before what RSA encrypts
        else
            out.prefixed16(bytes);
    });
}

}  // namespace quarvel
