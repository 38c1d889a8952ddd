#pragma once

#include "net/transport/api/PeerCall.h"
#include "ssh/client/SshClient.h"

namespace quarvel {

class ClsSecureString;
class ClsSshKey;

// The base of classes that log in at SSH servers: their settings, what they know of a server, and the ways to log in.
// bind/ssh.h has tables of these members.
class _clsSshClient : public _clsTcp {
public:
    void keepSettings(KeptSettings& kept) const override { _clsTcp::keepSettings(kept.keep(m_sshSettings)); }
    // The connection, for others who open channels of their own on it. None when it is not connected.
    Ref<SshConnection> getSshTransport() const { return m_client.connection(); }

    int get_AuthFailReason() const {
        return m_client.facts.read([](auto& facts) { return facts.authFailReason; });
    }
    void get_ClientIdentifier(XString& out) const { get(&SshClientSettings::clientIdentifier, out); }
    void put_ClientIdentifier(const XString& identifier) { set(&SshClientSettings::clientIdentifier, identifier); }
    int get_DisconnectCode() const {
        return m_client.facts.read([](auto& facts) { return int(facts.disconnectCode); });
    }
    void get_DisconnectReason(XString& out) const;
    bool get_EnableCompression() const { return get(&SshClientSettings::enableCompression); }
    void put_EnableCompression(bool enable) { set(&SshClientSettings::enableCompression, enable); }
    void get_ForceCipher(XString& out) const { get(&SshClientSettings::forceCipher, out); }
    void put_ForceCipher(const XString& ciphers) { set(&SshClientSettings::forceCipher, ciphers); }
    // "RSA" or "DSS"
    void get_HostKeyAlg(XString& out) const;
    void put_HostKeyAlg(const XString& name) {
        set(&SshClientSettings::preferRsaHostKey, name.containsSubstringNoCaseUtf8("RSA"));
    }
    void get_HostKeyFingerprint(XString& out) const;
    int get_IdleTimeoutMs() const { return int(get(&SshClientSettings::idleTimeoutMs)); }
    virtual void put_IdleTimeoutMs(int ms) { set(&SshClientSettings::idleTimeoutMs, uint32_t(std::max(ms, 0))); }
    bool get_IsConnected() const;
    bool get_KeepSessionLog() const { return get(&SshClientSettings::keepSessionLog); }
    void put_KeepSessionLog(bool keep) { set(&SshClientSettings::keepSessionLog, keep); }
    bool get_PasswordChangeRequested() const {
        return m_client.facts.read([](auto& facts) { return facts.passwordChangeRequested; });
    }
    int get_ReadTimeoutMs() const { return int(get(&SshClientSettings::readTimeoutMs)); }
    void put_ReadTimeoutMs(int ms) { set(&SshClientSettings::readTimeoutMs, uint32_t(std::max(ms, 0))); }
    void get_ServerIdentifier(XString& out) const { out = m_serverIdentifier.snapshot(); }
    void get_SessionLog(XString& out) const;
    void get_UserAuthBanner(XString& out) const;
    void put_UserAuthBanner(const XString& banner);

    // A connection takes these at once.
    void put_SoRcvBuf(int size) override;
    void put_SoSndBuf(int size) override;
    void put_TcpNoDelay(bool on) override;
    void put_BandwidthThrottleUp(int bytesPerSecond) override;
    void put_BandwidthThrottleDown(int bytesPerSecond) override;

    bool AuthenticatePk(const XString& username, ClsSshKey& key, ProgressEvent* progress);
    bool AuthenticatePw(const XString& login, const XBurnAfterUsing& password, ProgressEvent* progress);
    bool AuthenticatePwPk(const XString& username, const XBurnAfterUsing& password, ClsSshKey& key,
                          ProgressEvent* progress);
    bool AuthenticateSecPw(ClsSecureString& login, ClsSecureString& password, ProgressEvent* progress);
    bool AuthenticateSecPwPk(ClsSecureString& username, ClsSecureString& password, ClsSshKey& key,
                             ProgressEvent* progress);
    bool StartKeyboardAuth(const XString& login, XString& out, ProgressEvent* progress);
    bool ContinueKeyboardAuth(const XBurnAfterUsing& response, XString& out, ProgressEvent* progress);
    bool SendIgnore(ProgressEvent* progress);
    void Disconnect();

protected:
    // The connection, or a word in the log why there is none.
    virtual Ref<SshConnection> checkConnected(LogBase& log) = 0;

    // Some give the host as they would to a file transfer.
    static XString withoutScheme(const XString& hostname);
    // How many of these bytes can be read as text now: a character that is cut at the end waits for its rest.
    static size_t wholeText(const DataBuffer& bytes, TextView charset);
    // Connect, directly or through another object's connection. Where a server wants other settings, the object's
    // change.
    bool connectTo(TextView host, int port, PeerCall& call);
    bool connectThrough(const _clsSshClient& through, TextView host, int port, PeerCall& call);
    // What a class prefers to the object's own; asked once a connect.
    virtual void adapt(SshClientSettings&) const {}

    SshClient m_client;
    Guarded<XString> m_serverIdentifier;

private:
    template <class T>
    T get(T SshClientSettings::*field) const {
        return m_sshSettings.read([&](auto& settings) { return settings.*field; });
    }
    void get(XString SshClientSettings::*field, XString& out) const {
        m_sshSettings.read([&](auto& settings) { out = settings.*field; });
    }
    template <class T, class Value>
    void set(T SshClientSettings::*field, const Value& value) {
        m_sshSettings.change([&](auto& settings) { settings.*field = value; });
        m_client.apply(m_sshSettings.snapshot());
    }
    template <class Connect>
    bool connectAs(PeerCall& call, Connect connect);
    bool authenticatePw(PeerCall& call, const XString& login, const XBurnAfterUsing& password);
    bool authenticatePk(PeerCall& call, const XString& username, const XBurnAfterUsing* password, const ClsSshKey& key);
    Ref<SshConnection> checkConnectedForLogin(LogBase& log);

    Guarded<SshClientSettings> m_sshSettings;
};

}  // namespace quarvel
