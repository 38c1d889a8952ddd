#include "ssh/api/SshClientBase.h"

#include "api/SecureString.h"
#include "net/transport/QuarvelSocket.h"
#include "ssh/api/SshKey.h"
#include "ssh/transport/SshLogin.h"
#include "text/CharsetChoice.h"
#include "text/TextPieces.h"

namespace quarvel {

namespace {

bool showsLogin(const LogBase& log) { return log.isVerbose() || log.hasOption("SHOW_PASSWORD_IN_LOG"); }

}  // namespace

// Properties

void _clsSshClient::get_DisconnectReason(XString& out) const {
    m_client.facts.read([&](auto& facts) { return out.setFromUtf8(facts.disconnectReason); });
}

void _clsSshClient::get_HostKeyAlg(XString& out) const {
    out.setFromUtf8(get(&SshClientSettings::preferRsaHostKey) ? "RSA" : "DSS");
}

void _clsSshClient::get_HostKeyFingerprint(XString& out) const {
    StringBuffer fingerprint;
    m_client.getFingerprint(fingerprint);
    out.setFromUtf8(fingerprint);
}

bool _clsSshClient::get_IsConnected() const {
    XString options;
    get_UncommonOptions(options);
    return m_client.isConnected(options);
}

void _clsSshClient::get_SessionLog(XString& out) const {
    StringBuffer text;
    m_client.getSessionLog(text);
    out.setFromUtf8(text);
}

void _clsSshClient::get_UserAuthBanner(XString& out) const {
    m_client.facts.read([&](auto& facts) { out = facts.userAuthBanner; });
}

void _clsSshClient::put_UserAuthBanner(const XString& banner) {
    m_client.facts.change([&](auto& facts) { facts.userAuthBanner = banner; });
}

void _clsSshClient::put_SoRcvBuf(int size) {
    _clsTcp::put_SoRcvBuf(size);
    LogNull log;
    m_client.applyToSocket([&](QuarvelSocket& socket) { socket.setSoRcvBuf(uint32_t(std::max(size, 0)), log); });
}

void _clsSshClient::put_SoSndBuf(int size) {
    _clsTcp::put_SoSndBuf(size);
    LogNull log;
    m_client.applyToSocket([&](QuarvelSocket& socket) { socket.setSoSndBuf(uint32_t(std::max(size, 0)), log); });
}

void _clsSshClient::put_TcpNoDelay(bool on) {
    _clsTcp::put_TcpNoDelay(on);
    LogNull log;
    if (on) m_client.applyToSocket([&](QuarvelSocket& socket) { socket.setTcpNoDelay(true, log); });
}

void _clsSshClient::put_BandwidthThrottleUp(int bytesPerSecond) {
    _clsTcp::put_BandwidthThrottleUp(bytesPerSecond);
    m_client.applyToSocket([&](QuarvelSocket& socket) { socket.setThrottleUp(bytesPerSecond); });
}

void _clsSshClient::put_BandwidthThrottleDown(int bytesPerSecond) {
    _clsTcp::put_BandwidthThrottleDown(bytesPerSecond);
    m_client.applyToSocket([&](QuarvelSocket& socket) { socket.setThrottleDown(bytesPerSecond); });
}

// Connecting

XString _clsSshClient::withoutScheme(const XString& hostname) {
    constexpr std::string_view scheme = "sftp://";
    return hostname.view().starts_with(scheme) ? XString(hostname.view().substr(scheme.size())) : hostname;
}

size_t _clsSshClient::wholeText(const DataBuffer& bytes, TextView charset) {
    constexpr size_t longestCut = 3;
    StringBuffer name(charset);
    name.trim();
    _qvCharset known;
    // Without a charset the last byte may well be a letter.
    if (name.equalsNoCase("ansi") || !known.setByName(name.isEmpty() ? TextView("utf-8") : TextView(name)))
        return bytes.getSize();
    const size_t whole = TextPieces::finishedBytes(known.getCodePage(), bytes.bytes());
    return bytes.getSize() - whole <= longestCut ? whole : bytes.getSize();
}

template <class Connect>
bool _clsSshClient::connectAs(PeerCall& call, Connect connect) {
    SshClientSettings wanted = m_sshSettings.snapshot();
    adapt(wanted);
    wanted.useOldGexRequest = call.log().hasOption("KEX_DH_GEX_REQUEST_OLD");
    SshClientSettings used(wanted);
    const bool success = connect(used);
    m_sshSettings.change([&](SshClientSettings& settings) {
        if (used.preferRsaHostKey != wanted.preferRsaHostKey) settings.preferRsaHostKey = used.preferRsaHostKey;
        if (used.enableCompression != wanted.enableCompression) settings.enableCompression = used.enableCompression;
    });
    return success;
}

bool _clsSshClient::connectTo(TextView host, int port, PeerCall& call) {
    return connectAs(call, [&](SshClientSettings& ssh) {
        return m_client.connect(host, port, settings(), ssh, call.io, call.log());
    });
}

bool _clsSshClient::connectThrough(const _clsSshClient& through, TextView host, int port, PeerCall& call) {
    return connectAs(call, [&](SshClientSettings& ssh) {
        return m_client.connectThrough(through.getSshTransport(), host, port, ssh, call.io, call.log());
    });
}

void _clsSshClient::Disconnect() {
    MethodFrame frame(*this, "Disconnect", MethodFrame::waiting);
    m_client.disconnect(frame.log());
}

bool _clsSshClient::SendIgnore(ProgressEvent* progress) {
    PeerCall call(*this, "SendIgnore", progress);
    const Ref<SshConnection> connection = checkConnected(call.log());
    if (!connection) {
        m_client.facts.change([](auto& facts) { facts.authFailReason = SshClient::notConnected; });
        return false;
    }
    if (connection->sendIgnore(uint32_t(get_IdleTimeoutMs()), call.io, call.log())) return call.finish(true);
    m_client.handleLostConnection(connection, call.log());
    return call.finish(false);
}

// Logging in

Ref<SshConnection> _clsSshClient::checkConnectedForLogin(LogBase& log) {
    Ref<SshConnection> connection = checkConnected(log);
    m_client.facts.change([&](auto& facts) {
        facts.userAuthBanner.clear();
        facts.passwordChangeRequested = false;
        if (!connection) facts.authFailReason = SshClient::notConnected;
    });
    return connection;
}

bool _clsSshClient::authenticatePw(PeerCall& call, const XString& login, const XBurnAfterUsing& password) {
    LogContextExitor context(call.log(), "authenticatePw");
    if (showsLogin(call.log())) call.log().LogDataX("login", login);
    if (!checkConnectedForLogin(call.log())) return false;
    return m_client.authenticate([&](SshLogin& how) { return how.sshAuthenticatePw(login, password); }, call.io,
                                 call.log());
}

bool _clsSshClient::authenticatePk(PeerCall& call, const XString& username, const XBurnAfterUsing* password,
                                   const ClsSshKey& key) {
    LogBase& log = call.log();
    LogContextExitor context(log, "authenticatePwPk", password != nullptr);
    if (!password || showsLogin(log)) log.LogDataX("login", username);
    if (!checkConnectedForLogin(log)) return false;
    const auto attempt = [&](SshLogin& how) {
        _qvPublicKey held;
        const bool hasKey = key.copyKeyTo(held, log) && !held.isEmpty();
        if (hasKey && held.isPrivateKey()) return how.sshAuthenticatePk(username, held, password);
        how.failReason = SshClient::unusableKey;
        return fail(log, hasKey ? "Requires a private key, not a public key."
                                : "The SSH key object did not contain a loaded private key.");
    };
    return m_client.authenticate(attempt, call.io, log);
}

bool _clsSshClient::AuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress) {
    PeerCall call(*this, "AuthenticatePw", progress);
    return call.finish(authenticatePw(call, login, password));
}

