#include "fuzz.h"
#include "http/engine/SiteCrawl.h"

// Seed: printf 'User-agent: tea\nDisallow: /a\n\f<base href="/d/"><a href="b?c">d</a><a href=http://example.org/a/b>\f<a href="../e#f">'

namespace quarvel {

// Has a site's robots.txt and its pages from the input, each up to a form feed.
struct InputSite final : PageSource {
    bool fetchRobots(TextView, XString& text, LogBase&) override {
        const std::string_view next = rest.substr(0, rest.find('\f'));
        rest.remove_prefix(std::min(next.size() + 1, rest.size()));
        return text.setFromUtf8(next);
    }
    bool fetchPage(TextView url, Page& page, LogBase& log) override { return fetchRobots(url, page.text, log); }
    void getRobotName(XString& out) const override { out.setFromUtf8("tea"); }
    std::string_view rest;
};

}  // namespace quarvel

void quarvel::fuzz(Bytes input, unsigned, LogBase& log) {
    InputSite site;
    site.rest = textOf(input);
    SiteCrawl crawl;
    crawl.initialize("http://www.example.org/");
    for (int pages = 0; pages < 9 && !site.rest.empty() && crawl.crawlNext(site, log); ++pages) continue;
}
