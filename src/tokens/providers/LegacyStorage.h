#pragma once

#include "core/DataBuffer.h"
#include "core/StringBuffer.h"
#include "tokens/providers/KeyStorage.h"

namespace quarvel {

// The system's older interface to keys, which knows providers with algorithms and containers with one key pair each.
// Functions that fail leave a KeyStatus in platform::lastError(). Outputs are replaced.
//
// Its providers share the RSA keys of KeyStorage.h.

inline constexpr const char* enhancedProvider = "Microsoft Enhanced Cryptographic Provider v1.0";
inline constexpr const char* enhancedAesProvider = "Microsoft Enhanced RSA and AES Cryptographic Provider";

struct LegacyFlag {
    enum : uint32_t {
        newKeySet = 8,
        machineKeySet = 0x20,
        silent = 0x40,
        verifyContext = 0xF0000000,  // the provider alone, without a container
        first = 1,                   // of an enumeration; 0 goes on
        noHashOid = 1
    };
};
enum class ProviderParam : uint32_t {
    algorithms = 1,
    containers = 2,
    name = 4,
    container = 6,
    signaturePin = 33,
    userCertStore = 42
};
enum class KeyParam : uint32_t { permissions = 6, certificate = 26 };
enum class KeySpec : uint32_t { exchange = 1, signature = 2 };
struct AlgorithmRecord {
    uint32_t algId, bits, nameSize;
    char name[20];
};

bool CryptEnumProviders(uint32_t index, uint32_t& type, StringBuffer& name);
// Without a name: the type's own provider.
bool CryptAcquireContext(SystemHandle& provider, TextView container, TextView name, uint32_t type, uint32_t flags);
void CryptReleaseContext(SystemHandle provider);
bool CryptGetProvParam(SystemHandle provider, ProviderParam param, DataBuffer& out, uint32_t flags);
bool CryptSetProvParam(SystemHandle provider, ProviderParam param, TextView value);

bool CryptGetUserKey(SystemHandle provider, KeySpec spec, SystemHandle& key);
// By the text of _qvPublicKey::getKeyModulus
bool isKeyOfContainer(SystemHandle provider, TextView publicKey);
bool CryptGetKeyParam(SystemHandle key, KeyParam param, DataBuffer& out);
bool CryptExportKey(SystemHandle key, DataBuffer& blob);  // a PRIVATEKEYBLOB
void CryptDestroyKey(SystemHandle key);

// Signatures begin with their lowest byte.
bool CryptSignHash(SystemHandle provider, KeySpec spec, uint32_t algId, std::span<const uint8_t> hash, uint32_t flags,
                   DataBuffer& signature);

}  // namespace quarvel
