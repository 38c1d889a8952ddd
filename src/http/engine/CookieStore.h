#pragma once

#include <optional>
#include <span>

#include "core/HashMap.h"
#include "core/Ref.h"
#include "http/engine/Cookie.h"

namespace quarvel {

class ClsXml;

// Cookies kept in memory: the XML text of a site under the name that its cookie file would have.
class MemoryCookies final : public RefCountedObject {
public:
    bool lookup(TextView name, StringBuffer& xml) const;
    void store(TextView name, TextView xml);
    void clear();

private:
    _qvHashMap m_texts;
};

// Keeps cookies in one XML document for each site (base domain): a file in a directory, or a text in memory where the
// directory is empty or "memory".
class CookieMgr {
public:
    // False for a domain that can have no cookies. Outputs are replaced.
    static bool getCookieFilename(TextView domain, StringBuffer& out);
    static bool getCookieFilePath(TextView cookieDir, TextView domain, StringBuffer& out);
    static bool isInMemory(TextView cookieDir);

    static bool GetDomainCookiesXml(TextView cookieDir, MemoryCookies* memory, TextView domain, ClsXml& out,
                                    LogBase& log);
    // The document as it is stored, which an application may keep elsewhere and put back.
    static bool getCookieText(TextView cookieDir, const MemoryCookies& memory, TextView domain, StringBuffer& out,
                              LogBase& log);
    static bool setCookieText(TextView cookieDir, MemoryCookies& memory, TextView domain, TextView text, LogBase& log);
    // Those that have not expired; none when there are none.
    static std::optional<_qvCookieJar> loadCookieJar(TextView cookieDir, MemoryCookies* memory, TextView domain,
                                                     TextView path, LogBase& log);
    // Stores the cookies that a host's answer has set, and removes those that have expired. Of a site with more than a
    // few hundred the oldest ones go.
    static bool saveCookies(TextView cookieDir, MemoryCookies* memory, TextView host,
                            std::span<const _qvCookie> cookies, ProgressMonitor* monitor, LogBase& log);
};

}  // namespace quarvel
