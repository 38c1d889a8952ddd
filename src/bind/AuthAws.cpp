#include "http/api/AuthAws.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsAuthAws::get_AccessKey, &ClsAuthAws::put_AccessKey>("AccessKey"),
    property<&ClsAuthAws::get_CanonicalizedResourceV2, &ClsAuthAws::put_CanonicalizedResourceV2>(
        "CanonicalizedResourceV2"),
    property<&ClsAuthAws::get_PrecomputedMd5, &ClsAuthAws::put_PrecomputedMd5>("PrecomputedMd5"),
    property<&ClsAuthAws::get_PrecomputedSha256, &ClsAuthAws::put_PrecomputedSha256>("PrecomputedSha256"),
    property<&ClsAuthAws::get_Region, &ClsAuthAws::put_Region>("Region"),
    property<&ClsAuthAws::get_SecretKey, &ClsAuthAws::put_SecretKey>("SecretKey"),
    property<&ClsAuthAws::get_ServiceName, &ClsAuthAws::put_ServiceName>("ServiceName"),
    property<&ClsAuthAws::get_SignatureVersion, &ClsAuthAws::put_SignatureVersion>("SignatureVersion"),
    method<&ClsAuthAws::GenPresignedUrl>("GenPresignedUrl"),
};

extern constinit const ClassBinding authAwsBinding = classBinding<ClsAuthAws>("AuthAws", members);

}  // namespace quarvel
