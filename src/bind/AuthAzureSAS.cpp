#include "bind/binding.h"
#include "http/api/AuthAzure.h"

namespace quarvel {

static constexpr Member members[] = {
    secret(property<&ClsAuthAzureSAS::get_AccessKey, &ClsAuthAzureSAS::put_AccessKey>("AccessKey")),
    property<&ClsAuthAzureSAS::get_StringToSign, &ClsAuthAzureSAS::put_StringToSign>("StringToSign"),
    method<&ClsAuthAzureSAS::Clear>("Clear"),
    method<&ClsAuthAzureSAS::GenerateToken>("GenerateToken"),
    method<&ClsAuthAzureSAS::SetNonTokenParam>("SetNonTokenParam"),
    method<&ClsAuthAzureSAS::SetTokenParam>("SetTokenParam"),
};

extern constinit const ClassBinding authAzureSASBinding = classBinding<ClsAuthAzureSAS>("AuthAzureSAS", members);

}  // namespace quarvel
