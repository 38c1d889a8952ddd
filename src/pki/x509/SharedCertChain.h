#pragma once

#include <atomic>
#include <vector>

#include "pki/x509/Certificate.h"

namespace quarvel {

class ClsCertChain;

// The certificates that TLS presents, one's own first, with its key. Never changed, so threads share it.
class SharedCertChain final : public RefCountedObject {
public:
    explicit SharedCertChain(std::vector<Ref<Certificate>> certificates) : m_certs(std::move(certificates)) {}
    static Ref<const SharedCertChain> createFromClsCertChain(ClsCertChain& chain, LogBase& log);  // in pki/api

    // No other chain has or had it.
    const uint64_t number = ++s_last;

    int getNumCerts() const { return int(m_certs.size()); }
    Ref<Certificate> getCertificate(int index) const;  // none outside
    bool getCertDer(int index, DataBuffer& out, LogBase& log) const;
    // False when it has none, or none that can be exported. The type is one of the key container's.
    bool getPrivateKeyDer(int index, DataBuffer& out, int& keyType, LogBase& log) const;

    void logCertChain(LogBase& log) const;
    void logCertChainJson(TextView path, LogBase& log) const;

private:
    static inline std::atomic<uint64_t> s_last{0};
    const std::vector<Ref<Certificate>> m_certs;
};

}  // namespace quarvel
