#include "pki/api/Cert.h"

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "pki/api/CertChain.h"
#include "pki/api/FileLoading.h"
#include "pki/api/Pfx.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/PublicKey.h"
#include "pki/x509/CertificateChoice.h"
#include "pki/x509/CertificateFile.h"
#include "text/ContentCoding.h"
#include "tokens/cards/CardSession.h"
#include "tokens/providers/ProviderKey.h"

namespace quarvel {

namespace {

std::atomic<bool> encodedOnOneLine{false};

}  // namespace

void setBase64CertNoCrLf() { encodedOnOneLine = true; }

bool ClsCert::toString(XString& out) {
    const auto certificate = getCertPtr();
    out.clear();
    if (certificate) certificate->toPem(out.getUtf8SbRw());
    return bool(certificate);
}

// For other classes

Ref<ClsCert> ClsCert::createFromCert(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate) return nullptr;
    auto cert = createNewCls();
    cert->injectCert(certificate, log);
    cert->getSystemCerts()->addCertificate(std::move(certificate), log);
    return cert;
}

bool ClsCert::injectCert(Ref<Certificate> certificate, LogBase&) {
    if (!certificate) return false;
    m_card.read([&](const CardSettings& card) {
        if (!card.pin.isEmpty()) certificate->setSmartCardPin(card.pin);
        if (card.noDialog) certificate->setSmartCardNoDialog(true);
    });
    m_certificate.change([&](auto& held) { std::swap(held, certificate); });
    return true;
}

Ref<Certificate> ClsCert::certificateOrFail(LogBase& log) const {
    auto certificate = getCertPtr();
    if (!certificate) log.LogError("No certificate has been loaded.");
    return certificate;
}

Ref<ClsCert> ClsCert::cloneClsCert(LogBase& log) {
    const auto certificate = certificateOrFail(log);
    if (!certificate) return nullptr;
    auto clone = createNewCls();
    XString options;
    get_UncommonOptions(options);
    clone->put_UncommonOptions(options);
    clone->put_VerboseLogging(get_VerboseLogging());
    clone->setSystemCerts(getSystemCerts());
    const CardSettings card = m_card.snapshot();
    clone->m_card.change([&](CardSettings& own) { own = card; });
    clone->injectCert(certificate, log);
    return clone;
}

bool ClsCert::setPrivateKey(ClsPrivateKey& key, LogBase& log) {
    const auto certificate = certificateOrFail(log);
    _qvPublicKey copy;
    return certificate && key.copyPrivateKeyTo(copy, log) && certificate->setPrivateKey(copy, log);
}

Ref<ClsPrivateKey> ClsCert::exportPrivateKey(LogBase& log) {
    const auto certificate = certificateOrFail(log);
    _qvPublicKey copy;
    if (!certificate) return nullptr;
    if (!certificate->copyPrivateKeyTo(copy, log)) {
        log.LogError(!certificate->privateKeyNotExportable() ? "Cannot export: the certificate has no private key."
                     : certificate->providerKey()            ? "Cannot export: the private key stays with its provider."
                                                  : "Cannot export: the private key stays on its token or card.");
        return nullptr;
    }
    auto key = ClsPrivateKey::createNewCls();
    return key->setPrivateKey(copy, log) ? key : nullptr;
}

Ref<ClsPublicKey> ClsCert::exportPublicKey(LogBase& log) {
    const auto certificate = certificateOrFail(log);
    _qvPublicKey copy;
    auto key = ClsPublicKey::createNewCls();
    return certificate && certificate->getCertPublicKey(copy, log) && key->setPublicKey(copy, log) ? key : nullptr;
}

bool ClsCert::hasPrivateKey(LogBase& log) const {
    const auto certificate = getCertPtr();
    return certificate && certificate->hasPrivateKey(log);
}

bool ClsCert::isPrivateKeyExportable(LogBase& log) const {
    return hasPrivateKey(log) && !getCertPtr()->privateKeyNotExportable();
}

