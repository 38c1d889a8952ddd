#include <algorithm>

#include "crypto/cipher/Crypt.h"
#include "crypto/pk/RsaEngine.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/DeviceSigning.h"

namespace quarvel {

namespace {

// As they are compared: without the zero byte that keeps a number positive.
StringBuffer normalSerial(TextView hexadecimal) {
    StringBuffer serial(hexadecimal);
    serial.prependZeroIfOddLength();
    if (serial.getSize() > 2 && serial.beginsWith("00")) serial.removeChunk(0, 2);
    return serial;
}

const RecipientInfo* findMatchingRecipientInfo(const Pkcs7_EnvelopedData& enveloped, TextView serialNumber,
                                               TextView issuerCN, LogBase& log) {
    LogContextExitor context(log, "findMatchingRecipientInfo");
    const StringBuffer wanted = normalSerial(serialNumber);
    log.LogDataSb("NeedSerial", wanted);
    log.LogData("NeedIssuerCN", issuerCN);
    log.LogDataInt64("NumRecipientInfos", int64_t(enveloped.recipients.size()));
    for (const RecipientInfo& each : enveloped.recipients) {
        if (!normalSerial(each.issuerAndSerial.serialNumber).equalsNoCase(wanted)) continue;
        if (!each.issuerAndSerial.commonName.equals(issuerCN)) continue;
        log.LogInfo("Found matching RecipientInfo");
        return &each;
    }
    return nullptr;
}

void logRecipientInfos(const Pkcs7_EnvelopedData& enveloped, LogBase& log) {
    LogContextExitor context(log, "RecipientInfos");
    for (const RecipientInfo& each : enveloped.recipients) {
        LogContextExitor one(log, "recipient");
        log.LogDataSb("certSerialNum", each.issuerAndSerial.serialNumber);
        log.LogDataSb("certIssuerCN", each.issuerAndSerial.commonName);
    }
}

const RecipientInfo* findMatchingPrivateKey(const Pkcs7_EnvelopedData& enveloped, SystemCerts& store,
                                            SystemCerts::FoundKey& key, LogBase& log) {
    LogContextExitor context(log, "findMatchingPrivateKeyFromSysCerts");
    log.LogDataInt64("numRecipientInfos", int64_t(enveloped.recipients.size()));
    bool notExportable = false;
    for (const RecipientInfo& each : enveloped.recipients) {
        LogContextExitor one(log, "RecipientInfo");
        const IssuerAndSerialNumber& issuer = each.issuerAndSerial;
        log.LogDataSb("certSerialNumber", issuer.serialNumber);
        log.LogDataSb("certIssuerCN", issuer.commonName);
        log.LogDataSb("certIssuerDN", issuer.distinguishedName);
        log.LogDataSb("subjectKeyIdentifier", each.subjectKeyId);
        key = {};
        if (!each.subjectKeyId.isEmpty()
                ? store.findPrivateKeyBySubjectKeyId(each.subjectKeyId, key, log)
                : store.findPrivateKey(issuer.serialNumber, issuer.commonName, issuer.distinguishedName, key, log)) {
            key.notExportable = false;
            return &each;
        }
        if (key.keeper) {
            key.keeper->getDer(key.certificateDer);
            return &each;
        }
        notExportable = notExportable || key.notExportable;
    }
    key = {};
    key.notExportable = notExportable;
    return nullptr;
}

struct ContentCipher {
    const char *oid, *logName, *name;
    int cipherId, keyBits;  // 0: the identifier tells
};
constexpr ContentCipher contentCiphers[] = {{CmsOid::rc2, "RC2_CBC", "rc2", CipherId::rc2, 0},
                                            {CmsOid::aes128, "AES128_CBC", "aes", CipherId::aes, 128},
                                            {CmsOid::aes192, "AES192_CBC", "aes", CipherId::aes, 192},
                                            {CmsOid::aes256, "AES256_CBC", "aes", CipherId::aes, 256},
                                            {CmsOid::tripleDes, "DES3_CBC", "3des", CipherId::des, 168},
                                            {CmsOid::des, "DES", "des", CipherId::des, 40},
                                            {CmsOid::rc4, "ARC4", "arc4", CipherId::arc4, 0}};

void recordCipher(const ContentCipher& cipher, int keyBits, LogBase& log) {
    const std::string list = "pkcs7.decrypt[";
    const std::string path = list + std::to_string(log.countLastJsonData(list, "].alg.name")) + "].alg";
    log.updateLastJsonDataPrefixed(path, "name", cipher.name);
    log.updateLastJsonIntPrefixed(path, "keySize", keyBits);
}

const ContentCipher* getByAlgorithmIdentifier(const AlgorithmIdentifier& algorithm, LogBase& log) {
    LogContextExitor context(log, "getByAlgorithmIdentifier", log.isVerbose());
    log.LogDataSb("algId_oid", algorithm.oid);
    const auto cipher =
        std::ranges::find_if(contentCiphers, [&](auto& each) { return algorithm.oid.equals(each.oid); });
    if (cipher == std::end(contentCiphers)) {
        log.LogError("Unrecognized OID for symmetric encryption algorithm.");
        log.LogDataSb("oid", algorithm.oid);
        return nullptr;
    }
    log.LogInfo(cipher->logName);
    if (!cipher->keyBits) log.LogDataLong("keyLength", algorithm.keyLength);
    return cipher;
}

bool symmetricDecrypt(const Pkcs7_EnvelopedData& enveloped, const SecretBytes& key, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "symmetricDecrypt");
    const AlgorithmIdentifier& algorithm = enveloped.contentEncryption;
    const ContentCipher* found = getByAlgorithmIdentifier(algorithm, log);
    if (!found) return false;
    const int keyBits = int(key.getSize() * 8);
    recordCipher(*found, found->keyBits ? found->keyBits : algorithm.keyLength ? algorithm.keyLength : keyBits, log);
    _qvSymSettings settings;
    settings.setKeyLength(keyBits, found->cipherId);
    settings.rc2EffectiveKeyLength = algorithm.keyLength;
    settings.key.appendDb(key);
    settings.setIV(algorithm.iv);
    if (log.isVerbose()) {
        log.LogDataInt64("symmetricKeySizeInBytes", int64_t(key.getSize()));
        log.LogDataInt64("numBytesToDecrypt", int64_t(enveloped.encryptedContent.getSize()));
    }
    // There is always some padding. What isn't valid stays, and then the text is as long as what was encrypted.
    const auto cipher = createNewCrypt(found->cipherId);
    const size_t size = enveloped.encryptedContent.getSize();
    if (!cipher->decryptAll(settings, enveloped.encryptedContent, out, log) ||
        (cipher->usesPadding(settings) && out.getSize() >= size)) {
        out.secureClearWithDeallocate();
        return fail(log, "Symmetric decryption failed.");
    }
    if (log.isVerbose()) log.LogDataInt64("symmetricDecryptOutputSize", int64_t(out.getSize()));
    return true;
}

// In memory, or with the provider that keeps it for its certificate.
struct RecipientKey {
    const DataBuffer* privateKeyDer = nullptr;
    const Certificate* keeper = nullptr;
};

// The mark tells in the log which way led here.
bool openFor(const RecipientInfo& recipient, const Pkcs7_EnvelopedData& enveloped, const RecipientKey& with,
             const std::string& mark, DataBuffer& out, LogBase& log) {
    const AlgorithmIdentifier& algorithm = recipient.keyEncryption;
    algorithm.logAlgorithmIdentifier(log);
    const bool isOaep = algorithm.oid.equals(CmsOid::rsaOaep);
    if (!isOaep && !algorithm.oid.equals(CmsOid::rsa))
        return fail(log, "Unsupported public key algorithm (" + mark + ")");

    RsaEncryption encryption;
    encryption.padding = isOaep ? RsaPadding::oaep : RsaPadding::pkcs1;
    encryption.oaepHash = algorithm.hashId;
    encryption.mgfHash = algorithm.mgfHashId;
    encryption.label = algorithm.oaepLabel.bytes();
    if (log.isVerbose()) log.LogInfo("Decrypting symmetric key...(" + mark + ")");
    SecretBytes key;
    if (!(with.keeper ? decryptWithProvider(*with.keeper, recipient.encryptedKey, key, encryption, log)
                      : Rsa2::simpleDecrypt(*with.privateKeyDer, recipient.encryptedKey, key, encryption, log)))
        return fail(log, "Failed to decrypt symmetric key.");
    if (log.isVerbose()) log.LogDataInt64("decryptedSymmetricKeyLen" + mark, int64_t(key.getSize()));
    return symmetricDecrypt(enveloped, key, out, log);
}

}  // namespace

