#include "net/names/CanonicalUrl.h"

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "net/names/HostnameResolve.h"
#include "text/UrlObject.h"

namespace quarvel {

void canonicalizeUrl(TextView text, StringBuffer& out) {
    constexpr uint32_t longestWaitMs = 10'000;
    UrlObject url;
    QuarvelUrl::crackUrl(text, url);
    const bool isStartPage = url.path.beginsWithNoCase("/default.") || url.path.beginsWithNoCase("/index.");
    if (isStartPage && !url.host.contains("myspace")) url.path.setString("/");

    LogNull log;
    platform::ResolvedHost found;
    if (!url.host.isEmpty() && qv_gethostbyname(url.host, found, longestWaitMs, log) && !found.officialName.empty() &&
        url.host.view().ends_with(found.officialName))
        url.host.setString(found.officialName);

    out.setString(equalIgnoringCase(text.view().substr(0, 5), "https") ? "https://" : "http://");
    url.ipv6 ? out.append3("[", url.host, "]") : out.append(url.host);
    if (url.port != 80 && url.port != 443) {
        out.appendChar(':');
        out.appendInt(url.port);
    }
    out.append(url.path);
    if (!url.query.isEmpty()) out.append2("?", url.query);
}

}  // namespace quarvel
