#pragma once

#include "core/Guarded.h"
#include "core/HashMap.h"
#include "core/SecureData.h"
#include "core/XString.h"
#include "header/MimeHeader.h"
#include "http/engine/OAuth1Params.h"

namespace quarvel {

struct CacheControl {
    bool updateCache = true, fetchFromCache = true, ignoreNoCache = false, ignoreMustRevalidate = false;
    int defaultFreshPeriod = 10080, freshnessAlgorithm = 1, lmFactor = 25, maxFreshPeriod = 525600, minFreshPeriod = 30;
};

// The options of a request. A request is given a copy.
class HttpControl {
public:
    bool getPassword(XString& out, LogBase& log) const;
    void setPassword(TextView password, LogBase& log);

    CacheControl cache;
    MimeHeader defaultHeaders;
    OAuth1Params oauth1;
    XString login, loginDomain, authToken;
    StringBuffer authMethod, cookieDir, redirectVerb, streamPath, requiredContentType;
    bool allowGzip = true, followRedirects = true, sendCookies = true, saveCookies = true, addHostHeader = true;
    uint32_t maxUrlLen = 2000, readTimeoutMs = 60000;
    uint64_t maxResponseSize = 0, resumePoint = 0;

private:
    DataBuffer m_key;
    qvSecureString m_password;
};

}  // namespace quarvel
