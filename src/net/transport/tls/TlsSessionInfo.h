#pragma once

#include "core/DataBuffer.h"
#include "core/Ref.h"
#include "pki/x509/X509.h"

namespace quarvel {

class TlsSessionInfo {
public:
    DataBuffer sessionId, masterSecret;
    std::vector<Ref<const QuarvelX509>> serverCerts;
};

}  // namespace quarvel
