#include "crypto/hash/SystemHash.h"

#include "core/DataBuffer.h"
#include "core/LogBase.h"
#include "crypto/hash/HashNames.h"

namespace quarvel {

constinit std::atomic<BcryptFunction (*)(TextView name)> findBcryptFunction{nullptr};

namespace {

bool load(BcryptFunctions& all, LogBase& log) {
    const auto find = findBcryptFunction.load();
    if (!find) return false;
    bool isComplete = true;
    const auto take = [&](auto*& function, const char* name) {
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(find(name));
        isComplete = isComplete && function;
    };
    // Who has no keys has no digests either: these are looked for, and never called.
    for (const char* name : {"BCryptGenerateKeyPair", "BCryptFinalizeKeyPair", "BCryptExportKey", "BCryptDestroyKey"})
        isComplete = isComplete && find(name);
    take(all.closeAlgorithmProvider, "BCryptCloseAlgorithmProvider");
    take(all.openAlgorithmProvider, "BCryptOpenAlgorithmProvider");
    take(all.getProperty, "BCryptGetProperty");
    take(all.createHash, "BCryptCreateHash");
    take(all.hashData, "BCryptHashData");
    take(all.destroyHash, "BCryptDestroyHash");
    take(all.finishHash, "BCryptFinishHash");
    return isComplete || fail(log, "BCrypt function(s) not found.");
}

const char16_t* algorithmName(int hashId) {
    switch (hashId) {
        case HashId::sha1:
            return u"SHA1";
        case HashId::sha256:
            return u"SHA256";
        case HashId::sha384:
            return u"SHA384";
        case HashId::sha512:
            return u"SHA512";
    }
    return nullptr;
}

}  // namespace

bool msCngHash(int hashId, const void* data, size_t size, DataBuffer& out, LogBase& log) {
    const char16_t* const name = algorithmName(hashId);
    BcryptFunctions api;
    if (!name || size > UINT32_MAX || !load(api, log)) return false;
    BcryptFunctions::Handle algorithm = 0, hash = 0;
    if (const auto status = api.openAlgorithmProvider(&algorithm, name, nullptr, 0); status < 0) {
        log.LogError("BCryptOpenAlgorithmProvider failed");
        log.LogHex("status", uint32_t(status));
        return false;
    }
    uint32_t objectSize = 0, count = 0;
    DataBuffer object;
    uint8_t digest[128];
    const bool done = [&] {
        if (api.getProperty(algorithm, u"ObjectLength", reinterpret_cast<uint8_t*>(&objectSize), sizeof objectSize,
                            &count, 0) < 0)
            return fail(log, "msCngHash.BCryptGetProperty failed.");
        if (api.createHash(algorithm, &hash, object.getAppendPtr(objectSize + 32), objectSize, nullptr, 0, 0) < 0)
            return fail(log, "msCngHash.BCryptCreateHash failed.");
        if (api.hashData(hash, static_cast<const uint8_t*>(data), uint32_t(size), 0) < 0)
            return fail(log, "msCngHash.BCryptHashData failed.");
        return api.finishHash(hash, digest, uint32_t(hashLen(hashId)), 0) >= 0 ||
               fail(log, "msCngHash.BCryptFinishHash failed.");
    }();
    if (hash) api.destroyHash(hash);
    api.closeAlgorithmProvider(algorithm, 0);
    return done && out.append(digest, hashLen(hashId));
}

}  // namespace quarvel
