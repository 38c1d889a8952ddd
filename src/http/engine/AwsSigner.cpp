/*
 * Computes AWS signatures: version 2 with HMAC-SHA1, version 4 with HMAC-SHA256, the latter for an
 * Authorization field or for a presigned URL. Each way builds a canonical text that the service
 * rebuilds from the request, so one differing byte makes the signature fail. fieldsToSign and
 * canonicalParams supply its sorted parts, and signV4 is the last step of both version 4 ways.
 * awsAuthHeaderV4 also writes fields into the header before it signs, and the signed fields must
 * go out as they then stand.
 */
#include "http/engine/AwsSigner.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Md5.h"
#include "header/MimeHeader.h"
#include "io/SysTime.h"
#include "text/ContentCoding.h"

namespace quarvel {
namespace {

// Fields to sign: names in small letters, sorted, with their values; one that stands several times has them all.
template <class Wanted>
std::map<std::string, std::string> fieldsToSign(const MimeHeader& header, Wanted wanted) {
    std::map<std::string, std::string> fields;
    for (int i = 0; i < header.getNumFields(); ++i) {
        auto& field = *header.getFieldAt(i);
        const std::string name = inSmallLetters(field.name().view());
        if (!wanted(name)) continue;
        StringBuffer value(field.value());
        value.trim();
        // try_emplace leaves an earlier value in place, and the new one is joined to it in the
        // order of the header: "1" and then "2" give "1,2".
        auto [at, isNew] = fields.try_emplace(name, value.view());
        if (!isNew) (at->second += ',') += value.view();
    }
    return fields;
}

// A temporary credential is signed too, and is nothing for a log.
void logHeaders(TextView tag, const std::map<std::string, std::string>& fields, LogBase& log) {
    std::string text;
    for (auto& [name, value] : fields) text += name + ":" + MimeField::maskedValue(name, value) + "\n";
    log.LogData(tag, text);
}

void sha256Hex(_qvAwsS3::Bytes bytes, StringBuffer& out) {
    uint8_t digest[32];
    doHash(bytes.data(), bytes.size(), digest, HashId::sha256);
    out.clear();
    _qvMd5::toHexLower(digest, sizeof digest, out);
}

void joinSorted(std::vector<std::pair<std::string, std::string>>& params, StringBuffer& out) {
    // Sorted after encoding, by name and then by value: "b=2&a=2&a=1" comes out as "a=1&a=2&b=2".
    std::sort(params.begin(), params.end());
    out.clear();
    for (auto& [name, value] : params) {
        if (!out.isEmpty()) out.appendChar('&');
        out.append3(name, "=", value);
    }
}

template <class Encode>
void canonicalParams(std::string_view query, StringBuffer& out, Encode encodeValue) {
    std::vector<std::pair<std::string, std::string>> params;
    while (!query.empty()) {
        const size_t end = std::min(query.find('&'), query.size());
        const auto part = query.substr(0, end);
        query.remove_prefix(std::min(end + 1, query.size()));
        // Empty parts vanish and a name without "=" gets an empty value: "a=1&&b" gives "a=1&b=".
        if (part.empty()) continue;
        // The first "=" divides, so later ones belong to the value and are encoded as "%3D".
        const size_t equals = std::min(part.find('='), part.size());
        StringBuffer name, value;
        _qvAwsS3::awsUriEncode(part.substr(0, equals), name);
        if (equals < part.size()) encodeValue(part.substr(equals + 1), value);
        params.emplace_back(name.view(), value.view());
    }
    joinSorted(params, out);
}

}  // namespace

void _qvAwsS3::awsUriEncode(TextView text, StringBuffer& out) {
    const std::string_view all = text;
    for (size_t i = 0; i < all.size(); ++i) {
        // Characters are encoded one by one, so that escapes already in the text can be passed
        // over and not encoded twice.
        if (all[i] != '%') {
            ContentCoding::urlEncodeRfc3986(&all[i], 1, out);
            continue;
        }
        out.appendChar('%');
        // Copies up to two characters behind the percent sign with hex letters made capital: "%2f"
        // becomes "%2F". The bound by size() - 1 stops at the end of a cut escape such as "%2".
        for (size_t end = std::min(i + 2, all.size() - 1); i < end;) {
            const char c = all[++i];
            out.appendChar(uint8_t(c >= 'a' && c <= 'f' ? c - 32 : c));
        }
    }
}

void _qvAwsS3::canonicalQueryString(TextView query, StringBuffer& out) {
    canonicalParams(query, out, [](TextView value, StringBuffer& encoded) { awsUriEncode(value, encoded); });
}

void _qvAwsS3::buildAwsCanonicalQueryParams(TextView query, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "buildAwsCanonicalQueryParams");
    // Decoding first brings different spellings of a value together: "a/b" and "a%2fb" both end as
    // "a%2Fb". canonicalQueryString may run over the result again, since it keeps escapes.
    canonicalParams(query, out, [](TextView value, StringBuffer& encoded) {
        DataBuffer plain;
        ContentCoding::urlDecodeToDb(value, plain);
        ContentCoding::urlEncodeRfc3986(plain.getData(), plain.getSize(), encoded);
    });
    if (log.isVerbose()) log.LogDataSb("canonicalizedQueryParams", out);
}

