#pragma once

#include "core/DataBuffer.h"
#include "core/ParamSet.h"

namespace quarvel {

class LogBase;

// The parameters of an OAuth 1.0a signature (RFC 5849), and what signing makes of them.
struct OAuth1Params {
    OAuth1Params();

    StringBuffer method, url;  // the request; the URL without its query
    _qvParamSet extraParams;   // the parameters of its query and form
    StringBuffer version;      // none is signed when empty
    StringBuffer realm, consumerKey, consumerSecret, token, tokenSecret, callback, verifier;
    StringBuffer signatureMethod;  // HMAC-SHA1, HMAC-SHA256, RSA-SHA1, RSA-SHA256
    StringBuffer timestamp, nonce;
    DataBuffer rsaKeyDer;

    // Outputs
    StringBuffer baseString, hmacKey, signature, encodedSignature;
    StringBuffer normalizedParams;
    StringBuffer authorizationParams;  // of an Authorization field, behind the word "OAuth"
    StringBuffer generatedUrl;         // without the signature

    // As many random bytes, in hexadecimal.
    bool genNonce(int numBytes, LogBase& log);
    bool genTimestamp();
    // Signs what is there; the nonce and the timestamp are the caller's.
    bool oauth1_generate(LogBase& log);

    // The text that is signed, of encoded parameters in their order, and its signature in base64.
    static void makeBaseString(TextView method, TextView url, TextView normalized, StringBuffer& out);
    bool signBaseString(TextView text, TextView method, StringBuffer& out, LogBase& log);
};

}  // namespace quarvel
