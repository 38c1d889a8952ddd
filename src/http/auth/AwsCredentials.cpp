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

void genPresignedUrl(const AwsPresignedUrl& request, StringBuffer& url, const AwsCredentials& credentials,
                     LogBase& log) {
    log.LogData("domain", request.domain);
    log.LogData("path", request.path);
    log.LogData("awsService", request.service);

    std::string_view bare = request.path;
    bare.remove_prefix(std::min(bare.find_first_not_of('/'), bare.size()));
    StringBuffer path(bare), verb(request.verb);
    path.percentEncodeUrl();
    path.replaceAllOccurrences(":", "%3A");  // as the service does before it compares
    verb.trim();

    QuarvelSysTime now;
    now.getCurrentGmt();
    StringBuffer time;
    now.getIsoBasicUtc(time);
    const std::string_view date = time.view().substr(0, 8);

    StringBuffer scope;
    scope.append3(date, "/", credentials.region);
    scope.append3("/", request.service, "/aws4_request");
    StringBuffer escapedScope(scope), query("X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=");
    escapedScope.replaceAllOccurrences("/", "%2F");
    query.append3(credentials.accessKey, "%2F", escapedScope);
    query.append3("&X-Amz-Date=", time, "&X-Amz-Expires=");
    query.appendInt(request.numSecondsValid);
    query.append("&X-Amz-SignedHeaders=host");

    StringBuffer canonical;
    canonical.append3(verb, "\n/", path);
    canonical.append3("\n", query, "\nhost:");
    canonical.append2(request.domain, "\n\nhost\nUNSIGNED-PAYLOAD");
    DataBuffer hash;
    doHashToDb(canonical.getString(), canonical.getSize(), hash, HashId::sha256);
    StringBuffer toSign("AWS4-HMAC-SHA256\n");
    toSign.append3(time, "\n", scope);
    toSign.append("\n");
    hash.encodeDB("hex_lower", toSign);
    if (log.isVerbose()) {
        log.LogDataSb("canonicalRequest", canonical);
        log.LogDataSb("stringToSign", toSign);
    }

    _qvAwsS3 signer = credentials.signer();
    signer.service.setString(request.service);
    url.setString(request.https ? "https://" : "http://");
    url.append3(request.domain, "/", path);
    url.append3("?", query, "&X-Amz-Signature=");
    signer.signV4(date, toSign, url);
}

}  // namespace quarvel
