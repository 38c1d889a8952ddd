#include "http/engine/HttpControl.h"

#include <algorithm>

#include "core/LogBase.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

// Whether a field says what a program can read or already has, and not who asks. Any other may be a key.
bool isImpersonal(const StringBuffer& name) {
    constexpr const char* names[] = {"Accept",        "User-Agent", "Referer", "Upgrade-Insecure-Requests",
                                     "Cache-Control", "Connection", "Pragma",  "DNT"};
    return name.beginsWithNoCase("Accept-") || name.beginsWithNoCase("If-") ||
           std::ranges::any_of(names, [&](const char* each) { return name.equalsNoCase(each); });
}

}  // namespace

HttpControl::HttpControl() : memoryCookies(makeRef<MemoryCookies>()), cache(makeRef<DiskCache>()) {
    LogNull log;
    defaultHeaders.m_control.m_httpMode = true;
    defaultHeaders.replaceMimeFieldUtf8("Accept", "*/*", log);
}

bool HttpControl::getPassword(XString& out, LogBase& log) const {
    out.clear();
    out.setSecure(true);
    return m_password.isEmpty() || m_password.getSecString(m_key, out, log);
}

void HttpControl::setPassword(TextView password, LogBase& log) {
    if (password.empty())
        m_password.secureClear();
    else
        m_password.setSecString(m_key, password, log);
}

void HttpControl::takeCredentials(const UrlObject& url, LogBase& log) {
    if (url.login.isEmpty() && url.password.isEmpty()) return;
    StringBuffer name(url.login), password(url.password);
    password.setSecure(true);
    for (StringBuffer* part : {&name, &password}) ContentCoding::urlDecodePath(*part);
    // A URL may name a user alone: the password of another host isn't theirs.
    if (!loginIsFor(url.host)) {
        login.clear();
        setPassword("", log);
    }
    if (!name.isEmpty()) login.setFromUtf8(name);
    if (!password.isEmpty()) setPassword(password, log);
    loginHost = url.host;
}

bool HttpControl::isPersonalFor(TextView host) const {
    if (!authToken.isEmpty() || authMethod.equals("oauth1") || (!login.isEmpty() && loginIsFor(host))) return true;
    StringBuffer name;
    for (int i = 0; name.clear(), defaultHeaders.getFieldNameByIndex(i, name); ++i) {
        const bool isCookie = name.equalsNoCase("Cookie");
        if (isCookie ? !allowCookieResponseCaching : !isImpersonal(name)) return true;
    }
    return false;
}

void HttpControl::beginMimic(Mimic browser) {
    endMimic(m_mimic);
    m_mimic = browser;
    m_allowedGzip = allowGzip;
}

void HttpControl::endMimic(Mimic browser) {
    if (m_mimic != browser || browser == Mimic::none) return;
    m_mimic = Mimic::none;
    allowGzip = allowGzip && m_allowedGzip;
    m_mimicFields.takeBack(defaultHeaders);
}

void HttpControl::setField(const char* name, const char* value) { m_mimicFields.lend(defaultHeaders, name, value); }

void HttpControl::addField(const char* name, const char* value) {
    if (!defaultHeaders.hasField(name)) setField(name, value);
}

void HttpControl::setMimicFireFox(bool mimic) {
    if (!mimic) return endMimic(Mimic::fireFox);
    beginMimic(Mimic::fireFox);
    setField("User-Agent", "Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:91.0) Gecko/20100101 Firefox/91.0");
    setField("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,image/webp,*/*;q=0.8");
    addField("Accept-Language", "en-US,en;q=0.5");
    addField("Connection", "keep-alive");
    addField("Upgrade-Insecure-Requests", "1");
}

void HttpControl::setMimicIE(bool mimic) {
    if (!mimic) return endMimic(Mimic::ie);
    beginMimic(Mimic::ie);
    addField("Connection", "keep-alive");
    addField("DNT", "1");
    addField("Upgrade-Insecure-Requests", "1");
    setField("User-Agent",
             "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/92.0.4515.159 "
             "Safari/537.36 Edg/92.0.902.84");
    setField("Accept",
             "text/html,application/xhtml+xml,application/xml;q=0.9,image/webp,image/apng,*/*;q=0.8,"
             "application/signed-exchange;v=b3;q=0.9");
    allowGzip = true;
    addField("Accept-Encoding", "gzip");  // the only one that is undone here
    addField("Accept-Language", "en-US,en;q=0.9");
}

void HttpControl::logHttpOptions(LogBase& log) const {
    LogContextExitor context(log, "HttpOptions");
    log.LogDataLong("AddHostHeader", addHostHeader);
    log.LogDataLong("AllowCookieResponseCaching", allowCookieResponseCaching);
    log.LogDataLong("AllowGzip", allowGzip);
    log.LogDataSb("CookieDir", cookieDir);
    log.LogDataLong("FollowRedirects", followRedirects);
    log.LogDataX("Login", login);
    log.LogDataX("LoginDomain", loginDomain);
    log.LogDataSb("AuthMethod", authMethod);
    log.LogDataInt64("MaxResponseSize", int64_t(maxResponseSize));
    log.LogDataUint32("MaxUrlLen", maxUrlLen);
    log.LogDataUint32("ReadTimeoutMs", readTimeoutMs);
    log.LogDataSb("RequiredContentType", requiredContentType);
    log.LogDataInt64("ResumePoint", int64_t(resumePoint));
    log.LogDataLong("SaveCookies", saveCookies);
    log.LogDataLong("SendCookies", sendCookies);
    log.LogDataUint32("UnavailableRetryCount", unavailableRetryCount);
    log.LogDataUint32("UnavailableRetryWaitMs", unavailableRetryWaitMs);
}

}  // namespace quarvel