bool _qvAwsS3::awsAuthHeaderV2(TextView verb, const MimeHeader& header, TextView resource, Bytes content,
                               TextView contentMd5, TextView contentType, TextView date, StringBuffer& signedMd5,
                               StringBuffer& value, LogBase& log) const {
    LogContextExitor context(log, "awsAuthHeaderV2");
    signedMd5.setString(contentMd5);
    // Content that is given wins over contentMd5. signedMd5 hands back what was signed, so that
    // the caller can send the same digest.
    if (!content.empty()) {
        uint8_t digest[16];
        doHash(content.data(), content.size(), digest, HashId::md5);
        signedMd5.clear();
        signedMd5.appendBase64(digest, sizeof digest);
    }
    StringBuffer amzDate;
    header.getMimeFieldUtf8("x-amz-date", amzDate);
    amzDate.trim();

    StringBuffer text;
    // The position of a line tells its meaning, so an empty digest or type still takes a line.
    text.append2(verb, "\n");
    text.append2(signedMd5, "\n");
    text.append2(contentType, "\n");
    text.append2(amzDate.isEmpty() ? date : TextView(amzDate), "\n");
    auto fields = fieldsToSign(
        header, [](const std::string& name) { return name.starts_with("x-amz-") && name != "x-amz-date"; });
    for (auto& [name, fieldValue] : fields) {
        text.append2(name, ":");
        text.append2(fieldValue, "\n");
    }
    // The query keeps its question mark, so that the two parts can simply be put together again
    // after their different encodings. Without one it is empty.
    const size_t question = std::min(resource.view().find('?'), resource.size());
    StringBuffer path(resource.view().substr(0, question)), query(resource.view().substr(question));
    path.percentEncodeUrl();
    query.percentEncodeQuery();
    text.append2(path, query);
    if (log.isVerbose()) {
        log.LogData("resource", resource);
        logHeaders("sbAmzHeaders", fields, log);
    }

    // The 20 bytes of HMAC-SHA1 become 28 characters of base64.
    uint8_t mac[20];
    Hmac::hmacSha1(secretKey.getString(), secretKey.getSize(), text.getString(), text.getSize(), mac);
    value.setString("AWS ");
    value.append2(accessKey, ":");
    return value.appendBase64(mac, sizeof mac);
}

void _qvAwsS3::signV4(TextView dateStamp, TextView text, StringBuffer& out) const {
    StringBuffer start;
    start.setSecure(true);
    start.append2("AWS4", secretKey);
    DataBuffer key;
    key.setSecure(true);
    key.appendSb(start);
    uint8_t mac[32];
    // The MAC of a step is the key for the next. The first four steps bind the key to day, region
    // and service; the fifth signs the text itself, so the last MAC is the signature.
    for (TextView step : {dateStamp, TextView(region), TextView(service), TextView("aws4_request"), text}) {
        Hmac::hmacSha256(key.getData(), key.getSize(), step.data(), step.size(), mac);
        key.clear();
        key.append(mac, sizeof mac);
    }
    // Appended, not assigned: the callers pass a field or URL that is complete up to this point.
    _qvMd5::toHexLower(mac, sizeof mac, out);
}

