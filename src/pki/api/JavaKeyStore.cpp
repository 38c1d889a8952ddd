#include "pki/api/JavaKeyStore.h"

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "io/FileReplacement.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/FileLoading.h"
#include "pki/api/Pem.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

namespace {

bool refuse(const char* tag, int value, LogBase& log) {
    log.LogDataLong(tag, value);
    return false;
}

// The entry with an index that a program gave; none outside.
template <class List>
auto entryAt(List& list, int index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

void lowerCaseSubject(const Certificate& certificate, XString& out, LogBase& log) {
    certificate.getSubjectDN(out, log);
    out.trim2();
    out.toLowerCase();
}

void removeAll(XString& text, std::string_view letters) {
    for (const char c : letters) text.getUtf8SbRw().removeCharOccurrences(uint8_t(c));
}

// A name for a certificate that has been given none
void deriveAlias(const Certificate& certificate, XString& alias, LogBase& log) {
    const auto isNamed = [&] { return (alias.trim2(), !alias.isEmpty()); };
    if (certificate.getSubjectPart("CN", alias, log) && isNamed()) return;
    if (certificate.getSubjectPart("E", alias, log) && isNamed()) return;
    {
        CritSecExitor lock(certificate);
        alias.setFromUtf8(certificate.bagAttributes().friendlyName);
    }
    if (!isNamed()) certificate.getSerialNumber(alias, log);
}

}  // namespace

size_t ClsJavaKeyStore::getHeapSize() const {
    CritSecExitor lock(*this);
    return getStoreHeapSize() + m_file.heapSize();
}

// Adding

bool ClsJavaKeyStore::addKeyEntry(const _qvPublicKey& key, const ClsCertChain::List& chain, const XString& alias,
                                  const XString& password, LogBase& log) {
    log.LogDataX("alias", alias);
    JksPrivateKey entry(alias);
    SecretBytes pkcs8;
    if (!key.toPrivKeyDer(false, pkcs8, log) || !encapsulateJks(pkcs8, password, entry.protectedKey, log))
        return fail(log, "Failed to create JKS protected key.");
    if (m_requireCompleteChain && !chain.back()->isSelfSigned())
        return fail(log, "The certificate chain was not completed to a root.");
    for (const auto& certificate : chain) entry.chain.emplace_back(certificate);
    log.LogDataLong("privateKeyCertChainLen", int64_t(chain.size()));
    m_file.privateKeys.push_back(std::move(entry));
    log.LogInfo("success.");
    return true;
}

bool ClsJavaKeyStore::addJksPrivateKey(const Ref<Certificate>& certificate, Ref<SystemCerts> store,
                                       const XString& givenAlias, const XString& password, LogBase& log) {
    LogContextExitor context(log, "addJksPrivateKey");
    XString alias(givenAlias);
    alias.trim2();
    if (alias.isEmpty()) deriveAlias(*certificate, alias, log);
    removeAll(alias, "'\"=");
    _qvPublicKey key;
    if (!certificate->copyPrivateKeyTo(key, log)) return fail(log, "Failed to export private key.");
    const auto chain = ClsCertChain::constructCertChain(certificate, std::move(store), false, true, log);
    if (!chain) return fail(log, "Failed to get cert chain.");
    ClsCertChain::List certificates;
    chain->copyToChain(certificates);
    return addKeyEntry(key, certificates, alias, password, log);
}

bool ClsJavaKeyStore::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, const XString& givenAlias,
                                     const XString& password, LogBase& log) {
    LogContextExitor context(log, "addPrivateKey2");
    if (log.isVerbose()) log.LogDataX("xAlias0", givenAlias);
    ClsCertChain::List certificates;
    _qvPublicKey copy;
    chain.copyToChain(certificates);
    log.LogDataLong("numCertsInChain", int64_t(certificates.size()));
    if (certificates.empty()) return fail(log, "The certificate chain is empty.");
    XString alias(givenAlias);
    if (alias.isEmpty()) lowerCaseSubject(*certificates.front(), alias, log);
    removeAll(alias, "'\"");
    // With a certificate of another key, nobody could use either.
    if (!key.copyPrivateKeyTo(copy, log) || !certificates.front()->setPrivateKey(copy, log)) return false;
    CritSecExitor lock(*this);
    return addKeyEntry(copy, certificates, alias, password, log);
}

