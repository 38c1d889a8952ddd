#pragma once

#include <memory>

#include "core/SecureData.h"
#include "pki/x509/CertificateIndex.h"
#include "tokens/providers/CryptoSP.h"
#include "tokens/providers/NcryptApi.h"

namespace quarvel {

// Where a certificate's key is kept.
struct KeyProviderInfo {
    StringBuffer providerName = softwareKeyStorageProvider, containerName;
    uint32_t providerType = 0;  // of a legacy provider
    bool machineKeyset = false;
    bool silent = false;
    bool keyExchange = true;

    void msPrivateKeyInfo(LogBase& log) const;
};

// The key of one certificate, with its provider. It opens the key at its first use, and then keeps it. Threads share
// it.
class ProviderKey final : public ProviderKeySession {
public:
    // The certificate's public key tells when another one is in its place.
    ProviderKey(KeyProviderInfo info, TextView publicKey) : m_publicKey(publicKey), m_info(std::move(info)) {}

    KeyProviderInfo info() const;

    bool msHasPrivateKey(LogBase& log) override;
    bool msCertGetPrivateKeyAsDER(DataBuffer& out, bool& notExportable, LogBase& log) override;
    bool msCngSignWithCert(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                           const SignSettings& settings, LogBase& log) override;
    bool msCngDecryptWithCert(const Certificate& certificate, const DataBuffer& data, DataBuffer& out,
                              const DecryptSettings& settings, LogBase& log) override;
    // 1: the provider took the certificate's PIN, 0: it refused it. -1: there is nothing to check, or this PIN was
    // passed before.
    int msCngCheckSmartCardPin(const Certificate& certificate, LogBase& log);
    bool chooseBestEncryptionAlg(StringBuffer& oid, int& keyBits, LogBase& log) override;

private:
    using Handle = std::shared_ptr<KeyStorageHandle>;
    struct Attempt {
        bool reacquireKey = false, retryWithNewHandle = false;
    };

    bool isLegacy() const;
    Handle acquireCngKey(bool anew, LogBase& log);
    std::shared_ptr<CryptoSP> getCryptoSP(LogBase& log);
    enum class PinOutcome { nothingToPass, accepted, refused };
    PinOutcome setPin(const Certificate& certificate, SystemHandle key, uint32_t& status, LogBase& log);
    void rememberPin(const Certificate& certificate, LogBase& log);
    bool passPin(const Certificate& certificate, SystemHandle key, TextView function, LogBase& log);
    void logKey(const Certificate& certificate, LogBase& log) const;
    bool signOnce(const Certificate& certificate, const DataBuffer& hash, DataBuffer& signature,
                  const SignSettings& settings, Attempt& attempt, LogBase& log);
    bool msPadAndSignHash(const DataBuffer& hash, int hashId, DataBuffer& signature, LogBase& log);

    const StringBuffer m_publicKey;
    KeyProviderInfo m_info;
    Handle m_key;
    std::shared_ptr<CryptoSP> m_legacy;
    XString m_lastPin;
    bool m_exportRefused = false;
    qvSecureData m_exported;
    DataBuffer m_protection;
};

// The one whose key has this name.
Ref<Certificate> findCertByKeyContainer(const CertificateIndex::List& certificates, TextView containerName);
// Links certificates to the keys that the user's folder has for them. One that is linked stays so.
void linkKeptKeys(const CertificateIndex::List& certificates, LogBase& log);

}  // namespace quarvel
