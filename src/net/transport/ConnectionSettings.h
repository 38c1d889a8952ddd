#pragma once

#include "core/XString.h"
#include "pki/x509/SharedCertChain.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class SocketParams;

// What every class that connects lets the application choose. An engine is given a copy, made when the call starts,
// and changes nothing in it: what a call finds comes back in SocketParams.
struct ConnectionSettings {
    struct Socks {
        XString hostname, username;
        XBurnAfterUsing password;
        int port = 1080;
        int version = 0;  // 4, 5, or 0 for none
    } socks;

    struct HttpProxy {
        XString hostname, username, domain;
        XBurnAfterUsing password;
        XString authMethod;  // "ntlm", "digest", "negotiate"; anything else is Basic
        int port = 80;
        bool directTls = false;
        bool useSystemProxy = false;
        bool forPlainHttp = false;  // takes plain connections without CONNECT: where HTTP is spoken

        bool hasHttpProxy() const { return !hostname.isEmpty() && port != 0; }
        // Whether the proxy's challenge has to be answered, on the same connection.
        bool isHttpProxyChallengeAuth() const;
        // "host:port", or a host alone, whose port is 80.
        void setHttpProxyFromText(TextView text);
        // The proxy on the way to a host: this one, or, where it has no name and the system's is to be used, that one,
        // which then stands in the second argument. No proxy has no name.
        const HttpProxy& onWayTo(TextView host, bool tls, HttpProxy& ofSystem, LogBase& log) const;
    } httpProxy;

    // As read by the application. The socket has them only when the application has set them: else the system tunes
    // its buffers itself.
    int sendBufferSize = 262144;
    int receiveBufferSize = 4194304;
    bool sendBufferSet = false;
    bool receiveBufferSet = false;
    bool tcpNoDelay = false;
    bool preferIpv6 = false;
    bool soReuseAddr = true;  // of a listener
    XString clientIpAddress;  // the local end
    int clientPort = 0;
    uint32_t connectTimeoutMs = 30000;  // 0: hours
    int throttleUp = 0;                 // bytes per second; 0: no limit
    int throttleDown = 0;

    struct Tls {
        Ref<const SharedCertChain> clientChain;
        XString pinSet, alpnProtocol, sniHostname;
        XString allowedCiphers;               // in small letters
        XString requiredName, requiredValue;  // what the server's certificate must say
        int protocol = 0;                     // a code of TlsVersions.h; 0: the default
        uint32_t minRsaBits = 1024;
        bool secureRenegotiation = false;
        bool requireCertVerify = true;
        bool acceptUnverified = false;  // verifies all the same, and the connection tells what came of it
        bool offerTls13 = true;         // off where later connections have to resume this one's session

        bool checkMinRsaKeySize(uint32_t keyBits, LogBase& log) const;
    } tls;
    Ref<SystemCerts> certs;
};

}  // namespace quarvel