bool _clsSshClient::AuthenticateSecPw(ClsSecureString& login, ClsSecureString& password, ProgressEvent* progress) {
    PeerCall call(*this, "AuthenticateSecPw", progress);
    XBurnAfterUsing user, secret;
    return call.finish(login.getSecureString(user, call.log()) && password.getSecureString(secret, call.log()) &&
                       authenticatePw(call, user, secret));
}

bool _clsSshClient::AuthenticatePk(const XString& username, ClsSshKey& key, ProgressEvent* progress) {
    PeerCall call(*this, "AuthenticatePk", progress);
    return call.finish(authenticatePk(call, username, nullptr, key));
}

bool _clsSshClient::AuthenticatePwPk(const XString& username, const XBurnAfterUsing& password, ClsSshKey& key,
                                     ProgressEvent* progress) {
    PeerCall call(*this, "AuthenticatePwPk", progress);
    return call.finish(authenticatePk(call, username, &password, key));
}

bool _clsSshClient::AuthenticateSecPwPk(ClsSecureString& username, ClsSecureString& password, ClsSshKey& key,
                                        ProgressEvent* progress) {
    PeerCall call(*this, "AuthenticateSecPwPk", progress);
    XBurnAfterUsing user, secret;
    return call.finish(username.getSecureString(user, call.log()) && password.getSecureString(secret, call.log()) &&
                       authenticatePk(call, user, &secret, key));
}

// The result is the server's next prompts, or the outcome: an XML text in any case once it was asked.

bool _clsSshClient::StartKeyboardAuth(const XString& login, XString& out, ProgressEvent* progress) {
    PeerCall call(*this, "StartKeyboardAuth", progress);
    out.clear();
    call.log().LogDataX("username", login);
    if (!checkConnected(call.log())) return false;
    const bool success = m_client.startKeyboardAuth(login, out, call.io, call.log());
    if (call.log().isVerbose() && !out.isEmpty()) call.log().LogDataX("xmlOut", out);
    return call.finish(success);
}

bool _clsSshClient::ContinueKeyboardAuth(const XBurnAfterUsing& response, XString& out, ProgressEvent* progress) {
    PeerCall call(*this, "ContinueKeyboardAuth", progress);
    out.clear();
    if (!checkConnected(call.log())) return false;
    return call.finish(m_client.continueKeyboardAuth(response, out, call.io, call.log()));
}

}  // namespace quarvel
