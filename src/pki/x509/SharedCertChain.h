#pragma once

#include <vector>

#include "pki/x509/Certificate.h"

namespace quarvel {

class ClsCertChain;

// The certificates that TLS presents, one's own first, with its key. Never changed, so threads share it.
class SharedCertChain final : public RefCountedObject {
public:
    static Ref<const SharedCertChain> createFromClsCertChain(ClsCertChain& chain, LogBase& log);  // in pki/api
    int getNumCerts() const { return int(m_certs.size()); }
    Ref<Certificate> getCertificate(int index) const;
    bool getCertDer(int index, DataBuffer& out, LogBase& log) const;
    bool getPrivateKeyDer(int index, DataBuffer& out, int& keyType, LogBase& log) const;

private:
    std::vector<Ref<Certificate>> m_certs;
};

}  // namespace quarvel
