#include "tokens/api/KeyContainer.h"

#include "bind/binding.h"
#include "json/api/JsonObject.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsKeyContainer::get_LegacyKeySpec, &ClsKeyContainer::put_LegacyKeySpec>("LegacyKeySpec"),
    property<&ClsKeyContainer::get_MachineKeys, &ClsKeyContainer::put_MachineKeys>("MachineKeys"),
    method<&ClsKeyContainer::DeleteKey>("DeleteKey"),
    method<&ClsKeyContainer::ExportKey>("ExportKey"),
    method<&ClsKeyContainer::GenerateUuid>("GenerateUuid"),
    method<&ClsKeyContainer::GetKeys>("GetKeys"),
    method<&ClsKeyContainer::GetStorageProviders>("GetStorageProviders"),
    method<&ClsKeyContainer::ImportKey>("ImportKey"),
};

extern constinit const ClassBinding keyContainerBinding = classBinding<ClsKeyContainer>("KeyContainer", members);

}  // namespace quarvel
