#pragma once

#include "core/ClsBase.h"

namespace quarvel {

class ClsJsonObject;
class ClsPrivateKey;

// Keys in named storage providers of the system. This system has none: lists are empty, and no key is found.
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
    bool failWithoutProvider(TextView method, const XString& storageProvider);

    std::atomic<int> m_legacyKeySpec{keyExchange};
    std::atomic<bool> m_machineKeys{false};
};

}  // namespace quarvel
