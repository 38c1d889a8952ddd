#include "pki/api/CertStore.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "pki/api/Cert.h"
#include "pki/x509/CertificateChoice.h"
#include "tokens/cards/CardSession.h"
#include "tokens/providers/ProviderKey.h"

namespace quarvel {

Ref<ClsCertStore> ClsCertStore::createFromStore(std::unique_ptr<CertificateStore> store) {
    if (!store) return nullptr;
    auto object = createNewCls();
    object->setStore(std::move(store));
    return object;
}

Ref<ClsCertStore> ClsCertStore::openCurrentUserStore(bool readOnly, LogBase& log) {
    auto object = createFromStore(CertificateStore::openCurrentUserStore(readOnly, log));
    if (!object) return nullptr;
    object->m_isOfUser = true;
    linkKeptKeys(object->m_store->certificates(), log);
    return object;
}

void ClsCertStore::setStore(std::unique_ptr<CertificateStore> store) {
    m_store = std::move(store);
    m_isOfUser = false;
    m_numCerts = m_store ? int(m_store->certificates().size()) : 0;
}

bool ClsCertStore::hasStore(LogBase& log) const { return m_store || fail(log, "No certificate store opened."); }

bool ClsCertStore::OpenSmartcard(const XString& modulePath) {
    MethodFrame frame(*this, "OpenSmartcard");
    CertificateIndex::List certificates;
    const auto session = openCardSession(modulePath, frame.log());
    if (!session || !session->findAllCerts(certificates, frame.log())) return frame.finish(false);
    setStore(CertificateStore::holding(std::move(certificates)));
    return frame.finish(true);
}

bool ClsCertStore::GetCert(int index, ClsCert& cert) {
    MethodFrame frame(*this, "GetCert");
    if (!hasStore(frame.log())) return frame.finish(false);
    if (index < 0 || index >= m_numCerts)
        return frame.finish(fail(frame.log(), "There is no certificate at this index."));
    return frame.finish(cert.injectCert(m_store->certificates()[size_t(index)]->copy(frame.log()), frame.log()));
}

bool ClsCertStore::FindCert(const XString& certPart, const XString& partValue, ClsCert& cert) {
    MethodFrame frame(*this, "FindCert");
    if (!hasStore(frame.log())) return frame.finish(false);
    const auto found = findCert(m_store->certificates(), certPart, partValue, frame.log());
    return frame.finish(cert.injectCert(found ? found->copy(frame.log()) : nullptr, frame.log()));
}

template <class Change>
bool ClsCertStore::changeBy(ClsCert& cert, LogBase& log, Change change) {
    if (!hasStore(log)) return false;
    const auto certificate = cert.getCertPtr();
    if (!certificate) return fail(log, "No certificate has been loaded.");
    const auto before = m_isOfUser ? m_store->certificates() : CertificateIndex::List();
    const bool success = change(*certificate);
    if (m_isOfUser) {
        auto added = m_store->certificates();
        const size_t same = size_t(std::ranges::mismatch(added, before).in1 - added.begin());
        added.erase(added.begin(), added.begin() + ptrdiff_t(same));
        linkKeptKeys(added, log);
    }
    m_numCerts = int(m_store->certificates().size());
    return success;
}

bool ClsCertStore::AddCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddCert");
    return frame.finish(changeBy(
        cert, frame.log(), [&](const Certificate& certificate) { return m_store->add(certificate, frame.log()); }));
}

bool ClsCertStore::RemoveCert(ClsCert& cert) {
    MethodFrame frame(*this, "RemoveCert");
    return frame.finish(changeBy(
        cert, frame.log(), [&](const Certificate& certificate) { return m_store->remove(certificate, frame.log()); }));
}

}  // namespace quarvel
