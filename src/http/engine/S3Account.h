#pragma once

#include <vector>

#include "http/engine/AwsSigner.h"

namespace quarvel {

class HttpControl;

// One request to a bucket of Amazon S3, or to the service itself.
struct S3Request {
    TextView verb;
    StringBuffer bucket;        // in lower case; none for the service
    StringBuffer object;        // without "/" in front; may end in "?" and a query
    StringBuffer query;         // sent, and signed by version 4; without "?"
    StringBuffer subResources;  // the part of it that version 2 signs
    TextView contentType;
    std::span<const uint8_t> body;
    StringBuffer digest;  // of a body that is not here: SHA-256 in hexadecimal for version 4, MD5 in base64 for 2
    bool withMd5 = false;

    // As they are named by the application
    void setBucket(TextView name);
    void setObject(TextView name);
};

// An account at Amazon S3, or at a service that speaks like it.
class S3Account {
public:
    _qvAwsS3 signer;
    StringBuffer endpoint{"s3.amazonaws.com"};
    StringBuffer subResources;  // such as "acl"
    bool tls = true;
    bool checksHost = true;  // by the server's certificate

    void getHost(TextView bucket, StringBuffer& out) const;
    void getUrl(const S3Request& request, StringBuffer& out) const;
    // Puts the header fields of a signed request among those of the options, which are for that request alone.
    bool sign(const S3Request& request, HttpControl& options, LogBase& log) const;

    // URLs that let their holder in for a time. They replace the output, and no log shows them.
    bool presignV2(TextView bucket, TextView path, int64_t expires, StringBuffer& out, LogBase& log) const;
    void presignV4(TextView bucket, const AwsPresignedUrl& request, StringBuffer& out, LogBase& log) const;

private:
    // Whether the bucket's name stands in the path, not in the host's name.
    bool namesInPath(TextView bucket, bool isChecked) const;
    void getPath(const S3Request& request, TextView object, StringBuffer& out) const;
};

// The body of a request that deletes several objects. "name;VersionId=id" names a version.
void s3BuildDeleteXml(const std::vector<StringBuffer>& names, StringBuffer& out, LogBase& log);

// A server that refuses a request since our clock is off says by how much: the seconds that we are ahead. False for any
// other answer.
bool checkAwsClockSkew(TextView errorBody, int64_t& skew, LogBase& log);

}  // namespace quarvel
