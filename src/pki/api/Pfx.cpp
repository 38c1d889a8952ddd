#include "pki/api/Pfx.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "io/FileReplacement.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/FileLoading.h"
#include "pki/api/JavaKeyStore.h"
#include "pki/api/Pem.h"
#include "pki/api/PrivateKey.h"
#include "pki/x509/CertificateFile.h"

namespace quarvel {

size_t ClsPfx::getHeapSize() const {
    CritSecExitor lock(*this);
    return getStoreHeapSize() + 5000 * size_t(m_content.numCerts() + m_content.numKeys());
}

// For other classes

void ClsPfx::shareCerts(LogBase& log) {
    for (const auto& certificate : m_content.certs()) getSystemCerts()->addCertificate(certificate, log);
}

bool ClsPfx::loadPfx(const DataBuffer& pfx, TextView password, LogBase& log) {
    CritSecExitor lock(*this);
    if (!m_content.pkcs12FromDb(pfx, password, log)) return false;
    m_algorithms.change([&](auto& names) { names = m_content.algorithms(); });
    shareCerts(log);
    return true;
}

bool ClsPfx::addWithChain(std::unique_ptr<UnshroudedKey2> key, const Pkcs12::Certs& chain, LogBase& log) {
    if (!m_content.addKeyWithChain(std::move(key), chain, log)) return false;
    for (const auto& certificate : chain) getSystemCerts()->addCertificate(certificate, log);
    return true;
}

bool ClsPfx::loadClsPem(ClsPem& pem, LogBase& log) {
    LogContextExitor context(log, "loadClsPem");
    CritSecExitor lock(*this);
    m_content.clearAll();
    const int numKeys = pem.get_NumPrivateKeys();
    if (numKeys == 0) return fail(log, "At least one private key must be present in the PEM to convert to PKCS12/PFX");
    for (int i = 0; i < numKeys; ++i) {
        auto key = std::make_unique<UnshroudedKey2>();
        const auto chain = pem.getPrivateKeyChain(i, log);
        Pkcs12::Certs certificates;
        if (!chain || !pem.loadPrivateKey(i, key->key, log)) return false;
        chain->copyToChain(certificates);
        if (!addWithChain(std::move(key), certificates, log)) return false;
    }
    // What belongs to no key comes along, too.
    for (int i = 0, count = pem.get_NumCerts(); i < count; ++i)
        if (const auto cert = pem.getCert(i, log)) addTrustedCert(cert->getCertPtr(), log);
    return true;
}

bool ClsPfx::pfxToDb(const XString& password, DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(*this);
    return m_content.pkcs12ToDb(password, out, m_algorithms.snapshot(), log);
}

bool ClsPfx::addCert(ClsCert& cert, bool includeChain, bool mustReachRoot, LogBase& log) {
    auto key = std::make_unique<UnshroudedKey2>();
    const auto exported = cert.exportPrivateKey(log);
    if (!exported || !exported->copyPrivateKeyTo(key->key, log)) return false;
    Pkcs12::Certs certificates{cert.getCertPtr()};
    if (includeChain) {
        const auto chain = cert.getCertChain(mustReachRoot, log);
        if (!chain) return false;
        chain->copyToChain(certificates);
    }
    CritSecExitor lock(*this);
    return addWithChain(std::move(key), certificates, log);
}

bool ClsPfx::addPfxPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log) {
    auto added = std::make_unique<UnshroudedKey2>();
    Pkcs12::Certs certificates;
    if (!key.copyPrivateKeyTo(added->key, log)) return false;
    chain.copyToChain(certificates);
    CritSecExitor lock(*this);
    return addWithChain(std::move(added), certificates, log);
}

bool ClsPfx::addTrustedCert(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate) return false;
    CritSecExitor lock(*this);
    m_content.addCertIfNew(certificate, log);
    return getSystemCerts()->addCertificate(std::move(certificate), log);
}

static Ref<ClsCert> certFrom(Ref<Certificate> certificate, const SystemCertsHolder& holder, LogBase& log) {
    if (!certificate) return nullptr;
    auto cert = ClsCert::createNewCls();
    cert->setSystemCerts(holder.getSystemCerts());
    cert->injectCert(std::move(certificate), log);
    return cert;
}

Ref<ClsCert> ClsPfx::getCert(int index, LogBase& log) {
    CritSecExitor lock(*this);
    log.LogDataLong("index", index);
    auto cert = certFrom(m_content.getCert(index), *this, log);
    if (!cert) log.LogError("No certificate at the given index.");
    return cert;
}

