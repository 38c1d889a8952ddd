// Encryption under passwords and for the holders of certificates, MySQL's, and that of keys.

#include "core/MethodFrame.h"
#include "crypto/cipher/CryptAes.h"
#include "crypto/cipher/PasswordEncryption.h"
#include "crypto/cipher/api/Vedor2.h"
#include "crypto/hash/PasswordKeys.h"
#include "pki/api/Cert.h"
#include "pki/api/PrivateKey.h"
#include "pki/cms/Enveloping.h"
#include "pki/cms/Pkcs7.h"

namespace quarvel {

bool ClsVedor2::isEnvelope(int cipherId) {
    return cipherId == CipherId::pki || cipherId == CipherId::pbes1 || cipherId == CipherId::pbes2;
}

bool ClsVedor2::cryptEnvelope(bool encrypting, int cipherId, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    if (cipherId == CipherId::pki) return encrypting ? encryptPki(in, out, log) : decryptPkcs7(in, out, log);
    return cryptPbes(encrypting, cipherId == CipherId::pbes2, in, out, log);
}

// Salt and count don't travel with the data: both sides set the same ones.
bool ClsVedor2::cryptPbes(bool encrypting, bool pbes2, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, pbes2        ? encrypting ? "encryptPbes2" : "decryptPbes2"
                                  : encrypting ? "encryptPbes1"
                                               : "decryptPbes1");
    const XString algorithm = setting(&Settings::pbesAlgorithm);
    if (log.isVerbose()) {
        log.LogData("algorithm", pbes2 ? "pbes2" : "pbes1");
        log.LogDataX("pbesAlgorithm", algorithm);
    }
    int hashId;
    if (!chosenHash(hashId, log)) return false;
    XString hashName;
    XBurnAfterUsing passwordText;
    get_HashAlgorithm(hashName);
    get_PbesPassword(passwordText);
    SecretBytes bytes;
    if (!toBytes(passwordText, bytes, log)) return false;
    if (encrypting && bytes.isEmpty()) return fail(log, "PbesPassword is not set.");
    CipherChoice choice;
    choice.choose(algorithm);
    if (!choice.isKnown("PbesAlgorithm", log)) return false;
    const int cipherId = choice.id, rounds = get_IterationCount();
    const DataBuffer salt = setting(&Settings::salt);
    const _qvSymSettings cipher = cipherSettings();
    if (encrypting && pbes2 && cipher.keyLength < 8) return fail(log, "KeyLength leaves nothing of the key.");
    const auto crypt = [&](TextView password, DataBuffer& result) {
        if (!pbes2)
            return encrypting
                       ? Pbes1Encrypt(in, result, password, hashName, cipherId, salt, rounds, log)
                       : Pbes1Decrypt(in, result, password, hashName, cipherId, cipher.keyLength, salt, rounds, log);
        return (encrypting ? Pbes2Encrypt : Pbes2Decrypt)(in, result, password, hashName, cipherId, cipher.keyLength,
                                                          cipher.rc2EffectiveKeyLength, salt, rounds, cipher.iv, log);
    };
    const TextView password = bytes.text(), start = upToZero(password);
    if (encrypting || start.size() == password.size()) return crypt(password, out);
    // There are data whose password ends at its first zero, in UTF-16 behind the first letter. The right one removes
    // the padding.
    SecretBytes opened, old;
    const bool isOpen = crypt(password, opened), isOldOpen = crypt(start, old);
    out.takeDb(isOldOpen && (!isOpen || old.getSize() < opened.getSize()) ? old : opened);
    return isOpen || isOldOpen;
}

// Certificates

bool ClsVedor2::encryptPki(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "encryptPki");
    if (log.isVerbose()) log.LogData("algorithm", "pki");
    const CertificateIndex::List recipients = m_encryptCerts.snapshot();
    if (recipients.empty()) return fail(log, "No encryption certificates were specified.");
    if (!setting(&Settings::pkcs7Cipher).isKnown("Pkcs7CryptAlg", log)) return false;
    if (get_OaepPadding() && !(setting(&Settings::oaepHash).isKnown("OaepHash", log) &&
                               setting(&Settings::oaepMgfHash).isKnown("OaepMgfHash", log)))
        return false;
    EnvelopeSettings settings = m_settings.read([](auto& settings) {
        return EnvelopeSettings{.cipherId = settings.pkcs7Cipher.id,
                                .keyBits = settings.cipher.keyLength,
                                .oaep = settings.oaepPadding,
                                .oaepHash = settings.oaepHash.id,
                                .oaepMgfHash = settings.oaepMgfHash.id};
    });
    if (log.hasOption("MsLegacyEncrypt") && !chooseLegacyEnvelope(recipients, settings, log)) return false;
    _qvMemoryDataSource source(in.bytes());
    return createPkcs7Enveloped(source, recipients, out, settings, {}, log);
}

