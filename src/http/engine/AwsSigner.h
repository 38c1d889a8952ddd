#pragma once

#include <span>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class MimeHeader;

// A URL that opens one object for a while, without any other credentials.
struct AwsPresignedUrl {
    TextView verb;
    bool https = true;
    TextView domain, path;
    int numSecondsValid = 0;
    TextView service;
};

// Signs requests to Amazon Web Services: makes the value of their Authorization field, in the older form (version 2) or
// in the one that covers the whole request (version 4).
class _qvAwsS3 {
public:
    _qvAwsS3() { secretKey.setSecure(true); }

    int signatureVersion = 4;
    StringBuffer accessKey, secretKey;
    StringBuffer region{"us-east-1"};
    StringBuffer service{"s3"};

    using Bytes = std::span<const uint8_t>;

    // The MD5 digest (base64) that is signed is that of the content, where there is one, else the caller's.
    bool awsAuthHeaderV2(TextView verb, const MimeHeader& header, TextView resource, Bytes content, TextView contentMd5,
                         TextView contentType, TextView date, StringBuffer& signedMd5, StringBuffer& value,
                         LogBase& log) const;
    // Adds the time and the payload's digest to the header. A digest that is there already, in hexadecimal, is used as
    // it is.
    bool awsAuthHeaderV4(TextView verb, TextView uri, TextView query, MimeHeader& header, Bytes payload,
                         StringBuffer& payloadHash, StringBuffer& value, LogBase& log) const;

    // "%" with the two characters behind it stays, in capitals. Appends.
    static void awsUriEncode(TextView text, StringBuffer& out);
    // Sorted parameters of a query; values are decoded first. Replaces the output.
    static void buildAwsCanonicalQueryParams(TextView query, StringBuffer& out, LogBase& log);
    // The same for values that are encoded as they shall be signed.
    static void canonicalQueryString(TextView query, StringBuffer& out);

    void presignV4(const AwsPresignedUrl& request, StringBuffer& url, LogBase& log) const;  // replaces the output
    // The signature of a text by version 4, in hexadecimal, for a day such as 20260131. Appends.
    void signV4(TextView dateStamp, TextView text, StringBuffer& out) const;
};

}  // namespace quarvel