void ClsJavaKeyStore::addTrustedBySubject(Ref<Certificate> certificate, LogBase& log) {
    XString alias;
    lowerCaseSubject(*certificate, alias, log);
    m_file.trustedCerts.emplace_back(alias, std::move(certificate));
}

bool ClsJavaKeyStore::addTrustedCert(ClsCert& cert, const XString& alias, LogBase& log) {
    LogContextExitor context(log, "addTrustedCert");
    auto certificate = cert.getCertPtr();
    if (!certificate) return fail(log, "no certificate.");
    CritSecExitor lock(*this);
    m_file.trustedCerts.emplace_back(alias, std::move(certificate));
    return true;
}

bool ClsJavaKeyStore::addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log) {
    LogContextExitor context(log, "addPfx");
    const auto certificates = pfx.certificates();
    log.LogDataLong("numPfxCerts", int64_t(certificates.size()));
    log.LogDataLong("numPfxPrivateKeys", pfx.get_NumPrivateKeys());
    const auto store = makeRef<SystemCerts>();
    store->mergeSysCerts(*pfx.getSystemCerts(), log);
    store->mergeSysCerts(*getSystemCerts(), log);

    CritSecExitor lock(*this);
    int numAdded = 0;
    bool ok = true;
    for (const auto& certificate : certificates) {
        LogContextExitor certContext(log, "certWithinPfx");
        XString subject;
        certificate->getSubjectDN(subject, log);
        log.LogDataX("certSubjectDN", subject);
        if (!certificate->hasPrivateKey(log)) continue;
        log.LogInfo("has private key...");
        ok = addJksPrivateKey(certificate, store, numAdded ? XString() : alias, password, log);
        if (!ok) break;
        ++numAdded;
        addTrustedBySubject(certificate, log);
    }
    log.LogDataLong("numCertsWithPrivateKeys", numAdded);
    return ok;
}

bool ClsJavaKeyStore::addPemCerts(ClsPem& pem, const XString& alias, LogBase& log) {
    const int count = pem.get_NumCerts();
    log.LogDataLong("numTrustedCerts", count);
    for (int i = 0; i < count; ++i) {
        const auto cert = pem.getCert(i, log);
        if (!cert || !addTrustedCert(*cert, alias, log)) return refuse("failedToAddTrustedCert", i, log);
    }
    return count > 0;
}

bool ClsJavaKeyStore::addClsPem(ClsPem& pem, const XString& alias, const XString& password, LogBase& log) {
    LogContextExitor context(log, "addClsPem");
    const int numKeys = pem.get_NumPrivateKeys();
    if (numKeys == 0) return addPemCerts(pem, alias, log);
    log.LogDataLong("numPrivateKeys", numKeys);
    for (int i = 0; i < numKeys; ++i) {
        const auto key = pem.getClsPrivateKey(i, log);
        if (!key) return refuse("failedToGetPrivateKey", i, log);
        const auto chain = pem.getPrivateKeyChain(i, log);
        if (!chain) return refuse("failedToGetCertChain", i, log);
        if (!addPrivateKey2(*key, *chain, i ? XString() : alias, password, log)) return false;
    }
    return true;
}

// Getting

Ref<ClsCertChain> ClsJavaKeyStore::getPrivateKeyCertChain(int index, LogBase& log) {
    CritSecExitor lock(*this);
    const auto entry = entryAt(m_file.privateKeys, index);
    if (!entry) return (refuse("indexOutOfRange", index, log), nullptr);
    ClsCertChain::List certificates;
    for (const auto& cert : entry->chain) {
        auto certificate = cert.get(log);
        if (!certificate) return nullptr;
        certificates.push_back(std::move(certificate));
    }
    auto chain = ClsCertChain::createNewCls();
    chain->copyChain(certificates);
    return chain;
}

Ref<ClsPrivateKey> ClsJavaKeyStore::getClsPrivateKey(const XString& password, int index, LogBase& log) const {
    CritSecExitor lock(*this);
    const auto entry = entryAt(m_file.privateKeys, index);
    if (!entry) return (refuse("indexOutOfRange", index, log), nullptr);
    auto key = ClsPrivateKey::createNewCls();
    return key->loadPkcs8Encrypted(entry->protectedKey, password, log) ? key : nullptr;
}