bool _qvAwsS3::awsAuthHeaderV4(TextView verb, TextView uri, TextView query, MimeHeader& header, Bytes payload,
                               StringBuffer& payloadHash, StringBuffer& value, LogBase& log) const {
    LogContextExitor context(log, "awsAuthHeaderV4");
    // The field is put together by appending below, and a failure leaves it empty.
    value.clear();
    QuarvelSysTime now;
    now.getCurrentGmt();
    // A positive skew means that the local clock is ahead: with 5, the signed time is five seconds
    // earlier than the clock's.
    if (log.amzClockSkew) now.addSeconds(-log.amzClockSkew);
    StringBuffer amzDate;
    now.getIsoBasicUtc(amzDate);
    header.replaceMimeFieldUtf8("x-amz-date", amzDate, log);
    // A hash from the caller is used as it is, and payload is then not looked at. Otherwise the
    // new hash also goes back through the argument.
    if (payloadHash.isEmpty()) sha256Hex(payload, payloadHash);
    header.replaceMimeFieldUtf8("x-amz-content-sha256", payloadHash, log);

    // Has to come after the two fields above are written, since both must be among the signed
    // ones. Content type and MD5 are signed where present.
    auto fields = fieldsToSign(header, [](const std::string& name) {
        return name.starts_with("x-amz-") || name == "host" || name == "content-type" || name == "content-md5";
    });
    if (!fields.contains("host"))
        return fail(log, "The AWS Signature Version 4 algorithm requires the HOST header to be present.");
    if (!fields.contains("x-amz-content-sha256"))
        return fail(log,
                    "The AWS Signature Version 4 algorithm requires the x-amz-content-sha256 header to be present.");
    StringBuffer canonicalUri(uri), canonicalQuery, signedHeaders, request(verb);
    canonicalUri.percentEncodeUrl();
    canonicalUri.replaceAllOccurrences(":", "%3A");  // as the service does before it compares
    canonicalQueryString(query, canonicalQuery);
    request.trim();
    request.toUpperCase();
    request.append3("\n", canonicalUri, "\n");
    request.append2(canonicalQuery, "\n");
    // The map's order serves both the lines and the list of names, which have to agree. Runs of
    // blanks within a value shrink to one.
    for (auto& [name, fieldValue] : fields) {
        StringBuffer single(fieldValue);
        single.collapseWhitespace();
        request.append3(name, ":", single);
        request.append("\n");
        if (!signedHeaders.isEmpty()) signedHeaders.appendChar(';');
        signedHeaders.append(name);
    }
    // The last field has ended its line already, so this first line end makes the empty line that
    // closes the fields.
    request.append3("\n", signedHeaders, "\n");
    request.append(payloadHash);
    if (log.isVerbose()) {
        log.LogDataSb("canonicalUri", canonicalUri);
        log.LogDataSb("canonicalQueryString", canonicalQuery);
        logHeaders("sbAmzHeaders", fields, log);
        log.LogDataSb("sbSignedHeaders", signedHeaders);
    }

    // The day before the "T". It goes into both the scope and the key, which must name the same
    // day.
    const std::string_view dateStamp = amzDate.view().substr(0, amzDate.view().find('T'));
    StringBuffer scope, text, requestHash;
    scope.append3(dateStamp, "/", region);
    scope.append3("/", service, "/aws4_request");
    // The text to sign holds the hash of the canonical request, not the request itself.
    sha256Hex({reinterpret_cast<const uint8_t*>(request.getString()), request.getSize()}, requestHash);
    text.append3("AWS4-HMAC-SHA256\n", amzDate, "\n");
    text.append3(scope, "\n", requestHash);
    if (log.isVerbose()) log.LogDataSb("stringToSign", text);

    value.append3("AWS4-HMAC-SHA256 Credential=", accessKey, "/");
    value.append3(scope, ",SignedHeaders=", signedHeaders);
    value.append(",Signature=");
    signV4(dateStamp, text, value);
    return true;
}

void _qvAwsS3::presignV4(const AwsPresignedUrl& request, StringBuffer& url, LogBase& log) const {
    std::string_view bare = request.path;
    // One slash is put back when the path is written, so "//a/b" ends as "/a/b" in both the
    // canonical request and the URL.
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
    scope.append3(date, "/", region);
    scope.append3("/", request.service, "/aws4_request");
    StringBuffer escapedScope(scope), query("X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=");
    // The credential is a query value, so its slashes are escaped; the text to sign below takes
    // the scope with plain ones.
    escapedScope.replaceAllOccurrences("/", "%2F");
    query.append3(accessKey, "%2F", escapedScope);
    // The parameters are written in sorted order already, from Algorithm to SignedHeaders, so they
    // can enter the canonical request without a sort. A new one must keep that order.
    query.append3("&X-Amz-Date=", time, "&X-Amz-Expires=");
    query.appendInt(request.numSecondsValid);
    query.append("&X-Amz-SignedHeaders=host");

    StringBuffer canonical;
    canonical.append3(verb, "\n/", path);
    canonical.append3("\n", query, "\nhost:");
    // The host is the one signed field, and an empty line closes the fields. UNSIGNED-PAYLOAD
    // stands in place of a body hash, so the signature does not cover the body.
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

    // signV4 takes the service from its object, so a copy gets the one of this request. It must be
    // the service that scope names.
    _qvAwsS3 signer(*this);
    signer.service.setString(request.service);
    url.setString(request.https ? "https://" : "http://");
    url.append3(request.domain, "/", path);
    // The signature comes last and is not part of the query that was signed.
    url.append3("?", query, "&X-Amz-Signature=");
    signer.signV4(date, toSign, url);
}

}  // namespace quarvel
