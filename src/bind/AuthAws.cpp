#include "http/api/AuthAws.h"

#include "bind/binding.h"

namespace quarvel {

// Keys for Amazon Web Services: Rest.SetAuthAws signs requests with them.
static constexpr Member members[] = {
    property<&ClsAuthAws::get_AccessKey, &ClsAuthAws::put_AccessKey>("AccessKey"),
    // For SignatureVersion 2: the resource as it is signed. Empty: made of the request.
    property<&ClsAuthAws::get_CanonicalizedResourceV2, &ClsAuthAws::put_CanonicalizedResourceV2>(
        "CanonicalizedResourceV2"),
    // The digest of the next body, in base64, for SignatureVersion 2: a stream then goes out as it comes, and otherwise
    // by way of memory. It counts until you empty it.
    property<&ClsAuthAws::get_PrecomputedMd5, &ClsAuthAws::put_PrecomputedMd5>("PrecomputedMd5"),
    // The digest of the next body, in hex, for SignatureVersion 4: a stream then goes out as it comes, and otherwise by
    // way of memory. It counts until you empty it.
    property<&ClsAuthAws::get_PrecomputedSha256, &ClsAuthAws::put_PrecomputedSha256>("PrecomputedSha256"),
    // "us-east-1" at first.
    property<&ClsAuthAws::get_Region, &ClsAuthAws::put_Region>("Region"),
    property<&ClsAuthAws::get_SecretKey, &ClsAuthAws::put_SecretKey>("SecretKey"),
    // "s3", "sns" and so on.
    property<&ClsAuthAws::get_ServiceName, &ClsAuthAws::put_ServiceName>("ServiceName"),
    // 4, or 2 for old services.
    property<&ClsAuthAws::get_SignatureVersion, &ClsAuthAws::put_SignatureVersion>("SignatureVersion"),
    // A URL that lets whoever has it do this one thing, for so many seconds, without keys of his own. Nothing is sent.
    method<&ClsAuthAws::GenPresignedUrl>("GenPresignedUrl"),
};

extern constinit const ClassBinding authAwsBinding = classBinding<ClsAuthAws>("AuthAws", members);

}  // namespace quarvel
