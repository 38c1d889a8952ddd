#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "net/transport/ConnectionSettings.h"

namespace quarvel {

class ClsCert;

// The base of every class that connects: it keeps the settings. Their members stand in bind/connection.h, the frame of
// its methods in net/transport/api/PeerCall.h.
class _clsTcp : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(kept.keep(m_settings)); }
    using Socks = ConnectionSettings::Socks;
    using HttpProxy = ConnectionSettings::HttpProxy;
    using Tls = ConnectionSettings::Tls;

    void get_SocksHostname(XString& out) const { get(&Socks::hostname, out); }
    void put_SocksHostname(const XString& host) { set(&Socks::hostname, host); }
    int get_SocksPort() const { return get(&Socks::port); }
    void put_SocksPort(int port) { set(&Socks::port, port); }
    void get_SocksUsername(XString& out) const { get(&Socks::username, out); }
    void put_SocksUsername(const XString& name) { set(&Socks::username, name); }
    void get_SocksPassword(XString& out) const { get(&Socks::password, out); }
    void put_SocksPassword(const XBurnAfterUsing& password) { set(&Socks::password, password); }
    int get_SocksVersion() const { return get(&Socks::version); }
    void put_SocksVersion(int version) { set(&Socks::version, version == 4 || version == 5 ? version : 0); }

    void get_HttpProxyAuthMethod(XString& out) const { get(&HttpProxy::authMethod, out); }
    void put_HttpProxyAuthMethod(const XString& method) { set(&HttpProxy::authMethod, method); }
    void get_HttpProxyDomain(XString& out) const { get(&HttpProxy::domain, out); }
    void put_HttpProxyDomain(const XString& domain) { set(&HttpProxy::domain, domain); }
    void get_HttpProxyHostname(XString& out) const { get(&HttpProxy::hostname, out); }
    void put_HttpProxyHostname(const XString& host);
    void get_HttpProxyPassword(XString& out) const { get(&HttpProxy::password, out); }
    void put_HttpProxyPassword(const XBurnAfterUsing& password) { set(&HttpProxy::password, password); }
    int get_HttpProxyPort() const { return get(&HttpProxy::port); }
    void put_HttpProxyPort(int port) { set(&HttpProxy::port, port); }
    void get_HttpProxyUsername(XString& out) const { get(&HttpProxy::username, out); }
    void put_HttpProxyUsername(const XString& name) { set(&HttpProxy::username, name); }
    bool get_HttpProxyForHttp() const { return get(&HttpProxy::forPlainHttp); }
    void put_HttpProxyForHttp(bool use) { set(&HttpProxy::forPlainHttp, use); }
    bool get_UseIEProxy() const { return get(&HttpProxy::useSystemProxy); }
    void put_UseIEProxy(bool use) { set(&HttpProxy::useSystemProxy, use); }

    void get_ClientIpAddress(XString& out) const { get(&ConnectionSettings::clientIpAddress, out); }
    void put_ClientIpAddress(const XString& address);
    int get_ClientPort() const { return get(&ConnectionSettings::clientPort); }
    void put_ClientPort(int port) { set(&ConnectionSettings::clientPort, port); }
    int get_ConnectFailReason() const { return m_connectFailReason; }
    // In seconds
    int get_ConnectTimeout() const { return int(get(&ConnectionSettings::connectTimeoutMs) / 1000); }
    void put_ConnectTimeout(int seconds);
    int get_ConnectTimeoutMs() const { return int(get(&ConnectionSettings::connectTimeoutMs)); }
    void put_ConnectTimeoutMs(int ms) { set(&ConnectionSettings::connectTimeoutMs, uint32_t(std::max(ms, 0))); }
    bool get_PreferIpv6() const { return get(&ConnectionSettings::preferIpv6); }
    void put_PreferIpv6(bool prefer) { set(&ConnectionSettings::preferIpv6, prefer); }
    int get_SoRcvBuf() const { return get(&ConnectionSettings::receiveBufferSize); }
    int get_SoSndBuf() const { return get(&ConnectionSettings::sendBufferSize); }
    bool get_TcpNoDelay() const { return get(&ConnectionSettings::tcpNoDelay); }
    int get_BandwidthThrottleUp() const { return get(&ConnectionSettings::throttleUp); }
    int get_BandwidthThrottleDown() const { return get(&ConnectionSettings::throttleDown); }
    // A class with an open connection applies these there too.
    virtual void put_SoRcvBuf(int size);  // 0: the system's own size
    virtual void put_SoSndBuf(int size);
    virtual void put_TcpNoDelay(bool on) { set(&ConnectionSettings::tcpNoDelay, on); }
    // They hold for tasks that were made before, too, as for those at work.
    virtual void put_BandwidthThrottleUp(int bytesPerSecond) {
        m_settings.learn([&](auto& all) { all.throttleUp = bytesPerSecond; });
    }
    virtual void put_BandwidthThrottleDown(int bytesPerSecond) {
        m_settings.learn([&](auto& all) { all.throttleDown = bytesPerSecond; });
    }

    // What a call works with
    virtual ConnectionSettings settings() const { return m_settings.snapshot(); }
    // What it found: why it could not connect, the version of TLS.
    virtual void takeFindings(const SocketParams& io);

