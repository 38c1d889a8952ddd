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
    property<&_clsTcp::get_SocksHostname, &_clsTcp::put_SocksHostname>("SocksHostname"),
    property<&_clsTcp::get_SocksPassword, &_clsTcp::put_SocksPassword>("SocksPassword"),
    property<&_clsTcp::get_SocksPort, &_clsTcp::put_SocksPort>("SocksPort"),
    property<&_clsTcp::get_SocksUsername, &_clsTcp::put_SocksUsername>("SocksUsername"),
    property<&_clsTcp::get_SocksVersion, &_clsTcp::put_SocksVersion>("SocksVersion"),
};

inline constexpr Member httpProxyMembers[] = {
    property<&_clsTcp::get_HttpProxyAuthMethod, &_clsTcp::put_HttpProxyAuthMethod>("HttpProxyAuthMethod"),
    property<&_clsTcp::get_HttpProxyDomain, &_clsTcp::put_HttpProxyDomain>("HttpProxyDomain"),
    property<&_clsTcp::get_HttpProxyHostname, &_clsTcp::put_HttpProxyHostname>("HttpProxyHostname"),
    property<&_clsTcp::get_HttpProxyPassword, &_clsTcp::put_HttpProxyPassword>("HttpProxyPassword"),
    property<&_clsTcp::get_HttpProxyPort, &_clsTcp::put_HttpProxyPort>("HttpProxyPort"),
    property<&_clsTcp::get_HttpProxyUsername, &_clsTcp::put_HttpProxyUsername>("HttpProxyUsername"),
};

inline constexpr Member bufferMembers[] = {
    property<&_clsTcp::get_SoRcvBuf, &_clsTcp::put_SoRcvBuf>("SoRcvBuf"),
    property<&_clsTcp::get_SoSndBuf, &_clsTcp::put_SoSndBuf>("SoSndBuf"),
};

// How TLS is to be spoken
inline constexpr Member tlsMembers[] = {
    property<&_clsTls::get_SslAllowedCiphers, &_clsTls::put_SslAllowedCiphers>("SslAllowedCiphers"),
    property<&_clsTls::get_SslProtocol, &_clsTls::put_SslProtocol>("SslProtocol"),
    property<&_clsTls::get_TlsPinSet, &_clsTls::put_TlsPinSet>("TlsPinSet"),
};

// How the peers know each other, and what they agreed on
inline constexpr Member tlsPeerMembers[] = {
    property<&_clsTls::get_RequireSslCertVerify, &_clsTls::put_RequireSslCertVerify>("RequireSslCertVerify"),
    property<&_clsTls::get_TlsCipherSuite>("TlsCipherSuite"),
    property<&_clsTls::get_TlsVersion>("TlsVersion"),
    method<&_clsTls::SetSslClientCert>("SetSslClientCert"),
    method<&_clsTls::SetSslClientCertPem>("SetSslClientCertPem"),
    method<&_clsTls::SetSslClientCertPfx>("SetSslClientCertPfx"),
};

// Single ones, for the tables of the classes that have them
inline constexpr Member alpnProtocol = property<&_clsTls::get_AlpnProtocol, &_clsTls::put_AlpnProtocol>("AlpnProtocol");
inline constexpr Member bandwidthThrottleDown =
    property<&_clsTcp::get_BandwidthThrottleDown, &_clsTcp::put_BandwidthThrottleDown>("BandwidthThrottleDown");
inline constexpr Member bandwidthThrottleUp =
    property<&_clsTcp::get_BandwidthThrottleUp, &_clsTcp::put_BandwidthThrottleUp>("BandwidthThrottleUp");
inline constexpr Member clientIpAddress =
    property<&_clsTcp::get_ClientIpAddress, &_clsTcp::put_ClientIpAddress>("ClientIpAddress");
inline constexpr Member clientPort = property<&_clsTcp::get_ClientPort, &_clsTcp::put_ClientPort>("ClientPort");
inline constexpr Member connectFailReason = property<&_clsTcp::get_ConnectFailReason>("ConnectFailReason");
inline constexpr Member connectTimeout =
    property<&_clsTcp::get_ConnectTimeout, &_clsTcp::put_ConnectTimeout>("ConnectTimeout");
inline constexpr Member connectTimeoutMs =
    property<&_clsTcp::get_ConnectTimeoutMs, &_clsTcp::put_ConnectTimeoutMs>("ConnectTimeoutMs");
inline constexpr Member httpProxyForHttp =
    property<&_clsTcp::get_HttpProxyForHttp, &_clsTcp::put_HttpProxyForHttp>("HttpProxyForHttp");
inline constexpr Member preferIpv6 = property<&_clsTcp::get_PreferIpv6, &_clsTcp::put_PreferIpv6>("PreferIpv6");
inline constexpr Member requireSslCertVerify =
    property<&_clsTls::get_RequireSslCertVerify, &_clsTls::put_RequireSslCertVerify>("RequireSslCertVerify");
inline constexpr Member setSslCertRequirement = method<&_clsTls::SetSslCertRequirement>("SetSslCertRequirement");
inline constexpr Member sniHostname = property<&_clsTls::get_SniHostname, &_clsTls::put_SniHostname>("SniHostname");
inline constexpr Member tcpNoDelay = property<&_clsTcp::get_TcpNoDelay, &_clsTcp::put_TcpNoDelay>("TcpNoDelay");
inline constexpr Member useIEProxy = property<&_clsTcp::get_UseIEProxy, &_clsTcp::put_UseIEProxy>("UseIEProxy");

}  // namespace quarvel
