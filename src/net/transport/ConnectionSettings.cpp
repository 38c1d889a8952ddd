#include "net/transport/ConnectionSettings.h"

#include "io/SystemSettings.h"
#include "net/transport/SocketParams.h"

namespace quarvel {

bool ConnectionSettings::HttpProxy::isHttpProxyChallengeAuth() const {
    for (const char* method : {"ntlm", "digest", "negotiate"})
        if (authMethod.equalsIgnoreCaseUsAscii(method)) return true;
    return false;
}

void ConnectionSettings::HttpProxy::setHttpProxyFromText(TextView text) {
    const std::string_view all = text;
    const size_t colon = all.rfind(':');
    hostname.setFromUtf8(all.substr(0, colon));
    const int given = colon == all.npos ? 0 : StringBuffer(all.substr(colon + 1)).intValue();
    port = given > 0 ? given : 80;
}

void ConnectionSettings::HttpProxy::getHttpProxy(bool tls, StringBuffer& host, int& proxyPort, const SocketParams& io,
                                                 LogBase& log) const {
    host.setString(hostname);
    proxyPort = port;
    if (!host.isEmpty() || !useSystemProxy) return;
    LogContextExitor context(log, "GetIEProxySetting");
    StringBuffer found;
    bool enabled = false;
    const bool read = readIeProxy(tls ? "https" : "http", found, enabled, log);
    if (log.isVerbose()) {
        log.LogDataSb("IE_Proxy", found);
        log.LogDataBool("IE_ProxyEnabled", enabled);
    }
    if (!read || !enabled || found.isEmpty()) return;
    HttpProxy system;
    system.setHttpProxyFromText(found);
    host.setString(system.hostname);
    proxyPort = system.port;
    io.found.systemProxyHost = system.hostname;
    io.found.systemProxyPort = system.port;
}

bool ConnectionSettings::Tls::checkMinRsaKeySize(uint32_t keyBits, LogBase& log) const {
    if (keyBits >= minRsaBits) return true;
    log.LogError("RSA key size is too small.");
    log.LogDataLong("minAcceptableRsaSize", minRsaBits);
    log.LogDataLong("tooSmallKeySize", keyBits);
    return false;
}

}  // namespace quarvel
