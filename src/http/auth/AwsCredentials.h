#pragma once

#include "http/engine/AwsSigner.h"

namespace quarvel {

// What requests to Amazon Web Services are signed with: a plain value, which the class AuthAws keeps.
struct AwsCredentials {
    AwsCredentials() { secretKey.setSecure(true); }

    StringBuffer accessKey, secretKey;
    int signatureVersion = 4;  // or 2
    StringBuffer region{"us-east-1"};
    StringBuffer serviceName;
    // Of a body whose digest the caller knows
    StringBuffer precomputedSha256;  // hexadecimal
    StringBuffer precomputedMd5;     // base64
    StringBuffer canonicalizedResourceV2;

    bool isS3Service() const { return serviceName.equalsNoCase("s3"); }
    _qvAwsS3 signer() const;
};

}  // namespace quarvel
