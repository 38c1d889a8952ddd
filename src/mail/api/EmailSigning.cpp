// How the mail shall be signed and encrypted when it is sent, and how it came.

#include "core/MethodFrame.h"
#include "crypto/cipher/Crypt.h"
#include "mail/api/Email.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

namespace {

void subjectOf(const Ref<Certificate>& certificate, XString& out, LogBase& log) {
    out.clear();
    if (certificate) certificate->getSubjectDnValues(out, log);
}

Ref<ClsCert> certObject(const Ref<Certificate>& certificate, const Ref<SystemCerts>& store, LogBase& log) {
    auto cert = certificate ? ClsCert::createFromCert(certificate, log) : nullptr;
    if (cert) cert->setSystemCerts(store);
    return cert;
}

}  // namespace

// Settings

void ClsEmail::get_OaepHash(XString& out) const { setting(&Settings::oaepHash).getName(out); }
void ClsEmail::put_OaepHash(const XString& name) {
    m_settings.change([&](auto& settings) { settings.oaepHash.choose(name); });
}
void ClsEmail::get_OaepMgfHash(XString& out) const { setting(&Settings::oaepMgfHash).getName(out); }
void ClsEmail::put_OaepMgfHash(const XString& name) {
    m_settings.change([&](auto& settings) { settings.oaepMgfHash.choose(name); });
}
bool ClsEmail::get_OaepPadding() const { return setting(&Settings::oaep); }
void ClsEmail::put_OaepPadding(bool oaep) {
    m_settings.change([&](auto& settings) { settings.oaep = oaep; });
}

void ClsEmail::get_Pkcs7CryptAlg(XString& out) const { setting(&Settings::cipher).getName(out); }
void ClsEmail::put_Pkcs7CryptAlg(const XString& name) {
    m_settings.change([&](auto& settings) { settings.cipher.choose(name); });
}
int ClsEmail::get_Pkcs7KeyLength() const { return setting(&Settings::keyBits); }
void ClsEmail::put_Pkcs7KeyLength(int bits) {
    m_settings.change([&](auto& settings) { settings.keyBits = bits; });
}

void ClsEmail::get_SigningAlg(XString& out) const {
    out.setFromUtf8(setting(&Settings::pss) ? "RSASSA-PSS" : "PKCS1-V1_5");
}
void ClsEmail::put_SigningAlg(const XString& name) {
    m_settings.change([&](auto& settings) { settings.pss = name.containsSubstringNoCaseUtf8("pss"); });
}
void ClsEmail::get_SigningHashAlg(XString& out) const { setting(&Settings::signingHash).getName(out); }
void ClsEmail::put_SigningHashAlg(const XString& name) {
    HashChoice hash{HashId::none};
    hash.choose(name);
    m_settings.change([&](auto& settings) { settings.signingHash = hash; });
    XString micalg;
    if (hash.id != HashId::none) hash.getName(micalg);
    CritSecExitor lock(*this);
    getEmail2().root().setMicalg(micalg, log());
}

bool ClsEmail::get_SendEncrypted() {
    CritSecExitor lock(*this);
    return m_mail->common.sendEncrypted;
}
void ClsEmail::put_SendEncrypted(bool encrypt) {
    CritSecExitor lock(*this);
    m_mail->common.sendEncrypted = encrypt;
}
bool ClsEmail::get_SendSigned() {
    CritSecExitor lock(*this);
    return m_mail->common.sendSigned;
}
void ClsEmail::put_SendSigned(bool sign) {
    CritSecExitor lock(*this);
    m_mail->common.sendSigned = sign;
}

// How it came

bool ClsEmail::get_Decrypted() {
    CritSecExitor lock(*this);
    return m_mail->common.decrypted();
}
bool ClsEmail::get_ReceivedEncrypted() {
    CritSecExitor lock(*this);
    return m_mail->isEncrypted();
}
bool ClsEmail::get_ReceivedSigned() {
    CritSecExitor lock(*this);
    return m_mail->isSigned();
}
bool ClsEmail::get_SignaturesValid() {
    CritSecExitor lock(*this);
    return m_mail->common.signaturesValid() && m_mail->saysWhatWasSigned();
}
void ClsEmail::get_EncryptedBy(XString& out) {
    CritSecExitor lock(*this);
    const auto& certificates = m_mail->common.security.decryptCerts;
    subjectOf(certificates.empty() ? nullptr : certificates[0], out, log());
}
void ClsEmail::get_SignedBy(XString& out) {
    CritSecExitor lock(*this);
    const auto& signers = m_mail->common.security.signers;
    subjectOf(signers.empty() || !m_mail->saysWhatWasSigned() ? nullptr : signers[0].certificate, out, log());
}

Ref<ClsCert> ClsEmail::GetEncryptedByCert() {
    MethodFrame frame(*this, "GetEncryptedByCert");
    const auto& certificates = m_mail->common.security.decryptCerts;
    return certificates.empty() ? nullptr : certObject(certificates[0], getSystemCerts(), frame.log());
}

