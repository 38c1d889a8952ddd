#include "http/engine/OAuth1Params.h"

#include <algorithm>
#include <ctime>

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/random/Random.h"
#include "text/ContentCoding.h"

namespace quarvel {
namespace {

void appendEncoded(TextView text, StringBuffer& out) { ContentCoding::urlEncodeRfc3986(text.data(), text.size(), out); }

}  // namespace

OAuth1Params::OAuth1Params() {
    for (auto secret : {&consumerSecret, &tokenSecret, &hmacKey}) secret->setSecure(true);
    rsaKeyDer.setSecure(true);
}

bool OAuth1Params::genNonce(int numBytes, LogBase& log) {
    if (numBytes < 1) return false;
    size_t wanted = size_t(std::min(numBytes, 2048));
    DataBuffer seed, bytes;
    seed.appendSb(timestamp);
    if (!genRandomBytes(16, seed, log)) return false;
    doHashToDb(seed.getData(), seed.getSize(), bytes, HashId::sha1);
    if (wanted > bytes.getSize() && !genRandomBytes(wanted - bytes.getSize(), bytes, log)) return false;
    bytes.setDataSize(wanted);
    nonce.clear();
    bytes.toHexSb(nonce);
    return true;
}

bool OAuth1Params::genTimestamp() {
    timestamp.clear();
    return timestamp.appendInt64(std::time(nullptr));
}

void OAuth1Params::encodeAndSort(std::vector<StringPair>& params) {
    for (auto& param : params) {
        StringBuffer name, value;
        appendEncoded(param.getKeySb(), name);
        appendEncoded(param.getValueSb(), value);
        param = StringPair(name, value);
    }
    std::stable_sort(params.begin(), params.end(), [](auto& a, auto& b) {
        int order = a.getKeySb().view().compare(b.getKeySb().view());
        return order ? order < 0 : a.getValueSb().view() < b.getValueSb().view();
    });
}

void OAuth1Params::joinParams(const std::vector<StringPair>& params, StringBuffer& out) {
    for (auto& param : params) {
        if (!out.isEmpty()) out.appendChar('&');
        out.append3(param.getKeySb(), "=", param.getValueSb());
    }
}

void OAuth1Params::makeBaseString(TextView normalized, LogBase& log) {
    baseString.setString(method);
    baseString.appendChar('&');
    appendEncoded(url, baseString);
    baseString.appendChar('&');
    appendEncoded(normalized, baseString);
    if (!log.isVerbose()) return;
    log.LogDataSb("baseStringURI", url);
    log.LogData("normalizedParams", normalized);
    log.LogDataSb("signatureBaseString", baseString);
}

bool OAuth1Params::signBaseString(const char* rsaName, LogBase& log) {
    DataBuffer signatureBytes;
    if (signatureMethod.equals("HMAC-SHA1") || signatureMethod.equals("HMAC-SHA256")) {
        hmacKey.clear();
        appendEncoded(consumerSecret, hmacKey);
        hmacKey.appendChar('&');
        appendEncoded(tokenSecret, hmacKey);
        int hashId = signatureMethod.equals("HMAC-SHA1") ? HashId::sha1 : HashId::sha256;
        Hmac::doHmacToDb(baseString.getString(), baseString.getSize(), hmacKey.getString(), hmacKey.getSize(), hashId,
                         signatureBytes);
    } else if (signatureMethod.equals("PLAINTEXT")) {
        return fail(log, "Unrecognized OAUTH PLAINTEXT method not yet implemented");
    } else if (signatureMethod.beginsWith("RSA-")) {
        auto failRsa = [&](std::string text) { return fail(log, text + rsaName + "."); };
        if (rsaKeyDer.isEmpty()) return failRsa("No RSA key has been provided for OAUTH ");
        rsa_key key;
        if (!key.loadRsaDer(rsaKeyDer, log)) return failRsa("Failed to parse RSA key for OAUTH ");
        RsaSignature settings;
        settings.hashId = signatureMethod.beginsWith("RSA-SHA2") ? HashId::sha256 : HashId::sha1;
        DataBuffer hash;
        doHashToDb(baseString.getString(), baseString.getSize(), hash, settings.hashId);
        if (!Rsa2::padAndSignHash(hash.bytes(), key, RsaHalf::privateKey, signatureBytes, settings, log))
            return fail(log, "Failed to create the RSA signature for OAUTH.");
    } else {
        return fail(log, "Unrecognized OAUTH signature method");
    }
    signature.clear();
    return signature.appendBase64(signatureBytes.getData(), signatureBytes.getSize());
}

bool OAuth1Params::oauth1_generate(LogBase& log) {
    LogContextExitor context(log, "oauth1_generate");
    for (auto output :
         {&baseString, &hmacKey, &signature, &encodedSignature, &normalizedParams, &authorizationParams, &generatedUrl})
        output->clear();
    bool includeRealm = log.options().contains("INCLUDE_REALM");

    std::vector<StringPair> params;
    auto add = [&](TextView name, const StringBuffer& value) {
        if (!value.isEmpty()) params.emplace_back(name, value);
    };
    for (auto& param : extraParams)
        if (!param.getKeySb().isEmpty()) params.push_back(param);
    add("oauth_consumer_key", consumerKey);
    add("oauth_nonce", nonce);
    add("oauth_timestamp", timestamp);
    add("oauth_signature_method", signatureMethod);
    add("oauth_verifier", verifier);
    add("oauth_token", token);
    if (includeRealm) add("realm", realm);
    if (verifier.isEmpty()) add("oauth_callback", callback);
    add("oauth_version", version);
    encodeAndSort(params);

    auto signedParams = params;
    if (!includeRealm) std::erase_if(signedParams, [](auto& param) { return param.getKeySb().equals("realm"); });
    StringBuffer normalized;
    joinParams(signedParams, normalized);
    makeBaseString(normalized, log);
    if (!signBaseString("RSA-SHA*", log)) {
        baseString.clear();
        hmacKey.clear();
        return false;
    }
    normalizedParams.takeSb(normalized);
    ContentCoding::urlEncodeRfc3986Comma(signature.getString(), signature.getSize(), encodedSignature);

    StringBuffer query;
    joinParams(params, query);
    generatedUrl.append3(url, "?", query);
    for (auto& param : params)
        if (param.getKeySb().beginsWith("oauth_") || param.getKeySb().equals("realm")) {
            authorizationParams.append3(param.getKeySb(), "=\"", param.getValueSb());
            authorizationParams.append("\", ");
        }
    return authorizationParams.append3("oauth_signature=\"", encodedSignature, "\"");
}

}  // namespace quarvel
