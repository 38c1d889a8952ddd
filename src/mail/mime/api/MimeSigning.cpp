// S/MIME: signing, encrypting, and the way back.

#include "core/MethodFrame.h"
#include "io/SysTime.h"
#include "mail/mime/MimeSealing.h"
#include "mail/mime/api/AddressedPart.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// Signing

// The certificate to sign with, and its chain in the store.
Ref<Certificate> ClsMime::takeCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log) {
    mergeSysCerts(cert, log);
    Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) {
        log.LogError("Certificate is empty.");
        return nullptr;
    }
    if (key && !certificate->hasPrivateKey(log) && !cert.setPrivateKey(*key, log)) return nullptr;
    getSystemCerts()->addCertificate(certificate, log);
    return certificate;
}

MimeSealing ClsMime::sealing() const {
    const Settings settings = m_settings.snapshot();
    MimeSealing sealing(settings.cades);
    sealing.fields = MimeSealing::both;
    sealing.xPkcs7 = settings.xPkcs7;
    sealing.signing.pss = settings.pss;
    sealing.choose({settings.signingHash, settings.oaepHash, settings.oaepMgfHash, settings.cipher});
    sealing.envelope.keyBits = settings.keyBits;
    sealing.envelope.oaep = settings.oaep;
    return sealing;
}

bool ClsMime::addDetachedSignature(TextView method, ClsCert& cert, ClsPrivateKey* key, bool transferHeaders) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    LogContextExitor context(log, "addDetachedSignature");
    log.LogDataBool("transferHeaders", transferHeaders);
    const Ref<Certificate> certificate = takeCert(cert, key, log);
    if (!certificate) return frame.finish(false);
    MimeSealing how = sealing();
    how.fields = transferHeaders ? MimeSealing::outside : MimeSealing::inside;
    auto message = Addressed(*this, log, Addressed::partsToo)->clone();
    if (!how.signBeside(*message, certificate, *getSystemCerts(), nullptr, log)) {
        log.LogError("createPkcs7Signature failed.");
        return frame.finish(fail(log, "Failed to create detached signature"));
    }
    if (log.isVerbose()) log.LogInfo("The PCKS7 signature was created.  Now constructing the S/MIME...");
    startNewMessage();
    Addressed root(*this, log, Addressed::partsToo);
    root->takeContentsOf(*message, log);
    // The other fields follow the type.
    const MimeHeader header(root->header());
    root->removeNonContentFields();
    for (int i = 0; i < header.getNumFields(); ++i) {
        const MimeField& field = *header.getFieldAt(i);
        if (!field.nameEquals("Content-Type")) root->addHeaderField(field.name(), field.value(), log);
    }
    m_results.signers.push_back({certificate, {}, getSystemCerts()});
    return frame.finish(true);
}

bool ClsMime::AddDetachedSignature(ClsCert& cert) {
    return addDetachedSignature("AddDetachedSignature", cert, nullptr, false);
}
bool ClsMime::AddDetachedSignature2(ClsCert& cert, bool transferHeaders) {
    return addDetachedSignature("AddDetachedSignature2", cert, nullptr, transferHeaders);
}
bool ClsMime::AddDetachedSignaturePk(ClsCert& cert, ClsPrivateKey& key) {
    return addDetachedSignature("AddDetachedSignaturePk", cert, &key, false);
}
bool ClsMime::AddDetachedSignaturePk2(ClsCert& cert, ClsPrivateKey& key, bool transferHeaders) {
    return addDetachedSignature("AddDetachedSignaturePk2", cert, &key, transferHeaders);
}

// What an unwrapping found out is of another message than what comes now.
void ClsMime::beginOwnResults() {
    if (m_resultsFromUnwrap) m_results = {};
    m_resultsFromUnwrap = false;
}

bool ClsMime::convertToSigned(TextView method, ClsCert& cert, ClsPrivateKey* key) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    LogContextExitor context(log, "convertToSigned");
    const Ref<Certificate> certificate = takeCert(cert, key, log);
    if (!certificate) return frame.finish(false);
    if (!sealing().signAround(*Addressed(*this, log, Addressed::partsToo), certificate, *getSystemCerts(), nullptr,
                              log))
        return frame.finish(fail(log, "Failed to create opaque signature."));
    beginOwnResults();
    m_results.signers.push_back({certificate, {}, getSystemCerts()});
    return frame.finish(true);
}

bool ClsMime::ConvertToSigned(ClsCert& cert) { return convertToSigned("ConvertToSigned", cert, nullptr); }
bool ClsMime::ConvertToSignedPk(ClsCert& cert, ClsPrivateKey& key) {
    return convertToSigned("ConvertToSignedPk", cert, &key);
}

// Encrypting

bool ClsMime::AddEncryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "AddEncryptCert");
    Ref<Certificate> certificate = takeCert(cert, nullptr, frame.log());
    if (certificate) m_encryptCerts.push_back(certificate);
    return frame.finish(bool(certificate));
}

void ClsMime::ClearEncryptCerts() {
    MethodFrame frame(*this, "ClearEncryptCerts");
    m_encryptCerts.clear();
}

