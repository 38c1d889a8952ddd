#include "bind/binding.h"
#include "http/api/AuthAzure.h"

namespace quarvel {

static constexpr Member members[] = {
    secret(property<&ClsAuthAzureStorage::get_AccessKey, &ClsAuthAzureStorage::put_AccessKey>("AccessKey")),
    property<&ClsAuthAzureStorage::get_Account, &ClsAuthAzureStorage::put_Account>("Account"),
    property<&ClsAuthAzureStorage::get_Scheme, &ClsAuthAzureStorage::put_Scheme>("Scheme"),
    property<&ClsAuthAzureStorage::get_Service, &ClsAuthAzureStorage::put_Service>("Service"),
    property<&ClsAuthAzureStorage::get_XMsVersion, &ClsAuthAzureStorage::put_XMsVersion>("XMsVersion"),
};

extern constinit const ClassBinding authAzureStorageBinding =
    classBinding<ClsAuthAzureStorage>("AuthAzureStorage", members);

}  // namespace quarvel
