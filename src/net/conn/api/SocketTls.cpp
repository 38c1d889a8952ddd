#include "net/conn/api/SocketCall.h"
#include "net/transport/ClientCertChain.h"
#include "pki/api/Cert.h"

namespace quarvel {

// TLS on a connection that is there, and on those that will be accepted

bool ClsSocket::ConvertToSsl(ProgressEvent* progress) {
    Call call(*this, "ConvertToSsl", Call::receiving, progress);
    if (!call.begin()) return call.finish(false);
    if (!call.connection->isConnected(call.log()))
        return call.finish(call.fail(noConnection, "No connection is established (2)"));
    return call.finishAndRelease(
        call.connection->convertToTls({}, settings(), uint32_t(m_maxSendIdleMs), call.io, call.log()));
}

bool ClsSocket::ConvertFromSsl(ProgressEvent* progress) {
    Call call(*this, "ConvertFromSsl", Call::receiving, progress);
    return call.finish(call.begin() && call.connection->convertFromTls(uint32_t(m_maxReadIdleMs), call.io, call.log()));
}

bool ClsSocket::TlsRenegotiate(ProgressEvent* progress) {
    Call call(*this, "TlsRenegotiate", Call::sending, progress);
    const Busy reading(m_reading);
    if (!reading) {
        m_receiveFailReason = busy;
        return call.finish(fail(call.log(), "Another thread is already reading this socket."));
    }
    if (!call.begin()) return call.finish(false);
    constexpr uint8_t mark = '-';
    record("Renegotiate", {&mark, 1});
    return call.finishAndRelease(
        call.connection->socket2_tlsRenegotiate(settings(), uint32_t(m_maxSendIdleMs), call.io, call.log()));
}

bool ClsSocket::InitSslServer(ClsCert& cert) {
    MethodFrame frame(*this, "InitSslServer");
    const bool success = initSslServer(cert, frame.log());
    if (!success) m_tlsServer.change([](auto& server) { server.reset(); });
    m_lastMethodFailed = !success;
    return frame.finish(success);
}

bool ClsSocket::initSslServer(ClsCert& cert, LogBase& log) {
    const Ref<Certificate> own = cert.getCertPtr();
    if (!own) return fail(log, "No certificate.");
    int bits;
    log.LogDataLong("certKeyType", own->getPublicKeyType(bits, log));
    log.LogDataBool("bHasPrivKeyInMemory", own->hasPrivateKey(log));
    mergeSysCerts(cert, log);

    Ref<const SharedCertChain> chain = buildSslClientCertChain(own, *getSystemCerts(), log);
    if (!chain) return fail(log, "Unable to build server certificate chain.");
    log.LogDataLong("serverCertChainLen", chain->getNumCerts());
    _qvPublicKey key;
    if (!chain->getCertificate(0)->copyPrivateKeyTo(key, log))
        return fail(log, "Failed to get the server certificate private key.");

    const auto server = std::make_shared<TlsServer>();
    server->chain = std::move(chain);
    m_acceptableCaDns.read([&](const _qvStringTable& names) {
        StringBuffer name;
        for (int i = 0; name.clear(), names.getStringSb(i, name); ++i) server->acceptableCaDns.appendSb(false, name);
    });
    // On a connection that is there TLS comes later, by ConvertToSsl.
    const Ref<Socket2> connection = getConnectionRef();
    if (connection && connection->isConnected(log)) {
        log.LogInfo("Socket is already connected.");
        server->equip(*connection);
    } else {
        log.LogInfo("Creating internal socket...");
        const ConnectionUse created(*this, ConnectionUse::renewed, log);
        if (!created) return false;
        server->equip(*created);
        log.LogInfo("Socket not yet connected.");
        m_ssl = true;
    }
    m_tlsServer.change([&](auto& own) { own = server; });
    return true;
}

bool ClsSocket::AddSslAcceptableClientCaDn(const XString& dn) {
    MethodFrame frame(*this, "AddSslAcceptableClientCaDn");
    XString name(dn);
    name.trim2();
    frame.log().LogDataX("dn", name);
    if (name.isEmpty()) return frame.finish(fail(frame.log(), "Empty string passed in argument."));
    getSystemCerts()->findBySubjectDN(name, frame.log());  // a trusted root joins the store, to complete chains
    m_acceptableCaDns.change([&](_qvStringTable& names) { names.appendStr(false, name); });
    return frame.finish(true);
}

bool ClsSocket::GetSslAcceptableClientCaDn(int index, XString& out) {
    MethodFrame frame(*this, "GetSslAcceptableClientCaDn");
    const Ref<Socket2> connection = getConnectionRef();
    if (!connection) return frame.finish(fail(frame.log(), "Not connected."));
    StringBuffer name;
    return frame.finish(connection->getSslAcceptableClientCaDn(index, name) && out.setFromUtf8(name));
}

int ClsSocket::get_NumSslAcceptableClientCAs() const {
    const Ref<Socket2> connection = getConnectionRef();
    return connection ? connection->getNumSslAcceptableClientCAs() : 0;
}

int ClsSocket::get_NumReceivedClientCerts() {
    MethodFrame frame(*this, "NumReceivedClientCerts", MethodFrame::brief);
    const Ref<Socket2> connection = getConnectionRef();
    if (connection) return connection->getNumReceivedClientCerts();
    frame.log().LogError("No socket.");
    return 0;
}

// The new object has a store of its own: what a peer showed must not become what this object trusts.
template <class Get>
Ref<ClsCert> ClsSocket::certOf(const char* method, const char* noSocket, Get get) {
    MethodFrame frame(*this, method);
    const Ref<Socket2> connection = getConnectionRef();
    if (!connection) frame.log().LogError(noSocket);
    const Ref<SystemCerts> store = makeRef<SystemCerts>();
    const Ref<Certificate> found = connection ? get(*connection, *store, frame.log()) : nullptr;
    Ref<ClsCert> cert = found ? ClsCert::createFromCert(found, frame.log()) : nullptr;
    if (cert) cert->getSystemCerts()->mergeSysCerts(*store, frame.log());
    m_lastMethodFailed = !cert;
    if (connection) frame.finish(bool(cert));
    return cert;
}

Ref<ClsCert> ClsSocket::GetMyCert() {
    return certOf("GetMyCert", "No socket.",
                  [](Socket2& connection, SystemCerts&, LogBase&) { return connection.getMyCert(); });
}

Ref<ClsCert> ClsSocket::GetReceivedClientCert(int index) {
    return certOf("GetReceivedClientCert", "No socket.", [&](Socket2& connection, SystemCerts&, LogBase& log) {
        return connection.getReceivedClientCert(index, log);
    });
}

Ref<ClsCert> ClsSocket::GetSslServerCert() {
    return certOf("GetSslServerCert", "No socket, must call InitSslServer first.",
                  [](Socket2& connection, SystemCerts& store, LogBase& log) {
                      return connection.getRemoteServerCerts(&store, log);
                  });
}

}  // namespace quarvel
