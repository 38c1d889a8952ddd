#include "http/engine/S3Account.h"

#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Md5.h"
#include "http/engine/HttpControl.h"
#include "io/DateParser.h"
#include "net/names/IpAddress.h"
#include "text/ContentCoding.h"
#include "xml/api/Xml.h"

namespace quarvel {
namespace {

void appendMd5(std::span<const uint8_t> bytes, StringBuffer& out) {
    uint8_t digest[16];
    doHash(bytes.data(), bytes.size(), digest, HashId::md5);
    out.appendBase64(digest, sizeof digest);
}

// Text between two marks of an error document, as a time.
bool readErrorTime(const StringBuffer& text, const char* element, QuarvelSysTime& out, LogBase& log) {
    if (_qvDateParser::parseIso8601(text, out)) return true;
    log.LogError(std::string("Failed to parse AWS error response ") + element + ".");
    log.LogDataSb(element[0] == 'R' ? "requestTime" : "serverTime", text);
    return false;
}

}  // namespace

void S3Request::setBucket(TextView name) {
    bucket.setString(name);
    bucket.toLowerCase();
}

void S3Request::setObject(TextView name) {
    object.setString(name);
    while (object.beginsWith("/")) object.removeChunk(0, 1);
    object.replaceAllOccurrences("#", "%23");  // it would end the URL
}

// A certificate for all buckets covers one label, and an address has no names below it, as "localhost" on most systems.
bool S3Account::namesInPath(TextView bucket, bool isChecked) const {
    const auto host = endpoint.view().substr(0, endpoint.view().find(':'));
    const bool isAddress = isDottedIpv4(host) || host.starts_with('[') || host == "localhost";
    return !bucket.empty() && (isAddress || (isChecked && bucket.view().find('.') != std::string_view::npos));
}

void S3Account::getHost(TextView bucket, StringBuffer& out) const {
    out.clear();
    if (!bucket.empty() && !namesInPath(bucket, tls && checksHost)) out.append2(bucket, ".");
    out.append(endpoint);
}

void S3Account::getPath(const S3Request& request, TextView object, StringBuffer& out) const {
    out.setString("/");
    if (namesInPath(request.bucket, tls && checksHost)) out.append2(request.bucket, "/");
    out.append(object);
}

void S3Account::getUrl(const S3Request& request, StringBuffer& out) const {
    StringBuffer host, path;
    getHost(request.bucket, host);
    getPath(request, request.object, path);
    out.setString(tls ? "https://" : "http://");
    out.append2(host, path);
    if (!request.query.isEmpty() && !out.containsChar('?')) out.append2("?", request.query);
}

bool S3Account::sign(const S3Request& request, HttpControl& options, LogBase& log) const {
    MimeHeader& fields = options.defaultHeaders;
    // It is part of the host's name, and must not name another.
    if (request.bucket.view().find_first_of("/\\?#@:") != std::string_view::npos)
        return fail(log, "This cannot be the name of a bucket.");
    StringBuffer host, date, authorization;
    getHost(request.bucket, host);
    options.addHostHeader = false;
    options.strictPathEncoding = true;
    fields.replaceMimeFieldUtf8("Host", host, log);
    _qvDateParser::generateCurrentGmtDateRFC822(date);
    fields.replaceMimeFieldUtf8("Date", date, log);
    fields.removeMimeField("Content-Type", true);
    fields.removeMimeField("Authorization", true);
    if (!request.withMd5 && request.verb.view() != "PUT") fields.removeMimeField("Content-MD5", true);

    // A name may bring its own query.
    const size_t question = request.object.view().find('?');
    const TextView path = request.object.view().substr(0, question);
    const TextView query =
        question == std::string_view::npos ? request.query.view() : request.object.view().substr(question + 1);
    StringBuffer digest(request.digest);
    if (signer.signatureVersion == 2) {
        StringBuffer resource, md5;
        resource.setString("/");
        if (!request.bucket.isEmpty()) resource.append3(request.bucket, "/", request.object);
        if (!request.subResources.isEmpty() && !resource.containsChar('?')) resource.append2("?", request.subResources);
        resource.replaceAllOccurrences("//", "/");
        if (!signer.awsAuthHeaderV2(request.verb, fields, resource, request.body, digest, request.contentType, date,
                                    md5, authorization, log))
            return false;
        if (!md5.isEmpty()) fields.replaceMimeFieldUtf8("Content-MD5", md5, log);
    } else {
        if (request.withMd5) {
            StringBuffer md5;
            appendMd5(request.body, md5);
            fields.replaceMimeFieldUtf8("Content-MD5", md5, log);
        }
        StringBuffer uri;
        getPath(request, path, uri);
        if (!signer.awsAuthHeaderV4(request.verb, uri, query, fields, request.body, digest, authorization, log))
            return false;
    }
    fields.replaceMimeFieldUtf8("Authorization", authorization, log);
    return true;
}

bool S3Account::presignV2(TextView bucketName, TextView pathName, int64_t expires, StringBuffer& out,
                          LogBase& log) const {
    LogContextExitor context(log, "s3_GenerateUrlV2");
    out.clear();
    log.LogData("bucketName", bucketName);
    log.LogData("path", pathName);
    if (signer.accessKey.isEmpty() || signer.secretKey.isEmpty())
        return fail(log, "AwsAccessKey and AwsSecretKey properties must be set.");
    StringBuffer path(pathName), bucket(bucketName), time, text, signature;
    path.replaceChar(' ', '+');
    bucket.toLowerCase();
    time.appendUInt32(uint32_t(expires));
    text.append3("GET\n\n\n", time, "\n/");
    text.append3(bucket, "/", path);
    uint8_t mac[20];
    Hmac::hmacSha1(signer.secretKey.getString(), signer.secretKey.getSize(), text.getString(), text.getSize(), mac);
    signature.appendBase64(mac, sizeof mac);

    if (namesInPath(bucket, true)) {
        out.append3("https://", endpoint, "/");
        out.append3(bucket, "/", path);
    } else {
        out.append3("https://", bucket, ".");
        out.append3(endpoint, "/", path);
    }
    out.append3("?AWSAccessKeyId=", signer.accessKey, "&Expires=");
    out.append2(time, "&Signature=");
    ContentCoding::urlEncodeRfc3986(signature.getString(), signature.getSize(), out);
    return true;
}

void S3Account::presignV4(TextView bucketName, const AwsPresignedUrl& request, StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "s3_GenerateUrlV4");
    log.LogData("bucketName", bucketName);
    log.LogData("path", request.path);
    StringBuffer bucket(bucketName), path, host;
    const bool inPath = namesInPath(bucket, true);
    if (inPath) path.append2(bucket, "/");
    path.append(request.path.view().substr(std::min(request.path.view().find_first_not_of('/'), request.path.size())));
    bucket.toLowerCase();
    getHost(inPath ? TextView("") : TextView(bucket), host);
    AwsPresignedUrl complete(request);
    complete.domain = host;
    complete.path = path;
    signer.presignV4(complete, out, log);
}

