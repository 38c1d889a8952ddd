#include "tokens/providers/KeyStorage.h"

#include <cstring>
#include <memory>

#include "core/LogBase.h"
#include "crypto/cipher/Crypt.h"
#include "crypto/hash/HashNames.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "platform/Error.h"
#include "tokens/providers/KeyFolder.h"

namespace quarvel {

namespace {

struct Object {
    virtual ~Object() = default;
};
struct Provider : Object {};
struct Key : Object {
    bool ofMachine = false, overwrites = false;
    KeptKey kept;
    _qvPublicKey key;

    KeyFolder folder() const { return ofMachine ? KeyFolder::ofMachine() : KeyFolder::ofUser(); }
    bool load() {
        LogNull log;
        return key.loadAnyDer(kept.pkcs8, log) && key.isPrivateKey();
    }
};

SystemHandle handleOf(std::unique_ptr<Object> object) { return SystemHandle(object.release()); }
template <class T>
T* objectOf(SystemHandle handle) {
    return dynamic_cast<T*>(reinterpret_cast<Object*>(handle));
}

XString utf8(const char16_t* text) {
    XString out;
    if (text) out.setFromUtf16(text);
    return out;
}
bool equal(const char16_t* a, std::u16string_view b) { return a && a == b; }

// Without room for the bytes it tells how many there will be.
uint32_t give(std::span<const uint8_t> bytes, uint8_t* out, uint32_t room, uint32_t* count) {
    if (!count) return KeyStatus::badParameter;
    *count = uint32_t(bytes.size());
    if (!out) return KeyStatus::done;
    if (room < bytes.size()) return KeyStatus::bufferTooSmall;
    memcpy(out, bytes.data(), bytes.size());
    return KeyStatus::done;
}

const KeyParameter* find(const KeyParameterList* list, uint32_t type) {
    for (uint32_t i = 0; list && i < list->count; ++i)
        if (list->items[i].type == type) return &list->items[i];
    return nullptr;
}

int hashIdOf(const char16_t* name) { return name ? hashNameToIdLenient(utf8(name)) : int(HashId::none); }

// Providers and their keys

uint32_t enumStorageProviders(uint32_t* count, ProviderNameList** providers, uint32_t) {
    auto list = std::make_unique<ProviderNameList>();
    list->providers.push_back({XString(softwareKeyStorageProvider).getUtf16(), u""});
    *count = uint32_t(list->providers.size());
    *providers = list.release();
    return KeyStatus::done;
}

uint32_t openStorageProvider(SystemHandle* provider, const char16_t* name, uint32_t) {
    if (name && !utf8(name).equalsIgnoreCaseUsAscii(softwareKeyStorageProvider)) return KeyStatus::providerNotFound;
    *provider = handleOf(std::make_unique<Provider>());
    return KeyStatus::done;
}

struct KeyNames : SystemBuffer {
    std::vector<KeyNameRecord> keys;
    size_t next = 0;
};

uint32_t enumKeys(SystemHandle provider, const char16_t*, KeyNameRecord** key, SystemBuffer** state, uint32_t) {
    if (!objectOf<Provider>(provider)) return KeyStatus::badHandle;
    if (!*state) {
        auto names = std::make_unique<KeyNames>();
        for (const bool ofMachine : {false, true})
            for (const KeptKey& kept : (ofMachine ? KeyFolder::ofMachine() : KeyFolder::ofUser()).all()) {
                KeyNameRecord record;
                record.name = kept.name.getUtf16View();
                record.algorithm = XString(kept.algorithm).getUtf16View();
                record.flags = ofMachine ? uint32_t(KeyFlag::machineKey) : 0;
                names->keys.push_back(std::move(record));
            }
        *state = names.release();
    }
    auto& names = static_cast<KeyNames&>(**state);
    if (names.next == names.keys.size()) return KeyStatus::noMoreItems;
    *key = new KeyNameRecord(names.keys[names.next++]);
    return KeyStatus::done;
}

uint32_t openKey(SystemHandle provider, SystemHandle* handle, const char16_t* name, uint32_t, uint32_t flags) {
    if (!objectOf<Provider>(provider)) return KeyStatus::badHandle;
    auto key = std::make_unique<Key>();
    key->ofMachine = flags & KeyFlag::machineKey;
    if (!key->folder().load(utf8(name), key->kept)) return platform::lastError();
    if (!key->load()) return KeyStatus::badKey;
    *handle = handleOf(std::move(key));
    return KeyStatus::done;
}

uint32_t importKey(SystemHandle provider, SystemHandle, const char16_t* blobType, const KeyParameterList* parameters,
                   SystemHandle* handle, const uint8_t* data, uint32_t size, uint32_t flags) {
    const KeyParameter* const name = find(parameters, KeyParameter::keyName);
    if (!objectOf<Provider>(provider)) return KeyStatus::badHandle;
    if (!equal(blobType, u"PKCS8_PRIVATEKEY") || !name) return KeyStatus::notSupported;
    auto key = std::make_unique<Key>();
    key->ofMachine = flags & KeyFlag::machineKey;
    key->overwrites = flags & KeyFlag::overwrite;
    key->kept.name = utf8(static_cast<const char16_t*>(name->data));
    key->kept.pkcs8.append(data, size);
    if (!key->load()) return KeyStatus::badKey;
    key->kept.algorithm = keyAlgorithmName(key->key);
    if (key->kept.algorithm.empty()) return KeyStatus::notSupported;
    KeptKey old;
    if (!key->overwrites && key->folder().load(key->kept.name, old)) return KeyStatus::exists;
    *handle = handleOf(std::move(key));
    return KeyStatus::done;
}

uint32_t createPersistedKey(SystemHandle, SystemHandle*, const char16_t*, const char16_t*, uint32_t, uint32_t) {
    return KeyStatus::notSupported;  // keys are made elsewhere, and imported
}

uint32_t finalizeKey(SystemHandle handle, uint32_t) {
    const Key* const key = objectOf<Key>(handle);
    if (!key) return KeyStatus::badHandle;
    return key->folder().store(key->kept, key->overwrites) ? uint32_t(KeyStatus::done) : platform::lastError();
}

uint32_t exportKey(SystemHandle handle, SystemHandle, const char16_t* blobType, const KeyParameterList* parameters,
                   uint8_t* out, uint32_t room, uint32_t* count, uint32_t) {
    const Key* const key = objectOf<Key>(handle);
    if (!key) return KeyStatus::badHandle;
    if (!(key->kept.exportPolicy & (ExportPolicy::allowed | ExportPolicy::plaintextAllowed)))
        return KeyStatus::notSupported;
    const KeyParameter* const password = find(parameters, KeyParameter::password);
    const KeyParameter* const oid = find(parameters, KeyParameter::algorithmOid);
    const KeyParameter* const how = find(parameters, KeyParameter::algorithmParameters);
    Pkcs12Encryption encryption;
    PasswordParameters given;
    if (!equal(blobType, u"PKCS8_PRIVATEKEY") || !password || !oid || !how || how->size < sizeof given ||
        !pkcs12CipherByOid(static_cast<const char*>(oid->data), encryption))
        return KeyStatus::badParameter;
    memcpy(&given, how->data, sizeof given);
    if (given.saltSize > how->size - sizeof given) return KeyStatus::badParameter;
    encryption.rounds = given.iterations;
    encryption.salt.append(static_cast<const uint8_t*>(how->data) + sizeof given, given.saltSize);

    XString secret = utf8(static_cast<const char16_t*>(password->data));
    secret.setSecure(true);
    DataBuffer encrypted, der;
    LogNull log;
    if (!encryptPkcs12(key->kept.pkcs8, secret, encrypted, encryption, log)) return KeyStatus::failed;
    auto algorithm = Asn1::newSequence(), settings = Asn1::newSequence(), whole = Asn1::newSequence();
    settings->appendPart(Asn1::newOctetString(encryption.salt.bytes()));
    settings->appendPart(Asn1::newInteger(encryption.rounds));
    algorithm->appendPart(Asn1::newOid(static_cast<const char*>(oid->data)));
    algorithm->appendPart(std::move(settings));
    whole->appendPart(std::move(algorithm));
    whole->appendPart(Asn1::newOctetString(encrypted.bytes()));
    return whole->EncodeToDer(der, log) ? give(der.bytes(), out, room, count) : uint32_t(KeyStatus::failed);
}

// What keys do

uint32_t signHash(SystemHandle handle, const SignaturePadding* padding, const uint8_t* bytes, uint32_t size,
                  uint8_t* out, uint32_t room, uint32_t* count, uint32_t flags) {
    const Key* const key = objectOf<Key>(handle);
    if (!key) return KeyStatus::badHandle;
    const std::span<const uint8_t> hash(bytes, size);
    DataBuffer signature;
    LogNull log;
    bool isSigned = false;
    if (const rsa_key* rsa = key->key.rsaKey()) {
        if (!out && count) return (*count = uint32_t(rsa->getModulusByteLen()), uint32_t(KeyStatus::done));
        const int hashId = hashIdOf(padding ? padding->hashName : nullptr);
        if (padding && flags & KeyFlag::padPss)
            isSigned = Rsa2::signPss(hash, *rsa, signature, hashId, int(padding->saltLength), log);
        else if (hashId == HashId::none)
            isSigned = Rsa2::signSslSig(hash, *rsa, signature, log);
        else
            isSigned = Rsa2::padAndSignHash(hash, *rsa, RsaHalf::privateKey, signature, {.hashId = hashId}, log);
    } else if (const _qvEccKey* ecc = key->key.eccKey()) {
        if (!out && count) return (*count = uint32_t(2 * ecc->curve.size()), uint32_t(KeyStatus::done));
        _qvPrngR250 random;
        isSigned = ecc->eccSignHash(hash, random, signature, _qvEccKey::Form::raw, log);
    }
    return isSigned ? give(signature.bytes(), out, room, count) : uint32_t(KeyStatus::failed);
}

uint32_t decrypt(SystemHandle handle, const uint8_t* data, uint32_t size, const DecryptionPadding* padding,
                 uint8_t* out, uint32_t room, uint32_t* count, uint32_t flags) {
    const Key* const key = objectOf<Key>(handle);
    if (!key) return KeyStatus::badHandle;
    const rsa_key* const rsa = key->key.rsaKey();
    if (!rsa) return KeyStatus::notSupported;
    // No message is longer than this; the size itself would tell of the padding.
    if (!out && count) return (*count = uint32_t(rsa->getModulusByteLen()), uint32_t(KeyStatus::done));
    RsaEncryption settings;
    if (flags & KeyFlag::padOaep) {
        if (!padding) return KeyStatus::badParameter;
        settings.padding = RsaPadding::oaep;
        settings.oaepHash = settings.mgfHash = hashIdOf(padding->hashName);
        settings.label = {padding->label, padding->labelSize};
    }
    SecretBytes plain;
    LogNull log;
    if (!Rsa2::rsaDecrypt({data, size}, *rsa, RsaHalf::privateKey, plain, settings, log)) return KeyStatus::failed;
    return give(plain.bytes(), out, room, count);
}

// Properties

uint32_t setProperty(SystemHandle handle, const char16_t* name, const uint8_t* value, uint32_t size, uint32_t) {
    Key* const key = objectOf<Key>(handle);
    if (!key) return KeyStatus::badHandle;
    if (!equal(name, u"Export Policy")) return KeyStatus::notSupported;
    if (size != sizeof key->kept.exportPolicy) return KeyStatus::badParameter;
    memcpy(&key->kept.exportPolicy, value, size);
    return KeyStatus::done;
}

uint32_t getProperty(SystemHandle handle, const char16_t* name, uint8_t* out, uint32_t room, uint32_t* count,
                     uint32_t) {
    const Key* const key = objectOf<Key>(handle);
    const auto bytes = [](const void* value, size_t size) {
        return std::span(static_cast<const uint8_t*>(value), size);
    };
    if (key && equal(name, u"Export Policy"))
        return give(bytes(&key->kept.exportPolicy, sizeof key->kept.exportPolicy), out, room, count);
    if (key && equal(name, u"Algorithm Group")) {
        const std::u16string group = key->kept.isRsa() ? u"RSA" : u"ECDSA";
        return give(bytes(group.c_str(), (group.size() + 1) * sizeof(char16_t)), out, room, count);
    }
    return key || objectOf<Provider>(handle) ? KeyStatus::notSupported : KeyStatus::badHandle;
}

uint32_t freeBuffer(SystemBuffer* buffer) { return (delete buffer, KeyStatus::done); }
uint32_t freeObject(SystemHandle handle) { return (delete reinterpret_cast<Object*>(handle), KeyStatus::done); }

template <class Function>
SystemFunction any(Function* function) {
    return reinterpret_cast<SystemFunction>(function);
}
const struct {
    const char* name;
    SystemFunction function;
} functions[] = {
    {"NCryptDecrypt", any(decrypt)},
    {"NCryptOpenKey", any(openKey)},
    {"NCryptImportKey", any(importKey)},
    {"NCryptCreatePersistedKey", any(createPersistedKey)},
    {"NCryptFinalizeKey", any(finalizeKey)},
    {"NCryptExportKey", any(exportKey)},
    {"NCryptEnumKeys", any(enumKeys)},
    {"NCryptFreeBuffer", any(freeBuffer)},
    {"NCryptEnumStorageProviders", any(enumStorageProviders)},
    {"NCryptOpenStorageProvider", any(openStorageProvider)},
    {"NCryptSignHash", any(signHash)},
    {"NCryptFreeObject", any(freeObject)},
    {"NCryptSetProperty", any(setProperty)},
    {"NCryptGetProperty", any(getProperty)},
};

std::vector<std::pair<std::string_view, SystemFunction>> overrides;

}  // namespace

uint32_t acquireCertificateKey(TextView keyName, bool ofMachine, TextView publicKey, SystemHandle* handle) {
    auto key = std::make_unique<Key>();
    key->ofMachine = ofMachine;
    if (!key->folder().load(keyName, key->kept)) return platform::lastError();
    if (!key->load()) return KeyStatus::badKey;
    StringBuffer own;
    key->key.getKeyModulus(own);
    if (!own.equals(publicKey)) return KeyStatus::badPublicKey;
    *handle = handleOf(std::move(key));
    return KeyStatus::done;
}

SystemFunction findKeyStorageFunction(TextView name) {
    for (const auto& [overridden, by] : overrides)
        if (name.view() == overridden) return by;
    for (const auto& row : functions)
        if (name.view() == row.name) return row.function;
    return nullptr;
}

KeyStorageFunctionOverride::KeyStorageFunctionOverride(const char* name, SystemFunction by) {
    overrides.emplace_back(name, by);
}
KeyStorageFunctionOverride::~KeyStorageFunctionOverride() { overrides.pop_back(); }

}  // namespace quarvel