Ref<ClsCert> ClsJavaKeyStore::getClsTrustedCert(int index, LogBase& log) {
    CritSecExitor lock(*this);
    const auto entry = entryAt(m_file.trustedCerts, index);
    if (!entry) return (refuse("indexOutOfRange", index, log), nullptr);
    auto certificate = entry->certificate.get(log);
    if (!certificate) return nullptr;
    auto cert = ClsCert::createNewCls();
    cert->setSystemCerts(getSystemCerts());
    cert->injectCert(std::move(certificate), log);
    return cert;
}

// Names in files are mostly in lower case. One that fits exactly goes first, since some stores tell them apart.
template <class List>
static int findAlias(const List& list, const XString& alias, bool caseSensitive) {
    XString lowerCase(alias);
    lowerCase.toLowerCase();
    const auto indexWhere = [&](auto fits) {
        for (size_t i = 0; i < list.size(); ++i)
            if (fits(list[i].alias)) return int(i);
        return -1;
    };
    if (!caseSensitive) return indexWhere([&](const StringBuffer& name) { return alias.equalsIgnoreCaseUtf8(name); });
    const int exact = indexWhere([&](const StringBuffer& name) { return alias.equalsUtf8(name); });
    return exact >= 0 ? exact : indexWhere([&](const StringBuffer& name) { return lowerCase.equalsUtf8(name); });
}

// What JavaScript sees

int ClsJavaKeyStore::get_NumPrivateKeys() const {
    CritSecExitor lock(*this);
    return int(m_file.privateKeys.size());
}
int ClsJavaKeyStore::get_NumSecretKeys() const {
    CritSecExitor lock(*this);
    return int(m_file.secretKeys.size());
}
int ClsJavaKeyStore::get_NumTrustedCerts() const {
    CritSecExitor lock(*this);
    return int(m_file.trustedCerts.size());
}

bool ClsJavaKeyStore::AddPfx(ClsPfx& pfx, const XString& alias, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfx");
    return frame.finish(addPfx(pfx, alias, password, frame.log()));
}

bool ClsJavaKeyStore::AddPrivateKey(ClsCert& cert, const XString& alias, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPrivateKey");
    auto& log = frame.log();
    XString subject;
    cert.get_SubjectDN(subject);
    log.LogDataX("certSubjectDN", subject);
    if (!cert.hasPrivateKey(log)) return frame.finish(fail(log, "This cert has no private key."));
    log.LogInfo("has private key...");
    const auto store = makeRef<SystemCerts>();
    store->mergeSysCerts(*cert.getSystemCerts(), log);
    store->mergeSysCerts(*getSystemCerts(), log);
    return frame.finish(addJksPrivateKey(cert.getCertPtr(), store, alias, password, log));
}

bool ClsJavaKeyStore::addSecretKey(TextView encodedKey, TextView encoding, TextView algorithm, const XString& alias,
                                   const XString& password, LogBase& log) {
    LogContextExitor context(log, "addSecretKey");
    SecretBytes key;
    const bool decoded = key.appendEncoded(encodedKey, encoding);
    if (!decoded || key.getSize() < 4) {
        log.LogError(decoded ? "Invalid secret key." : "Invalid encoded string.");
        log.LogDataLong("encodedKeyLen", int64_t(encodedKey.size()));
        log.LogData("encoding", encoding);
        return false;
    }
    JksSecretKey entry(alias);
    if (!entry.sealKey(key, algorithm, password, log)) return fail(log, "Unable to seal key.");
    m_file.secretKeys.push_back(std::move(entry));
    return true;
}

bool ClsJavaKeyStore::AddSecretKey(const XString& encodedKey, const XString& encoding, const XString& algorithm,
                                   const XString& alias, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddSecretKey");
    return frame.finish(addSecretKey(encodedKey, encoding, algorithm, alias, password, frame.log()));
}

bool ClsJavaKeyStore::AddTrustedCert(ClsCert& cert, const XString& alias) {
    MethodFrame frame(*this, "AddTrustedCert");
    return frame.finish(addTrustedCert(cert, alias, frame.log()));
}

