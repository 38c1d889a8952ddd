#pragma once

#include <map>
#include <string>

#include "core/ClsBase.h"

namespace quarvel {

class ClsJsonObject;
class ClsPrivateKey;

// Private keys that the system's storage providers keep under names. Which providers there are, the object asks once.
class ClsKeyContainer final : public ClsBase {
public:
    static Ref<ClsKeyContainer> createNewCls() { return makeRef<ClsKeyContainer>(); }

    static constexpr int keyExchange = 1, signature = 2;
    int get_LegacyKeySpec() const { return m_legacyKeySpec; }
    void put_LegacyKeySpec(int spec) {
        if (spec == keyExchange || spec == signature) m_legacyKeySpec = spec;
    }
    bool get_MachineKeys() const { return m_machineKeys; }
    void put_MachineKeys(bool machineKeys) { m_machineKeys = machineKeys; }

    bool GetStorageProviders(ClsJsonObject& json);
    bool GetKeys(const XString& storageProvider, ClsJsonObject& json);
    bool ExportKey(const XString& keyName, const XString& storageProvider, bool silent, ClsPrivateKey& key);
    bool ImportKey(const XString& keyName, const XString& storageProvider, bool allowOverwrite, bool allowExport,
                   ClsPrivateKey& key);
    bool DeleteKey(const XString& keyName, const XString& storageProvider);
    bool GenerateUuid(XString& out);

private:
    enum class Generation { none, cng, legacy };

    void loadStorageProviderMap(LogBase& log);
    Generation generationOf(const XString& storageProvider, LogBase& log);
    bool isCngStorageProvider(const XString& storageProvider, LogBase& log);

    std::atomic<int> m_legacyKeySpec{keyExchange};
    std::atomic<bool> m_machineKeys{false};
    std::map<std::string, Generation, std::less<>> m_providers;
    bool m_providersLoaded = false;
};

}  // namespace quarvel
