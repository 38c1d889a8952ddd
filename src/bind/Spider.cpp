#include "http/api/Spider.h"

#include "bind/http.h"

namespace quarvel {

static constexpr Member own[] = {
    connectTimeout,
    preferIpv6,
    abortCurrent,
    property<&ClsSpider::get_AvoidHttps, &ClsSpider::put_AvoidHttps>("AvoidHttps"),
    property<&ClsSpider::get_CacheDir, &ClsSpider::put_CacheDir>("CacheDir"),
    property<&ClsSpider::get_ChopAtQuery, &ClsSpider::put_ChopAtQuery>("ChopAtQuery"),
    property<&ClsSpider::get_Domain>("Domain"),
    heartbeatMs,
    property<&ClsSpider::get_LastFromCache>("LastFromCache"),
    property<&ClsSpider::get_LastHtml>("LastHtml"),
    property<&ClsSpider::get_LastHtmlDescription>("LastHtmlDescription"),
    property<&ClsSpider::get_LastHtmlKeywords>("LastHtmlKeywords"),
    property<&ClsSpider::get_LastHtmlTitle>("LastHtmlTitle"),
    property<&ClsSpider::get_LastModDateStr>("LastModDateStr"),
    property<&ClsSpider::get_LastUrl>("LastUrl"),
    property<&ClsSpider::get_NumAvoidPatterns>("NumAvoidPatterns"),
    property<&ClsSpider::get_NumFailed>("NumFailed"),
    property<&ClsSpider::get_NumOutboundLinks>("NumOutboundLinks"),
    property<&ClsSpider::get_NumSpidered>("NumSpidered"),
    property<&ClsSpider::get_NumUnspidered>("NumUnspidered"),
    percentDoneScale,
    property<&ClsSpider::get_WindDownCount, &ClsSpider::put_WindDownCount>("WindDownCount"),
    method<&ClsSpider::AddAvoidOutboundLinkPattern>("AddAvoidOutboundLinkPattern"),
    method<&ClsSpider::AddAvoidPattern>("AddAvoidPattern"),
    method<&ClsSpider::AddMustMatchPattern>("AddMustMatchPattern"),
    method<&ClsSpider::AddUnspidered>("AddUnspidered"),
    method<&ClsSpider::CanonicalizeUrl>("CanonicalizeUrl"),
    method<&ClsSpider::ClearFailedUrls>("ClearFailedUrls"),
    method<&ClsSpider::ClearOutboundLinks>("ClearOutboundLinks"),
    method<&ClsSpider::ClearSpideredUrls>("ClearSpideredUrls"),
    method<&ClsSpider::CrawlNext>("CrawlNext", withAsync),
    method<&ClsSpider::FetchRobotsText>("FetchRobotsText", withAsync),
    method<&ClsSpider::GetAvoidPattern>("GetAvoidPattern"),
    method<&ClsSpider::GetBaseDomain>("GetBaseDomain"),
    method<&ClsSpider::GetFailedUrl>("GetFailedUrl"),
    method<&ClsSpider::GetOutboundLink>("GetOutboundLink"),
    method<&ClsSpider::GetSpideredUrl>("GetSpideredUrl"),
    method<&ClsSpider::GetUnspideredUrl>("GetUnspideredUrl"),
    method<&ClsSpider::GetUrlDomain>("GetUrlDomain"),
    method<&ClsSpider::Initialize>("Initialize"),
    method<&ClsSpider::RecrawlLast>("RecrawlLast", withAsync),
    method<&ClsSpider::SkipUnspidered>("SkipUnspidered"),
    method<&ClsSpider::SleepMs>("SleepMs"),
};
static constexpr auto members = together(httpMembers, own);

extern constinit const ClassBinding spiderBinding =
    classBinding<ClsSpider>("Spider", members, withEvents | withTaskCaller);

}  // namespace quarvel