bool ClsMime::encryptFor(const std::vector<Ref<Certificate>>& recipients, LogBase& log) {
    if (!sealing().encrypt(*Addressed(*this, log, Addressed::partsToo), recipients, nullptr, log)) return false;
    beginOwnResults();
    m_results.decryptCerts.insert(m_results.decryptCerts.end(), recipients.begin(), recipients.end());
    return true;
}

bool ClsMime::Encrypt(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "Encrypt");
    const Ref<Certificate> certificate = takeCert(cert, nullptr, frame.log());
    return frame.finish(certificate && encryptFor({certificate}, frame.log()));
}

bool ClsMime::EncryptN() {
    MethodFrame frame(*this, "EncryptN");
    if (m_encryptCerts.empty())
        return frame.finish(
            fail(frame.log(), "Must first add certificates by calling AddEncryptCert one or more times."));
    return frame.finish(encryptFor(std::vector(m_encryptCerts), frame.log()));
}

// Opening

bool ClsMime::AddDecryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "AddDecryptCert");
    return frame.finish(bool(takeCert(cert, nullptr, frame.log())));
}

bool ClsMime::AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceData");
    return frame.finish(addPfxSourceData(pfx, password, frame.log()));
}

bool ClsMime::AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceFile");
    return frame.finish(addPfxSourceFile(path, password, frame.log()));
}

bool ClsMime::UseCertVault(ClsXmlCertVault& vault) {
    CritSecPairExitor lock(*this, vault);
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

bool ClsMime::SetVerifyCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetVerifyCert");
    Ref<Certificate> certificate = takeCert(cert, nullptr, frame.log());
    m_verifyCerts = {certificate};  // without one nobody is believed
    return frame.finish(bool(certificate));
}

void ClsMime::beginUnwrapping() {
    m_results = {};
    m_results.expectedSigners = m_verifyCerts;
    m_results.stopAtMultipartMixed = false;
}

bool ClsMime::decryptMime(LogBase& log) {
    LogContextExitor context(log, "decryptMime");
    beginUnwrapping();
    m_results.skipSigned = true;
    Addressed(*this, log, Addressed::partsToo)
        ->unwrapOneLayer(m_results, setting(&Settings::cades), *getSystemCerts(), log);
    return m_results.numEncryptedLayers > 0 ? m_results.decryptOk : fail(log, "Not an encrypted message");
}

bool ClsMime::Decrypt() {
    MethodFrame frame(*this, "Decrypt");
    return frame.finish(decryptMime(frame.log()));
}

bool ClsMime::DecryptUsingCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "DecryptUsingCert");
    return frame.finish(takeCert(cert, nullptr, frame.log()) && decryptMime(frame.log()));
}

bool ClsMime::Devedor2(ClsCert& cert, ClsPrivateKey& key) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "Devedor2");
    return frame.finish(cert.setPrivateKey(key, frame.log()) && takeCert(cert, nullptr, frame.log()) &&
                        decryptMime(frame.log()));
}

bool ClsMime::decryptUsingPfx(const DataBuffer& pfx, const XString& password, LogBase& log) {
    LogContextExitor context(log, "decryptUsingPfx");
    return addPfxSourceData(pfx, password, log) && decryptMime(log);
}

bool ClsMime::DecryptUsingPfxData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "DecryptUsingPfxData");
    return frame.finish(decryptUsingPfx(pfx, password, frame.log()));
}

bool ClsMime::DecryptUsingPfxFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "DecryptUsingPfxFile");
    frame.log().LogDataX("pfxPath", path);
    DataBuffer pfx;
    return frame.finish(pfx.loadFileX(path, frame.log()) && decryptUsingPfx(pfx, password, frame.log()));
}

bool ClsMime::Verify() {
    MethodFrame frame(*this, "Verify");
    LogBase& log = frame.log();
    beginUnwrapping();
    m_results.skipEncrypted = true;
    Addressed(*this, log, Addressed::partsToo)
        ->unwrapOneLayer(m_results, setting(&Settings::cades), *getSystemCerts(), log);
    return frame.finish(m_results.numSignedLayers > 0 ? m_results.signaturesValid : fail(log, "Not a signed message"));
}

namespace {

constexpr const char* resultFields[] = {"X-NumPartsSigned", "X-SignaturesValid", "X-NumPartsEncrypted", "X-Decrypted"};

// A message may bring such fields, to look as if it had been checked.
void removeResultFields(MimeMessage2& part) {
    for (const char* name : resultFields) part.removeHeaderField(name, true);
    for (int i = 0; i < part.getNumParts(); ++i) removeResultFields(*part.getPart(i));
}

void setResultFields(MimeMessage2& part, const UnwrapInfo& info, LogBase& log) {
    auto set = [&](const char* countField, int count, const char* goodField, bool isGood) {
        if (count == 0) return;
        part.setHeaderField(countField, std::to_string(count), log);
        part.setHeaderField(goodField, isGood ? "yes" : "no", log);
    };
    set(resultFields[0], info.numSignedLayers, resultFields[1], info.signaturesValid);
    set(resultFields[2], info.numEncryptedLayers, resultFields[3], info.decryptOk);
}

void logResults(const UnwrapInfo& info, LogBase& log) {
    const bool isSigned = info.numSignedLayers > 0, isEncrypted = info.numEncryptedLayers > 0;
    log.LogInfo(isSigned && isEncrypted ? "This message was signed and encrypted"
                : isSigned              ? "This message was signed, but not encrypted"
                                        : "This message was encrypted, but not signed");
    info.logOutcome(log);
}

}  // namespace

