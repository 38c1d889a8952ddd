#include "pki/x509/SystemCerts.h"

#include <algorithm>

#include "core/LogBase.h"
#include "pki/x509/CertMgr.h"
#include "pki/x509/TrustedRootList.h"

namespace quarvel {

namespace {

using List = SystemCerts::List;
using Key = CertificateIndex::Key;

bool isValidNow(const Certificate& certificate) {
    LogNull log;
    return !certificate.x509()->isExpired(log);
}

Ref<Certificate> firstValid(const List& found) {
    const auto valid = std::ranges::find_if(found, [](auto& each) { return isValidNow(*each); });
    return valid != found.end() ? *valid : found.empty() ? nullptr : found.front();
}

}  // namespace

SystemCerts::SystemCerts(Ref<SystemCerts> wider, CertificateIndex brought)
    : m_wider(std::move(wider)), m_brought(std::move(brought)), m_heapSize(m_brought.heapSize()) {}

bool SystemCerts::addCertificate(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate) return false;
    add(certificate)->takeKeyFrom(*certificate, log);
    return true;
}

bool SystemCerts::addCertDer(std::span<const uint8_t> der, LogBase& log) {
    return addCertificate(Certificate::createFromDer(der, log), log);
}

bool SystemCerts::addCertVault(CertMgr& vault, LogBase& log) {
    for (auto& certificate : vault.certificates()) addCertificate(certificate, log);
    return true;
}

// Of the other store only the list is taken under its lock, so the two locks are never held at once.
bool SystemCerts::mergeSysCerts(SystemCerts& other, LogBase& log) {
    if (this == &other) return true;
    for (auto& certificate : other.certificates()) addCertificate(certificate, log);
    return true;
}

List SystemCerts::certificates() const {
    List wider = m_wider ? m_wider->certificates() : List();
    CritSecExitor lock(*this);
    std::erase_if(wider, [&](auto& each) { return m_certs.contains(*each->x509()); });
    List all = m_certs.all();
    all.insert(all.end(), wider.begin(), wider.end());
    return all;
}

bool SystemCerts::contains(const QuarvelX509& x509) const {
    if (m_brought.contains(x509) || (m_wider && m_wider->contains(x509))) return true;
    CritSecExitor lock(*this);
    return m_certs.contains(x509);
}

// Searches

List SystemCerts::findOwn(Key key, const std::string& value) const {
    List wider = m_wider ? m_wider->findOwn(key, value) : List(), brought, found;
    m_brought.find(key, value, brought);
    if (m_wider) std::erase_if(brought, [&](auto& each) { return m_wider->contains(*each->x509()); });
    CritSecExitor lock(*this);
    m_certs.find(key, value, found);
    for (const List* list : {&wider, &brought})
        std::ranges::copy_if(*list, std::back_inserter(found),
                             [&](auto& each) { return !m_certs.contains(*each->x509()); });
    return found;
}

List SystemCerts::findAll(Key key, const std::string& value, LogBase& log) {
    List roots, found = findOwn(key, value);
    findTrustedRoots(key, value, roots);
    systemRoots(log).find(key, value, roots);
    for (const auto& root : roots)
        if (std::ranges::none_of(found, [&](auto& each) { return each->x509() == root->x509(); }))
            found.push_back(Certificate::createFromX509(root->x509()));
    return found;
}

Ref<Certificate> SystemCerts::add(Ref<Certificate> certificate) {
    CritSecExitor lock(*this);
    certificate = m_certs.add(std::move(certificate));
    m_heapSize.store(m_certs.heapSize() + m_brought.heapSize(), std::memory_order_relaxed);
    return certificate;
}

Ref<Certificate> SystemCerts::keep(Ref<Certificate> found) {
    return !found || contains(*found->x509()) ? found : add(std::move(found));
}

namespace {

// By the issuer's whole name where it is known, else by its common name.
template <class Find>
List findIssued(TextView serial, TextView issuerCN, TextView issuerDN, Find find) {
    LogNull log;
    StringBuffer issuer;
    if (!issuerDN.empty()) dnNormalize(issuerDN, issuer, log);
    if (!issuer.isEmpty())
        return find(Key::issuerAndSerial, CertificateIndex::issuerAndSerialKey(std::string(issuer.view()), serial));
    List found = find(Key::serial, CertificateIndex::serialKey(serial));
    std::erase_if(found, [&](auto& each) {
        StringBuffer name;
        each->x509()->issuer().getPart("CN", name);
        return !issuerCN.empty() && !name.equalsNoCase(issuerCN);
    });
    return found;
}

}  // namespace

Ref<Certificate> SystemCerts::findX509(TextView serial, TextView issuerCN, TextView issuerDN, LogBase& log) {
    return keep(firstValid(findIssued(serial, issuerCN, issuerDN,
                                      [&](Key key, const std::string& value) { return findAll(key, value, log); })));
}

Ref<Certificate> SystemCerts::findBySubjectKeyId(TextView base64, LogBase& log) {
    return keep(firstValid(findAll(Key::keyId, std::string(base64.view()), log)));
}

Ref<Certificate> SystemCerts::findBySubjectDN(TextView name, LogBase& log) {
    StringBuffer key;
    if (!dnNormalize(name, key, log)) return nullptr;
    return keep(firstValid(findAll(Key::subject, std::string(key.view()), log)));
}

Ref<Certificate> SystemCerts::findByEmailAddr(TextView address, MailRole role, LogBase& log) {
    LogContextExitor context(log, "findByEmailAddr");
    LogNull quiet;
    List found = findOwn(Key::email, CertificateIndex::emailKey(address));
    if (role == MailRole::signer) std::erase_if(found, [&](auto& each) { return !each->hasPrivateKey(quiet); });
    return firstValid(found);
}

// Keys

namespace {

bool takeFirstKey(const List& found, SystemCerts::FoundKey& out, LogBase& log) {
    out.privateKeyDer.secureClear();
    out.certificateDer.clear();
    out.notExportable = false;
    out.keeper = nullptr;
    for (const auto& each : found) {
        bool staysWhereItIs = false;
        if (each->getPrivateKeyDer(out.privateKeyDer, &staysWhereItIs, log)) {
            out.notExportable = false;
            out.keeper = nullptr;
            return each->getDer(out.certificateDer);
        }
        out.notExportable |= staysWhereItIs;
        if (staysWhereItIs && !out.keeper && each->providerKey()) out.keeper = each;
    }
    return false;
}

}  // namespace

bool SystemCerts::findPrivateKey(TextView serial, TextView issuerCN, TextView issuerDN, FoundKey& out, LogBase& log) {
    const List found =
        findIssued(serial, issuerCN, issuerDN, [&](Key key, const std::string& value) { return findOwn(key, value); });
    return takeFirstKey(found, out, log);
}

bool SystemCerts::findPrivateKeyBySubjectKeyId(TextView base64, FoundKey& out, LogBase& log) {
    return takeFirstKey(findOwn(Key::keyId, std::string(base64.view())), out, log);
}

// The holder

void SystemCertsHolder::setSystemCerts(Ref<SystemCerts> store) {
    if (!store) return;
    CritSecExitor lock(m_lock);
    std::swap(m_certs, store);
}

size_t SystemCertsHolder::getStoreHeapSize() const {
    CritSecExitor lock(m_lock);
    return m_certs->getHeapSize() / size_t(std::max(m_certs->getRefCount(), 1));
}

bool SystemCertsHolder::mergeSysCerts(SystemCertsHolder& other, LogBase& log) {
    return getSystemCerts()->mergeSysCerts(*other.getSystemCerts(), log);
}

}  // namespace quarvel
