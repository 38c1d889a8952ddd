#include "tokens/providers/LegacyStorage.h"

#include <algorithm>
#include <memory>

#include "core/LogBase.h"
#include "crypto/hash/HashNames.h"
#include "crypto/pk/RsaEngine.h"
#include "platform/Error.h"
#include "tokens/providers/KeyFolder.h"

namespace quarvel {

namespace {

bool failWith(uint32_t status) { return (platform::setLastError(status), false); }

struct Algorithm {
    uint32_t id, bits;
    const char* name;
    int hashId = HashId::none;
};
constexpr Algorithm aes[] = {{0x660E, 128, "AES 128"}, {0x660F, 192, "AES 192"}, {0x6610, 256, "AES 256"}};
constexpr Algorithm common[] = {
    {0x6602, 128, "RC2"},
    {0x6801, 128, "RC4"},
    {0x6601, 56, "DES"},
    {0x6609, 112, "3DES TWO KEY"},
    {0x6603, 168, "3DES"},
    {0x8004, 160, "SHA-1", HashId::sha1},
    {0x8001, 128, "MD2", HashId::md2},
    {0x8002, 128, "MD4", HashId::md4},
    {0x8003, 128, "MD5", HashId::md5},
    {0x2400, 2048, "RSA_SIGN"},
    {0xA400, 2048, "RSA_KEYX"},
};
constexpr Algorithm sha2[] = {{0x800C, 256, "SHA-256", HashId::sha256},
                              {0x800D, 384, "SHA-384", HashId::sha384},
                              {0x800E, 512, "SHA-512", HashId::sha512}};

struct ProviderKind {
    const char* name;
    uint32_t type;
    bool hasAes;
};
// In the order in which they are listed, and with the types under which they are there.
constexpr ProviderKind kinds[] = {
    {enhancedProvider, 1, false}, {enhancedAesProvider, 1, true}, {enhancedAesProvider, 24, true}};

struct Object {
    virtual ~Object() = default;
};
struct Provider : Object {
    const ProviderKind* kind = nullptr;
    bool ofMachine = false;
    KeptKey key;  // of the container that is open
    std::vector<Algorithm> algorithms;
    std::vector<XString> containers;
    size_t nextAlgorithm = 0, nextContainer = 0;

