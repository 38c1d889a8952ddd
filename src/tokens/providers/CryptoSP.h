#pragma once

#include <memory>
#include <optional>

#include "core/PtrArray.h"
#include "tokens/providers/LegacyStorage.h"

namespace quarvel {

// An algorithm as a provider lists it: its number, the length of its keys or digests, its name.
class CryptoAlg {
public:
    CryptoAlg(uint32_t algId, uint32_t bits, TextView name) : algId(algId), bits(bits), name(name) {}

    enum Class : uint32_t { signature = 0x2000, message = 0x4000, data = 0x6000, hash = 0x8000, keyExchange = 0xA000 };
    bool isEncryptionAlg() const { return is(data) || is(message); }
    bool isHashAlg() const { return is(hash); }
    bool isKeyExchangeAlg() const { return is(keyExchange); }
    bool isSignatureAlg() const { return is(signature); }

    // Appends. False for one that is not known, though there may be a likely identifier.
    bool getOid(StringBuffer& oid) const;

    uint32_t algId, bits;
    StringBuffer name;

private:
    bool is(Class kind) const { return (algId & 0xE000) == kind; }
};

// By a HashId; SHA-1 for digests that providers don't have.
uint32_t hashIdToAlgId(int hashId);

// A legacy provider that is open, with the container of a key or without one.
class CryptoSP {
public:
    ~CryptoSP() { CryptReleaseContext(m_handle); }
    CryptoSP(const CryptoSP&) = delete;
    CryptoSP& operator=(const CryptoSP&) = delete;

    std::vector<CryptoAlg> getAlgorithms() const;
    std::optional<CryptoAlg> chooseBestEncryptionAlg() const;
    bool hasEncryptionAlg(TextView name, uint32_t bits) const;
    bool hasHashAlg(TextView name, uint32_t bits) const;
    bool getNthContainerName(int index, StringBuffer& out) const;  // appends
    uint32_t getNumContainers() const;
    const StringBuffer& getContainerName() const { return m_containerName; }
    const StringBuffer& getProviderName() const { return m_providerName; }
    uint32_t getProviderType() const { return m_type; }
    SystemHandle handle() const { return m_handle; }

private:
    friend std::unique_ptr<CryptoSP> acquireCSP(TextView, uint32_t, TextView, bool, bool, LogBase&);
    CryptoSP(SystemHandle handle, uint32_t type);

    const SystemHandle m_handle;
    const uint32_t m_type;
    StringBuffer m_containerName, m_providerName;
};

// Without a provider's name: the type's own. A verify context has no container, whatever is asked for.
std::unique_ptr<CryptoSP> acquireCSP(TextView providerName, uint32_t providerType, TextView keyContainer,
                                     bool machineKeyset, bool verifyContext, LogBase& log);
// With the option "PreferCNG" those of StorageProviders.h take their place. Appends.
bool listLegacyCsps(ExtPtrArraySb& out, LogBase& log);

// The private key of a container, as PKCS#1.
bool cryptoKeyExport(SystemHandle key, DataBuffer& out, bool& notExportable, LogBase& log);
bool legacyExportPrivateKey(const XString& containerName, const XString& providerName, bool keyExchange,
                            bool machineKeyset, bool silent, DataBuffer& out, LogBase& log);

}  // namespace quarvel
