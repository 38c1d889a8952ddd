#pragma once

#include <deque>
#include <vector>

#include "core/Guarded.h"
#include "core/LogBase.h"
#include "core/PtrArray.h"
#include "core/TextTable.h"

namespace quarvel {

// Where a crawl has its pages from: the web, or a test's memory.
class PageSource {
public:
    struct Page {
        XString text;
        StringBuffer redirectedTo;  // empty without a redirect
        StringBuffer lastModified;
    };
    virtual ~PageSource() = default;
    virtual bool fetchPage(TextView url, Page& page, LogBase& log) = 0;
    virtual bool fetchRobots(TextView url, XString& text, LogBase& log) = 0;
    // The name that robots.txt may have rules for.
    virtual void getRobotName(XString& out) const = 0;
    // Whether the application wants no more pages.
    virtual bool isAborted(LogBase&) const { return false; }
};

// The crawl of one site, page by page: what is still to visit, what was visited, and which links lead elsewhere. Links
// are followed within the rules of the application and of the site's robots.txt. Lists can be read and changed while a
// page is being fetched; one step is made at a time.
class SiteCrawl {
public:
    struct Rules {
        int windDownCount = 0;  // once more pages were visited, no new ones are noted; 0: no limit
        bool chopAtQuery = false, avoidHttps = false;
        std::vector<StringBuffer> avoid, avoidOutbound, mustMatch;
    };
    enum List { unspidered, spidered, failed, outbound, listCount };

    // A domain, or a URL, which is the first page then.
    void initialize(TextView site);
    // False for one outside the site.
    bool addUnspidered(TextView url);
    // Visits the next page that can be had.
    bool crawlNext(PageSource& source, LogBase& log) { return crawl(false, source, log); }
    bool recrawlLast(PageSource& source, LogBase& log);
    // The site's robots.txt, which is asked for once. False when there is none.
    bool fetchRobotsTxt(PageSource& source, XString& out, LogBase& log);

    int count(List list) const;
    bool getUrl(List list, int index, XString& out) const;
    void clear(List list);
    void skipUnspidered(int index);
    void getDomain(XString& out) const;
    size_t getHeapSize() const;

    struct Last {
        XString url, html, modified;
    };
    template <class Read>
    void readLast(Read read) const {
        m_state.read([&](auto& state) { read(state.last); });
    }

    Guarded<Rules> rules;

private:
    struct State {
        uint32_t number = 0;  // of the crawl: a page that comes after its end counts for nothing
        StringBuffer domain;
        StringBuffer firstPage;  // of the domain itself: it tells the scheme and the port
        std::deque<StringBuffer> lists[listCount];
        TextTable visited;
        bool robotsFetched = false;
        XString robots;
        Last last;

        bool isOutside(TextView url) const;
        bool hostIsInside(TextView host) const;
        StringBuffer urlOf(TextView path) const;
        bool hasVisited(TextView url) const { return visited.find(url) != TextTable::none; }
        bool addUnspidered(TextView url);
    };
    class PageReader;

    bool crawl(bool last, PageSource& source, LogBase& log);

    Guarded<State> m_state;
};

}  // namespace quarvel
