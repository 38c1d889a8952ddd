#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "core/PtrArray.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

class CertMgr;
class ClsXmlCertVault;

// A store of certificates with their keys. Searches go on among the trusted roots and the system's root certificates,
// and what is found there joins the store. Certificates with one subject, renewed or cross-signed, live side by side.
class SystemCerts final : public RefCountedObject {
public:
    // A certificate that is there already stays, and takes the private key that it lacked.
    bool addCertificate(Ref<Certificate> certificate, LogBase& log);
    bool addCertDer(std::span<const uint8_t> der, LogBase& log);
    bool addCertVault(CertMgr& vault, LogBase& log);
    bool addPfxSource(const DataBuffer& pfx, TextView password, Ref<Certificate>* primary, LogBase& log);
    bool mergeSysCerts(SystemCerts& other, LogBase& log);
    std::vector<Ref<Certificate>> certificates() const;

    // Serial numbers are hexadecimal, of either case, with or without a leading "00". The issuer's whole name may be
    // empty.
    Ref<Certificate> findX509(TextView serial, TextView issuerCN, TextView issuerDN, LogBase& log);
    Ref<Certificate> findBySubjectKeyId(TextView base64, LogBase& log);
    Ref<Certificate> findBySubjectDN(TextView name, LogBase& log);  // in either order of its parts
    enum class MailRole { signer, recipient };                      // a signer needs a private key
    Ref<Certificate> findByEmailAddr(TextView address, MailRole role, LogBase& log);

    // Everyone who may have issued it: right name, no other key identifier, an authority. Valid ones go first. Whether
    // one has, its signature tells.
    std::vector<Ref<Certificate>> issuerCandidates(const QuarvelX509& x509, LogBase& log);
    // Whose key verifies the signature; none for a self-issued certificate.
    Ref<Certificate> sysCertsFindIssuer(const Certificate& certificate, LogBase& log);
    // The certificate first, its issuer next, and so on. It ends where no issuer is found, and never in a circle.
    bool buildCertChain(Ref<Certificate> certificate, bool includeRoot, ExtPtrArrayRc<Certificate>& chain,
                        bool& reachesRoot, LogBase& log);

    struct FoundKey {
        DataBuffer privateKeyDer, certificateDer;
        bool notExportable = false;  // the certificate was found, but its key stays where it is
    };
    bool findPrivateKey(TextView serial, TextView issuerCN, TextView issuerDN, FoundKey& out, LogBase& log);
    bool findPrivateKeyBySubjectKeyId(TextView base64, FoundKey& out, LogBase& log);

private:
    using Index = std::unordered_multimap<std::string, size_t>;

    std::vector<Ref<Certificate>> m_certs;
    Index m_byDigest, m_bySubject, m_byKeyId, m_byEmail, m_bySerial;
};

// The base of every class that has a store.
class SystemCertsHolder {
public:
    SystemCertsHolder() : m_certs(makeRef<SystemCerts>()) {}

    Ref<SystemCerts> getSystemCerts() const {
        CritSecExitor lock(m_lock);
        return m_certs;
    }
    void setSystemCerts(Ref<SystemCerts> store);  // shares it; none changes nothing
    bool mergeSysCerts(SystemCertsHolder& other, LogBase& log);
    bool useCertVault(ClsXmlCertVault& vault, LogBase& log);  // in pki/api
    bool addPfxSourceData(const DataBuffer& pfx, TextView password, LogBase& log);
    bool addPfxSourceFile(const XString& path, TextView password, LogBase& log);

private:
    QuarvelCritSec m_lock;
    Ref<SystemCerts> m_certs;
};

}  // namespace quarvel
