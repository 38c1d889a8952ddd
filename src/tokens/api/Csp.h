#pragma once

#include <memory>
#include <optional>

#include "core/ClsBase.h"
#include "tokens/providers/CryptoSP.h"

namespace quarvel {

// A legacy cryptographic service provider, by its name: its algorithms, its containers of keys, and a choice among the
// former. The provider is opened at the first need, also again after a failure.
class ClsCsp final : public ClsBase {
public:
    static Ref<ClsCsp> createNewCls() { return makeRef<ClsCsp>(); }
    ClsCsp();

    void get_ProviderName(XString& out);
    void put_ProviderName(const XString& name);
    int get_ProviderType();
    void get_EncryptAlgorithm(XString& out) { getName(m_encryption, out); }
    int get_EncryptAlgorithmID() { return numberOf(m_encryption, &CryptoAlg::algId); }
    int get_EncryptNumBits() { return numberOf(m_encryption, &CryptoAlg::bits); }
    void get_HashAlgorithm(XString& out) { getName(m_hash, out); }
    int get_HashAlgorithmID() { return numberOf(m_hash, &CryptoAlg::algId); }
    int get_HashNumBits() { return numberOf(m_hash, &CryptoAlg::bits); }
    int get_NumEncryptAlgorithms() const { return m_counts[encryption]; }
    int get_NumHashAlgorithms() const { return m_counts[hash]; }
    int get_NumKeyContainers();
    int get_NumKeyExchangeAlgorithms() const { return m_counts[keyExchange]; }
    int get_NumSignatureAlgorithms() const { return m_counts[signature]; }

    bool Initialize();
    bool HasEncryptAlgorithm(const XString& name, int numBits);
    bool HasHashAlgorithm(const XString& name, int numBits);
    int SetEncryptAlgorithm(const XString& name);
    int SetHashAlgorithm(const XString& name);
    bool NthEncryptionAlgorithm(int index, XString& out);
    int NthEncryptionNumBits(int index);
    bool NthHashAlgorithmName(int index, XString& out);
    int NthHashNumBits(int index);
    bool NthKeyContainerName(int index, XString& out);
    bool NthKeyExchangeAlgorithm(int index, XString& out);
    int NthKeyExchangeNumBits(int index);
    bool NthSignatureAlgorithm(int index, XString& out);
    int NthSignatureNumBits(int index);

private:
    enum Kind { encryption, hash, keyExchange, signature, numKinds };
    using Algorithm = std::optional<CryptoAlg>;

    static bool isOfKind(const CryptoAlg& algorithm, Kind kind);
    void getName(const Algorithm& algorithm, XString& out) const;
    int numberOf(const Algorithm& algorithm, uint32_t CryptoAlg::*number) const;
    bool acquireProvider(LogBase& log);
    void count(const std::vector<CryptoAlg>& algorithms);
    bool countAlgorithms(LogBase& log);
    bool selectDefaultAlgorithms(LogBase& log);
    bool setProviderName(const XString& name, LogBase& log);
    Algorithm nth(TextView method, Kind kind, int index);
    bool nthName(TextView method, Kind kind, int index, XString& out);
    int nthBits(TextView method, Kind kind, int index);

    std::unique_ptr<CryptoSP> m_provider;
    Algorithm m_encryption, m_hash;
    std::atomic<int> m_counts[numKinds]{};
    StringBuffer m_containerName, m_providerName = enhancedProvider;
};

}  // namespace quarvel
