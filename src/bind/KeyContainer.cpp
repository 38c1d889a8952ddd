#include "tokens/api/KeyContainer.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

// Private keys that the system keeps under names, each in a file that its user alone can read.
static constexpr Member members[] = {
    // Which key of a legacy provider ExportKey asks for first: 1 for the one that exchanges keys, 2 for the one that
    // signs.
    property<&ClsKeyContainer::get_LegacyKeySpec, &ClsKeyContainer::put_LegacyKeySpec>("LegacyKeySpec"),
    // Whether to work with the machine's keys, which need the right to read /etc/quarvel/keys, and not with the user's
    // own.
    property<&ClsKeyContainer::get_MachineKeys, &ClsKeyContainer::put_MachineKeys>("MachineKeys"),
    // Always false, and deletes nothing: remove the key's file.
    method<&ClsKeyContainer::DeleteKey>("DeleteKey"),
    // Fails for a key that was imported without allowExport.
    method<&ClsKeyContainer::ExportKey>("ExportKey"),
    // A new name for a key: "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}".
    method<&ClsKeyContainer::GenerateUuid>("GenerateUuid"),
    // Replaces the JSON by { storageProvider, key: [{ name, machineKey, algId }] }, with provType in place of algId for
    // legacy providers. Without keys there is no "key".
    method<&ClsKeyContainer::GetKeys>("GetKeys"),
    // Replaces the JSON by { cng: [names], legacy: [names] }. Keys are imported to the first kind alone.
    method<&ClsKeyContainer::GetStorageProviders>("GetStorageProviders"),
    // RSA and EC keys. The name may be any text without a zero byte; one that is taken is refused unless allowOverwrite
    // is set.
    method<&ClsKeyContainer::ImportKey>("ImportKey"),
};

extern constinit const ClassBinding keyContainerBinding = classBinding<ClsKeyContainer>("KeyContainer", members);

}  // namespace quarvel
