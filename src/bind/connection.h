#pragma once

#include "bind/base.h"
#include "net/transport/api/ConnectionBase.h"
#include "pki/api/Cert.h"

// The members that classes which connect share. A class's table names the groups that it has, and its own members:
//
//     static constexpr Member own[] = {connectTimeout, preferIpv6, method<&ClsImap::Login>("Login", withAsync)};
//     static constexpr auto members = together(socksMembers, httpProxyMembers, bufferMembers, tlsMembers, own);

namespace quarvel {

inline constexpr Member socksMembers[] = {
    // A SOCKS proxy through which connections go; SocksVersion turns it on.
    property<&_clsTcp::get_SocksHostname, &_clsTcp::put_SocksHostname>("SocksHostname"),
    // For SOCKS5. SOCKS4 knows none.
    property<&_clsTcp::get_SocksPassword, &_clsTcp::put_SocksPassword>("SocksPassword"),
    // 1080 at first.
    property<&_clsTcp::get_SocksPort, &_clsTcp::put_SocksPort>("SocksPort"),
    property<&_clsTcp::get_SocksUsername, &_clsTcp::put_SocksUsername>("SocksUsername"),
    // 4 or 5. 0: no SOCKS proxy, as at first.
    property<&_clsTcp::get_SocksVersion, &_clsTcp::put_SocksVersion>("SocksVersion"),
};

inline constexpr Member httpProxyMembers[] = {
    // "Basic" or "NTLM". Empty: the proxy wants no login.
    property<&_clsTcp::get_HttpProxyAuthMethod, &_clsTcp::put_HttpProxyAuthMethod>("HttpProxyAuthMethod"),
    // The user's domain, for NTLM.
    property<&_clsTcp::get_HttpProxyDomain, &_clsTcp::put_HttpProxyDomain>("HttpProxyDomain"),
    // An HTTP proxy through which connections go. Empty: none.
    property<&_clsTcp::get_HttpProxyHostname, &_clsTcp::put_HttpProxyHostname>("HttpProxyHostname"),
    property<&_clsTcp::get_HttpProxyPassword, &_clsTcp::put_HttpProxyPassword>("HttpProxyPassword"),
    // 80 at first.
    property<&_clsTcp::get_HttpProxyPort, &_clsTcp::put_HttpProxyPort>("HttpProxyPort"),
    property<&_clsTcp::get_HttpProxyUsername, &_clsTcp::put_HttpProxyUsername>("HttpProxyUsername"),
};

inline constexpr Member bufferMembers[] = {
    // The system's buffer for what comes in, in bytes. 0: as the system has it.
    property<&_clsTcp::get_SoRcvBuf, &_clsTcp::put_SoRcvBuf>("SoRcvBuf"),
    // The system's buffer for what goes out, in bytes. 0: as the system has it.
    property<&_clsTcp::get_SoSndBuf, &_clsTcp::put_SoSndBuf>("SoSndBuf"),
};

// How TLS is to be spoken
inline constexpr Member tlsMembers[] = {
    // Names of cipher suites, separated by commas, that may be used; docs/options.md has words for many of them. Empty:
    // all that are sound.
    property<&_clsTls::get_SslAllowedCiphers, &_clsTls::put_SslAllowedCiphers>("SslAllowedCiphers"),
    // "TLS 1.2", "TLS 1.3" and so on: that version alone; "TLS 1.2 or higher"; or "DEFAULT".
    property<&_clsTls::get_SslProtocol, &_clsTls::put_SslProtocol>("SslProtocol"),
    // The keys that servers may have, for who wants more than a certificate: "sha256, base64, " and digests of
    // their public keys, separated by commas.
    property<&_clsTls::get_TlsPinSet, &_clsTls::put_TlsPinSet>("TlsPinSet"),
};

// False takes servers with any certificate, also false ones: for tries only. For a server of your own, tell
// TrustedRoots of its certificate instead.
inline constexpr Member requireSslCertVerify =
    property<&_clsTls::get_RequireSslCertVerify, &_clsTls::put_RequireSslCertVerify>("RequireSslCertVerify");

// How the peers know each other, and what they agreed on
inline constexpr Member tlsPeerMembers[] = {
    requireSslCertVerify,
    // Of the last connection, such as "TLS_AES_256_GCM_SHA384".
    property<&_clsTls::get_TlsCipherSuite>("TlsCipherSuite"),
    // Of the last connection: "TLS 1.3".
    property<&_clsTls::get_TlsVersion>("TlsVersion"),
    // A certificate with its key, to show to servers that ask for one; TLS 1.2 is the highest version then. Authorities
    // that come with it are not trusted.
    method<&_clsTls::SetSslClientCert>("SetSslClientCert"),
    // As SetSslClientCert, from PEM text or the path of a file: for what strangers send take Cert.LoadPem.
    method<&_clsTls::SetSslClientCertPem>("SetSslClientCertPem"),
    // As SetSslClientCert, from a PFX file.
    method<&_clsTls::SetSslClientCertPfx>("SetSslClientCertPfx"),
};

// Single ones, for the tables of the classes that have them

// Protocols to offer in the TLS handshake, separated by commas: "h2,http/1.1".
inline constexpr Member alpnProtocol = property<&_clsTls::get_AlpnProtocol, &_clsTls::put_AlpnProtocol>("AlpnProtocol");
// Bytes a second at most, also for what is under way. 0: no limit.
inline constexpr Member bandwidthThrottleDown =
    property<&_clsTcp::get_BandwidthThrottleDown, &_clsTcp::put_BandwidthThrottleDown>("BandwidthThrottleDown");
// Bytes a second at most, also for what is under way. 0: no limit.
inline constexpr Member bandwidthThrottleUp =
    property<&_clsTcp::get_BandwidthThrottleUp, &_clsTcp::put_BandwidthThrottleUp>("BandwidthThrottleUp");
// The address of this machine from which to connect, when it has several. Empty: the system's choice.
inline constexpr Member clientIpAddress =
    property<&_clsTcp::get_ClientIpAddress, &_clsTcp::put_ClientIpAddress>("ClientIpAddress");
// The port of this machine from which to connect. 0: the system's choice.
inline constexpr Member clientPort = property<&_clsTcp::get_ClientPort, &_clsTcp::put_ClientPort>("ClientPort");
// Why the last connect failed. 0: it did not. 2: the name has no address. 6: no answer in time. 7: refused. From 100 on
// TLS failed: 106 says that the certificate is not to be trusted. LastErrorText has the words.
inline constexpr Member connectFailReason = property<&_clsTcp::get_ConnectFailReason>("ConnectFailReason");
// Seconds.
inline constexpr Member connectTimeout =
    property<&_clsTcp::get_ConnectTimeout, &_clsTcp::put_ConnectTimeout>("ConnectTimeout");
// 30,000 at first.
inline constexpr Member connectTimeoutMs =
    property<&_clsTcp::get_ConnectTimeoutMs, &_clsTcp::put_ConnectTimeoutMs>("ConnectTimeoutMs");
// Where connections without TLS end that go to the HTTP proxy. True, as at first: at the proxy itself, which wants
// requests with the whole URL. False: at the host, as with TLS.
inline constexpr Member httpProxyForHttp =
    property<&_clsTcp::get_HttpProxyForHttp, &_clsTcp::put_HttpProxyForHttp>("HttpProxyForHttp");
// Takes the IPv6 address of a host that has both kinds.
inline constexpr Member preferIpv6 = property<&_clsTcp::get_PreferIpv6, &_clsTcp::put_PreferIpv6>("PreferIpv6");
// Servers must have this in their certificate. The name is "SAN", "SubjectDN", "SubjectCN", "IssuerDN" or "IssuerCN".
inline constexpr Member setSslCertRequirement = method<&_clsTls::SetSslCertRequirement>("SetSslCertRequirement");
// The name to ask a TLS server for, when it is another one than that to connect to.
inline constexpr Member sniHostname = property<&_clsTls::get_SniHostname, &_clsTls::put_SniHostname>("SniHostname");
// Sends small pieces at once, instead of waiting for more.
inline constexpr Member tcpNoDelay = property<&_clsTcp::get_TcpNoDelay, &_clsTcp::put_TcpNoDelay>("TcpNoDelay");
// Where no proxy is set, goes through that of the environment: http_proxy and https_proxy, unless no_proxy names the
// host.
inline constexpr Member useIEProxy = property<&_clsTcp::get_UseIEProxy, &_clsTcp::put_UseIEProxy>("UseIEProxy");

}  // namespace quarvel
