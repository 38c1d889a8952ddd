#include "pki/api/Pem.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/FileLoading.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"
#include "pki/x509/CertificateFile.h"

namespace quarvel {

bool ClsPem::toString(XString& out) {
    LogNull log;
    return toPem(out, log);
}

// For other classes

bool ClsPem::loadPem(TextView text, TextView password, LogBase& log) {
    CertificateFile file;
    const bool ok = file.loadPem(text, password.isNone() ? TextView("") : password, log);
    CritSecExitor lock(*this);
    m_certs = {};
    m_keys.clear();
    setSystemCerts(makeRef<SystemCerts>());
    if (!ok) return false;
    for (auto& certificate : file.certificates) addCertificate(std::move(certificate), log);
    m_keys = std::move(file.keys);
    return true;
}

const UnshroudedKey2* ClsPem::keyAt(int index, LogBase& log) const {
    if (index >= 0 && index < int(m_keys.size())) return m_keys[size_t(index)].get();
    log.LogError("There is no private key at this index.");
    log.LogDataLong("index", index);
    return nullptr;
}

bool ClsPem::loadPrivateKey(int index, _qvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(*this);
    const auto key = keyAt(index, log);
    return key && out.copyFromPublicKey(key->key, log);
}

Ref<ClsPrivateKey> ClsPem::getClsPrivateKey(int index, LogBase& log) const {
    _qvPublicKey copy;
    auto key = ClsPrivateKey::createNewCls();
    return loadPrivateKey(index, copy, log) && key->setPrivateKey(copy, log) ? key : nullptr;
}

Ref<ClsCert> ClsPem::getCert(int index, LogBase& log) const {
    CritSecExitor lock(*this);
    if (index < 0 || index >= get_NumCerts()) {
        log.LogError("There is no certificate at this index.");
        log.LogDataLong("index", index);
        return nullptr;
    }
    auto cert = ClsCert::createNewCls();
    cert->setSystemCerts(getSystemCerts());
    cert->injectCert(m_certs.all()[size_t(index)], log);
    return cert;
}

Ref<ClsCertChain> ClsPem::getPrivateKeyChain(int index, LogBase& log) {
    LogContextExitor context(log, "getPrivateKeyChain");
    CritSecExitor lock(*this);
    const auto key = keyAt(index, log);
    if (!key) return nullptr;
    StringBuffer wanted, own;
    key->key.getKeyModulus(wanted);
    for (const auto& certificate : m_certs.all())
        if (certificate->getKeyModulus(own, log) && own.equals(wanted))
            return ClsCertChain::constructCertChain(certificate, getSystemCerts(), false, true, log);
    log.LogError("There is no certificate for this private key.");
    return nullptr;
}

bool ClsPem::addCertificate(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate) return false;
    CritSecExitor lock(*this);
    const auto there = m_certs.add(certificate);
    there->takeKeyFrom(*certificate, log);
    return getSystemCerts()->addCertificate(there, log);
}

bool ClsPem::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log) {
    auto added = std::make_unique<UnshroudedKey2>();
    CertificateIndex::List certificates;
    if (!key.copyPrivateKeyTo(added->key, log)) return false;
    chain.copyToChain(certificates);
    CritSecExitor lock(*this);
    for (auto& certificate : certificates) addCertificate(std::move(certificate), log);
    m_keys.push_back(std::move(added));
    return true;
}

bool ClsPem::toPem(XString& out, LogBase& log) const {
    CritSecExitor lock(*this);
    out.secureClear();
    out.setSecure(!m_keys.empty());
    StringBuffer& text = out.getUtf8SbRw();
    for (const auto& key : m_keys) {
        key->attributes().exportPemBagAttributes(text, log);
        key->key.appendKeyAttributeLines(text);
        if (!key->key.toPrivateKeyPem(false, text, log)) return (out.secureClear(), false);
    }
    for (const auto& certificate : m_certs.all()) appendDescribedPem(*certificate, text, log);
    return true;
}

// What JavaScript sees

int ClsPem::get_NumCerts() const {
    CritSecExitor lock(*this);
    return int(m_certs.all().size());
}

int ClsPem::get_NumPrivateKeys() const {
    CritSecExitor lock(*this);
    return int(m_keys.size());
}

bool ClsPem::LoadPem(const XString& text, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPem");
    return frame.finish(loadPem(text, password, frame.log()));
}

bool ClsPem::LoadPemFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPemFile");
    return frame.finish(loadFromFile(path, frame.log(), [&](const DataBuffer& bytes, LogBase& log) {
        return loadPem(bytes.text(), password, log);
    }));
}

Ref<ClsCert> ClsPem::GetCert(int index) {
    MethodFrame frame(*this, "GetCert", MethodFrame::brief);
    return getCert(index, frame.log());
}

Ref<ClsPrivateKey> ClsPem::GetPrivateKey(int index) {
    MethodFrame frame(*this, "GetPrivateKey", MethodFrame::brief);
    return getClsPrivateKey(index, frame.log());
}

Ref<ClsJavaKeyStore> ClsPem::ToJks(const XString& alias, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "ToJks");
    auto keyStore = ClsJavaKeyStore::createNewCls();
    keyStore->put_RequireCompleteChain(false);
    const bool ok = frame.finish(keyStore->addClsPem(*this, alias, password, frame.log()));
    return ok ? keyStore : nullptr;
}

bool ClsPem::ToPem(XString& out) {
    MethodFrame frame(*this, "ToPem");
    return frame.finish(toPem(out, frame.log()));
}

Ref<ClsPfx> ClsPem::ToPfx() {
    MethodFrame frame(*this, "ToPfx");
    auto pfx = ClsPfx::createNewCls();
    return frame.finish(pfx->loadClsPem(*this, frame.log())) ? pfx : nullptr;
}

}  // namespace quarvel
