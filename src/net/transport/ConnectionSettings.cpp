#include "net/transport/ConnectionSettings.h"

#include "net/transport/SystemProxy.h"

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

const ConnectionSettings::HttpProxy& ConnectionSettings::HttpProxy::onWayTo(TextView host, bool tls,
                                                                            HttpProxy& ofSystem, LogBase& log) const {
    if (!hostname.isEmpty() || !useSystemProxy) return *this;
    ofSystem = *this;
    ofSystem.useSystemProxy = false;
    findSystemProxy(host, tls, ofSystem, log);
    return ofSystem;
}

bool ConnectionSettings::Tls::checkMinRsaKeySize(uint32_t keyBits, LogBase& log) const {
    if (keyBits >= minRsaBits) return true;
    log.LogError("RSA key size is too small.");
    log.LogDataLong("minAcceptableRsaSize", minRsaBits);
    log.LogDataLong("tooSmallKeySize", keyBits);
    return false;
}

}  // namespace quarvel
