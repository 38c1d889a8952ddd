#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/TextView.h"

namespace quarvel {

// The system's storage of keys: functions that are found by their names, so that one may be missing. NcryptApi.h has
// them together, and everybody else calls them there. Names are UTF-16, sizes and numbers have 32 bits, and every
// function gives a KeyStatus.
//
// Behind them are the files of KeyFolder.h.

struct KeyStatus {
    enum : uint32_t {
        done = 0,
        badKey = 0x80090003,
        badAlgorithm = 0x80090008,
        badType = 0x8009000A,
        badKeyState = 0x8009000B,
        noKey = 0x8009000D,
        exists = 0x8009000F,
        noPermission = 0x80090010,
        badProviderType = 0x80090014,
        badPublicKey = 0x80090015,
        badKeySet = 0x80090016,
        keySetNotDefined = 0x80090019,
        providerTypeMismatch = 0x8009001B,
        providerNotFound = 0x8009001E,
        failed = 0x80090020,
        silentContext = 0x80090022,
        badHandle = 0x80090026,
        badParameter = 0x80090027,
        bufferTooSmall = 0x80090028,
        notSupported = 0x80090029,
        noMoreItems = 0x8009002A,
        cardUnexpected = 0x8010001F,
    };
};

inline constexpr const char* softwareKeyStorageProvider = "Microsoft Software Key Storage Provider";

using SystemHandle = uint64_t;  // 0: none

// What functions give to be released by NCryptFreeBuffer.
struct SystemBuffer {
    virtual ~SystemBuffer() = default;
};
struct KeyNameRecord : SystemBuffer {
    std::u16string name, algorithm;
    uint32_t legacyKeySpec = 0, flags = 0;
};
struct ProviderNameRecord {
    std::u16string name, comment;
};
struct ProviderNameList : SystemBuffer {
    std::vector<ProviderNameRecord> providers;
};

struct KeyParameter {
    enum : uint32_t { algorithmOid = 41, algorithmParameters = 42, keyName = 45, password = 46 };
    uint32_t size;
    uint32_t type;
    const void* data;
};
struct KeyParameterList {
    uint32_t version, count;
    const KeyParameter* items;
};
// Behind it stands the salt.
struct PasswordParameters {
    uint32_t iterations, saltSize;
};

struct SignaturePadding {
    const char16_t* hashName;  // none: the bytes are signed as they are
    uint32_t saltLength;       // of PSS
};
struct DecryptionPadding {
    const char16_t* hashName;
    const uint8_t* label;
    uint32_t labelSize;
};

struct KeyFlag {
    enum : uint32_t {
        padPkcs1 = 2,
        padOaep = 4,
        padPss = 8,
        machineKey = 0x20,
        silent = 0x40,
        overwrite = 0x80,
        legacyStore = 0x200,
        doNotFinalize = 0x400,
        persist = 0x80000000
    };
};
struct ExportPolicy {
    enum : uint32_t { allowed = 1, plaintextAllowed = 2, onceAllowed = 4, oncePlaintextAllowed = 8 };
};

// The table of the functions.
struct NcryptFunctions {
    using Status = uint32_t;
    Status (*decrypt)(SystemHandle key, const uint8_t* data, uint32_t size, const DecryptionPadding* padding,
                      uint8_t* out, uint32_t room, uint32_t* count, uint32_t flags);
    Status (*openKey)(SystemHandle provider, SystemHandle* key, const char16_t* name, uint32_t legacyKeySpec,
                      uint32_t flags);
    Status (*importKey)(SystemHandle provider, SystemHandle importKey, const char16_t* blobType,
                        const KeyParameterList* parameters, SystemHandle* key, const uint8_t* data, uint32_t size,
                        uint32_t flags);
    Status (*createPersistedKey)(SystemHandle provider, SystemHandle* key, const char16_t* algorithm,
                                 const char16_t* name, uint32_t legacyKeySpec, uint32_t flags);
    Status (*finalizeKey)(SystemHandle key, uint32_t flags);
    Status (*exportKey)(SystemHandle key, SystemHandle exportKey, const char16_t* blobType,
                        const KeyParameterList* parameters, uint8_t* out, uint32_t room, uint32_t* count,
                        uint32_t flags);
    Status (*enumKeys)(SystemHandle provider, const char16_t* scope, KeyNameRecord** key, SystemBuffer** state,
                       uint32_t flags);
    Status (*freeBuffer)(SystemBuffer* buffer);
    Status (*enumStorageProviders)(uint32_t* count, ProviderNameList** providers, uint32_t flags);
    Status (*openStorageProvider)(SystemHandle* provider, const char16_t* name, uint32_t flags);
    Status (*signHash)(SystemHandle key, const SignaturePadding* padding, const uint8_t* hash, uint32_t size,
                       uint8_t* out, uint32_t room, uint32_t* count, uint32_t flags);
    Status (*freeObject)(SystemHandle object);
    Status (*setProperty)(SystemHandle object, const char16_t* name, const uint8_t* value, uint32_t size,
                          uint32_t flags);
    Status (*getProperty)(SystemHandle object, const char16_t* name, uint8_t* out, uint32_t room, uint32_t* count,
                          uint32_t flags);
};

// The key that a certificate is linked to. One that was put in its place since then is refused: the text is the
// certificate's _qvPublicKey::getKeyModulus.
uint32_t acquireCertificateKey(TextView keyName, bool ofMachine, TextView publicKey, SystemHandle* key);

using SystemFunction = void (*)();
// None for one that is missing.
SystemFunction findKeyStorageFunction(TextView name);

// For tests: takes a function away, or puts another in its place, while it lives. NcryptApi::forget shows it to who has
// looked already.
class KeyStorageFunctionOverride {
public:
    explicit KeyStorageFunctionOverride(const char* name, SystemFunction by = nullptr);
    ~KeyStorageFunctionOverride();
    KeyStorageFunctionOverride(const KeyStorageFunctionOverride&) = delete;
    KeyStorageFunctionOverride& operator=(const KeyStorageFunctionOverride&) = delete;
};

}  // namespace quarvel
