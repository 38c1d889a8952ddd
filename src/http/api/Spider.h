#pragma once

#include "core/ProgressMonitor.h"
#include "http/api/HttpBase.h"
#include "http/engine/SiteCrawl.h"
#include "net/transport/Turn.h"

namespace quarvel {

// Visits the pages of one site, one with each CrawlNext, in the order in which their links were found. What it found
// can be read while a task crawls.
class ClsSpider final : public _clsHttp {
public:
    ClsSpider();

    void Initialize(const XString& site);
    void AddUnspidered(const XString& url);
    bool CrawlNext(ProgressEvent* progress);
    bool RecrawlLast(ProgressEvent* progress);
    bool FetchRobotsText(XString& out, ProgressEvent* progress);
    void SkipUnspidered(int index) { m_crawl.skipUnspidered(index); }

    void AddAvoidPattern(const XString& pattern) { addPattern(&Rules::avoid, pattern); }
    void AddAvoidOutboundLinkPattern(const XString& pattern) { addPattern(&Rules::avoidOutbound, pattern); }
    void AddMustMatchPattern(const XString& pattern) { addPattern(&Rules::mustMatch, pattern); }
    bool GetAvoidPattern(int index, XString& out);
    int get_NumAvoidPatterns() const;

    bool GetUnspideredUrl(int index, XString& out) { return m_crawl.getUrl(SiteCrawl::unspidered, index, out); }
    bool GetSpideredUrl(int index, XString& out) { return m_crawl.getUrl(SiteCrawl::spidered, index, out); }
    bool GetFailedUrl(int index, XString& out) { return m_crawl.getUrl(SiteCrawl::failed, index, out); }
    bool GetOutboundLink(int index, XString& out) { return m_crawl.getUrl(SiteCrawl::outbound, index, out); }
    int get_NumUnspidered() const { return m_crawl.count(SiteCrawl::unspidered); }
    int get_NumSpidered() const { return m_crawl.count(SiteCrawl::spidered); }
    int get_NumFailed() const { return m_crawl.count(SiteCrawl::failed); }
    int get_NumOutboundLinks() const { return m_crawl.count(SiteCrawl::outbound); }
    void ClearSpideredUrls() { clear("ClearSpideredUrls", SiteCrawl::spidered); }
    void ClearFailedUrls() { clear("ClearFailedUrls", SiteCrawl::failed); }
    void ClearOutboundLinks() { clear("ClearOutboundLinks", SiteCrawl::outbound); }

    void get_Domain(XString& out) const { m_crawl.getDomain(out); }
    bool get_AvoidHttps() const { return rule(&Rules::avoidHttps); }
    void put_AvoidHttps(bool avoid) { setRule(&Rules::avoidHttps, avoid); }
    bool get_ChopAtQuery() const { return rule(&Rules::chopAtQuery); }
    void put_ChopAtQuery(bool chop) { setRule(&Rules::chopAtQuery, chop); }
    int get_WindDownCount() const { return rule(&Rules::windDownCount); }
    void put_WindDownCount(int count) { setRule(&Rules::windDownCount, count); }
    bool get_CacheDir(XString& out) const;
    void put_CacheDir(const XString& dir) { replaceCacheRoots(dir); }
    void put_UserAgent(const XString& name) override;

    void get_LastUrl(XString& out) const;
    void get_LastHtml(XString& out) const;
    void get_LastModDateStr(XString& out) const;
    void get_LastHtmlTitle(XString& out) const;
    void get_LastHtmlDescription(XString& out) const;
    void get_LastHtmlKeywords(XString& out) const;

    void CanonicalizeUrl(const XString& url, XString& out);
    void GetBaseDomain(const XString& domain, XString& out);
    bool GetUrlDomain(const XString& url, XString& out);

    size_t getHeapSize() const override { return m_crawl.getHeapSize(); }

private:
    using Rules = SiteCrawl::Rules;
    class Pages;

    template <class T>
    T rule(T Rules::*field) const {
        return m_crawl.rules.read([&](auto& rules) { return rules.*field; });
    }
    template <class T>
    void setRule(T Rules::*field, T value) {
        m_crawl.rules.change([&](auto& rules) { rules.*field = value; });
    }
    void addPattern(std::vector<StringBuffer> Rules::*list, const XString& pattern);
    void clear(TextView method, SiteCrawl::List list);
    template <class Step>
    bool step(TextView method, ProgressEvent* progress, Step step);

    SiteCrawl m_crawl;
    TurnLine m_stepLock;  // one page at a time
};

}  // namespace quarvel