bool ClsVedor2::decryptPkcs7(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "decryptPkcs7");
    if (log.isVerbose()) log.LogData("algorithm", "pki");
    m_lastDecryptCert = nullptr;
    out.clear();
    constexpr const char* keyStaysAway =
        "The certificate's private key can't leave its place, and can't decrypt there.";
    constexpr const char* failed = "Failed to unenvelope PKCS7 message";

    Decryption with = m_decryption.snapshot();
    SecretBytes key;
    const Certificate* keeper = nullptr;  // whose provider has the key
    if (with.certificate) {
        XString serial, issuer;
        log.LogInfo("Using specific decrypt certificate.");
        with.certificate->getSerialNumber(serial, log);
        with.certificate->getIssuerPart("CN", issuer, log);
        log.LogDataX("certSerialNumber", serial);
        log.LogDataX("certIssuerCN", issuer);
        bool notExportable = false;
        if (!with.key.isEmpty()) {
            log.LogInfo("Using pre-specified private key.");
            if (!with.key.getSecData(with.protection, key, log)) return false;
        } else {
            log.LogInfo("Getting pre-installed private key.");
            const bool isHere = with.certificate->getPrivateKeyDer(key, &notExportable, log);
            if (!isHere && !(notExportable && with.certificate->providerKey()))
                return fail(log, notExportable ? keyStaysAway : "Certificate does not have a private key installed.");
            if (!isHere) keeper = with.certificate.get();
        }
    }

    Pkcs7 message;
    Ref<SystemCerts> store = getSystemCerts();
    if (!message.loadPkcs7Der(in, Pkcs7::envelopedDataType, store.get(), log)) return fail(log, "Not PKCS7 DER");
    if (message.contentType() == Pkcs7::signedDataType) {  // who signed it, the members for signatures tell
        message.takeContent(out);
        return true;
    }
    if (with.certificate) {
        XString serial, issuer;
        with.certificate->getSerialNumber(serial, log);
        with.certificate->getIssuerPart("CN", issuer, log);
        if (!message.unEnvelope2(serial, issuer, key, out, log, keeper)) return fail(log, failed);
        m_lastDecryptCert = with.certificate;
        return true;
    }
    log.LogInfo("Will search for matching PFX and pre-installed certificates for PKCS7 unenvelope.");
    message.logPkcs7Type(log);
    DataBuffer certificate;
    bool notExportable = false;
    if (!message.unEnvelopeEncrypted(*store, out, certificate, notExportable, log))
        return fail(log, notExportable ? keyStaysAway : failed);
    m_lastDecryptCert = Certificate::createFromDer(certificate.bytes(), log);
    if (!m_lastDecryptCert) log.LogError("Failed to create last decrypt cert from DER.");
    return true;
}

// It joins the store, with what its object knows about issuers and keys.
Ref<Certificate> ClsVedor2::takeCert(ClsCert& cert, LogBase& log) {
    mergeSysCerts(cert, log);
    Ref<Certificate> certificate = cert.getCertPtr();
    if (certificate)
        getSystemCerts()->addCertificate(certificate, log);
    else
        log.LogError("No certificate");
    return certificate;
}

void ClsVedor2::AddEncryptCert(ClsCert& cert) {
    MethodFrame frame(*this, "AddEncryptCert");
    if (Ref<Certificate> certificate = takeCert(cert, frame.log()))
        m_encryptCerts.change([&](auto& all) { all.push_back(certificate); });
}

bool ClsVedor2::SetEncryptCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetEncryptCert");
    m_encryptCerts.change([](auto& all) { all.clear(); });
    Ref<Certificate> certificate = takeCert(cert, frame.log());
    if (certificate) m_encryptCerts.change([&](auto& all) { all.push_back(certificate); });
    return frame.finish(bool(certificate));
}

void ClsVedor2::ClearEncryptCerts() {
    MethodFrame frame(*this, "ClearEncryptCerts", MethodFrame::brief);
    m_encryptCerts.change([](auto& all) { all.clear(); });
}

bool ClsVedor2::setDecryptCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log) {
    const Ref<Certificate> certificate = takeCert(cert, log);
    SecretBytes der;
    const bool hasKey = certificate && key && key->getPrivateKeyDer(der, log);
    return m_decryption.change([&](Decryption& with) {
        with.certificate = certificate;
        with.key.secureClear();
        return certificate && (!key || (hasKey && with.key.setSecDataDb(with.protection, der)));
    });
}