bool ClsJavaKeyStore::ChangePassword(int index, const XBurnAfterUsing& oldPassword,
                                     const XBurnAfterUsing& newPassword) {
    MethodFrame frame(*this, "ChangePassword");
    auto& log = frame.log();
    const auto isBlank = [](const XString& text) {
        return text.view().find_first_not_of(" \t\r\n") == std::string_view::npos;
    };
    if (isBlank(oldPassword) || isBlank(newPassword))
        return frame.finish(fail(log, "Password cannot be the empty string."));
    const auto entry = entryAt(m_file.privateKeys, index);
    return frame.finish(entry ? entry->reKey(oldPassword, newPassword, log) : refuse("indexOutOfRange", index, log));
}

Ref<ClsCertChain> ClsJavaKeyStore::FindCertChain(const XString& alias, bool caseSensitive) {
    MethodFrame frame(*this, "FindCertChain");
    const int index = findAlias(m_file.privateKeys, alias, caseSensitive);
    auto chain = index < 0 ? nullptr : getPrivateKeyCertChain(index, frame.log());
    frame.finish(bool(chain));
    return chain;
}

Ref<ClsPrivateKey> ClsJavaKeyStore::FindPrivateKey(const XBurnAfterUsing& password, const XString& alias,
                                                   bool caseSensitive) {
    MethodFrame frame(*this, "FindPrivateKey");
    const int index = findAlias(m_file.privateKeys, alias, caseSensitive);
    auto key = index < 0 ? nullptr : getClsPrivateKey(password, index, frame.log());
    frame.finish(bool(key));
    return key;
}

Ref<ClsCert> ClsJavaKeyStore::FindTrustedCert(const XString& alias, bool caseSensitive) {
    MethodFrame frame(*this, "FindTrustedCert");
    const int index = findAlias(m_file.trustedCerts, alias, caseSensitive);
    auto cert = index < 0 ? nullptr : getClsTrustedCert(index, frame.log());
    frame.finish(bool(cert));
    return cert;
}

Ref<ClsCertChain> ClsJavaKeyStore::GetCertChain(int index) {
    MethodFrame frame(*this, "GetCertChain");
    auto chain = getPrivateKeyCertChain(index, frame.log());
    frame.finish(bool(chain));
    return chain;
}

Ref<ClsPrivateKey> ClsJavaKeyStore::GetPrivateKey(const XBurnAfterUsing& password, int index) {
    MethodFrame frame(*this, "GetPrivateKey");
    auto key = getClsPrivateKey(password, index, frame.log());
    frame.finish(bool(key));
    return key;
}

Ref<ClsCert> ClsJavaKeyStore::GetTrustedCert(int index) {
    MethodFrame frame(*this, "GetTrustedCert");
    auto cert = getClsTrustedCert(index, frame.log());
    frame.finish(bool(cert));
    return cert;
}

template <class List>
static bool aliasAt(const List& list, int index, XString& out) {
    const auto entry = entryAt(list, index);
    out.clear();
    return entry && out.setFromUtf8(entry->alias);
}

bool ClsJavaKeyStore::GetPrivateKeyAlias(int index, XString& out) {
    MethodFrame frame(*this, "GetPrivateKeyAlias");
    return frame.finish(aliasAt(m_file.privateKeys, index, out));
}

bool ClsJavaKeyStore::GetTrustedCertAlias(int index, XString& out) {
    MethodFrame frame(*this, "GetTrustedCertAlias");
    return frame.finish(aliasAt(m_file.trustedCerts, index, out));
}

bool ClsJavaKeyStore::GetSecretKeyAlias(int index, XString& out) {
    MethodFrame frame(*this, "GetSecretKeyAlias");
    frame.log().LogDataLong("index", index);
    return frame.finish(aliasAt(m_file.secretKeys, index, out));
}

bool ClsJavaKeyStore::GetSecretKey(const XBurnAfterUsing& password, int index, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "GetSecretKey");
    auto& log = frame.log();
    log.LogDataLong("index", index);
    out.secureClear();
    out.setSecure(true);
    const auto entry = entryAt(m_file.secretKeys, index);
    if (!entry) return frame.finish(fail(log, "No secret key at the given index."));
    SecretBytes key;
    StringBuffer algorithm;
    if (!entry->unsealKey(password, key, algorithm, log)) return frame.finish(fail(log, "Failed to unseal key."));
    return frame.finish(key.encodeDB(encoding, out.getUtf8SbRw()));
}

// Loading and saving

