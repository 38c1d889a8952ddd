#pragma once

#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;
class MimeField;
class MimeHeader;
class ProgressMonitor;

// A cookie as it is kept. Its value is a credential and reaches no log.
class _qvCookie {
public:
    StringBuffer domain;  // as normalizeCookieDomain leaves it
    StringBuffer name, value;
    StringBuffer path, expire, priority, sameSite;
    int version = 0;  // 1 when it came as Set-Cookie2
    int maxAge = 0;
    bool hasMaxAge = false;
    bool secure = false, httpOnly = false, discard = false;

    _qvCookie() { value.setSecure(true); }
    void clear() { *this = _qvCookie(); }
    void setDomain(TextView text);
    // From a Set-Cookie field. The first pair is name and value, the rest are attributes.
    void loadCookieFromMimeField(const MimeField& field, int fieldVersion, LogBase& log);
    // By its date alone. A text that is no date is no expiry.
    bool isExpired(LogBase& log) const;
    void logCookie(LogBase& log) const;
    // Tells the application's ProgressInfo.
    void reportSavingCookie(TextView cookieDir, ProgressMonitor* monitor) const;
};

// The cookies that a site's requests choose from; the first of a name wins.
class _qvCookieJar {
public:
    std::vector<_qvCookie> cookies;

    // Replaces the output by "name=value; ..." of those that go with a request.
    void getCookieHeaderValue(TextView host, bool tls, TextView path, StringBuffer& out) const;
};

// Appends the cookies that an answer sets. Without a domain of its own a cookie gets the answering host, and one for
// a domain that isn't this host's or above it is left out.
void getCookies(const MimeHeader& answer, TextView answeringHost, std::vector<_qvCookie>& out, LogBase& log);
void normalizeCookieDomain(StringBuffer& domain);

}  // namespace quarvel