Ref<ClsPrivateKey> ClsPfx::pfxGetPrivateKey(int index, LogBase& log) const {
    CritSecExitor lock(*this);
    log.LogDataLong("index", index);
    const auto held = m_content.keyAt(index);
    auto key = ClsPrivateKey::createNewCls();
    if (!held) log.LogError("No private key at the given index.");
    return held && key->setPrivateKey(held->key, log) ? key : nullptr;
}

Pkcs12::Certs ClsPfx::certificates() const {
    CritSecExitor lock(*this);
    return m_content.certs();
}

// Properties

void ClsPfx::get_AlgorithmId(XString& out) const {
    m_algorithms.read([&](auto& names) { out.setFromUtf8(names.keyEncryption); });
}
void ClsPfx::put_AlgorithmId(const XString& name) {
    m_algorithms.change([&](auto& names) { names.keyEncryption.setString(name); });
}
void ClsPfx::get_Pbes2CryptAlg(XString& out) const {
    m_algorithms.read([&](auto& names) { out.setFromUtf8(names.pbes2Cipher); });
}
void ClsPfx::put_Pbes2CryptAlg(const XString& name) {
    m_algorithms.change([&](auto& names) { names.pbes2Cipher.setString(name); });
}
void ClsPfx::get_Pbes2HmacAlg(XString& out) const {
    m_algorithms.read([&](auto& names) { out.setFromUtf8(names.pbes2Prf); });
}
void ClsPfx::put_Pbes2HmacAlg(const XString& name) {
    m_algorithms.change([&](auto& names) { names.pbes2Prf.setString(name); });
}

int ClsPfx::get_NumCerts() const {
    CritSecExitor lock(*this);
    return m_content.numCerts();
}

int ClsPfx::get_NumPrivateKeys() const {
    CritSecExitor lock(*this);
    return m_content.numKeys();
}

// Adding and looking

bool ClsPfx::AddCert(ClsCert& cert, bool includeChain) {
    MethodFrame frame(*this, "AddCert");
    return frame.finish(addCert(cert, includeChain, false, frame.log()));
}

bool ClsPfx::AddPrivateKey(ClsPrivateKey& key, ClsCertChain& chain) {
    MethodFrame frame(*this, "AddPrivateKey");
    return frame.finish(addPfxPrivateKey(key, chain, frame.log()));
}

Ref<ClsCert> ClsPfx::FindCertByLocalKeyId(const XString& localKeyId, const XString& encoding) {
    MethodFrame frame(*this, "FindCertByLocalKeyId");
    DataBuffer id;
    if (!id.appendEncoded(localKeyId, encoding)) {
        frame.finish(fail(frame.log(), "Specified encoding (2nd arg) not valid for the value passed in the 1st arg"));
        return nullptr;
    }
    auto cert = certFrom(m_content.findCertByLocalKeyId(id.bytes()), *this, frame.log());
    frame.finish(bool(cert));
    return cert;
}

Ref<ClsCert> ClsPfx::GetCert(int index) {
    MethodFrame frame(*this, "GetCert");
    auto cert = getCert(index, frame.log());
    frame.finish(bool(cert));
    return cert;
}

Ref<ClsPrivateKey> ClsPfx::GetPrivateKey(int index) {
    MethodFrame frame(*this, "GetPrivateKey");
    auto key = pfxGetPrivateKey(index, frame.log());
    frame.finish(bool(key));
    return key;
}

bool ClsPfx::GetSafeBagAttr(bool forPrivateKey, int index, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetSafeBagAttr", MethodFrame::brief);
    return m_content.getSafeBagAttribute(forPrivateKey, index, name, out, frame.log());
}

bool ClsPfx::SetSafeBagAttr(bool forPrivateKey, int index, const XString& name, const XString& value,
                            const XString& encoding) {
    CritSecExitor lock(*this);
    LogNull told;  // LastJsonData goes on telling of the file
    told.takeJsonNotes(log());
    MethodFrame frame(*this, "SetSafeBagAttr", MethodFrame::brief);
    frame.log().takeJsonNotes(told);
    return m_content.setSafeBagAttribute(forPrivateKey, index, name, value, encoding, frame.log());
}

bool ClsPfx::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

// Loading

bool ClsPfx::LoadPem(const XString& text, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPem");
    const auto pem = ClsPem::createNewCls();
    return frame.finish(pem->loadPem(text, password, frame.log()) && loadClsPem(*pem, frame.log()));
}

bool ClsPfx::LoadPfxBytes(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPfxBytes");
    return frame.finish(loadPfx(pfx, password, frame.log()));
}

