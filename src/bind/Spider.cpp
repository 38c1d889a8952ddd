#include "http/api/Spider.h"

#include "bind/http.h"

namespace quarvel {

// Visits the pages of one site, one with each CrawlNext: Initialize, then CrawlNext until it gives false. It follows
// links, obeys robots.txt, and keeps pages in CacheDir, if there is one. SleepMs, or a pause of yours, between pages
// spares the server.
static constexpr Member own[] = {
    connectTimeout,
    preferIpv6,
    abortCurrent,
    // Follows no links with "https:".
    property<&ClsSpider::get_AvoidHttps, &ClsSpider::put_AvoidHttps>("AvoidHttps"),
    // A folder for pages. They are taken from there as long as they are fresh: FetchFromCache, UpdateCache.
    property<&ClsSpider::get_CacheDir, &ClsSpider::put_CacheDir>("CacheDir"),
    // Cuts links at their "?", so that one page does not come in many forms.
    property<&ClsSpider::get_ChopAtQuery, &ClsSpider::put_ChopAtQuery>("ChopAtQuery"),
    // Of the site. Its subdomains belong to it.
    property<&ClsSpider::get_Domain>("Domain"),
    heartbeatMs,
    // Whether the last page came from CacheDir.
    property<&ClsSpider::get_LastFromCache>("LastFromCache"),
    // The last page. Empty after one that failed.
    property<&ClsSpider::get_LastHtml>("LastHtml"),
    // From the last page's `<meta name="description">`.
    property<&ClsSpider::get_LastHtmlDescription>("LastHtmlDescription"),
    // From the last page's `<meta name="keywords">`.
    property<&ClsSpider::get_LastHtmlKeywords>("LastHtmlKeywords"),
    // As it stands in the page: with `&amp;` for "&".
    property<&ClsSpider::get_LastHtmlTitle>("LastHtmlTitle"),
    // When the last page was modified, as its server says it. Empty: it doesn't.
    property<&ClsSpider::get_LastModDateStr>("LastModDateStr"),
    property<&ClsSpider::get_LastUrl>("LastUrl"),
    property<&ClsSpider::get_NumAvoidPatterns>("NumAvoidPatterns"),
    // Pages that could not be had. GetFailedUrl lists them.
    property<&ClsSpider::get_NumFailed>("NumFailed"),
    // Links to other sites. GetOutboundLink lists them.
    property<&ClsSpider::get_NumOutboundLinks>("NumOutboundLinks"),
    // Pages that were visited. GetSpideredUrl lists them.
    property<&ClsSpider::get_NumSpidered>("NumSpidered"),
    // Pages that wait. GetUnspideredUrl lists them.
    property<&ClsSpider::get_NumUnspidered>("NumUnspidered"),
    percentDoneScale,
    // After so many pages no new links are noted, and the crawl comes to its end. 0, as at first: no limit.
    property<&ClsSpider::get_WindDownCount, &ClsSpider::put_WindDownCount>("WindDownCount"),
    // Leaves such links to other sites out of GetOutboundLink. "*" stands for any text.
    method<&ClsSpider::AddAvoidOutboundLinkPattern>("AddAvoidOutboundLinkPattern"),
    // Follows no such links. `*` stands for any text: `*print=1*`.
    method<&ClsSpider::AddAvoidPattern>("AddAvoidPattern"),
    // Follows such links alone. "*" stands for any text; with several, one must match.
    method<&ClsSpider::AddMustMatchPattern>("AddMustMatchPattern"),
    // A further page to visit. One of another site is left out.
    method<&ClsSpider::AddUnspidered>("AddUnspidered"),
    // One form for the ways to write a URL. May ask the name server.
    method<&ClsSpider::CanonicalizeUrl>("CanonicalizeUrl"),
    method<&ClsSpider::ClearFailedUrls>("ClearFailedUrls"),
    method<&ClsSpider::ClearOutboundLinks>("ClearOutboundLinks"),
    method<&ClsSpider::ClearSpideredUrls>("ClearSpideredUrls"),
    // Visits the next page that can be had. False: none is left, or it was stopped.
    method<&ClsSpider::CrawlNext>("CrawlNext", withAsync),
    // The site's robots.txt. CrawlNext reads it by itself. null: there is none.
    method<&ClsSpider::FetchRobotsText>("FetchRobotsText", withAsync),
    // The first is 0. null: there are not so many.
    method<&ClsSpider::GetAvoidPattern>("GetAvoidPattern"),
    // "example.co.uk" of "www.example.co.uk".
    method<&ClsSpider::GetBaseDomain>("GetBaseDomain"),
    // The first is 0. null: there are not so many.
    method<&ClsSpider::GetFailedUrl>("GetFailedUrl"),
    // The first is 0. null: there are not so many.
    method<&ClsSpider::GetOutboundLink>("GetOutboundLink"),
    // The first is 0. null: there are not so many.
    method<&ClsSpider::GetSpideredUrl>("GetSpideredUrl"),
    // The first is 0. null: there are not so many.
    method<&ClsSpider::GetUnspideredUrl>("GetUnspideredUrl"),
    // The host name in a URL.
    method<&ClsSpider::GetUrlDomain>("GetUrlDomain"),
    // Begins anew, with a domain or the URL of the first page. A domain alone has none: AddUnspidered.
    method<&ClsSpider::Initialize>("Initialize"),
    // Visits the last page once more.
    method<&ClsSpider::RecrawlLast>("RecrawlLast", withAsync),
    // Takes one out of the pages that wait. The first is 0.
    method<&ClsSpider::SkipUnspidered>("SkipUnspidered"),
    sleepMs,
};
static constexpr auto members = together(httpMembers, own);

extern constinit const ClassBinding spiderBinding =
    classBinding<ClsSpider>("Spider", members, withEvents | withTaskCaller);

}  // namespace quarvel
