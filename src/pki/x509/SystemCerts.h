#pragma once

#include "core/PtrArray.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

class CertMgr;
class ClsXmlCertVault;

class SystemCerts final : public RefCountedObject {
public:
    bool addCertificate(Ref<Certificate> certificate, LogBase& log);
    bool addCertVault(CertMgr& vault, LogBase& log);
    bool addPfxSource(const DataBuffer& pfx, TextView password, Ref<Certificate>* primary, LogBase& log);
    bool mergeSysCerts(SystemCerts& other, LogBase& log);
    Ref<Certificate> findBySubjectDN(TextView name, LogBase& log);
    bool buildCertChain(Ref<Certificate> certificate, bool includeRoot, ExtPtrArrayRc<Certificate>& chain,
                        bool& reachesRoot, LogBase& log);

private:
    ExtPtrArrayRc<Certificate> m_certs;
};

class SystemCertsHolder {
public:
    SystemCertsHolder() : m_certs(makeRef<SystemCerts>()) {}
    Ref<SystemCerts> getSystemCerts() const { return m_certs; }
    void setSystemCerts(Ref<SystemCerts> store);
    bool mergeSysCerts(SystemCertsHolder& other, LogBase& log);
    bool useCertVault(ClsXmlCertVault& vault, LogBase& log);

private:
    Ref<SystemCerts> m_certs;
};

}  // namespace quarvel
