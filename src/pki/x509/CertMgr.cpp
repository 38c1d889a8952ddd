#include "pki/x509/CertMgr.h"

#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "pki/x509/CertificateFile.h"
#include "xml/api/Xml.h"

namespace quarvel {

bool CertMgr::importPemFile(TextView textOrPath, TextView password, Ref<Certificate>* primary, LogBase& log) {
    LogContextExitor context(log, "importPemFile");
    CertificateFile file;
    if (!(hasPemMarker(textOrPath) || !FileSys::mayBePath(textOrPath) ? file.loadPem(textOrPath, password, log)
                                                                      : file.loadFile(textOrPath, password, log)))
        return false;
    if (file.certificates.empty()) return fail(log, "There is no certificate.");
    for (const auto& certificate : file.certificates) addCertificate(certificate, log);
    if (primary) *primary = file.primary();
    return true;
}

bool CertMgr::addCertificate(Ref<Certificate> certificate, LogBase& log) {
    if (!certificate) return false;
    Ref<Certificate> there;
    {
        CritSecExitor lock(*this);
        there = m_certs.add(certificate);
    }
    there->takeKeyFrom(*certificate, log);
    return true;
}

CertificateIndex::List CertMgr::certificates() const {
    CritSecExitor lock(*this);
    return m_certs.all();
}

bool CertMgr::findPrivateKey(TextView serial, TextView issuerCN, DataBuffer& out, LogBase& log) const {
    CertificateIndex::List found;
    {
        CritSecExitor lock(*this);
        m_certs.find(CertificateIndex::Key::serial, CertificateIndex::serialKey(serial), found);
    }
    out.secureClear();
    for (const auto& certificate : found) {
        XString name;
        certificate->getIssuerPart("CN", name, log);
        if (name.equalsIgnoreCaseUtf8(issuerCN) && certificate->getPrivateKeyDer(out, nullptr, log)) return true;
    }
    return false;
}

// The file

namespace {

bool readKey(ClsXml& element, TextView masterPassword, CertMgr& vault, LogBase& log) {
    StringBuffer text, serial, issuerCN;
    DataBuffer der;
    SecretBytes opened;
    _qvPublicKey key;
    element.getContentSb(text);
    element.getAttrValueUtf8("serial", serial);
    element.getAttrValueUtf8("issuerCN", issuerCN);
    const auto asn = der.appendEncoded(text, "base64") ? DecodeToAsn(der.bytes(), nullptr, log) : nullptr;
    if (!asn || !pkcs8_decrypt(*asn, masterPassword, opened, &key, nullptr, log)) return false;
    bool belongs = false;
    LogNull quiet;
    for (const auto& certificate : vault.certificates()) {
        XString number, issuer;
        certificate->getSerialNumber(number, log);
        certificate->getIssuerPart("CN", issuer, log);
        if (number.equalsIgnoreCaseUsAscii(serial) && issuer.equalsUtf8(issuerCN))
            belongs |= certificate->setPrivateKey(key, quiet);
    }
    return belongs || fail(log, "The vault has a private key without its certificate.");
}

bool writeKey(const Certificate& certificate, TextView masterPassword, ClsXml& vault, LogBase& log) {
    _qvPublicKey key;
    SecretBytes pkcs8;
    DataBuffer sealed;
    StringBuffer text;
    XString serial, issuerCN;
    if (!certificate.copyPrivateKeyTo(key, log)) return true;  // it stays on its token or card
    if (masterPassword.empty()) return fail(log, "Set the MasterPassword: the vault holds private keys.");
    if (!key.toPrivKeyDer(false, pkcs8, log) ||
        !getPkcs8Encrypted(pkcs8, masterPassword, sealed, keyEncryptionByName("aes256"), log))
        return false;
    certificate.getSerialNumber(serial, log);
    certificate.getIssuerPart("CN", issuerCN, log);
    text.appendBase64(sealed.getData(), sealed.getSize());
    const auto element = vault.newChildUtf8("key", text);
    return element && element->addAttributeUtf8("serial", serial) && element->addAttributeUtf8("issuerCN", issuerCN);
}

}  // namespace

bool CertMgr::loadXml(TextView path, TextView masterPassword, LogBase& log) {
    LogContextExitor context(log, "loadXml");
    const auto xml = ClsXml::createNewCls();
    if (!xml->loadXmlFileUtf8(path, true, log)) return false;
    if (!xml->tagEqualsUtf8("certVault")) return fail(log, "This is no certificate vault.");
    const auto loaded = makeRef<CertMgr>();
    for (int i = 0; const auto element = xml->getChildUtf8(i); ++i) {
        StringBuffer text;
        DataBuffer der;
        if (!element->tagEqualsUtf8("cert")) continue;
        element->getContentSb(text);
        if (!der.appendEncoded(text, "base64") ||
            !loaded->addCertificate(Certificate::createFromDer(der.bytes(), log), log))
            return false;
    }
    for (int i = 0; const auto element = xml->getChildUtf8(i); ++i)
        if (element->tagEqualsUtf8("key") && !readKey(*element, masterPassword, *loaded, log)) return false;
    for (const auto& certificate : loaded->certificates()) addCertificate(certificate, log);
    return true;
}

bool CertMgr::saveXml(TextView path, TextView masterPassword, LogBase& log) const {
    LogContextExitor context(log, "saveXml");
    const auto xml = ClsXml::createNewCls();
    xml->setTagUtf8("certVault");
    const auto all = certificates();
    for (const auto& certificate : all) {
        StringBuffer text;
        const auto der = certificate->x509()->der();
        text.appendBase64(der.data(), der.size());
        xml->newChild2Utf8("cert", text);
    }
    for (const auto& certificate : all)
        if (!writeKey(*certificate, masterPassword, *xml, log)) return false;
    DataBuffer bytes;
    StringBuffer trimmed(path);
    trimmed.trim();
    return xml->emitBytes(bytes, log) && writeSecretFile(trimmed, bytes.bytes(), log);
}

}  // namespace quarvel
