#pragma once

#include "core/SecureData.h"
#include "core/XString.h"
#include "header/LentFields.h"
#include "http/engine/CookieStore.h"
#include "http/engine/DiskCache.h"
#include "http/engine/OAuth1Params.h"

namespace quarvel {

class UrlObject;

// When answers are stored, and how long they stay fresh. Periods are in minutes.
struct CacheControl {
    bool updateCache = true, fetchFromCache = true, ignoreNoCache = false, ignoreMustRevalidate = false;
    int defaultFreshPeriod = 10080;
    int freshnessAlgorithm = 1;  // 1: a percentage of the time since the last modification
    int lmFactor = 25;
    int maxFreshPeriod = 525600, minFreshPeriod = 30;  // kept for their properties
};

// The options of requests. A request is given them as they are at its start, and may be given a changed copy; copies
// share the cache and the cookies in memory.
class HttpControl {
public:
    HttpControl();

    // Kept enciphered; comes back marked to be wiped.
    bool getPassword(XString& out, LogBase& log) const;
    void setPassword(TextView password, LogBase& log);
    // Login and password of a URL replace those here, and from then on go to that URL's host only.
    void takeCredentials(const UrlObject& url, LogBase& log);
    // What remains of a URL's login for later requests: all of it, unless the program has a login of its own.
    void keepCredentials(const UrlObject& url, LogBase& log) {
        if (login.isEmpty() || !loginHost.isEmpty()) takeCredentials(url, log);
    }
    // Whether login and password may go to a host.
    bool loginIsFor(TextView host) const { return loginHost.isEmpty() || loginHost.equalsNoCase(host); }
    // Whether a request to a host says who asks. What comes back is for nobody else.
    bool isPersonalFor(TextView host) const;
    // A browser's header fields. Switched off, what was there before comes back.
    void setMimicFireFox(bool mimic);
    void setMimicIE(bool mimic);
    bool mimicsFireFox() const { return m_mimic == Mimic::fireFox; }
    bool mimicsIE() const { return m_mimic == Mimic::ie; }
    void logHttpOptions(LogBase& log) const;

    // Every request
    MimeHeader defaultHeaders;
    bool addHostHeader = true;
    bool allowGzip = true;
    bool allowHeaderFolding = true;
    bool strictPathEncoding = false;  // as AWS S3 signs it
    bool keepsPlus = false;           // in queries: a page's or a server's URL means a blank by it
    uint32_t maxUrlLen = 2000;
    uint32_t readTimeoutMs = 60000;  // of every wait for the peer

    // Logins
    StringBuffer authMethod;  // "basic", "digest", "ntlm", "negotiate", "oauth1" or none
    XString login, loginDomain;
    bool offersBasicAuth = false;  // the class has a property that sends logins in the clear, of which the log may tell
    StringBuffer loginHost;        // when not empty, the only host that login and password are for
    XString authToken;             // sent as "Bearer"
    OAuth1Params oauth1;

    // Answers
    uint64_t maxResponseSize = 0;        // 0: no limit
    uint64_t mostInMemory = 0xFFFFFFFF;  // of a body, also of what a compressed one holds
    bool opensPackedFiles = true;        // a .gz file comes into memory as what it holds
    StringBuffer requiredContentType;    // another one fails the request
    StringBuffer streamPath;             // a file that bodies of the full road go into
    bool progressOnResponse = true;      // percentages follow the download, not the upload
    uint64_t resumePoint = 0;            // the first byte that is asked for
    bool keepResponseBody = false;       // as LastResponseBody, however long

    // Redirects
    bool followRedirects = true;
    StringBuffer redirectVerb;  // after a 302; none keeps the request's

    // The quick road only prepares its request; HttpResult::requestHeader has it.
    bool renderOnly = false;

    // Cookies and cache
    StringBuffer cookieDir;  // none, "memory", or a directory
    bool sendCookies = true, saveCookies = true;
    Ref<MemoryCookies> memoryCookies;
    bool allowCookieResponseCaching = false;
    CacheControl cacheControl;
    Ref<DiskCache> cache;

    // Only shown in the log
    uint32_t unavailableRetryCount = 0, unavailableRetryWaitMs = 2000;

private:
    enum class Mimic : uint8_t { none, fireFox, ie };
    void beginMimic(Mimic browser);
    void endMimic(Mimic browser);
    void setField(const char* name, const char* value);
    void addField(const char* name, const char* value);  // unless it is there

    Mimic m_mimic = Mimic::none;
    LentFields m_mimicFields;
    bool m_allowedGzip = true;  // before
    mutable DataBuffer m_key;
    qvSecureString m_password;
};

}  // namespace quarvel
