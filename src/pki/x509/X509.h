#pragma once

#include "core/Ref.h"
#include "crypto/asn1/Asn1.h"
#include "io/SysTime.h"
#include "pki/x509/DistinguishedName.h"

namespace quarvel {

class _qvPublicKey;

class QuarvelX509 final : public RefCountedObject {
public:
    static Ref<const QuarvelX509> createFromDer(std::span<const uint8_t> der, LogBase& log);
    void getCertDer(DataBuffer& out) const;
    const DistinguishedName& subject() const { return m_subject; }
    const DistinguishedName& issuer() const { return m_issuer; }
    bool isIssuedBy(const QuarvelX509& candidate, LogBase& log) const;
    bool verifyCertSignature(const QuarvelX509& issuer, LogBase& log) const;
    bool isCa() const;
    bool matchesHost(TextView host, LogBase& log) const;

private:
    DataBuffer m_der;
    DistinguishedName m_subject, m_issuer;
    QuarvelSysTime m_from, m_to;
};

}  // namespace quarvel
