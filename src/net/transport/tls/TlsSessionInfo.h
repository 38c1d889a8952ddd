#pragma once

#include <vector>

#include "core/Ref.h"
#include "crypto/Secrets.h"
#include "pki/x509/X509.h"

namespace quarvel {

// What a client keeps of a connection, so that the next one to the same server needs no full handshake. Filled by
// TlsProtocol::saveSessionInfo, offered through SocketParams::session.
class TlsSessionInfo {
public:
    bool containsValidSessionInfo() const { return !sessionId.isEmpty() && !masterSecret.isEmpty(); }
    void clearSessionInfo() { *this = {}; }

    SecretBytes sessionId, masterSecret;
    std::vector<Ref<const QuarvelX509>> serverCerts;  // the server's own first
    // A session goes on as it was, or not at all.
    uint16_t version = 0, cipherSuite = 0;
    bool extendedMasterSecret = false;
};

}  // namespace quarvel