bool ClsCert::verifyPublicMatchesPrivate(LogBase& log) const {
    const auto certificate = certificateOrFail(log);
    _qvPublicKey publicKey, privateKey;
    return certificate && certificate->getCertPublicKey(publicKey, log) &&
           certificate->copyPrivateKeyTo(privateKey, log) && publicKey.matches(privateKey, log);
}

bool ClsCert::verifyKeyMatches(ClsPublicKey& key, LogBase& log) const {
    const auto certificate = certificateOrFail(log);
    _qvPublicKey own, given;
    if (!certificate || !certificate->getCertPublicKey(own, log) || !key.copyPublicKeyTo(given, log)) return false;
    return own.matches(given, log) || fail(log, "Cert's public key does not match the given key.");
}

Ref<ClsCertChain> ClsCert::getCertChain(bool mustReachRoot, LogBase& log) {
    const auto certificate = certificateOrFail(log);
    if (!certificate) return nullptr;
    return ClsCertChain::constructCertChain(certificate, getSystemCerts(), mustReachRoot, true, log);
}

Ref<ClsCert> ClsCert::findIssuer2(Ref<SystemCerts> store, LogBase& log) {
    const auto certificate = certificateOrFail(log);
    auto issuer = certificate && store ? store->sysCertsFindIssuer(*certificate, log) : nullptr;
    if (!issuer) return nullptr;
    auto cert = createNewCls();
    cert->setSystemCerts(std::move(store));
    cert->injectCert(std::move(issuer), log);
    return cert;
}

Ref<Certificate> ClsCert::findIssuerCertificate(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate || certificate->isSelfSigned()) return certificate;
    return getSystemCerts()->sysCertsFindIssuer(*certificate, log);
}

static bool formatName(const DistinguishedName& name, int namingMode, bool reversed, XString& out, LogBase& log) {
    DistinguishedName::Format format;
    format.namingMode = namingMode;
    format.reversed = reversed;
    out.clear();
    return name.format(out.getUtf8SbRw(), format, log);
}

bool ClsCert::getSubjectDnFormatted(int namingMode, bool reversed, XString& out, LogBase& log) const {
    const auto certificate = certificateOrFail(log);
    return certificate && formatName(certificate->x509()->subject(), namingMode, reversed, out, log);
}

bool ClsCert::getIssuerDnFormatted(int namingMode, bool reversed, XString& out, LogBase& log) const {
    const auto certificate = certificateOrFail(log);
    return certificate && formatName(certificate->x509()->issuer(), namingMode, reversed, out, log);
}

bool ClsCert::getFriendlyName(XString& out, LogBase&) const {
    out.clear();
    const auto certificate = getCertPtr();
    if (!certificate) return false;
    CritSecExitor lock(*certificate);
    out.setFromUtf8(certificate->bagAttributes().friendlyName);
    return !out.isEmpty();
}

// Properties

template <class Read>
void ClsCert::readText(XString& out, Read read) const {
    LogNull log;
    out.clear();
    if (const auto certificate = getCertPtr()) read(*certificate, log);
}

void ClsCert::get_SubjectDN(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getSubjectDN(out, log); });
}
void ClsCert::get_SubjectCN(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getSubjectPart("CN", out, log); });
}
// Most certificates have the address among the alternative names alone.
void ClsCert::get_SubjectE(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) {
        if (!each.getSubjectPart("E", out, log)) each.getRfc822Name(out);
    });
}
void ClsCert::get_IssuerCN(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getIssuerPart("CN", out, log); });
}
void ClsCert::get_SerialNumber(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getSerialNumber(out, log); });
}
void ClsCert::get_SerialDecimal(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getSerialDecimal(out, log); });
}
void ClsCert::get_SubjectKeyId(XString& out) const {
    readText(out, [&](const Certificate& each, LogBase& log) { each.getSubjectKeyIdentifier(out, log); });
}