bool ClsJavaKeyStore::load(const DataBuffer& file, const XString& password, LogBase& log) {
    const auto check = m_verifyKeyedDigest ? JavaKeyFile::DigestCheck::required : JavaKeyFile::DigestCheck::optional;
    return m_file.loadJksBinary(file, password, check, log);
}

bool ClsJavaKeyStore::LoadBd(const XBurnAfterUsing& password, ClsBinData& data) {
    MethodFrame frame(*this, "LoadBd");
    return frame.finish(data.read([&](const DataBuffer& bytes) {
        frame.log().LogDataLong("dataLen", int64_t(bytes.getSize()));
        return load(bytes, password, frame.log());
    }));
}

bool ClsJavaKeyStore::LoadBinary(const XBurnAfterUsing& password, const DataBuffer& data) {
    MethodFrame frame(*this, "LoadBinary");
    frame.log().LogDataLong("dataLen", int64_t(data.getSize()));
    return frame.finish(load(data, password, frame.log()));
}

bool ClsJavaKeyStore::LoadEncoded(const XBurnAfterUsing& password, const XString& text, const XString& encoding) {
    MethodFrame frame(*this, "LoadEncoded");
    frame.log().LogDataLong("encodedStrLen", int64_t(text.getSizeUtf8()));
    frame.log().LogDataX("encoding", encoding);
    DataBuffer file;
    if (!file.appendEncoded(text, encoding)) return frame.finish(fail(frame.log(), "Invalid encoded data."));
    return frame.finish(load(file, password, frame.log()));
}

bool ClsJavaKeyStore::LoadFile(const XBurnAfterUsing& password, const XString& path) {
    MethodFrame frame(*this, "LoadFile");
    frame.log().LogDataX("path", path);
    return frame.finish(loadFromFile(path, frame.log(),
                                     [&](const DataBuffer& file, LogBase& log) { return load(file, password, log); }));
}

bool ClsJavaKeyStore::ToBinary(const XBurnAfterUsing& password, DataBuffer& out) {
    MethodFrame frame(*this, "ToBinary");
    return frame.finish(m_file.jksToDb(password, out, frame.log()));
}

bool ClsJavaKeyStore::ToEncodedString(const XBurnAfterUsing& password, const XString& encoding, XString& out) {
    MethodFrame frame(*this, "ToEncodedString");
    frame.log().LogDataX("encoding", encoding);
    DataBuffer file;
    out.clear();
    return frame.finish(m_file.jksToDb(password, file, frame.log()) && file.encodeDB(encoding, out.getUtf8SbRw()));
}

bool ClsJavaKeyStore::ToFile(const XBurnAfterUsing& password, const XString& path) {
    MethodFrame frame(*this, "ToFile");
    frame.log().LogDataX("outPath", path);
    DataBuffer file;
    return frame.finish(m_file.jksToDb(password, file, frame.log()) &&
                        writeSecretFile(path, file.bytes(), frame.log()));
}

// Changing entries

// The list that a number stands for, and the entry in it: 1 trusted certificates, 2 private keys.
template <class Change>
bool ClsJavaKeyStore::changeEntry(int entryType, int index, LogBase& log, Change change) {
    const auto changeIn = [&](auto& list) {
        if (!entryAt(list, index)) return refuse("indexOutOfRange", index, log);
        change(list, list.begin() + index);
        return true;
    };
    if (entryType == 1) return changeIn(m_file.trustedCerts);
    if (entryType == 2) return changeIn(m_file.privateKeys);
    return refuse("invalidEntryType", entryType, log);
}

bool ClsJavaKeyStore::RemoveEntry(int entryType, int index) {
    MethodFrame frame(*this, "RemoveEntry");
    return frame.finish(changeEntry(entryType, index, frame.log(), [](auto& list, auto entry) { list.erase(entry); }));
}

bool ClsJavaKeyStore::SetAlias(int entryType, int index, const XString& givenAlias) {
    MethodFrame frame(*this, "SetAlias");
    XString alias(givenAlias);
    alias.trim2();
    if (alias.isEmpty()) return frame.finish(fail(frame.log(), "Alias cannot be the empty string."));
    return frame.finish(changeEntry(entryType, index, frame.log(), [&](auto&, auto entry) { entry->setAlias(alias); }));
}

bool ClsJavaKeyStore::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

}  // namespace quarvel