protected:
    _clsTcp();

    template <class Group, class T>
    T get(T Group::*field) const {
        return m_settings.read([&](auto& all) { return part<Group>(all).*field; });
    }
    template <class Group, class T>
    void get(T Group::*field, XString& out) const {
        m_settings.read([&](auto& all) { out = part<Group>(all).*field; });
    }
    template <class Group, class T, class Value>
    void set(T Group::*field, const Value& value) {
        m_settings.change([&](auto& all) { static_cast<Value&>(part<Group>(all).*field) = value; });
    }

    Guarded<ConnectionSettings> m_settings;

private:
    template <class Group, class All>
    static auto& part(All& all) {
        if constexpr (std::is_same_v<Group, Socks>)
            return all.socks;
        else if constexpr (std::is_same_v<Group, HttpProxy>)
            return all.httpProxy;
        else if constexpr (std::is_same_v<Group, Tls>)
            return all.tls;
        else
            return all;
    }

    std::atomic<int> m_connectFailReason{0};
};

// The same for classes that speak TLS. They trust what the store of the object has, besides the usual roots.
class _clsTls : public _clsTcp, public SystemCertsHolder {
public:
    void get_SslAllowedCiphers(XString& out) const { get(&Tls::allowedCiphers, out); }
    void put_SslAllowedCiphers(const XString& ciphers);
    void get_SslProtocol(XString& out) const;
    void put_SslProtocol(const XString& protocol);
    void get_TlsPinSet(XString& out) const { get(&Tls::pinSet, out); }
    void put_TlsPinSet(const XString& pins) { set(&Tls::pinSet, pins); }
    bool get_RequireSslCertVerify() const { return get(&Tls::requireCertVerify); }
    void put_RequireSslCertVerify(bool verify) { set(&Tls::requireCertVerify, verify); }
    void get_SniHostname(XString& out) const { get(&Tls::sniHostname, out); }
    void put_SniHostname(const XString& host) { set(&Tls::sniHostname, host); }
    void get_AlpnProtocol(XString& out) const { get(&Tls::alpnProtocol, out); }
    void put_AlpnProtocol(const XString& protocol) { set(&Tls::alpnProtocol, protocol); }
    void get_TlsCipherSuite(XString& out) const;
    void get_TlsVersion(XString& out) const;
    // What the server's certificate must say besides being valid.
    void SetSslCertRequirement(const XString& name, const XString& value);
    // What this side presents where a server asks for it
    bool SetSslClientCert(ClsCert& certificate);
    bool SetSslClientCertPem(const XString& pem, const XBurnAfterUsing& password);
    bool SetSslClientCertPfx(const XString& path, const XBurnAfterUsing& password);

    ConnectionSettings settings() const override;
    void takeFindings(const SocketParams& io) override;
    // All that a connection made of this one shares, but no names of servers.
    void copyTlsSettings(const _clsTls& other);
    // Of a class that keeps some open; a new client certificate is presented on new ones only.
    virtual void closeAllConnections() {}

private:
    bool setClientChain(Ref<const SharedCertChain> chain);

    struct Negotiated {
        XString version, cipherSuite;
    };
    Guarded<Negotiated> m_negotiated;  // of the last connection
};

}  // namespace quarvel