bool ClsMime::UnwrapSecurity() {
    MethodFrame frame(*this, "UnwrapSecurity");
    LogBase& log = frame.log();
    beginUnwrapping();
    Addressed part(*this, log, Addressed::partsToo);
    bool isWhole = part->unwrapSecurity(m_results, setting(&Settings::cades), *getSystemCerts(), log);
    bool isGood = m_results.signaturesValid && m_results.decryptOk;
    for (const UnwrapInfo& info : m_results.deeper) isGood &= info.signaturesValid && info.decryptOk;
    if (setting(&Settings::unwrapExtras)) {
        removeResultFields(*part);
        setResultFields(*part, m_results, log);
        for (const UnwrapInfo& info : m_results.deeper) setResultFields(*info.part, info, log);
    }
    if (m_results.unwrapAttempted) logResults(m_results, log);
    for (const UnwrapInfo& info : m_results.deeper) {
        LogContextExitor context(log, "innerPart");
        logResults(info, log);
    }
    m_results.deeper.clear();  // the parts may go
    m_resultsFromUnwrap = true;
    return frame.finish(isWhole && isGood);
}

// Results

int ClsMime::get_NumEncryptCerts() const {
    CritSecExitor lock(*this);
    return int(m_results.decryptCerts.size());
}
int ClsMime::get_NumSignerCerts() const {
    CritSecExitor lock(*this);
    return int(m_results.signers.size());
}

static Ref<ClsCert> certObject(const Ref<Certificate>& certificate, Ref<SystemCerts> store, LogBase& log) {
    auto cert = ClsCert::createFromCert(certificate, log);
    if (cert) cert->setSystemCerts(std::move(store));
    return cert;
}

const UnwrapInfo::Signer* ClsMime::signerAt(int index) const {
    return index >= 0 && size_t(index) < m_results.signers.size() ? &m_results.signers[size_t(index)] : nullptr;
}

Ref<ClsCert> ClsMime::GetSignerCert(int index) {
    MethodFrame frame(*this, "GetSignerCert");
    frame.log().LogDataLong("index", index);
    const UnwrapInfo::Signer* signer = signerAt(index);
    return signer ? certObject(signer->certificate, signer->store, frame.log()) : nullptr;
}

Ref<ClsCert> ClsMime::GetEncryptCert(int index) {
    MethodFrame frame(*this, "GetEncryptCert");
    frame.log().LogDataLong("index", index);
    bool isThere = index >= 0 && size_t(index) < m_results.decryptCerts.size();
    return isThere ? certObject(m_results.decryptCerts[size_t(index)], getSystemCerts(), frame.log()) : nullptr;
}

Ref<ClsCertChain> ClsMime::GetSignerCertChain(int index) {
    MethodFrame frame(*this, "GetSignerCertChain");
    if (const UnwrapInfo::Signer* signer = signerAt(index))
        return ClsCertChain::constructCertChain(signer->certificate, signer->store, true, true, frame.log());
    frame.log().LogError("No signer cert at the given index.");
    return nullptr;
}

// Empty, with the reason in the log, when there is none.
StringBuffer ClsMime::signingTimeAt(int index, LogBase& log) const {
    log.LogDataLong("index", index);
    StringBuffer time;
    if (index < 0 || size_t(index) >= m_results.signers.size())
        log.LogError("Index out of range.");
    else if (m_results.signers[size_t(index)].signingTime.isEmpty())
        log.LogError("No timestamp included in digital signature.");
    else
        log.LogDataSb("timestamp", time = m_results.signers[size_t(index)].signingTime);
    return time;
}

bool ClsMime::HasSignatureSigningTime(int index) {
    MethodFrame frame(*this, "HasSignatureSigningTime");
    bool hasTime = !signingTimeAt(index, frame.log()).isEmpty();
    frame.log().LogDataBool("hasSignatureTimestamp", hasTime);
    return hasTime;
}

bool ClsMime::GetSignatureSigningTimeStr(int index, XString& out) {
    MethodFrame frame(*this, "GetSignatureSigningTime");
    QuarvelSysTime time;
    if (!time.setFromUtcTime12(signingTimeAt(index, frame.log()))) return frame.finish(false);
    time.getRfc822StringX(out);
    return frame.finish(true);
}

Ref<ClsCert> ClsMime::FindIssuer(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "FindIssuer");
    mergeSysCerts(cert, frame.log());
    XString subject;
    cert.get_SubjectDN(subject);
    frame.log().LogDataX("subjectDN", subject);
    return cert.findIssuer2(getSystemCerts(), frame.log());
}

}  // namespace quarvel