// The signature may have brought the issuers.
Ref<ClsCert> ClsEmail::GetSignedByCert() {
    MethodFrame frame(*this, "GetSignedByCert");
    const auto& signers = m_mail->common.security.signers;
    return signers.empty() ? nullptr : certObject(signers[0].certificate, signers[0].store, frame.log());
}

Ref<ClsCertChain> ClsEmail::GetSignedByCertChain() {
    MethodFrame frame(*this, "GetSignedByCertChain");
    const auto& signers = m_mail->common.security.signers;
    if (signers.empty()) return nullptr;
    return ClsCertChain::constructCertChain(signers[0].certificate, signers[0].store, true, true, frame.log());
}

// Certificates to sign and encrypt with. The store of each joins the mail's.

bool ClsEmail::AddEncryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "AddEncryptCert");
    mergeSysCerts(cert, frame.log());
    const Ref<Certificate> certificate = cert.getCertPtr();
    if (certificate) m_mail->common.encryptCerts.push_back(certificate);
    return frame.finish(bool(certificate));
}

void ClsEmail::ClearEncryptCerts() {
    MethodFrame frame(*this, "ClearEncryptCerts");
    m_mail->common.encryptCerts.clear();
}

bool ClsEmail::SetEncryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetEncryptCert");
    mergeSysCerts(cert, frame.log());
    const Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) return frame.finish(fail(frame.log(), "Certificate is empty."));
    XString name;
    certificate->getSubjectDN(name, frame.log());
    frame.log().LogDataX("DN", name);
    m_mail->common.encryptCerts = {certificate};
    return frame.finish(true);
}

Ref<ClsCert> ClsEmail::GetEncryptCert() {
    MethodFrame frame(*this, "GetEncryptCert");
    const auto& certificates = m_mail->common.encryptCerts;
    if (!certificates.empty()) return certObject(certificates[0], getSystemCerts(), frame.log());
    frame.log().LogError("No encrypt certificate has been set for this email.");
    return nullptr;
}

bool ClsEmail::SetSigningCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetSigningCert");
    mergeSysCerts(cert, frame.log());
    const Ref<Certificate> certificate = cert.getCertPtr();
    if (!certificate) return frame.finish(fail(frame.log(), "Certificate is empty."));
    m_mail->common.signingCert = certificate;
    return frame.finish(getSystemCerts()->addCertificate(certificate, frame.log()));
}

bool ClsEmail::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetSigningCert2");
    _qvPublicKey copy;
    if (!key.copyPrivateKeyTo(copy, frame.log())) return frame.finish(fail(frame.log(), "Invalid private key."));
    mergeSysCerts(cert, frame.log());
    if (!cert.setPrivateKey(key, frame.log())) return frame.finish(false);
    m_mail->common.signingCert = cert.getCertPtr();
    return frame.finish(getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

Ref<ClsCert> ClsEmail::GetSigningCert() {
    MethodFrame frame(*this, "GetSigningCert");
    if (m_mail->common.signingCert) return certObject(m_mail->common.signingCert, getSystemCerts(), frame.log());
    frame.log().LogError("No signing certificate has been set for this email.");
    return nullptr;
}

Ref<ClsCert> ClsEmail::FindIssuer(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "FindIssuer");
    mergeSysCerts(cert, frame.log());
    return cert.findIssuer2(getSystemCerts(), frame.log());
}

// Keys that open mails when they are loaded

bool ClsEmail::AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceData");
    return frame.finish(addPfxSourceData(pfx, password, frame.log()));
}

bool ClsEmail::AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceFile");
    frame.log().LogDataX("path", path);
    return frame.finish(addPfxSourceFile(path, password, frame.log()));
}

bool ClsEmail::SetDecryptCert(ClsCert& cert) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetDecryptCert");
    mergeSysCerts(cert, frame.log());
    return frame.finish(getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

bool ClsEmail::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    CritSecPairExitor lock(*this, cert);
    MethodFrame frame(*this, "SetDecryptCert2");
    const bool matches = cert.setPrivateKey(key, frame.log());
    mergeSysCerts(cert, frame.log());
    return frame.finish(matches && getSystemCerts()->addCertificate(cert.getCertPtr(), frame.log()));
}

bool ClsEmail::UseCertVault(ClsXmlCertVault& vault) {
    CritSecPairExitor lock(*this, vault);
    MethodFrame frame(*this, "UseCertVault");
    return frame.finish(useCertVault(vault, frame.log()));
}

// Bodies that a password encrypts, at once

bool ClsEmail::AesEncrypt(const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AesEncrypt");
    return frame.finish(getEmail2().email_aesEncrypt(password, frame.log()));
}

bool ClsEmail::AesDecrypt(const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AesDecrypt");
    const bool legacy = frame.log().options().contains("LEGACY_AES_DECRYPT");
    if (legacy) frame.log().LogInfo("Using legacy AES decrypt for email.");
    return frame.finish(getEmail2().email_aesDecrypt(password, legacy, frame.log()));
}

}  // namespace quarvel
