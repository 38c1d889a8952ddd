#include "pki/x509/Certificate.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/hash/Sha1.h"

namespace quarvel {

Ref<Certificate> Certificate::createFromDer(std::span<const uint8_t> der, LogBase& log) {
    return createFromX509(QuarvelX509::createFromDer(der, log));
}

Ref<Certificate> Certificate::createFromX509(Ref<const QuarvelX509> x509) {
    return x509 ? Ref<Certificate>::adopt(new Certificate(std::move(x509))) : nullptr;
}

Ref<Certificate> Certificate::copy(LogBase& log) const {
    auto copy = createFromX509(m_x509);
    CritSecExitor lock(*this);
    if (!m_privateKey.isEmpty()) copy->m_privateKey.copyFromPublicKey(m_privateKey, log);
    copy->m_attributes.copyFrom(m_attributes);
    copy->m_token = m_token;
    copy->m_card = m_card;
    copy->m_provider = m_provider;
    copy->m_pin.copyFromX(m_pin);
    copy->m_noDialog = m_noDialog;
    return copy;
}

void Certificate::toPem(StringBuffer& out) const { writePemBlock("CERTIFICATE", m_x509->der(), out); }

void Certificate::getSha1ThumbprintHex(XString& out, LogBase&) const {
    uint8_t digest[20];
    _qvSha1().digestBytes(m_x509->der().data(), getDerSize(), digest);
    out.clear();
    out.appendHexBytes(digest, sizeof digest);
}

namespace {

bool nameText(const DistinguishedName& name, bool withNames, XString& out, LogBase& log) {
    DistinguishedName::Format format;
    format.names = withNames;
    out.clear();
    return name.format(out.getUtf8SbRw(), format, log);
}

bool namePart(const DistinguishedName& name, TextView part, XString& out) {
    out.clear();
    return name.getPart(part, out.getUtf8SbRw());
}

}  // namespace

bool Certificate::getSubjectDN(XString& out, LogBase& log) const { return nameText(m_x509->subject(), true, out, log); }
bool Certificate::getIssuerDN(XString& out, LogBase& log) const { return nameText(m_x509->issuer(), true, out, log); }
bool Certificate::getSubjectDnValues(XString& out, LogBase& log) const {
    return nameText(m_x509->subject(), false, out, log);
}
bool Certificate::getIssuerDnValues(XString& out, LogBase& log) const {
    return nameText(m_x509->issuer(), false, out, log);
}
bool Certificate::getSubjectPart(TextView name, XString& out, LogBase&) const {
    return namePart(m_x509->subject(), name, out);
}
bool Certificate::getIssuerPart(TextView name, XString& out, LogBase&) const {
    return namePart(m_x509->issuer(), name, out);
}

Asn1::Node Certificate::getIssuerNameAsn() const {
    LogNull log;
    return DecodeToAsn(m_x509->issuer().der(), nullptr, log);
}

bool Certificate::getPartDer(Part part, DataBuffer& out, LogBase& log) const {
    if (part == Part::publicKey) return m_x509->x509_getPublicKey(out, log);
    return out.append((part == Part::issuer ? m_x509->issuer() : m_x509->subject()).der());
}

bool Certificate::getSerialNumber(XString& out, LogBase&) const {
    out.clear();
    m_x509->getSerialNumber(out.getUtf8SbRw());
    return true;
}

bool Certificate::getSerialDecimal(XString& out, LogBase&) const {
    const auto serial = m_x509->serialNumber();
    out.clear();
    return DataBuffer::encodeByName("decimal", serial.data(), serial.size(), out.getUtf8SbRw());
}

bool Certificate::getSubjectKeyIdentifier(XString& out, LogBase& log) const {
    out.clear();
    return m_x509->getSubjectKeyIdentifier(out.getUtf8SbRw(), log);
}

bool Certificate::getAuthorityKeyIdentifier(XString& out, LogBase& log) const {
    out.clear();
    return m_x509->getAuthorityKeyIdentifier(out.getUtf8SbRw(), log);
}

// The public key

bool Certificate::getCertPublicKey(_qvPublicKey& out, LogBase& log) const {
    return out.loadAnyDer(m_x509->subjectPublicKeyInfo(), log);
}

bool Certificate::getPublicKeyDer(DataBuffer& out, LogBase& log) const { return m_x509->x509_getPublicKey(out, log); }

int Certificate::getPublicKeyType(int& bits, LogBase& log) const {
    _qvPublicKey key;
    bits = getCertPublicKey(key, log) ? key.getBitLength() : 0;
    return key.getKeyType();
}

bool Certificate::getKeyModulus(StringBuffer& out, LogBase& log) const {
    _qvPublicKey key;
    out.clear();
    if (!getCertPublicKey(key, log)) return false;
    key.getKeyModulus(out);
    return !out.isEmpty();
}

// The private key

namespace {

// Many forms of keys do not say that a key is for PSS alone: the certificate does.
void takePssSettings(const _qvPublicKey& own, _qvPublicKey& privateKey) {
    if (!own.isRsa() || !own.rsaKey()->isForPss || !privateKey.isRsa()) return;
    privateKey.rsaKey()->isForPss = true;
    privateKey.rsaKey()->pssParameters = own.rsaKey()->pssParameters;
}

}  // namespace

bool Certificate::setPrivateKey(const _qvPublicKey& key, LogBase& log) {
    LogContextExitor context(log, "setPrivateKey");
    _qvPublicKey own;
    if (!key.isPrivateKey() || !getCertPublicKey(own, log) || !own.matches(key, log)) {
        log.LogError("This is not the private key for this certificate.");
        return false;
    }
    CritSecExitor lock(*this);
    if (!m_privateKey.copyFromPublicKey(key, log)) return false;
    takePssSettings(own, m_privateKey);
    return true;
}

bool Certificate::exportFromProvider(_qvPublicKey& out, LogBase& log) const {
    if (!m_provider) return false;
    SecretBytes der;
    _qvPublicKey own;
    bool notExportable;
    if (!m_provider->msCertGetPrivateKeyAsDER(der, notExportable, log) || !out.loadAnyDer(der, log)) return false;
    // Somebody may have put another key in its place.
    if (!getCertPublicKey(own, log) || !own.matches(out, log)) return (out.clearPublicKey(), false);
    takePssSettings(own, out);
    return true;
}

void Certificate::takeKeyFrom(const Certificate& other, LogBase& log) {
    LogNull quiet;
    _qvPublicKey key;
    if (this == &other || hasPrivateKey(quiet) || !other.hasPrivateKey(quiet)) return;
    if (other.copyPrivateKeyTo(key, quiet)) setPrivateKey(key, log);
    if (auto link = other.pkcs11Link(); link.session) linkToPkcs11Session(std::move(link));
    if (auto link = other.minidriverLink(); link.session) linkScMinidriver(std::move(link));
    if (auto kept = other.providerKey()) linkToProvider(std::move(kept));
}

void Certificate::logAsSigner(LogBase& log) const {
    XString subject, serial;
    getSubjectDN(subject, log);
    getSerialNumber(serial, log);
    log.LogDataX("SubjectDN", subject);
    log.LogDataX("SerialNumber", serial);
    if (!hasPrivateKey(log)) log.LogError("Certificate may not have a private key.");
}

bool Certificate::hasPrivateKey(LogBase& log) const {
    CritSecExitor lock(*this);
    if (!m_privateKey.isEmpty() || m_card.session) return true;
    if (!m_token.session) return m_provider && m_provider->msHasPrivateKey(log);
    if (log.isVerbose()) log.LogInfo("This certificate is on a smart card or USB token and accessed via PKCS11.");
    if (!m_token.keyHandle) return false;
    if (log.isVerbose()) log.LogInfo("Private key is available on smart card or USB token via PKCS11.");
    return true;
}

bool Certificate::privateKeyNotExportable() const {
    LogNull log;
    CritSecExitor lock(*this);
    _qvPublicKey exported;
    return m_privateKey.isEmpty() && hasPrivateKey(log) && !exportFromProvider(exported, log);
}

bool Certificate::getPrivateKeyDer(DataBuffer& out, bool* notExportable, LogBase& log) const {
    CritSecExitor lock(*this);
    if (notExportable) *notExportable = privateKeyNotExportable();
    out.setSecure(true);
    SecretBytes der;
    _qvPublicKey exported;
    const bool isHere = !m_privateKey.isEmpty();
    if (!isHere && !exportFromProvider(exported, log)) return false;
    return (isHere ? m_privateKey : exported).toPrivKeyDer(true, der, log) && out.appendDb(der);
}

bool Certificate::copyPrivateKeyTo(_qvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(*this);
    out.clearPublicKey();
    return m_privateKey.isEmpty() ? exportFromProvider(out, log) : out.copyFromPublicKey(m_privateKey, log);
}

// Keys on tokens and cards. What a link held is let go outside the lock.

void Certificate::linkToPkcs11Session(Pkcs11Link link) {
    CritSecExitor lock(*this);
    std::swap(m_token, link);
}

void Certificate::unlinkPkcs11Session() { linkToPkcs11Session({}); }

void Certificate::linkScMinidriver(MinidriverLink link) {
    CritSecExitor lock(*this);
    std::swap(m_card, link);
}

Certificate::Pkcs11Link Certificate::pkcs11Link() const {
    CritSecExitor lock(*this);
    return m_token;
}

Certificate::MinidriverLink Certificate::minidriverLink() const {
    CritSecExitor lock(*this);
    return m_card;
}

void Certificate::linkToProvider(Ref<ProviderKeySession> key) {
    CritSecExitor lock(*this);
    std::swap(m_provider, key);
}

Ref<ProviderKeySession> Certificate::providerKey() const {
    CritSecExitor lock(*this);
    return m_provider;
}

bool Certificate::getSmartCardPin(XString& out, LogBase&) const {
    CritSecExitor lock(*this);
    out.setSecure(true);
    out.copyFromX(m_pin);
    return !out.isEmpty();
}

void Certificate::setSmartCardPin(TextView pin) {
    CritSecExitor lock(*this);
    m_pin.setFromUtf8(pin);
}

bool Certificate::smartCardNoDialog() const {
    CritSecExitor lock(*this);
    return m_noDialog;
}

void Certificate::setSmartCardNoDialog(bool noDialog) {
    CritSecExitor lock(*this);
    m_noDialog = noDialog;
}

}  // namespace quarvel
