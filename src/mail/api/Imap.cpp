#include "mail/api/Imap.h"

#include "api/SecureString.h"
#include "mail/imap/MimeAsText.h"
#include "net/conn/api/Socket.h"
#include "pki/api/Cert.h"
#include "pki/api/XmlCertVault.h"
#include "ssh/api/Ssh.h"
#include "ssh/api/SshKey.h"

namespace quarvel {

void ClsImap::get_LastAppendedMime(XString& out) const {
    LogNull quiet;
    DataBuffer mime;
    m_session.state.read([&](auto& all) { mime.appendSb(all.lastAppendedMime); });
    mimeToText(mime, out, quiet);
}

void ClsImap::put_ReadTimeout(int seconds) {
    const uint32_t ms = uint32_t(std::clamp(seconds, 0, 2'000'000)) * 1000;
    set(&ImapSettings::readTimeoutMs, ms);
    if (const Ref<Socket2> connection = m_session.connection()) connection->setIdleTimeoutMs(ms);
}

void ClsImap::put_SearchCharset(const XString& charset) {
    StringBuffer name(charset);
    name.trim();
    name.toUpperCase();
    set(&ImapSettings::searchCharset, name);
}

void ClsImap::get_SeparatorChar(XString& out) const {
    const StringBuffer separator = setting(&ImapSettings::separator);
    out.setFromUtf8(separator.isEmpty() ? TextView(".") : TextView(separator));
}

void ClsImap::put_SeparatorChar(const XString& separator) {
    StringBuffer trimmed(separator);
    trimmed.trim();
    m_session.settings.change([&](auto& all) { all.separator = all.own.separator = trimmed; });
}

void ClsImap::get_SessionLog(XString& out) const {
    StringBuffer all;
    m_session.getSessionLog(all);
    out.setFromUtf8(all);
}

bool ClsImap::get_SslServerCertVerified() const {
    const Ref<Socket2> connection = m_session.connection();
    return connection && connection->isServerCertVerified();
}

void ClsImap::put_SoRcvBuf(int size) {
    _clsTls::put_SoRcvBuf(size);
    LogNull log;
    if (const Ref<Socket2> connection = m_session.connection(); connection && size > 0)
        connection->setSoRcvBuf(uint32_t(size), log);
}

void ClsImap::put_SoSndBuf(int size) {
    _clsTls::put_SoSndBuf(size);
    LogNull log;
    if (const Ref<Socket2> connection = m_session.connection(); connection && size > 0)
        connection->setSoSndBuf(uint32_t(size), log);
}

// The session

bool ClsImap::Connect(const XString& hostname, ProgressEvent* progress) {
    return run("Connect_Imap", progress, [&](auto& io, auto& log) {
        StringBuffer host(hostname);
        host.trim();
        return m_session.connect(host, settings(), io, log);
    });
}

bool ClsImap::Disconnect(ProgressEvent* progress) {
    const TurnLine::Closing closing(m_turn);
    return run("Disconnect", progress, [&](auto& io, auto& log) {
        const Ref<Socket2> connection = m_session.connection();
        if (closing.hasStopped() && connection) connection->sockCloseNoLog(Socket2::Closing::abortive, 1);
        return (m_session.disconnect(io, log), true);
    });
}

bool ClsImap::Login(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress) {
    return run("Login", progress, [&](auto& io, auto& log) { return m_session.login(login, password, io, log); });
}

bool ClsImap::LoginSecure(ClsSecureString& login, ClsSecureString& password, ProgressEvent* progress) {
    return run("LoginSecure", progress, [&](auto& io, auto& log) {
        XBurnAfterUsing user, secret;
        return login.getSecureString(user, log) && password.getSecureString(secret, log) &&
               m_session.login(user, secret, io, log);
    });
}

bool ClsImap::Logout(ProgressEvent* progress) {
    return run("Logout", progress, [&](auto& io, auto& log) { return m_session.logout(io, log); });
}

bool ClsImap::CheckConnection() {
    MethodFrame frame(*this, "CheckConnection", MethodFrame::waiting);
    const bool connected = IsConnected();
    frame.log().LogInfo(connected ? "Connected" : "Not connected");
    return connected;
}

bool ClsImap::Noop(ProgressEvent* progress) {
    return run("Noop", progress, [&](auto& io, auto& log) { return m_session.noop(io, log); });
}

bool ClsImap::Capability(XString& out, ProgressEvent* progress) {
    return run("Capability", progress, [&](auto& io, auto& log) {
        return m_session.capability(io, log) && (getKnown(&ImapState::lastResponse, out), true);
    });
}

bool ClsImap::HasCapability(const XString& name, const XString& capabilityResponse) {
    ExtPtrArraySb words;
    capabilityResponse.getUtf8Sb().tokenize(words, " \t\r\n");
    for (int i = 0; i < words.getSize(); ++i)
        if (words.sbAt(i)->equalsNoCase(name)) return true;
    return false;
}

bool ClsImap::sendRaw(TextView method, TextView command, ProgressEvent* progress, StringBuffer& response) {
    return run(method, progress, [&](auto& io, auto& log) {
        ImapResultSet answer;
        const std::span bytes(reinterpret_cast<const uint8_t*>(command.data()), command.size());
        const bool success = m_session.sendRawCommand(bytes, answer, io, log);
        log.LogData("command", known(&ImapState::lastCommand));
        answer.isOK(true, log);
        if (success) answer.getText(response);
        return success;
    });
}

bool ClsImap::SendRawCommand(const XString& command, XString& out, ProgressEvent* progress) {
    StringBuffer response;
    const bool success = sendRaw("SendRawCommand", command, progress, response);
    out.setFromUtf8(response);
    return success;
}

bool ClsImap::SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* progress) {
    StringBuffer response;
    const bool success = sendRaw("SendRawCommandB", command, progress, response);
    out.append(response.getString(), response.getSize());
    return success;
}

