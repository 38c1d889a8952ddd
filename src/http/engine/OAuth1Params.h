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

    // As many bytes that nobody can guess, in hexadecimal.
    bool genNonce(int numBytes, LogBase& log);
    bool genTimestamp();
    // Signs what is there; the nonce and the timestamp are the caller's. On failure the outputs are empty.
    bool oauth1_generate(LogBase& log);

    // The steps, for who writes a header of another form. Parameters are percent-encoded, then sorted.
    static void encodeAndSort(std::vector<StringPair>& params);
    static void joinParams(const std::vector<StringPair>& params, StringBuffer& out);
    // Fills baseString from the method and the URL.
    void makeBaseString(TextView normalized, LogBase& log);
    // Fills signature, and hmacKey where there is one. The log calls the RSA methods by this name.
    bool signBaseString(const char* rsaName, LogBase& log);
};

}  // namespace quarvel
