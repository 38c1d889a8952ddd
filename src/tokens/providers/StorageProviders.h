#pragma once

#include <vector>

#include "core/PtrArray.h"
#include "tokens/providers/NcryptApi.h"

namespace quarvel {

// A key that a provider has, of either generation.
struct _qvKeyContainerInfo {
    XString name, storageProvider;
    bool machineKey = false;
    bool isCng = false;
    uint32_t providerType = 0;  // of a legacy provider
    StringBuffer algorithmId;   // of the other ones
    uint32_t legacyKeySpec = 0;
};

// The keys of storage providers. Lists are appended to.

bool msCngListStorageProviders(ExtPtrArraySb& names, LogBase& log);
// Logs them all, whatever the log's settings.
void logCngStorageProviders(LogBase& log);
// Those whose names the list doesn't have yet. True for a provider without keys, too.
bool cng_addKeyContainerNames(TextView provider, std::vector<_qvKeyContainerInfo>& out, LogBase& log);

bool msCngGetKeyAlgorithmGroup(SystemHandle key, StringBuffer& group, LogBase& log);
bool msCngGetKeyExportPolicy(SystemHandle key, uint32_t& policy, LogBase& log);  // ExportPolicy

struct KeyPlace {
    XString keyName, provider;
    bool machineKeyset = false, silent = true;
};
struct KeyExportFailure {
    enum Stage { none, openingProvider, openingKey, askingSize, exporting };
    Stage stage = none;
    uint32_t status = 0;
    bool notExportable = false;  // the key's policy forbids it
};
// As PKCS#8 under the password.
bool cng_exportPrivateKey(const KeyPlace& place, const XString& password, DataBuffer& out, KeyExportFailure& failure,
                          LogBase& log);
// The same in the clear: the password that is between is made for the call.
bool exportStoredKey(const KeyPlace& place, DataBuffer& pkcs8, KeyExportFailure& failure, LogBase& log);
bool cng_importPrivateKey(const KeyPlace& place, bool allowOverwrite, bool allowExport, const DataBuffer& pkcs8,
                          LogBase& log);

}  // namespace quarvel
