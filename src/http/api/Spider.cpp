#include "http/api/Spider.h"

#include "net/names/CanonicalUrl.h"
#include "net/transport/api/PeerCall.h"
#include "text/HtmlHelp.h"
#include "text/UrlObject.h"

namespace quarvel {

ClsSpider::ClsSpider() {
    put_ReadTimeout(10);
    put_ConnectTimeout(10);
    put_MimicFireFox(true);
    put_FollowRedirects(true);
    put_MaxResponseSize(300'000);
    put_MaxUrlLen(300);
    put_FetchFromCache(true);
    put_UpdateCache(true);
    setOption(&HttpControl::keepsPlus, true);
}

// A robot with a name of its own is no browser. The browser goes first, since it takes the name with it.
void ClsSpider::put_UserAgent(const XString& name) {
    put_MimicFireFox(false);
    put_MimicIE(false);
    _clsHttp::put_UserAgent(name);
}

bool ClsSpider::get_CacheDir(XString& out) const {
    LogNull log;
    return cache()->getRoot(0, out.getUtf8SbRw(), log);
}

// Fetches the pages of one call.
class ClsSpider::Pages final : public PageSource {
public:
    Pages(ClsSpider& spider, ProgressMonitor& monitor) : m_spider(spider), m_monitor(monitor) {}

    bool fetchPage(TextView url, Page& page, LogBase& log) override {
        if (!m_spider.httpRequestStrRetry("GET", XString(url), page.text, &m_monitor, log)) return false;
        m_spider.m_client.readLastResult([&](const HttpResult& last) {
            if (last.wasRedirected) page.redirectedTo.setStringSb(last.finalRedirectUrl);
            return last.response.getField("Last-Modified", page.lastModified);
        });
        return true;
    }
    bool fetchRobots(TextView url, XString& text, LogBase& log) override {
        const bool fetches = m_spider.get_FetchFromCache(), updates = m_spider.get_UpdateCache();
        m_spider.put_FetchFromCache(false);
        m_spider.put_UpdateCache(false);
        const bool success = m_spider.httpRequestStrRetry("GET", XString(url), text, &m_monitor, log);
        m_spider.put_FetchFromCache(fetches);
        m_spider.put_UpdateCache(updates);
        return success;
    }
    void getRobotName(XString& out) const override { m_spider.get_UserAgent(out); }
    bool isAborted(LogBase& log) const override { return m_monitor.isAborted(log); }

private:
    ClsSpider& m_spider;
    ProgressMonitor& m_monitor;
};

template <class Step>
bool ClsSpider::step(TextView method, ProgressEvent* progress, Step step) {
    PeerCall call(*this, method, progress);
    Pages pages(*this, call.monitor());
    return call.finish(call.takeTurn(m_stepLock) && step(pages, call.log()));
}

bool ClsSpider::CrawlNext(ProgressEvent* progress) {
    return step("CrawlNext", progress, [&](Pages& pages, LogBase& log) { return m_crawl.crawlNext(pages, log); });
}

bool ClsSpider::RecrawlLast(ProgressEvent* progress) {
    return step("RecrawlLast", progress, [&](Pages& pages, LogBase& log) { return m_crawl.recrawlLast(pages, log); });
}

bool ClsSpider::FetchRobotsText(XString& out, ProgressEvent* progress) {
    return step("FetchRobotsText", progress,
                [&](Pages& pages, LogBase& log) { return m_crawl.fetchRobotsTxt(pages, out, log); });
}

void ClsSpider::Initialize(const XString& site) {
    MethodFrame frame(*this, "Initialize", MethodFrame::brief);
    frame.log().LogData("domain", QuarvelUrl::forLog(site));
    m_crawl.initialize(site);
}

void ClsSpider::AddUnspidered(const XString& url) {
    MethodFrame frame(*this, "AddUnspidered", MethodFrame::brief);
    frame.log().LogData("url", QuarvelUrl::forLog(url));
    frame.finish(m_crawl.addUnspidered(url));
}

void ClsSpider::clear(TextView method, SiteCrawl::List list) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    m_crawl.clear(list);
}

void ClsSpider::addPattern(std::vector<StringBuffer> Rules::*list, const XString& pattern) {
    m_crawl.rules.change([&](auto& rules) { (rules.*list).emplace_back(pattern); });
}

bool ClsSpider::GetAvoidPattern(int index, XString& out) {
    return m_crawl.rules.read([&](auto& rules) {
        return index >= 0 && size_t(index) < rules.avoid.size() && out.setFromUtf8(rules.avoid[size_t(index)]);
    });
}

int ClsSpider::get_NumAvoidPatterns() const {
    return m_crawl.rules.read([](auto& rules) { return int(rules.avoid.size()); });
}

void ClsSpider::get_LastUrl(XString& out) const {
    m_crawl.readLast([&](auto& last) { out = last.url; });
}

void ClsSpider::get_LastHtml(XString& out) const {
    m_crawl.readLast([&](auto& last) { out = last.html; });
}

void ClsSpider::get_LastModDateStr(XString& out) const {
    m_crawl.readLast([&](auto& last) { out = last.modified; });
}

void ClsSpider::get_LastHtmlTitle(XString& out) const {
    m_crawl.readLast([&](auto& last) { _qvHtmlHelp::getTitle(last.html, out.getUtf8SbRw()); });
}

void ClsSpider::get_LastHtmlDescription(XString& out) const {
    m_crawl.readLast([&](auto& last) { _qvHtmlHelp::getMetaDescription(last.html, out.getUtf8SbRw()); });
}

void ClsSpider::get_LastHtmlKeywords(XString& out) const {
    m_crawl.readLast([&](auto& last) { _qvHtmlHelp::getMetaKeywords(last.html, out.getUtf8SbRw()); });
}

void ClsSpider::CanonicalizeUrl(const XString& url, XString& out) {
    MethodFrame frame(*this, "CanonicalizeUrl", MethodFrame::waiting);
    canonicalizeUrl(url, out.getUtf8SbRw());
}

void ClsSpider::GetBaseDomain(const XString& domain, XString& out) {
    MethodFrame frame(*this, "GetBaseDomain", MethodFrame::brief);
    QuarvelUrl::getBaseDomain(domain, out.getUtf8SbRw());
}

bool ClsSpider::GetUrlDomain(const XString& url, XString& out) {
    MethodFrame frame(*this, "GetUrlDomain", MethodFrame::brief);
    return QuarvelUrl::getHostFromUrl(url, out.getUtf8SbRw()) && !out.isEmpty();
}

}  // namespace quarvel