bool ClsVedor2::SetDecryptCert(ClsCert& cert) {
    MethodFrame frame(*this, "SetDecryptCert");
    return frame.finish(setDecryptCert(cert, nullptr, frame.log()));
}

bool ClsVedor2::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetDecryptCert2");
    return frame.finish(setDecryptCert(cert, &key, frame.log()));
}

Ref<ClsCert> ClsVedor2::GetDecryptCert() {
    MethodFrame frame(*this, "GetDecryptCert");
    Ref<ClsCert> cert = withStore(ClsCert::createFromCert(m_lastDecryptCert, frame.log()));
    return frame.finish(bool(cert)) ? cert : nullptr;
}

Ref<ClsCert> ClsVedor2::withStore(Ref<ClsCert> cert) const {
    if (cert) cert->setSystemCerts(getSystemCerts());
    return cert;
}

bool ClsVedor2::AddPfxSourceData(const DataBuffer& pfx, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceData");
    return frame.finish(addPfxSourceData(pfx, password, frame.log()));
}

bool ClsVedor2::AddPfxSourceFile(const XString& path, const XBurnAfterUsing& password) {
    MethodFrame frame(*this, "AddPfxSourceFile");
    return frame.finish(addPfxSourceFile(path, password, frame.log()));
}

// As AES_ENCRYPT of MySQL and MariaDB.

static _qvSymSettings mySqlSettings(const XString& password) {
    constexpr size_t keySize = 16;
    uint8_t key[keySize] = {};
    size_t i = 0;
    for (char c : password.view()) key[i++ % keySize] ^= uint8_t(c);
    _qvSymSettings settings;
    settings.cipherMode = CipherMode::ecb;
    settings.setKeyLength(keySize * 8, CipherId::aes);
    settings.key.append(key, keySize);
    wipeMemory(key, keySize);
    return settings;
}

bool ClsVedor2::MySqlAesEncrypt(const XString& text, const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "MySqlAesEncrypt");
    SecretBytes bytes;
    DataBuffer encrypted;
    _qvSymSettings settings = mySqlSettings(password);
    const bool done =
        toBytes(text, bytes, frame.log()) && _qvCryptAes2().encryptAll(settings, bytes, encrypted, frame.log());
    if (done) encrypted.toHexSb(out.getUtf8SbRw());
    return frame.finish(done);
}

bool ClsVedor2::MySqlAesDecrypt(const XString& hex, const XBurnAfterUsing& password, XString& out) {
    MethodFrame frame(*this, "MySqlAesDecrypt");
    DataBuffer encrypted;
    if (!hex.getUtf8Sb().decodeHexToDb(encrypted)) {
        frame.log().LogError("Hex input invalid.");
        frame.log().LogDataX("hexInput", hex);
        return frame.finish(false);
    }
    SecretBytes bytes;
    _qvSymSettings settings = mySqlSettings(password);
    return frame.finish(_qvCryptAes2().decryptAll(settings, encrypted, bytes, frame.log()) &&
                        toText(bytes, out, frame.log()));
}

bool ClsVedor2::AesKeyWrap(const XBurnAfterUsing& wrappingKey, const XBurnAfterUsing& key, const XString& encoding,
                           XString& out) {
    MethodFrame frame(*this, "AesKeyWrap");
    LogBase& log = frame.log();
    SecretBytes kekBytes, keyBytes;
    DataBuffer wrapped;
    return frame.finish(decodeNamed(wrappingKey, encoding, kekBytes, log) &&
                        decodeNamed(key, encoding, keyBytes, log) && aesKeyWrap(kekBytes, keyBytes, wrapped, log) &&
                        encodeNamed(wrapped, encoding, out, log));
}

bool ClsVedor2::AesKeyUnwrap(const XBurnAfterUsing& wrappingKey, const XString& wrapped, const XString& encoding,
                             XString& out) {
    MethodFrame frame(*this, "AesKeyUnwrap");
    LogBase& log = frame.log();
    out.setSecure(true);
    SecretBytes kekBytes, key;
    DataBuffer wrappedBytes;
    return frame.finish(decodeNamed(wrappingKey, encoding, kekBytes, log) &&
                        decodeNamed(wrapped, encoding, wrappedBytes, log) &&
                        aesKeyUnwrap(kekBytes, wrappedBytes, key, log) && encodeNamed(key, encoding, out, log));
}

}  // namespace quarvel
