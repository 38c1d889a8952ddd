// Signs requests to Azure Storage by the account's shared key.

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/hash/Hmac.h"
#include "http/auth/RestSigning.h"
#include "io/DateParser.h"
#include "text/ContentCoding.h"

namespace quarvel {
namespace {

bool isLite(const AzureStorageCredentials& credentials) { return credentials.scheme.equalsNoCase("SharedKeyLite"); }

bool isTable(const AzureStorageCredentials& credentials) {
    return std::ranges::none_of(std::initializer_list<const char*>{"Blob", "Queue", "File"},
                                [&](const char* name) { return credentials.service.equalsNoCase(name); });
}

// Fields that begin with "x-ms-", sorted, each on its line
void canonicalHeaders(const MimeHeader& header, StringBuffer& out) {
    std::vector<std::string> names;
    for (int i = 0; i < header.getNumFields(); ++i) {
        StringBuffer name(header.getFieldAt(i)->name());
        name.trim();
        name.toLowerCase();
        if (name.beginsWith("x-ms-")) names.emplace_back(name.view());
    }
    std::ranges::sort(names);
    for (const std::string& name : names) {
        StringBuffer value;
        header.getMimeFieldUtf8(name, value);
        value.trim();
        out.append3(name, ":", value);
        out.appendChar('\n');
    }
}

// A field as the server will see it
StringBuffer sentField(const RestHead& head, TextView name) {
    StringBuffer value;
    const std::pair<const char*, bool> skipped[] = {{"Content-Encoding", head.skips.contentEncoding},
                                                    {"Content-Type", head.skips.contentType}};
    for (const auto& [field, isSkipped] : skipped)
        if (isSkipped && name.view() == field) return value;
    head.header.getMimeFieldUtf8(name, value);
    return value;
}

// Up to this version an empty body's length is signed as "0", later as nothing.
bool signsZero(const AzureStorageCredentials& credentials) { return credentials.xMsVersion.view() <= "2014-02-14"; }

}  // namespace

void azureCanonicalResource(const AzureStorageCredentials& credentials, TextView target, StringBuffer& out) {
    const std::string_view all = target;
    const size_t question = std::min(all.find('?'), all.size());
    out.append3("/", credentials.account, all.substr(0, question));
    _qvParamSet query;
    StringBuffer comp;
    // Tables know only the short form, whatever the scheme.
    if (isLite(credentials) || isTable(credentials)) {
        query.addQueryParams(all.substr(std::min(question + 1, all.size())), false);
        if (query.getParamValue("comp", comp) && !comp.isEmpty()) out.append2("?comp=", comp);
        return;
    }
    query.addQueryParams(all.substr(std::min(question + 1, all.size())), true);
    query.sortByName(true);
    for (const StringPair& param : query) {
        out.append3("\n", param.getKeySb(), ":");
        out.append(param.getValueSb());
    }
}

bool addAuthAzureStorage(const AzureStorageCredentials& credentials, RestHead& head, LogBase& log) {
    LogContextExitor context(log, "addAuthAzureStorage");
    MimeHeader& header = head.header;
    for (const char* name : {"Date", "Authorization"}) header.removeMimeField(name, true);
    StringBuffer date, digest(head.bodyDigest);
    _qvDateParser::generateCurrentGmtDateRFC822(date);
    date.replaceAllOccurrences("+0000", "GMT");
    header.replaceMimeFieldUtf8("x-ms-date", date, log);
    if (!credentials.xMsVersion.isEmpty()) header.replaceMimeFieldUtf8("x-ms-version", credentials.xMsVersion, log);
    if (digest.isEmpty()) header.getMimeFieldUtf8("Content-MD5", digest);

    StringBuffer resource, fields, verb(head.verb), text;
    azureCanonicalResource(credentials, head.target, resource);
    canonicalHeaders(header, fields);
    verb.trim();
    verb.toUpperCase();
    const auto addLines = [&](std::initializer_list<TextView> lines) {
        for (TextView line : lines) text.append2(line, "\n");
    };
    const StringBuffer type = sentField(head, "Content-Type");
    const bool isFull = credentials.scheme.equalsNoCase("SharedKey");
    if (isTable(credentials)) {
        if (isFull) addLines({verb, digest, type});
        addLines({date});
    } else if (isFull) {
        const bool hasLength = !head.skips.contentLength && (head.bodyLength || signsZero(credentials));
        const std::string length = hasLength ? std::to_string(head.bodyLength) : "";
        addLines(
            {verb, sentField(head, "Content-Encoding"), sentField(head, "Content-Language"), length, digest, type, ""});
        for (const char* name : {"If-Modified-Since", "If-Match", "If-None-Match", "If-Unmodified-Since", "Range"})
            addLines({sentField(head, name)});
        text.append(fields);
    } else {
        addLines({verb, digest, type, ""});
        text.append(fields);
    }
    text.append(resource);
    if (log.isVerbose()) {
        log.LogDataSb("canonicalizedHeaders", fields);
        log.LogDataSb("canonicalizedResourceString", resource);
        log.LogDataSb("stringToSign", text);
    }

    DataBuffer key;
    key.setSecure(true);
    ContentCoding::decodeBase64ToDb(credentials.accessKey, key);
    if (key.isEmpty()) return fail(log, "No Azure storage access key.");
    uint8_t mac[32];
    Hmac::hmacSha256(key.getData(), key.getSize(), text.getString(), text.getSize(), mac);
    StringBuffer value(credentials.scheme);
    value.append3(" ", credentials.account, ":");
    value.appendBase64(mac, sizeof mac);
    header.replaceMimeFieldUtf8("Authorization", value, log);
    return true;
}

}  // namespace quarvel
