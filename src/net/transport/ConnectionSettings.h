#pragma once

#include "core/XString.h"
#include "pki/x509/SharedCertChain.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

// What every class that connects lets the application choose. An engine is given a copy, made when the call starts.
struct ConnectionSettings {
    struct Socks {
        XString hostname, username, password;
        int port = 1080;
        int version = 0;  // 4, 5, or 0 for none
    } socks;
    struct HttpProxy {
        XString hostname, username, password, domain, authMethod;
        int port = 80;
        bool directTls = false;
        bool useSystemProxy = false;
        bool forPlainHttp = true;
    } httpProxy;

    int sendBufferSize = 262144;
    int receiveBufferSize = 4194304;
    bool sendBufferSet = false;  // set by the application; else the system tunes it
    bool receiveBufferSet = false;
    bool tcpNoDelay = false;
    bool preferIpv6 = false;
    XString clientIpAddress;
    int clientPort = 0;
    int connectTimeoutMs = 30000;
    int throttleUp = 0;
    int throttleDown = 0;

    struct Tls {
        Ref<const SharedCertChain> clientChain;
        XString pinSet, allowedCiphers, alpnProtocol, sniHostname;
        XString requiredName, requiredValue;
        int protocol = 0;
        uint32_t minRsaBits = 1024;
        bool secureRenegotiation = false;
        bool requireCertVerify = true;
    } tls;
    Ref<SystemCerts> certs;
};

}  // namespace quarvel