bool Pkcs7::unEnvelope2(TextView serialNumber, TextView issuerCN, const DataBuffer& privateKeyDer, DataBuffer& out,
                        LogBase& log, const Certificate* keeper) {
    const RecipientKey with{&privateKeyDer, keeper};
    out.clear();
    if (!m_enveloped) return fail(log, "Cannot unenvelope (2) -- not a PKCS7 EnvelopedData object.");
    LogContextExitor context(log, "unEnvelope2");
    if (const RecipientInfo* recipient = findMatchingRecipientInfo(*m_enveloped, serialNumber, issuerCN, log))
        return openFor(*recipient, *m_enveloped, with, "3", out, log);
    // The certificate may have been renewed, or the message names key identifiers: only a try tells.
    constexpr ptrdiff_t maxTries = 100;
    const auto& recipients = m_enveloped->recipients;
    if (recipients.empty()) return fail(log, "No matching RecipientInfo found.");
    log.LogInfo("Using the last RecipientInfo by default...");
    return std::any_of(recipients.rbegin(), recipients.rbegin() + std::min(std::ssize(recipients), maxTries),
                       [&](auto& each) { return openFor(each, *m_enveloped, with, "3", out, log); });
}

bool Pkcs7::unEnvelopeEncrypted(SystemCerts& store, DataBuffer& out, DataBuffer& certificateDer, bool& notExportable,
                                LogBase& log) {
    out.clear();
    certificateDer.clear();
    notExportable = false;
    if (!m_enveloped) return fail(log, "Not enveloped (encrypted) data.");
    LogContextExitor context(log, "unEnvelope_encrypted");
    SystemCerts::FoundKey key;
    const RecipientInfo* recipient = findMatchingPrivateKey(*m_enveloped, store, key, log);
    notExportable = key.notExportable && !recipient;
    if (!recipient) {
        if (log.isVerbose()) logRecipientInfos(*m_enveloped, log);
        return fail(log, "No certificate with private key found.");
    }
    certificateDer.takeDb(key.certificateDer);
    return openFor(*recipient, *m_enveloped, {&key.privateKeyDer, key.keeper.get()}, "1", out, log);
}

}  // namespace quarvel