bool ClsImap::SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* progress) {
    StringBuffer response;
    const bool success = sendRaw("SendRawCommandC", command.text(), progress, response);
    out.append(response.getString(), response.getSize());
    return success;
}

// Certificates

bool ClsImap::AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceData", MethodFrame::waiting);
    return frame.finish(addPfxSourceData(pfx, password, frame.log()));
}

bool ClsImap::AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceFile", MethodFrame::waiting);
    return frame.finish(addPfxSourceFile(path, password, frame.log()));
}

bool ClsImap::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault", MethodFrame::waiting);
    CritSecExitor lock(vault);
    return frame.finish(useCertVault(vault, frame.log()));
}

Ref<ClsCert> ClsImap::GetSslServerCert() {
    MethodFrame frame(*this, "GetSslServerCert", MethodFrame::waiting);
    const Ref<Socket2> connection = m_session.connection();
    // What a peer showed must not become what this object trusts.
    const Ref<SystemCerts> store = makeRef<SystemCerts>(getSystemCerts(), CertificateIndex());
    const Ref<Certificate> found = connection ? connection->getRemoteServerCerts(store.get(), frame.log()) : nullptr;
    if (!found) {
        frame.log().LogInfo("No SSL server certificate.  Check to make sure the connection was SSL.");
        return nullptr;
    }
    Ref<ClsCert> cert = ClsCert::createFromCert(found, frame.log());
    if (cert) cert->setSystemCerts(store);
    frame.finish(bool(cert));
    return cert;
}

// Through an SSH server

bool ClsImap::UseSsh(ClsSsh& ssh) {
    return run("UseSsh", nullptr, [&](auto&, auto& log) {
        const Ref<SshConnection> tunnel = ssh.getSshTransport();
        if (!tunnel) return fail(log, "No SSH transport exists (the SSH object was not connected to an SSH server).");
        ssh.put_StderrToStdout(false);
        m_session.useTunnel(tunnel);
        return true;
    });
}

bool ClsImap::UseSshTunnel(ClsSocket& tunnel) {
    return run("UseSshTunnel", nullptr, [&](auto&, auto& log) {
        const Ref<SshConnection> found = tunnel.getSshTransport();
        if (!found) return fail(log, "No SSH tunnel established in the passed-in socket.");
        m_session.useTunnel(found);
        return true;
    });
}

bool ClsImap::SshOpenTunnel(const XString& hostname, int port, ProgressEvent* progress) {
    return run("SshOpenTunnel", progress,
               [&](auto& io, auto& log) { return m_session.openTunnel(hostname, port, settings(), io, log); });
}

bool ClsImap::SshAuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress) {
    return run("SshAuthenticatePw", progress, [&](auto& io, auto& log) {
        const Ref<Socket2> connection = m_session.connection();
        return connection ? connection->sshAuthenticatePw(login, password, io, log)
                          : fail(log, "No SSH tunnel is open.");
    });
}

bool ClsImap::SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* progress) {
    return run("SshAuthenticatePk", progress, [&](auto& io, auto& log) {
        _qvPublicKey held;
        const Ref<Socket2> connection = m_session.connection();
        if (!connection) return fail(log, "No SSH tunnel is open.");
        return key.copyKeyTo(held, log) && connection->sshAuthenticatePk(login, held, io, log);
    });
}

bool ClsImap::SshCloseTunnel(ProgressEvent* progress) {
    const Ref<Socket2> connection = m_session.connection();
    if (!connection || !connection->hasTunnel()) return PeerCall(*this, "SshCloseTunnel", progress).finish(true);
    const TurnLine::Closing closing(m_turn);
    return run("SshCloseTunnel", progress,
               [&](auto& io, auto& log) { return (connection->sshCloseTunnel(io, log), true); });
}

}  // namespace quarvel