void ClsCert::get_SmartCardPin(XString& out) const {
    m_card.read([&](const CardSettings& card) { out.copyFromX(card.pin); });
    out.setSecure(true);
}

void ClsCert::put_SmartCardPin(const XBurnAfterUsing& pin) {
    m_card.change([&](CardSettings& card) { card.pin.copyFromX(pin); });
    if (const auto certificate = getCertPtr()) certificate->setSmartCardPin(pin);
}

bool ClsCert::get_SmartCardNoDialog() const {
    return m_card.read([](const CardSettings& card) { return card.noDialog; });
}

void ClsCert::put_SmartCardNoDialog(bool noDialog) {
    m_card.change([&](CardSettings& card) { card.noDialog = noDialog; });
    if (const auto certificate = getCertPtr()) certificate->setSmartCardNoDialog(noDialog);
}

// Methods

// Of several certificates this is the first; the others, which may be its issuers, go to the store.
bool ClsCert::load(const DataBuffer& bytes, LogBase& log) {
    m_certificate.change([](auto& held) { held = nullptr; });
    CertificateFile file;
    if (!file.load(bytes, nullptr, log)) return false;
    if (file.certificates.empty()) return fail(log, "There is no certificate.");
    for (size_t i = 1; i < file.certificates.size(); ++i) getSystemCerts()->addCertificate(file.certificates[i], log);
    return injectCert(file.certificates.front(), log);
}

bool ClsCert::LoadPem(const XString& text) {
    MethodFrame frame(*this, "LoadPem");
    DataBuffer bytes;
    bytes.borrowData(text.view().data(), text.view().size());
    return frame.finish(load(bytes, frame.log()));
}

bool ClsCert::LoadBinary(const DataBuffer& bytes) {
    MethodFrame frame(*this, "LoadBinary");
    return frame.finish(load(bytes, frame.log()));
}

bool ClsCert::loadPfx(const DataBuffer& pfx, TextView password, LogBase& log) {
    m_certificate.change([](auto& held) { held = nullptr; });
    Ref<Certificate> primary;
    if (!getSystemCerts()->addPfxSource(pfx, password, &primary, log)) return false;
    return primary ? injectCert(std::move(primary), log) : fail(log, "There is no certificate.");
}

bool ClsCert::LoadPfxData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPfxData");
    return frame.finish(loadPfx(pfx, password, frame.log()));
}

bool ClsCert::LoadPfxFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "LoadPfxFile");
    return frame.finish(loadFromFile(path, frame.log(),
                                     [&](const DataBuffer& pfx, LogBase& log) { return loadPfx(pfx, password, log); }));
}

bool ClsCert::ToPfx(const XBurnAfterUsing& password, bool includeChain, DataBuffer& out) {
    MethodFrame frame(*this, "ToPfx");
    const auto pfx = ClsPfx::createNewCls();
    out.clear();
    return frame.finish(pfx->addCert(*this, includeChain, false, frame.log()) &&
                        pfx->pfxToDb(password, out, frame.log()));
}

bool ClsCert::ExportCertDer(DataBuffer& out) {
    MethodFrame frame(*this, "ExportCertDer", MethodFrame::brief);
    const auto certificate = certificateOrFail(frame.log());
    out.clear();
    return certificate && certificate->getDer(out);
}

bool ClsCert::GetEncoded(XString& out) {
    MethodFrame frame(*this, "GetEncoded", MethodFrame::brief);
    const auto certificate = certificateOrFail(frame.log());
    out.clear();
    if (!certificate) return false;
    const auto der = certificate->x509()->der();
    if (encodedOnOneLine || frame.log().hasOption("Base64CertNoCRLF"))
        return out.getUtf8SbRw().appendBase64(der.data(), der.size());
    ContentCoding coding;
    return coding.encodeBase64(der.data(), der.size(), out.getUtf8SbRw());
}