    KeyFolder folder() const { return ofMachine ? KeyFolder::ofMachine() : KeyFolder::ofUser(); }
    void listAlgorithms() {
        algorithms.clear();
        if (kind->hasAes) algorithms.assign(std::begin(aes), std::end(aes));
        algorithms.insert(algorithms.end(), std::begin(common), std::end(common));
        if (kind->hasAes) algorithms.insert(algorithms.end(), std::begin(sha2), std::end(sha2));
    }
};
struct Key : Object {
    uint32_t exportPolicy = 0;
    rsa_key rsa;
};

template <class T>
T* objectOf(SystemHandle handle) {
    return dynamic_cast<T*>(reinterpret_cast<Object*>(handle));
}

bool loadRsa(const KeptKey& kept, rsa_key& out) {
    LogNull log;
    _qvPublicKey key;
    if (kept.pkcs8.isEmpty()) return failWith(KeyStatus::noKey);
    return (key.loadAnyDer(kept.pkcs8, log) && key.isRsa() && out.copyFrom(*key.rsaKey())) ||
           failWith(KeyStatus::badKey);
}

}  // namespace

bool CryptEnumProviders(uint32_t index, uint32_t& type, StringBuffer& name) {
    constexpr const ProviderKind* listed[] = {&kinds[0], &kinds[2]};  // each once
    if (index >= std::size(listed)) return failWith(259);
    type = listed[index]->type;
    return name.setString(listed[index]->name);
}

bool CryptAcquireContext(SystemHandle& out, TextView container, TextView name, uint32_t type, uint32_t flags) {
    auto provider = std::make_unique<Provider>();
    const auto isNamed = [&](const ProviderKind& kind) { return StringBuffer(name).equalsNoCase(kind.name); };
    for (const ProviderKind& kind : kinds)
        if (!provider->kind && kind.type == type && (name.isNone() || isNamed(kind))) provider->kind = &kind;
    if (!provider->kind)
        return failWith(std::ranges::any_of(kinds, isNamed) ? KeyStatus::providerTypeMismatch
                                                            : KeyStatus::keySetNotDefined);
    provider->ofMachine = flags & LegacyFlag::machineKeySet;
    if ((flags & LegacyFlag::verifyContext) != LegacyFlag::verifyContext) {
        const bool isThere = provider->folder().load(container, provider->key);
        if (isThere && !provider->key.isRsa()) return failWith(KeyStatus::badKeySet);
        if (isThere && flags & LegacyFlag::newKeySet) return failWith(KeyStatus::exists);
        if (!isThere && !(flags & LegacyFlag::newKeySet)) return false;
        provider->key.name.setFromUtf8(container);  // a new one has no key yet, and no file
    }
    out = SystemHandle(static_cast<Object*>(provider.release()));
    return true;
}

void CryptReleaseContext(SystemHandle provider) { delete reinterpret_cast<Object*>(provider); }

bool CryptGetProvParam(SystemHandle handle, ProviderParam param, DataBuffer& out, uint32_t flags) {
    Provider* const provider = objectOf<Provider>(handle);
    out.clear();
    if (!provider) return failWith(KeyStatus::badHandle);
    switch (param) {
        case ProviderParam::name:
            return out.appendStr(provider->kind->name);
        case ProviderParam::container:
            return provider->key.name.isEmpty() ? failWith(KeyStatus::badKeySet) : out.appendStr(provider->key.name);
        case ProviderParam::algorithms: {
            if (flags & LegacyFlag::first) (provider->listAlgorithms(), provider->nextAlgorithm = 0);
            if (provider->nextAlgorithm >= provider->algorithms.size()) return failWith(259);
            const Algorithm& each = provider->algorithms[provider->nextAlgorithm++];
            AlgorithmRecord record{each.id, each.bits, uint32_t(strlen(each.name)), {}};
            std::copy_n(each.name, record.nameSize, record.name);
            return out.append(&record, sizeof record);
        }
        case ProviderParam::containers: {
            if (flags & LegacyFlag::first) {
                provider->containers.clear();
                provider->nextContainer = 0;
                for (const KeptKey& key : provider->folder().all())
                    if (key.isRsa()) provider->containers.push_back(key.name);
            }
            if (provider->nextContainer >= provider->containers.size()) return failWith(259);
            return out.appendStr(provider->containers[provider->nextContainer++]);
        }
        default:
            return failWith(KeyStatus::badType);
    }
}

bool CryptSetProvParam(SystemHandle, ProviderParam, TextView) { return failWith(KeyStatus::badType); }

bool CryptGetUserKey(SystemHandle handle, KeySpec, SystemHandle& out) {
    const Provider* const provider = objectOf<Provider>(handle);
    if (!provider) return failWith(KeyStatus::badHandle);
    auto key = std::make_unique<Key>();
    key->exportPolicy = provider->key.exportPolicy;
    if (!loadRsa(provider->key, key->rsa)) return false;
    out = SystemHandle(static_cast<Object*>(key.release()));
    return true;
}

bool isKeyOfContainer(SystemHandle handle, TextView publicKey) {
    const Provider* const provider = objectOf<Provider>(handle);
    _qvPublicKey key;
    StringBuffer own;
    LogNull log;
    if (!provider || !key.loadAnyDer(provider->key.pkcs8, log)) return failWith(KeyStatus::noKey);
    key.getKeyModulus(own);
    return own.equals(publicKey) || failWith(KeyStatus::badPublicKey);
}

bool CryptGetKeyParam(SystemHandle handle, KeyParam param, DataBuffer& out) {
    const Key* const key = objectOf<Key>(handle);
    out.clear();
    if (!key) return failWith(KeyStatus::badHandle);
    if (param != KeyParam::permissions) return failWith(KeyStatus::badType);  // no certificate is kept with a key
    constexpr uint32_t all = 0x3B, mayExport = 4;
    return out.appendUint32LE(key->exportPolicy ? all | mayExport : all);
}

bool CryptExportKey(SystemHandle handle, DataBuffer& blob) {
    const Key* const key = objectOf<Key>(handle);
    blob.setSecure(true);
    blob.clear();
    if (!key) return failWith(KeyStatus::badHandle);
    if (!(key->exportPolicy & (ExportPolicy::allowed | ExportPolicy::plaintextAllowed)))
        return failWith(KeyStatus::badKeyState);
    const rsa_key& rsa = key->rsa;
    const size_t whole = rsa.getModulusByteLen(), half = (whole + 1) / 2;
    constexpr uint32_t keyExchange = 0xA400;
    if (rsa.e.bitCount() > 32) return failWith(KeyStatus::badKey);
    blob.append(std::to_array<uint8_t>({7, 2, 0, 0}));
    blob.appendUint32LE(keyExchange);
    blob.appendStr("RSA2");
    blob.appendUint32LE(uint32_t(rsa.getModulusBitLen()));
    blob.appendUint32LE(mp_get_u32(rsa.e));
    const std::pair<const MpInt*, size_t> numbers[] = {{&rsa.n, whole}, {&rsa.p, half},  {&rsa.q, half},
                                                       {&rsa.dP, half}, {&rsa.dQ, half}, {&rsa.qInv, half},
                                                       {&rsa.d, whole}};
    for (const auto& [number, size] : numbers) {
        SecretBytes bytes;
        if (!mpIntToDbPadded(*number, size, bytes)) return (blob.secureClear(), failWith(KeyStatus::badKey));
        bytes.reverseBytes();
        blob.appendDb(bytes);
    }
    return true;
}

void CryptDestroyKey(SystemHandle key) { delete reinterpret_cast<Object*>(key); }

bool CryptSignHash(SystemHandle handle, KeySpec, uint32_t algId, std::span<const uint8_t> hash, uint32_t flags,
                   DataBuffer& signature) {
    Provider* const provider = objectOf<Provider>(handle);
    if (!provider) return failWith(KeyStatus::badHandle);
    constexpr uint32_t shaAndMd5 = 0x8008;  // of old TLS: the bytes have no digest's name
    int hashId = HashId::none;
    if (algId != shaAndMd5) {
        provider->listAlgorithms();
        const auto at = std::ranges::find(provider->algorithms, algId, &Algorithm::id);
        if (at == provider->algorithms.end() || at->hashId == HashId::none) return failWith(KeyStatus::badAlgorithm);
        if (!(flags & LegacyFlag::noHashOid)) hashId = at->hashId;
    }
    rsa_key key;
    LogNull log;
    if (!loadRsa(provider->key, key)) return false;
    const bool isSigned = hashId == HashId::none ? Rsa2::signSslSig(hash, key, signature, log)
                                                 : Rsa2::padAndSignHash(hash, key, RsaHalf::privateKey, signature,
                                                                        {.hashId = hashId}, log);
    signature.reverseBytes();
    return isSigned || failWith(KeyStatus::failed);
}

}  // namespace quarvel
