#pragma once

#include "header/MimeHeader.h"

namespace quarvel {

// The header of an answer.
class HttpResponseHeader {
public:
    HttpResponseHeader() { fields.m_control.m_httpMode = true; }

    StringBuffer statusLine;  // as received
    StringBuffer statusText;  // "Not Found"
    int statusCode = 0;       // 0: no answer
    MimeHeader fields;
    uint64_t contentLength = 0;
    bool hasContentLength = false;

    bool loadResponseHeader(TextView text, LogBase& log);
    // Of a stored answer, which was a "200 OK" and has no status line.
    bool loadFieldsOnly(TextView text, LogBase& log);
    void clear() { *this = HttpResponseHeader(); }

    // Outputs are replaced.
    bool getField(TextView name, StringBuffer& out) const;
    bool getSubField(TextView name, TextView parameter, StringBuffer& out) const;
    bool getCharset(StringBuffer& out) const { return getSubField("Content-Type", "charset", out); }
    bool hasField(TextView name) const { return fields.hasField(name); }
    // A field of that name whose whole value equals this, or matches it where "*" stands for any text.
    bool hasFieldWithValue(TextView name, TextView value) const { return fields.hasFieldWithValue(name, value); }
    bool fieldMatches(TextView name, TextView pattern) const { return fields.fieldValueMatches(name, pattern, true); }
    // One word of a field that is a list, such as "Connection: keep-alive, close".
    bool listHas(TextView name, TextView word) const;
    // Whether it is the part of a file that begins there and goes to the file's end.
    bool isPartFrom(uint64_t offset) const;
    // Whether a request for the rest was refused since there is none.
    bool saysNothingFollows(uint64_t size) const { return statusCode == 416 && sizeOfWhole() == int64_t(size); }
    // The whole file's size, where an answer names it; else -1.
    int64_t sizeOfWhole() const;
    void getHeaderText(StringBuffer& out, int codePage, LogBase& log) const;
    void getFullHeaderText(StringBuffer& out, int codePage, LogBase& log) const;
    // How the proxy wants to be answered; false when it doesn't say.
    bool getProxyAuthMethod(StringBuffer& out) const;
};

// The outcome of one request, redirects and logins included: what the last exchange brought.
class HttpResult {
public:
    HttpResponseHeader response;
    StringBuffer requestHeader;     // the last one sent
    StringBuffer finalRedirectUrl;  // where the last redirect led, also when it was not followed
    bool wasRedirected = false;
    bool redirectFailed = false;
    bool fromCache = false;
    bool isWhole = false;  // the answer came to its end

    int status() const { return response.statusCode; }
    void clear() { *this = HttpResult(); }
    void clearResponse();
    bool isConnectionClose() const { return response.listHas("connection", "close"); }
    // The redirect's target as it was sent, and resolved. Fails with the reason in the log.
    bool getRedirectUrl(TextView requestUrl, StringBuffer& location, StringBuffer& newUrl, LogBase& log) const;
};

}  // namespace quarvel
