#include "net/transport/api/ConnectionBase.h"

#include <algorithm>

#include "core/GlobalSettings.h"
#include "core/MethodFrame.h"
#include "core/PtrArray.h"
#include "net/transport/ClientCertChain.h"
#include "net/transport/SocketParams.h"
#include "net/transport/tls/TlsVersions.h"
#include "pki/api/Cert.h"

namespace quarvel {

_clsTcp::_clsTcp() { set(&ConnectionSettings::preferIpv6, globalSettings().preferIpv6.load()); }

void _clsTcp::put_HttpProxyHostname(const XString& host) {
    XString bare(host);
    bare.toLowerCase();
    bare.replaceAllOccurancesUtf8("http://", "", false);
    bare.replaceAllOccurancesUtf8("https://", "", false);
    bare.removeCharOccurances('/');
    set(&HttpProxy::hostname, bare);
}

void _clsTcp::put_ClientIpAddress(const XString& address) {
    XString bare(address);
    bare.trim2();
    bare.replaceFirstOccuranceUtf8("http://", "", false);
    bare.replaceFirstOccuranceUtf8("https://", "", false);
    bare.removeCharOccurances('/');
    set(&ConnectionSettings::clientIpAddress, bare);
}

void _clsTcp::put_ConnectTimeout(int seconds) {
    constexpr int longest = INT32_MAX / 1000;
    set(&ConnectionSettings::connectTimeoutMs, uint32_t(std::clamp(seconds, 0, longest)) * 1000);
}

void _clsTcp::put_SoRcvBuf(int size) {
    m_settings.change([&](auto& all) {
        all.receiveBufferSize = size;
        all.receiveBufferSet = size != 0;
    });
}

void _clsTcp::put_SoSndBuf(int size) {
    m_settings.change([&](auto& all) {
        all.sendBufferSize = size;
        all.sendBufferSet = size != 0;
    });
}

void _clsTcp::takeFindings(const SocketParams& io) {
    if (io.found.triedToConnect) m_connectFailReason = io.found.connectFailReason;
    if (io.found.proxyAuthMethod.isEmpty()) return;
    m_settings.change([&](auto& all) { all.httpProxy.authMethod = io.found.proxyAuthMethod; });
}

void _clsTls::put_SslAllowedCiphers(const XString& ciphers) {
    XString text(ciphers);
    text.toLowerCase();
    ExtPtrArraySb items;
    text.getUtf8Sb().splitAndTrim(items, ',', false, false);
    auto names = [&](const char* keyword) {
        return std::any_of(items.begin(), items.end(), [&](auto& item) { return item->equals(keyword); });
    };
    m_settings.change([&](auto& all) {
        all.tls.allowedCiphers = text;
        if (names("rsa512"))
            all.tls.minRsaBits = 512;
        else if (names("rsa1024"))
            all.tls.minRsaBits = 1024;
        else if (names("rsa2048"))
            all.tls.minRsaBits = 2048;
        if (names("securerenegotiate") || names("secure-renegotiation")) all.tls.secureRenegotiation = true;
    });
}

void _clsTls::get_SslProtocol(XString& out) const { out.setFromUtf8(tlsVersionRange(get(&Tls::protocol)).setting); }

void _clsTls::put_SslProtocol(const XString& protocol) { set(&Tls::protocol, tlsVersionCode(protocol)); }

void _clsTls::get_TlsCipherSuite(XString& out) const {
    m_negotiated.read([&](auto& last) { out = last.cipherSuite; });
}

void _clsTls::get_TlsVersion(XString& out) const {
    m_negotiated.read([&](auto& last) { out = last.version; });
}

void _clsTls::SetSslCertRequirement(const XString& name, const XString& value) {
    XString trimmedName(name), trimmedValue(value);
    trimmedName.trim2();
    trimmedValue.trim2();
    m_settings.change([&](auto& all) {
        all.tls.requiredName = trimmedName;
        all.tls.requiredValue = trimmedValue;
    });
}

// Without one, the former is not presented either.
bool _clsTls::setClientChain(Ref<const SharedCertChain> chain) {
    const bool success = bool(chain);
    m_settings.change([&](auto& all) { all.tls.clientChain = std::move(chain); });
    if (success) closeAllConnections();
    return success;
}

bool _clsTls::SetSslClientCert(ClsCert& certificate) {
    MethodFrame frame(*this, "SetSslClientCert");
    mergeSysCerts(certificate, frame.log());
    return frame.finish(
        setClientChain(buildSslClientCertChain(certificate.getCertPtr(), *getSystemCerts(), frame.log())));
}

bool _clsTls::SetSslClientCertPem(const XString& pem, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SetSslClientCertPem");
    return frame.finish(setClientChain(buildSslClientCertChainPem(pem, password, *getSystemCerts(), frame.log())));
}

bool _clsTls::SetSslClientCertPfx(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "SetSslClientCertPfx");
    return frame.finish(setClientChain(buildSslClientCertChainPfx(path, password, *getSystemCerts(), frame.log())));
}

ConnectionSettings _clsTls::settings() const {
    ConnectionSettings all = _clsTcp::settings();
    all.certs = getSystemCerts();
    return all;
}

void _clsTls::takeFindings(const SocketParams& io) {
    _clsTcp::takeFindings(io);
    if (io.found.tlsVersion.isEmpty() && !io.found.triedToConnect) return;
    m_negotiated.change([&](auto& last) { last = {io.found.tlsVersion, io.found.tlsCipherSuite}; });
}

void _clsTls::copyTlsSettings(const _clsTls& other) {
    Tls tls = other.settings().tls;
    m_settings.change([&](auto& all) {
        tls.sniHostname = all.tls.sniHostname;
        tls.requiredName = all.tls.requiredName;
        tls.requiredValue = all.tls.requiredValue;
        all.tls = tls;
    });
}

}  // namespace quarvel