Ref<ClsPrivateKey> ClsCert::ExportPrivateKey() {
    MethodFrame frame(*this, "ExportPrivateKey");
    auto key = exportPrivateKey(frame.log());
    frame.finish(bool(key));
    return key;
}

Ref<ClsPublicKey> ClsCert::ExportPublicKey() {
    MethodFrame frame(*this, "ExportPublicKey");
    auto key = exportPublicKey(frame.log());
    frame.finish(bool(key));
    return key;
}

bool ClsCert::SetPrivateKey(ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetPrivateKey");
    return frame.finish(setPrivateKey(key, frame.log()));
}

bool ClsCert::HasPrivateKey() {
    MethodFrame frame(*this, "HasPrivateKey", MethodFrame::brief);
    return hasPrivateKey(frame.log());
}

bool ClsCert::HasKeyContainer() {
    MethodFrame frame(*this, "HasKeyContainer", MethodFrame::brief);
    const auto certificate = getCertPtr();
    return certificate && certificate->providerKey();
}

Ref<ClsCertChain> ClsCert::GetCertChain() {
    MethodFrame frame(*this, "GetCertChain");
    auto chain = getCertChain(false, frame.log());
    frame.finish(bool(chain));
    return chain;
}

bool ClsCert::UseCertVault(ClsXmlCertVault& vault) {
    MethodFrame frame(*this, "UseCertVault");
    const auto certificate = getCertPtr();
    if (certificate) getSystemCerts()->addCertificate(certificate, frame.log());  // there it meets its key
    return frame.finish(useCertVault(vault, frame.log()));
}

bool ClsCert::LoadFromSmartcard(const XString& modulePath) {
    MethodFrame frame(*this, "LoadFromSmartcard");
    LogBase& log = frame.log();
    m_certificate.change([](auto& held) { held = nullptr; });
    const auto session = openCardSession(modulePath, log);
    if (!session) return frame.finish(false);
    const CardSettings card = m_card.snapshot();
    if (card.pin.isEmpty())
        log.LogInfo("SmartCardPin is not set. Most cards show their keys only behind it.");
    else if (!session->pkcs11Login(TokenSession::normalUser, card.pin, false, log))
        return frame.finish(false);
    CertificateIndex::List certificates;
    if (!session->findAllCerts(certificates, log)) return frame.finish(false);
    for (const auto& certificate : certificates) getSystemCerts()->addCertificate(certificate, log);
    return frame.finish(injectCert(findCert(certificates, "privateKey", "", log), log));
}

int ClsCert::CheckSmartCardPin() {
    MethodFrame frame(*this, "CheckSmartCardPin");
    LogBase& log = frame.log();
    const auto unknown = [&](TextView reason) { return (frame.finish(fail(log, reason)), -1); };
    const auto certificate = getCertPtr();
    const auto session = certificate ? certificate->pkcs11Link().session : nullptr;
    const auto kept = certificate && !session ? certificate->providerKey() : nullptr;
    if (auto* const key = dynamic_cast<ProviderKey*>(kept.get())) {
        const int result = key->msCngCheckSmartCardPin(*certificate, log);
        return (frame.finish(result == 1), result);
    }
    if (!session) return unknown("There is no smart card.");
    XBurnAfterUsing pin;
    if (!certificate->getSmartCardPin(pin, log)) return unknown("No smartcard PIN was set.");
    constexpr uint32_t alreadyLoggedIn = 0x100, pinIncorrect = 0xA0, pinInvalid = 0xA1, pinLength = 0xA2;
    const bool accepted = session->pkcs11Login(TokenSession::normalUser, pin, true, log);
    const uint32_t result = session->lastResult();
    if (result == alreadyLoggedIn) return unknown("The card doesn't look at a PIN while somebody is logged in.");
    if (frame.finish(accepted)) return 1;
    return result == pinIncorrect || result == pinInvalid || result == pinLength ? 0 : -1;
}

}  // namespace quarvel
