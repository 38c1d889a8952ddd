#pragma once

#include "core/PtrArray.h"
#include "pki/x509/CertificateIndex.h"

namespace quarvel {

class CertMgr;
class ClsXmlCertVault;

// A store of certificates with their keys. Searches go on among the trusted roots and the system's root certificates,
// and what is found there joins the store. Certificates with one subject, renewed or cross-signed, live side by side.
class SystemCerts final : public RefCountedObject {
public:
    using List = CertificateIndex::List;

    SystemCerts() = default;
    // For a signed message: searches here find what it brought, and what the wider store has. Anybody can put
    // certificates into a message, so these join no other store, not even one that takes over what is here.
    SystemCerts(Ref<SystemCerts> wider, CertificateIndex brought);
    const CertificateIndex& brought() const { return m_brought; }

    // A certificate that is there already stays, and takes the private key that it lacked.
    bool addCertificate(Ref<Certificate> certificate, LogBase& log);
    bool addCertDer(std::span<const uint8_t> der, LogBase& log);
    bool addCertVault(CertMgr& vault, LogBase& log);
    bool addPfxSource(const DataBuffer& pfx, TextView password, Ref<Certificate>* primary, LogBase& log);
    bool mergeSysCerts(SystemCerts& other, LogBase& log);
    List certificates() const;
    size_t getHeapSize() const { return m_heapSize.load(std::memory_order_relaxed); }

    // Serial numbers are hexadecimal, of either case, with or without a leading "00". The issuer's whole name may be
    // empty.
    Ref<Certificate> findX509(TextView serial, TextView issuerCN, TextView issuerDN, LogBase& log);
    Ref<Certificate> findBySubjectKeyId(TextView base64, LogBase& log);
    Ref<Certificate> findBySubjectDN(TextView name, LogBase& log);  // in either order of its parts
    enum class MailRole { signer, recipient };                      // a signer needs a private key
    Ref<Certificate> findByEmailAddr(TextView address, MailRole role, LogBase& log);

    // Everyone who may have issued it: the right name, no other key identifier, an authority. Valid ones go first, and
    // among them roots. Whether one has, its signature tells.
    List issuerCandidates(const QuarvelX509& x509, LogBase& log);
    // Whose key verifies the signature; none for a self-issued certificate.
    Ref<Certificate> sysCertsFindIssuer(const Certificate& certificate, LogBase& log);
    // The certificate first, its issuer next, and so on, up to a root if there is a way. Never a circle.
    bool buildCertChain(Ref<Certificate> certificate, bool includeRoot, ExtPtrArrayRc<Certificate>& chain,
                        bool& reachesRoot, LogBase& log);

    // False for a key that was found but stays where it is; then the flag says so, and the keeper is its certificate
    // when it is with a provider, who decrypts.
    struct FoundKey {
        DataBuffer privateKeyDer, certificateDer;
        bool notExportable = false;
        Ref<Certificate> keeper;
    };
    bool findPrivateKey(TextView serial, TextView issuerCN, TextView issuerDN, FoundKey& out, LogBase& log);
    bool findPrivateKeyBySubjectKeyId(TextView base64, FoundKey& out, LogBase& log);

private:
    List findAll(CertificateIndex::Key key, const std::string& value, LogBase& log);
    List findOwn(CertificateIndex::Key key, const std::string& value) const;
    bool contains(const QuarvelX509& x509) const;
    Ref<Certificate> add(Ref<Certificate> certificate);
    Ref<Certificate> keep(Ref<Certificate> found);  // in the store, if it's new here

    const Ref<SystemCerts> m_wider{};
    const CertificateIndex m_brought{};

    CertificateIndex m_certs;
    std::atomic<size_t> m_heapSize{0};
};

// Whether each certificate was issued by the next one, and the last one, if it is a root, by itself. In a chain without
// a root the last one stays unchecked.
enum class ExpiredLinks { allowed, refused };
bool verifyCertChain(const CertificateIndex::List& chain, ExpiredLinks expired, LogBase& log);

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

protected:
    // This object's share of what the store takes.
    size_t getStoreHeapSize() const;

private:
    QuarvelCritSec m_lock;
    Ref<SystemCerts> m_certs;
};

}  // namespace quarvel