bool ClsPfx::LoadPfxEncoded(const XString& text, const XString& encoding, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPfxEncoded");
    SecretBytes pfx;
    if (!pfx.appendEncoded(text, encoding)) return frame.finish(fail(frame.log(), "Invalid encoded data."));
    return frame.finish(loadPfx(pfx, password, frame.log()));
}

bool ClsPfx::LoadPfxFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPfxFile");
    frame.log().LogDataX("path", path);
    return frame.finish(loadFromFile(path, frame.log(),
                                     [&](const DataBuffer& pfx, LogBase& log) { return loadPfx(pfx, password, log); }));
}

// Writing

bool ClsPfx::ToBinary(const XBurnAfterUsing& password, DataBuffer& out) {
    MethodFrame frame(*this, "ToBinary");
    return frame.finish(pfxToDb(password, out, frame.log()));
}

bool ClsPfx::ToEncodedString(const XBurnAfterUsing& password, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "ToEncodedString");
    frame.log().LogDataX("encoding", encoding);
    DataBuffer pfx;
    out.clear();
    return frame.finish(pfxToDb(password, pfx, frame.log()) && pfx.encodeDB(encoding, out.getUtf8SbRw()));
}

bool ClsPfx::ToFile(const XBurnAfterUsing& password, const XString& path) {
    MethodFrame frame(*this, "ToFile");
    frame.log().LogDataX("outPath", path);
    DataBuffer pfx;
    return frame.finish(pfxToDb(password, pfx, frame.log()) && writeSecretFile(path, pfx.bytes(), frame.log()));
}

Ref<ClsJavaKeyStore> ClsPfx::ToJavaKeyStore(const XString& alias, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "ToJavaKeyStore");
    auto keyStore = ClsJavaKeyStore::createNewCls();
    if (!keyStore->addPfx(*this, alias, password, frame.log())) keyStore = nullptr;
    frame.finish(bool(keyStore));
    return keyStore;
}

struct ClsPfx::PemOptions {
    bool extendedAttrs = false, noKeys = false, noCerts = false, noCaCerts = false;
    TextView encryptAlg, password;
};

bool ClsPfx::writePemKeys(const PemOptions& options, StringBuffer& out, LogBase& log) const {
    log.LogDataLong("numKeys", m_content.numKeys());
    for (const auto& key : m_content.keys()) {
        if (options.extendedAttrs) {
            if (!key->attributes().exportPemBagAttributes(out, log)) return false;
            key->key.appendKeyAttributeLines(out);
        }
        if (options.encryptAlg.empty()
                ? !key->key.toPrivateKeyPem(false, out, log)
                : !key->key.toPrivateKeyEncryptedPem(false, options.password, keyEncryptionByName(options.encryptAlg),
                                                     out, log))
            return false;
    }
    return true;
}

void ClsPfx::writePemCerts(const PemOptions& options, StringBuffer& out, LogBase& log) const {
    log.LogDataLong("numCerts", m_content.numCerts());
    const auto write = [&](const Certificate& certificate) {
        LogContextExitor context(log, "certificate");
        if (options.extendedAttrs)
            appendDescribedPem(certificate, out, log);
        else
            certificate.toPem(out);
    };
    if (options.noCaCerts && m_content.numCerts() > 1) {
        log.LogInfo("Only exporting the client cert...");
        write(*m_content.getPrimaryCert(log));
    } else {
        for (const auto& certificate : m_content.certs()) write(*certificate);
    }
}

bool ClsPfx::toPem(const PemOptions& options, XString& out, LogBase& log) const {
    out.secureClear();
    out.setSecure(!options.noKeys && options.encryptAlg.empty());
    StringBuffer& text = out.getUtf8SbRw();
    if (!options.noKeys && !writePemKeys(options, text, log)) return (out.secureClear(), false);
    if (!options.noCerts) writePemCerts(options, text, log);
    return true;
}

bool ClsPfx::ToPem(XString& out) {
    MethodFrame frame(*this, "ToPem");
    return frame.finish(toPem({}, out, frame.log()));
}

bool ClsPfx::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "ToPemEx");
    auto& log = frame.log();
    log.LogDataLong("bExtendedAttrs", extendedAttrs);
    log.LogDataLong("bNoKeys", noKeys);
    log.LogDataLong("bNoCerts", noCerts);
    log.LogDataLong("bNoCaCerts", noCaCerts);
    log.LogDataX("encryptAlg", encryptAlg);
    return frame.finish(toPem({extendedAttrs, noKeys, noCerts, noCaCerts, encryptAlg, password}, out, log));
}

}  // namespace quarvel
