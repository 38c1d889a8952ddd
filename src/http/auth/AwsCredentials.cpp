#include "http/auth/AwsCredentials.h"

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "io/SysTime.h"

namespace quarvel {

_qvAwsS3 AwsCredentials::signer() const {
    _qvAwsS3 signer;
    signer.signatureVersion = signatureVersion;
    signer.accessKey = accessKey;
    signer.secretKey = secretKey;
    signer.region = region;
    signer.service = serviceName;
    return signer;
}

}  // namespace quarvel
