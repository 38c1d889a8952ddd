#pragma once

#include <vector>

#include "io/SysTime.h"
#include "pki/x509/SystemCerts.h"

namespace quarvel {

class ClsCert;
class ClsCertChain;
class Pkcs7;

// Who signed what was checked last, and when: a plain value. After a check that failed it has those whom the message
// names, and nobody when there was no message to read.
class _clsLastSignerCerts {
public:
    void clearLastSigningCertInfo() { *this = {}; }
    void setLastSigningCertInfo(const Pkcs7& cms, LogBase& log);
    // The same for a signature that is no message. The store has the signer's issuers.
    void setLastSigningCert(Ref<Certificate> signer, Ref<SystemCerts> store);

    int get_NumSignerCerts() const { return int(m_signers.size()); }
    int get_NumTstCerts() const { return int(m_timestampCerts.size()); }
    Ref<Certificate> getSignerCertificate(int index) const;  // none outside
    Ref<Certificate> getTstCert(int index) const;            // of the time stamp's signers
    // These have their issuers; none before a check.
    Ref<SystemCerts> store() const { return m_store; }
    Ref<SystemCerts> timestampStore() const { return m_timestampStore; }
    // The time that the signer claims, in UTC.
    bool getSignatureSigningTime(int index, QuarvelSysTime& out, LogBase& log) const;
    bool hasSignatureSigningTime(int index, LogBase& log) const;

    // Objects for JavaScript, which know the issuers that the message brought; in pki/api
    Ref<ClsCert> getSignerCert(int index, LogBase& log) const;
    bool getSignerCert2(int index, ClsCert& out, LogBase& log) const;
    Ref<ClsCertChain> getSignerCertChain(int index, LogBase& log) const;

private:
    struct Signer {
        Ref<Certificate> certificate;
        StringBuffer signingTime;  // begins with YYMMDDhhmmss; empty when there is none
    };
    std::vector<Signer> m_signers;
    CertificateIndex::List m_timestampCerts;
    Ref<SystemCerts> m_store, m_timestampStore;
};

}  // namespace quarvel
