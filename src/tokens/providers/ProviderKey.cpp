#include "tokens/providers/ProviderKey.h"

#include <unordered_map>

#include "crypto/Secrets.h"
#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaPadding.h"
#include "platform/Error.h"
#include "tokens/providers/KeyFolder.h"
#include "tokens/providers/StorageProviders.h"

namespace quarvel {

namespace {

constexpr uint32_t rsaFull = 1;

const char16_t* cngHashAlgName(int hashId) {
    switch (hashId) {
        case HashId::sha256:
            return u"SHA256";
        case HashId::sha384:
            return u"SHA384";
        case HashId::sha512:
            return u"SHA512";
        case HashId::md5:
            return u"MD5";
        case HashId::md2:
            return u"MD2";
        case HashId::md4:
            return u"MD4";
    }
    return u"SHA1";
}

void logStatus(uint32_t status, LogBase& log) {
    if (status == KeyStatus::failed) log.LogError("NTE_FAIL - If this is a smartcard, check to see if it is expired.");
    log.LogHex("secStatus", status);
}

}  // namespace

void KeyProviderInfo::msPrivateKeyInfo(LogBase& log) const {
    LogContextExitor context(log, "msPrivateKeyInfo");
    log.LogDataSb("keyName", containerName);
    log.LogDataSb("storageProvider", providerName);
    if (providerType == rsaFull)
        log.LogData("providerType", "PROV_RSA_FULL");
    else
        log.LogDataUint32("providerType", providerType);
    log.LogDataBool("machineKeyset", machineKeyset);
    log.LogDataBool("keyExchange", keyExchange);
    log.LogDataBool("silent", silent);
}

KeyProviderInfo ProviderKey::info() const {
    CritSecExitor lock(*this);
    return m_info;
}

bool ProviderKey::isLegacy() const { return info().providerType != 0; }

// Finding the key

ProviderKey::Handle ProviderKey::acquireCngKey(bool anew, LogBase& log) {
    LogContextExitor context(log, "msCngAcquireCertPrivateKey");
    NcryptApi& api = NcryptApi::ofProcess();
    if (!api.load(log)) return nullptr;
    CritSecExitor lock(*this);
    if (m_key && !anew) return m_key;
    auto key = std::make_shared<KeyStorageHandle>(api);
    const uint32_t status = acquireCertificateKey(m_info.containerName, m_info.machineKeyset, m_publicKey, key->out());
    if (!status) return m_key = std::move(key);
    platform::setLastError(status);
    log.LogLastWindowsError();
    if (status == KeyStatus::badPublicKey)
        log.LogError(
            "The public key in the certificate does not match the public key returned by the cryptographic service "
            "provider (CSP).");
    log.LogError("CryptAcquireCertificatePrivateKey failed.");
    return nullptr;
}

std::shared_ptr<CryptoSP> ProviderKey::getCryptoSP(LogBase& log) {
    LogContextExitor context(log, "getCryptoSP");
    CritSecExitor lock(*this);
    if (m_legacy) return m_legacy;
    std::shared_ptr<CryptoSP> provider =
        acquireCSP(m_info.providerName, m_info.providerType, m_info.containerName, m_info.machineKeyset, false, log);
    if (provider && isKeyOfContainer(provider->handle(), m_publicKey)) return m_legacy = std::move(provider);
    if (provider) log.LogLastWindowsError();
    log.LogError("Failed to acquire legacy CSP.");
    return nullptr;
}

bool ProviderKey::msHasPrivateKey(LogBase& log) {
    {
        CritSecExitor lock(*this);
        if (!m_exported.isEmpty() || m_key || m_legacy) return true;
    }
    LogContextExitor context(log, "msHasPrivateKey");
    if (log.isVerbose()) log.LogInfo("Checking for private key via Crypto API...");
    return isLegacy() ? getCryptoSP(log) != nullptr : acquireCngKey(false, log) != nullptr;
}

bool ProviderKey::msCertGetPrivateKeyAsDER(DataBuffer& out, bool& notExportable, LogBase& log) {
    LogContextExitor context(log, "msCertGetPrivateKeyAsDER", log.isVerbose());
    out.setSecure(true);
    out.clear();
    CritSecExitor lock(*this);
    notExportable = m_exportRefused;
    if (!m_exported.isEmpty()) return m_exported.getSecData(m_protection, out, log);
    if (m_exportRefused || !msHasPrivateKey(log)) return false;
    bool exported;
    // That a key stays where it is, is no error.
    LogNull quiet;
    LogBase& told = log.isVerbose() ? log : quiet;
    if (isLegacy()) {
        SystemHandle key = 0;
        exported =
            CryptGetUserKey(m_legacy->handle(), m_info.keyExchange ? KeySpec::exchange : KeySpec::signature, key) &&
            cryptoKeyExport(key, out, notExportable, told);
        if (key) CryptDestroyKey(key);
    } else {
        KeyExportFailure failure;
        exported = exportStoredKey(
            {TextView(m_info.containerName), TextView(m_info.providerName), m_info.machineKeyset, m_info.silent}, out,
            failure, told);
        notExportable = !exported;
    }
    m_exportRefused = notExportable;
    return exported && m_exported.setSecData(m_protection, out.getData(), out.getSize(), log);
}

// Using it where it is

void ProviderKey::logKey(const Certificate& certificate, LogBase& log) const {
    const KeyProviderInfo where = info();
    XString subject;
    certificate.getSubjectDN(subject, log);
    log.LogDataX("subjectDN", subject);
    log.LogDataSb("keyContainerName", where.containerName);
    log.LogDataSb("cspName", where.providerName);
    log.LogDataBool("silent", where.silent);
}

// Once for each PIN. Keys that have none are used without one.
ProviderKey::PinOutcome ProviderKey::setPin(const Certificate& certificate, SystemHandle key, uint32_t& status,
                                            LogBase& log) {
    XString pin;
    pin.setSecure(true);
    if (!certificate.getSmartCardPin(pin, log)) return PinOutcome::nothingToPass;
    {
        CritSecExitor lock(*this);
        if (pin.equalsX(m_lastPin)) return PinOutcome::nothingToPass;
    }
    LogContextExitor context(log, "setSmartCardPin");
    log.LogInfo("setting smart card pin...");
    status = NcryptApi::ofProcess()->setProperty(key, u"SmartCardPin", reinterpret_cast<const uint8_t*>(pin.getUtf16()),
                                                 uint32_t(pin.getSizeUtf16() + sizeof(char16_t)), 0);
    if (status == KeyStatus::notSupported) return PinOutcome::nothingToPass;
    return status ? PinOutcome::refused : PinOutcome::accepted;
}

void ProviderKey::rememberPin(const Certificate& certificate, LogBase& log) {
    XString pin;
    pin.setSecure(true);
    certificate.getSmartCardPin(pin, log);
    CritSecExitor lock(*this);
    m_lastPin.setSecure(true);
    m_lastPin.copyFromX(pin);
}

// A refused one ends the call only where the provider may not ask for it itself.
bool ProviderKey::passPin(const Certificate& certificate, SystemHandle key, TextView function, LogBase& log) {
    uint32_t status = 0;
    const PinOutcome outcome = setPin(certificate, key, status, log);
    if (outcome == PinOutcome::nothingToPass) return true;
    if (outcome == PinOutcome::refused) {
        StringBuffer text;
        text.append2(function, ".NCryptSetProperty failed.");
        log.LogError(text);
        log.LogError("Failed to set the smartcard PIN. (1)");
        log.LogHex("secStatus", status);
        log.LogInfo("Incorrect Smartcard PIN");
        if (certificate.smartCardNoDialog()) return false;
    }
    rememberPin(certificate, log);
    return true;
}

int ProviderKey::msCngCheckSmartCardPin(const Certificate& certificate, LogBase& log) {
    LogContextExitor context(log, "msCngCheckSmartCardPin");
    log.LogInfo("Checking the smartcard PIN...");
    const auto unknown = [&](TextView reason) { return (log.LogError(reason), -1); };
    if (!NcryptApi::ofProcess().load(log)) return unknown("Unable to load NCrypt");
    if (!msHasPrivateKey(log)) return unknown("MS cert has no private key.");
    if (isLegacy()) return unknown("MS cert has no NCryptKeyHandle.");
    const Handle key = acquireCngKey(false, log);
    if (!key) return unknown("Unable to acquire the NCrypt certificate private key handle.");
    XString pin;
    pin.setSecure(true);
    if (!certificate.getSmartCardPin(pin, log)) return unknown("no smart card PIN.");
    uint32_t status = 0;
    switch (setPin(certificate, *key, status, log)) {
        case PinOutcome::nothingToPass:
            return -1;
        case PinOutcome::accepted:
            rememberPin(certificate, log);
            return 1;
        case PinOutcome::refused:
            break;
    }
    log.LogError("msCngSign.NCryptSetProperty failed.");
    log.LogError("Failed to set the smartcard PIN. (A)");
    log.LogHex("secStatus", status);
    log.LogInfo("Incorrect PIN.");
    return 0;
}

bool ProviderKey::msCngSignWithCert(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                                    const SignSettings& settings, LogBase& log) {
    LogContextExitor context(log, "msCngSignWithCert");
    Attempt attempt;
    if (signOnce(certificate, hash, signature, settings, attempt, log)) return true;
    if (!attempt.retryWithNewHandle) return false;
    attempt = {.reacquireKey = true};
    return signOnce(certificate, hash, signature, settings, attempt, log);
}

bool ProviderKey::signOnce(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                           const SignSettings& settings, Attempt& attempt, LogBase& log) {
    LogContextExitor context(log, "msCngSignWithCert_inner");
    signature.clear();
    logKey(certificate, log);
    logHashAlg(settings.hashId, log);
    if (!msHasPrivateKey(log)) return fail(log, "MS cert has no private key.");
    if (isLegacy()) {
        LogContextExitor legacy(log, "legacyProvider");
        const bool isSha2 =
            settings.hashId == HashId::sha256 || settings.hashId == HashId::sha384 || settings.hashId == HashId::sha512;
        if (settings.pss) return fail(log, "This provider makes no PSS signatures.");
        if (!isSha2 || !info().providerName.equals(enhancedProvider))
            return msPadAndSignHash(hash, settings.hashId, signature, log);
        log.LogError("The Microsoft CSP does not support SHA256, SHA384, or SHA512.");
        log.LogInfo(
            "Re-install your certificate + private key such that the private key is exportable to allow Quarvel to do "
            "the signing instead of being restricted by Microsoft's CSP.");
        return false;
    }
    const Handle key = acquireCngKey(attempt.reacquireKey, log);
    _qvPublicKey publicKey;
    if (!key || !certificate.getCertPublicKey(publicKey, log)) return false;
    log.LogInfo("Acquired CNG private key.");
    if (!passPin(certificate, *key, "msCngSign", log)) return false;

    SignaturePadding padding{settings.hashId == HashId::none ? nullptr : cngHashAlgName(settings.hashId), 0};
    uint32_t flags = 0;
    if (publicKey.isRsa() && settings.pss) {
        log.LogInfo("Using PSS padding.");
        padding.saltLength = pssMaxSaltLen(settings.hashId, uint32_t(publicKey.getBitLength()));
        flags = KeyFlag::padPss;
    } else if (publicKey.isRsa()) {
        log.LogInfo("Using PCKS1 padding.");
        flags = KeyFlag::padPkcs1;
    }
    NcryptApi& api = NcryptApi::ofProcess();
    uint32_t size = 0;
    const auto sign = [&](uint8_t* out, uint32_t room) {
        const uint32_t status = api->signHash(*key, flags ? &padding : nullptr, hash.getData(),
                                              uint32_t(hash.getSize()), out, room, &size, flags);
        attempt.retryWithNewHandle = status == KeyStatus::cardUnexpected;
        return status;
    };
    if (const uint32_t status = sign(nullptr, 0)) {
        log.LogError("msCngSign.NCryptSignHash failed.");
        log.LogError("Failed to get the signature size.");
        logStatus(status, log);
        return false;
    }
    const uint32_t room = size;
    uint8_t* const out = signature.getAppendPtr(room);
    uint32_t status = sign(out, room);
    if (status == KeyStatus::silentContext) {
        log.LogError(
            "NTE_SILENT_CONTEXT - Provider could not perform the action since the context was acquired as silent.");
        status = sign(out, room);
    }
    if (status) {
        log.LogError("msCngSign.NCryptSignHash failed..");
        log.LogError("Failed to sign.");
        if (status == KeyStatus::notSupported)
            log.LogError("NTE_NOT_SUPPORTED - The requested operation is not supported.");
        logStatus(status, log);
        logCngStorageProviders(log);
        return false;
    }
    signature.setDataSize(size);
    return true;
}

bool ProviderKey::msPadAndSignHash(const DataBuffer& hash, int hashId, DataBuffer& signature, LogBase& log) {
    LogContextExitor context(log, "msPadAndSignHash");
    constexpr size_t longest = 128, shaAndMd5 = 36;
    if (hash.isEmpty() || hash.getSize() > longest) return false;
    const uint32_t algId =
        hashId == HashId::sslShaMd5 || hash.getSize() == shaAndMd5 || !hashId ? 0x8008 : hashIdToAlgId(hashId);
    const auto sign = [&] {
        const auto provider = getCryptoSP(log);
        return provider && CryptSignHash(provider->handle(), KeySpec::signature, algId, hash.bytes(),
                                         hashId ? 0 : uint32_t(LegacyFlag::noHashOid), signature);
    };
    bool isSigned = sign();
    if (!isSigned && platform::lastError() == KeyStatus::badAlgorithm) {
        log.LogHex("algId", algId);
        log.LogError("Failed to create HCRYPTHASH");
        LogContextExitor retry(log, "retryWithEnhancedRsaAesCsp");
        {
            CritSecExitor lock(*this);
            m_info.providerName = enhancedAesProvider;
            m_legacy = nullptr;
        }
        isSigned = sign();
    }
    if (!isSigned) {
        log.LogLastWindowsError();
        return fail(log, "CryptSignHash failed.");
    }
    signature.reverseBytes();
    return true;
}

bool ProviderKey::msCngDecryptWithCert(const Certificate& certificate, const DataBuffer& data, DataBuffer& out,
                                       const DecryptSettings& settings, LogBase& log) {
    LogContextExitor context(log, "msCngDecryptWithCert");
    out.setSecure(true);
    out.clear();
    NcryptApi& api = NcryptApi::ofProcess();
    if (!api.load(log)) return fail(log, "No MS CNG available...");
    logKey(certificate, log);
    if (!msHasPrivateKey(log)) return fail(log, "MS cert has no private key.");
    if (isLegacy()) return fail(log, "No MS CNG available (2)...");
    const Handle key = acquireCngKey(false, log);
    if (!key || !passPin(certificate, *key, "msCngDecryptWithCert", log)) return false;
    const DecryptionPadding padding{cngHashAlgName(settings.hashId), settings.label.data(),
                                    uint32_t(settings.label.size())};
    uint32_t size = 0;
    const auto decrypt = [&](uint8_t* to, uint32_t room) {
        return api->decrypt(*key, data.getData(), uint32_t(data.getSize()), &padding, to, room, &size,
                            settings.oaep ? KeyFlag::padOaep : KeyFlag::padPkcs1);
    };
    if (const uint32_t status = decrypt(nullptr, 0)) {
        log.LogError("msCngDecryptWithCert.NCryptDecrypt failed (1).");
        if (status == KeyStatus::cardUnexpected) log.LogError("SCARD_E_UNEXPECTED");
        logStatus(status, log);
        return false;
    }
    const uint32_t room = size;
    if (const uint32_t status = decrypt(out.getAppendPtr(room), room)) {
        log.LogError("msCngDecryptWithCert.NCryptDecrypt failed (2).");
        logStatus(status, log);
        return false;
    }
    out.setDataSize(size);
    return true;
}

bool ProviderKey::chooseBestEncryptionAlg(StringBuffer& oid, int& keyBits, LogBase& log) {
    // Storage providers have no ciphers: the newest legacy one answers for them.
    const KeyProviderInfo where = info();
    const auto provider = isLegacy() ? acquireCSP(where.providerName, where.providerType, nullptr, false, true, log)
                                     : acquireCSP(enhancedAesProvider, rsaFull, nullptr, false, true, log);
    if (!provider) return fail(log, "Unable to get the certificate's storage provider (CSP)");
    const auto algorithm = provider->chooseBestEncryptionAlg();
    if (!algorithm) return fail(log, "No encryption algorithms available.");
    oid.clear();
    if (!algorithm->getOid(oid)) log.LogError("Unsupported encryption algorithm.");
    log.LogDataSb("alg_name", algorithm->name);
    log.LogDataUint32("alg_bits", algorithm->bits);
    keyBits = int(algorithm->bits);
    return true;
}

Ref<Certificate> findCertByKeyContainer(const CertificateIndex::List& certificates, TextView containerName) {
    for (const auto& certificate : certificates) {
        const auto session = certificate->providerKey();
        const auto* const key = dynamic_cast<const ProviderKey*>(session.get());
        if (key && key->info().containerName.equals(containerName)) return certificate;
    }
    return nullptr;
}

void linkKeptKeys(const CertificateIndex::List& certificates, LogBase& log) {
    if (certificates.empty()) return;
    std::unordered_map<std::string, KeyProviderInfo> keys;
    LogNull quiet;
    const auto textOf = [](const _qvPublicKey& key) {
        StringBuffer text;
        key.getKeyModulus(text);
        return std::string(text.view());
    };
    for (const KeptKey& kept : KeyFolder::ofUser().all()) {
        _qvPublicKey key;
        KeyProviderInfo info;
        info.containerName.setString(kept.name);
        if (key.loadAnyDer(kept.pkcs8, quiet)) keys.emplace(textOf(key), std::move(info));
    }
    if (keys.empty()) return;
    for (const auto& certificate : certificates) {
        _qvPublicKey key;
        if (certificate->providerKey() || !certificate->getCertPublicKey(key, quiet)) continue;
        const auto found = keys.find(textOf(key));
        if (found == keys.end()) continue;
        if (log.isVerbose()) found->second.msPrivateKeyInfo(log);
        certificate->linkToProvider(makeRef<ProviderKey>(found->second, found->first));
    }
}

}  // namespace quarvel