void s3BuildDeleteXml(const std::vector<StringBuffer>& names, StringBuffer& out, LogBase& log) {
    auto xml = ClsXml::createNewCls();
    xml->setTagUtf8("Delete");
    xml->newChild2Utf8("Quiet", "true");
    for (const StringBuffer& name : names) {
        auto object = xml->newChildUtf8("Object", "");
        const size_t semicolon = name.view().find(';');
        if (semicolon == std::string_view::npos || !name.contains("VersionId=")) {
            object->newChild2Utf8("Key", name);
            continue;
        }
        StringBuffer version(name.view().substr(semicolon + 1));
        version.removeChunk(0, version.view().find('=') + 1);
        version.trim();
        if (version.getSize() > 1 && version.beginsWith("\"") && version.endsWith("\""))
            version.setString(std::string(version.view().substr(1, version.getSize() - 2)));
        object->newChild2Utf8("Key", name.view().substr(0, semicolon));
        object->newChild2Utf8("VersionId", version);
    }
    xml->emitXmlSb(false, out, log);
    log.LogDataSb("xmlBody", out);
}

bool checkAwsClockSkew(TextView errorBody, int64_t& skew, LogBase& log) {
    if (errorBody.view().substr(0, 2000).find("RequestTimeTooSkewed") == std::string_view::npos) return false;
    LogContextExitor context(log, "checkAwsClockSkew");
    const StringBuffer body(errorBody);
    StringBuffer ours, theirs;
    body.getBetween("<RequestTime>", "</RequestTime>", ours);
    body.getBetween("<ServerTime>", "</ServerTime>", theirs);
    if (ours.isEmpty() || theirs.isEmpty()) return false;
    QuarvelSysTime requestTime, serverTime;
    if (!readErrorTime(ours, "RequestTime", requestTime, log) || !readErrorTime(theirs, "ServerTime", serverTime, log))
        return false;
    for (auto [tag, time] : {std::pair{"requestTime2", &requestTime}, {"serverTime2", &serverTime}}) {
        StringBuffer text;
        time->getIsoBasicUtc(text);
        log.LogDataSb(tag, text);
    }
    skew = requestTime.toUnixSeconds() - serverTime.toUnixSeconds();
    log.LogDataInt64("amzClockSkew", skew);
    return true;
}

}  // namespace quarvel
