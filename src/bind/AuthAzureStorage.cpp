#include "bind/binding.h"
#include "http/api/AuthAzure.h"

namespace quarvel {

// A key for Azure Storage: Rest.SetAuthAzureStorage signs requests with it.
static constexpr Member members[] = {
    // Of the account, in base64.
    secret(property<&ClsAuthAzureStorage::get_AccessKey, &ClsAuthAzureStorage::put_AccessKey>("AccessKey")),
    // Its name, as in ACCOUNT.blob.core.windows.net.
    property<&ClsAuthAzureStorage::get_Account, &ClsAuthAzureStorage::put_Account>("Account"),
    // "SharedKey" or "SharedKeyLite". Must be set.
    property<&ClsAuthAzureStorage::get_Scheme, &ClsAuthAzureStorage::put_Scheme>("Scheme"),
    // "Blob", "Queue", "Table" or "File".
    property<&ClsAuthAzureStorage::get_Service, &ClsAuthAzureStorage::put_Service>("Service"),
    // The version of the service's interface, as in "2021-08-06".
    property<&ClsAuthAzureStorage::get_XMsVersion, &ClsAuthAzureStorage::put_XMsVersion>("XMsVersion"),
};

extern constinit const ClassBinding authAzureStorageBinding =
    classBinding<ClsAuthAzureStorage>("AuthAzureStorage", members);

}  // namespace quarvel
