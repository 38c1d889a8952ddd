#include "tokens/api/KeyContainer.h"

#include <algorithm>

#include "core/MethodFrame.h"
#include "crypto/Secrets.h"
#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"
#include "pki/api/PrivateKey.h"
#include "platform/Error.h"
#include "tokens/providers/CryptoSP.h"
#include "tokens/providers/StorageProviders.h"

namespace quarvel {

namespace {

constexpr struct {
    uint32_t type;
    const char* name;
} providerTypes[] = {{1, "PROV_RSA_FULL"},      {2, "PROV_RSA_SIG"},        {3, "PROV_DSS"},
                     {4, "PROV_FORTEZZA"},      {5, "PROV_MS_EXCHANGE"},    {6, "PROV_SSL"},
                     {12, "PROV_RSA_SCHANNEL"}, {13, "PROV_DSS_DH"},        {14, "PROV_EC_ECDSA_SIG"},
                     {15, "PROV_EC_ECNRA_SIG"}, {16, "PROV_EC_ECDSA_FULL"}, {17, "PROV_EC_ECNRA_FULL"},
                     {18, "PROV_DH_SCHANNEL"},  {20, "PROV_SPYRUS_LYNKS"},  {21, "PROV_RNG"},
                     {22, "PROV_INTEL_SEC"},    {23, "PROV_REPLACE_OWF"},   {24, "PROV_RSA_AES"}};

const char* provTypeName(uint32_t type) {
    for (const auto& row : providerTypes)
        if (row.type == type) return row.name;
    return "UNKNOWN";
}

// Each container once, under the first type that shows it.
void addLegacyContainerNames(bool machineKeys, const XString& provider, std::vector<_qvKeyContainerInfo>& out,
                             LogBase& log) {
    for (const uint32_t type : {1, 16, 3, 2, 14, 6, 12, 5, 4, 13, 18, 17, 15, 21, 20, 22}) {
        SystemHandle handle;
        const uint32_t flags = LegacyFlag::verifyContext | (machineKeys ? uint32_t(LegacyFlag::machineKeySet) : 0);
        if (!CryptAcquireContext(handle, nullptr, provider, type, flags)) continue;
        constexpr uint32_t noMoreItems = 259;
        DataBuffer name;
        for (uint32_t first = LegacyFlag::first;; first = 0) {
            if (!CryptGetProvParam(handle, ProviderParam::containers, name, first)) {
                const uint32_t reason = platform::lastError();
                if (reason == KeyStatus::noPermission) continue;
                if (reason != noMoreItems) {
                    log.LogError("Failed to get next container name.");
                    log.LogHex("LastError", reason);
                }
                break;
            }
            _qvKeyContainerInfo key;
            key.name.setFromUtf8(name.text());
            key.storageProvider.copyFromX(provider);
            key.machineKey = machineKeys;
            key.providerType = type;
            if (std::ranges::none_of(out, [&](const auto& known) { return known.name.equalsX(key.name); }))
                out.push_back(std::move(key));
        }
        CryptReleaseContext(handle);
    }
}

}  // namespace

void ClsKeyContainer::loadStorageProviderMap(LogBase& log) {
    if (m_providersLoaded) return;
    ExtPtrArraySb cng, legacy;
    msCngListStorageProviders(cng, log);
    listLegacyCsps(legacy, log);
    for (const auto& name : cng) m_providers.insert_or_assign(std::string(name->view()), Generation::cng);
    for (const auto& name : legacy) m_providers.insert_or_assign(std::string(name->view()), Generation::legacy);
    m_providersLoaded = true;
}

ClsKeyContainer::Generation ClsKeyContainer::generationOf(const XString& storageProvider, LogBase& log) {
    loadStorageProviderMap(log);
    log.LogDataX("storageProvider", storageProvider);
    const auto found = m_providers.find(storageProvider.view());
    if (found != m_providers.end()) return found->second;
    log.LogError("Storage provider does not exist.");
    return Generation::none;
}

bool ClsKeyContainer::isCngStorageProvider(const XString& storageProvider, LogBase& log) {
    LogContextExitor context(log, "isCngStorageProvider");
    const Generation generation = generationOf(storageProvider, log);
    if (generation != Generation::none)
        log.LogData("storageProviderType", generation == Generation::cng ? "CNG" : "legacy");
    return generation == Generation::cng;
}

bool ClsKeyContainer::GetStorageProviders(ClsJsonObject& json) {
    MethodFrame frame(*this, "GetStorageProviders", MethodFrame::brief);
    ExtPtrArraySb cng, legacy;
    msCngListStorageProviders(cng, frame.log());
    listLegacyCsps(legacy, frame.log());
    json.clearJson();
    const auto write = [&](const char* array, const ExtPtrArraySb& names) {
        for (int i = 0; i < names.getSize(); ++i)
            json.updateString(array + ('[' + std::to_string(i) + ']'), *names.sbAt(i), frame.log());
    };
    write("cng", cng);
    write("legacy", legacy);
    return true;
}

bool ClsKeyContainer::GetKeys(const XString& storageProvider, ClsJsonObject& json) {
    MethodFrame frame(*this, "GetKeys", MethodFrame::brief);
    LogBase& log = frame.log();
    json.clearJson();
    const Generation generation = generationOf(storageProvider, log);
    if (generation == Generation::none) return frame.finish(false);
    json.updateString("storageProvider", storageProvider, log);
    std::vector<_qvKeyContainerInfo> keys;
    if (generation == Generation::legacy)
        addLegacyContainerNames(m_machineKeys, storageProvider, keys, log);
    else
        cng_addKeyContainerNames(storageProvider, keys, log);
    for (size_t i = 0; i < keys.size(); ++i) {
        const std::string path = "key[" + std::to_string(i) + "].";
        json.updateString(path + "name", keys[i].name, log);
        json.updateBool(path + "machineKey", keys[i].machineKey, log);
        if (keys[i].isCng)
            json.updateString(path + "algId", keys[i].algorithmId, log);
        else
            json.updateString(path + "provType", provTypeName(keys[i].providerType), log);
    }
    return true;
}

bool ClsKeyContainer::ExportKey(const XString& keyName, const XString& storageProvider, bool silent,
                                ClsPrivateKey& key) {
    MethodFrame frame(*this, "ExportKey");
    LogBase& log = frame.log();
    SecretBytes der;
    KeyExportFailure failure;
    const bool exported = isCngStorageProvider(storageProvider, log)
                              ? exportStoredKey({keyName, storageProvider, m_machineKeys, silent}, der, failure, log)
                              : legacyExportPrivateKey(keyName, storageProvider, m_legacyKeySpec == keyExchange,
                                                       m_machineKeys, silent, der, log);
    return frame.finish(exported && key.loadAnyDer(der, log));
}

bool ClsKeyContainer::ImportKey(const XString& keyName, const XString& storageProvider, bool allowOverwrite,
                                bool allowExport, ClsPrivateKey& key) {
    MethodFrame frame(*this, "ImportKey");
    LogBase& log = frame.log();
    if (!isCngStorageProvider(storageProvider, log))
        return frame.finish(
            fail(log,
                 "Importing keys is not possible because this Windows OS does not support Microsoft CNG "
                 "(Cryptographic Next Generation)"));
    SecretBytes der;
    return frame.finish(key.getPkcs8Der(der, log) && cng_importPrivateKey({keyName, storageProvider, m_machineKeys},
                                                                          allowOverwrite, allowExport, der, log));
}

bool ClsKeyContainer::DeleteKey(const XString&, const XString& storageProvider) {
    MethodFrame frame(*this, "DeleteKey");
    isCngStorageProvider(storageProvider, frame.log());
    return frame.finish(fail(frame.log(), "Keys are not deleted here: remove the file that has the key."));
}

bool ClsKeyContainer::GenerateUuid(XString& out) {
    MethodFrame frame(*this, "GenerateUuid");
    out.setFromUtf8("{");
    return frame.finish(generateUuid(out.getUtf8SbRw()) && out.appendUtf8("}"));
}

}  // namespace quarvel
