#include <gtest/gtest.h>

#include <map>

#include "core/Logger.h"
#include "http/engine/SiteCrawl.h"
#include "net/names/CanonicalUrl.h"
#include "net/names/HostnameResolve.h"
#include "text/HtmlHelp.h"

using namespace quarvel;

namespace {

// A web in memory. A page that begins with "->" leads to another address.
struct Crawl : testing::Test, PageSource {
    std::map<std::string, std::string> pages;
    SiteCrawl crawl;
    _qvLogger log;
    std::string abortsAt;
    bool aborted = false;

    bool fetchPage(TextView url, Page& page, LogBase&) override {
        auto found = pages.find(std::string(url.view()));
        if (found == pages.end() || stopsAt(url)) return false;
        if (found->second.starts_with("->")) {
            page.redirectedTo.setString(found->second.substr(2));
            found = pages.find(found->second.substr(2));
        }
        if (found != pages.end()) page.text.setFromUtf8(found->second);
        return true;
    }
    bool fetchRobots(TextView url, XString& text, LogBase&) override {
        auto found = pages.find(std::string(url.view()));
        return found != pages.end() && !stopsAt(url) && text.setFromUtf8(found->second);
    }
    bool stopsAt(TextView url) { return aborted = url.view() == abortsAt; }
    bool isAborted(LogBase&) const override { return aborted; }
    void getRobotName(XString& out) const override { out.setFromUtf8("Fetchy"); }

    std::string urls(SiteCrawl::List list) const {
        std::string all;
        XString url;
        for (int i = 0; crawl.getUrl(list, i, url); ++i) all += std::string(url.view()) + " ";
        return all;
    }
    // All that is found from a page with these links.
    std::string linked(const std::string& html) {
        pages["http://example.com/"] = html;
        crawl.initialize("http://example.com/");
        EXPECT_TRUE(crawl.crawlNext(*this, log));
        return urls(SiteCrawl::unspidered) + "| " + urls(SiteCrawl::outbound);
    }
};

std::string link(const std::string& url) { return "<p><A class=x HREF='" + url + "'>text</A>"; }

}  // namespace

TEST_F(Crawl, FollowsLinksWithinTheSite) {
    const std::pair<std::string, std::string> cases[] = {
        {link("/a") + link("/a#b") + link("b/../c"), "http://example.com/a http://example.com/c | "},
        {link("http://EXAMPLE.com/x") + link("https://example.com/x"), "http://example.com/x | "},
        {link("http://www.example.com/x") + link("http://example.com/x"), "http://www.example.com/x | "},
        {link("https://shop.example.com:8443/"), "https://shop.example.com:8443/ | "},
        {link("http://notexample.com/") + link("http://example.com.evil.test/"),
         "| http://notexample.com/ http://example.com.evil.test/ "},
        {link("/a?x=1&amp;y=2"), "http://example.com/a?x=1&y=2 | "},
        {link("/file.PDF") + link("mailto:a@example.com") + link("javascript:x()") + link("ftp://example.com/") +
             link("http://www.google.com/") + link("tel:123") + link("#top"),
         "| "},
        {"<head><base href='/deep/x/'></head>" + link("a") + link("/b"),
         "http://example.com/deep/x/a http://example.com/b | "},
        {link("/redir.php?id=1&url=http%3A%2F%2Fexample.com%2Fd") + link("abc"),
         "http://example.com/d http://example.com/abc | "},
        {"<a href=\"/open\">never closed <a href=\"/next\">", "http://example.com/open http://example.com/next | "},
    };
    for (auto& [html, expected] : cases) EXPECT_EQ(linked(html), expected) << html;
}

TEST_F(Crawl, KeepsTheRulesOfTheApplicationAndTheSite) {
    pages["http://example.com/robots.txt"] =
        "User-Agent: *\nDisallow: /Private # keep out\r\nDisallow:\n\nUser-agent: other\nDisallow: /for\n"
        "User-agent: fetchy\nDisallow: /fetched\nUser-agent: *\nUser-agent: third\nDisallow: /third";
    EXPECT_EQ(linked(link("/private/page") + link("/for/all") + link("/fetched") + link("/third")),
              "http://example.com/for/all | ");

    crawl.rules.change([](auto& rules) {
        rules.chopAtQuery = rules.avoidHttps = true;
        rules.avoid = {StringBuffer("*Secret*")};
        rules.avoidOutbound = {StringBuffer("*ads*")};
        rules.mustMatch = {StringBuffer("*/news/*")};
    });
    EXPECT_EQ(linked(link("/news/1?a") + link("/news/1?b") + link("/news/secret") + link("/old/1") +
                     link("https://example.com/news/2") + link("http://ads.test/news/") + link("http://b.test/news/")),
              "http://example.com/news/1 | http://b.test/news/ ");
}

TEST_F(Crawl, GoesOnUntilNothingIsLeft) {
    auto& list = pages;
    list["http://example.com/"] = link("/gone") + link("/moved") + link("/away") + link("/last");
    list["http://example.com/moved"] = "->http://example.com/dir/";
    list["http://example.com/dir/"] = link("here");
    list["http://example.com/away"] = "->http://other.test/";
    list["http://other.test/"] = link("http://example.com/unseen");
    list["http://example.com/last"] = link("/new") + link("http://far.test/");
    crawl.rules.change([](auto& rules) { rules.windDownCount = 3; });
    EXPECT_FALSE(crawl.crawlNext(*this, log));
    crawl.initialize("example.com");
    EXPECT_FALSE(crawl.crawlNext(*this, log));
    EXPECT_FALSE(crawl.addUnspidered("http://elsewhere.test/"));
    EXPECT_TRUE(crawl.addUnspidered("http://example.com/"));
    int steps = 0;
    while (crawl.crawlNext(*this, log)) ++steps;
    EXPECT_EQ(steps, 4);
    EXPECT_EQ(urls(SiteCrawl::spidered),
              "http://example.com/ http://example.com/moved http://example.com/away http://example.com/last ");
    EXPECT_EQ(urls(SiteCrawl::failed), "http://example.com/gone http://example.com/dir/here ");
    EXPECT_EQ(urls(SiteCrawl::outbound), "http://other.test/ http://far.test/ ");

    list["http://example.com/last"] = "changed";
    crawl.addUnspidered("http://example.com/last");
    EXPECT_TRUE(crawl.crawlNext(*this, log) && crawl.recrawlLast(*this, log));
    crawl.readLast([](auto& last) { EXPECT_TRUE(last.html.equalsUtf8("changed")); });
}

TEST_F(Crawl, KnowsThePagesItWasGiven) {
    pages["http://example.com"] = link("/") + link("http://www.example.com/") + link("/a");
    crawl.initialize("http://example.com");
    EXPECT_TRUE(crawl.crawlNext(*this, log) && crawl.addUnspidered("/b"));
    EXPECT_EQ(urls(SiteCrawl::unspidered), "http://example.com/a http://example.com/b ");
}

TEST_F(Crawl, StaysAtThePortOfTheSite) {
    pages["https://example.com:8443/robots.txt"] = "Disallow: /secret";
    pages["https://example.com:8443/"] = link("/secret") + link("/a");
    crawl.initialize("example.com");
    EXPECT_TRUE(crawl.addUnspidered("https://example.com:8443/") && crawl.crawlNext(*this, log));
    EXPECT_TRUE(crawl.addUnspidered("/b"));
    EXPECT_EQ(urls(SiteCrawl::unspidered), "https://example.com:8443/a https://example.com:8443/b ");
}

TEST_F(Crawl, LosesNothingToAnAbort) {
    pages["http://example.com/robots.txt"] = "Disallow: /secret";
    pages["http://example.com/"] = link("/secret") + link("/open");
    crawl.initialize("http://example.com/");
    crawl.addUnspidered("http://example.com/next");
    for (const char* url : {"http://example.com/robots.txt", "http://example.com/"}) {
        abortsAt = url;
        EXPECT_FALSE(crawl.crawlNext(*this, log));
        aborted = false;
    }
    EXPECT_EQ(urls(SiteCrawl::failed), "http://example.com/ ");
    EXPECT_EQ(urls(SiteCrawl::unspidered), "http://example.com/next ");
    abortsAt.clear();
    EXPECT_TRUE(crawl.addUnspidered("http://example.com/") && crawl.crawlNext(*this, log));
    EXPECT_EQ(urls(SiteCrawl::unspidered), "http://example.com/open ");
}

TEST(HtmlHelp, LeavesADoctypeInFront) {
    for (const std::string page :
         {"<!DOCTYPE html>\n<p>", "\xEF\xBB\xBF<!-- a --><!doctype html><head></head><p>", "<p>"}) {
        StringBuffer html(page);
        EXPECT_TRUE(_qvHtmlHelp::ensureHtmlHeadBody(html));
        const size_t type = page.find("html>"), end = type == page.npos ? 0 : type + 5;
        EXPECT_EQ(html.view().substr(0, end + 12), page.substr(0, end) + "<html><head>") << html.view();
    }
}

TEST(HtmlHelp, FindsWhatAPageSaysOfItself) {
    const TextView page =
        "<head><title lang=en> Tea &amp; more </title><meta name='Description' content=''>"
        "<META content=\"All about tea\" name=description><meta http-equiv=keywords content='tea, milk'>";
    StringBuffer title, description, keywords, none;
    _qvHtmlHelp::getTitle(page, title);
    _qvHtmlHelp::getMetaDescription(page, description);
    _qvHtmlHelp::getMetaKeywords(page, keywords);
    _qvHtmlHelp::getTitle("<title>without an end", none);
    EXPECT_EQ(title.view(), "Tea &amp; more");
    EXPECT_EQ(description.view(), "All about tea");
    EXPECT_EQ(keywords.view(), "tea, milk");
    EXPECT_EQ(none.view(), "");
}

TEST(HtmlHelp, StripsMarkup) {
    for (auto [page, text] :
         {std::pair("a<b title='>'>c</b>", "ac"), {R"(a<i x="\">">b<br/>)", "ab"}, {"<p>1 < 2", "1 < 2"}}) {
        StringBuffer html(page);
        _qvHtmlHelp::stripMarkup(html);
        EXPECT_EQ(html.view(), text);
    }
}

TEST(CanonicalUrl, HasTheOfficialHostAndNoStartPage) {
    const auto before = std::exchange(
        systemResolver, [](const std::string& name, platform::AddressFamily, platform::ResolvedHost& out) {
            if (!name.ends_with("example.com")) return 1;
            out.officialName = "example.com";
            return 0;
        });
    const std::pair<const char*, const char*> cases[] = {
        {"http://www.example.com:80/Index.html#top", "http://example.com/"},
        {"https://example.com:8443/a/b?c=d", "https://example.com:8443/a/b?c=d"},
        {"http://other.test/index.php", "http://other.test/"},
        {"http://my.myspace.test/index.php", "http://my.myspace.test/index.php"},
    };
    StringBuffer out;
    for (auto& [url, expected] : cases) {
        canonicalizeUrl(url, out);
        EXPECT_EQ(out.view(), expected);
    }
    systemResolver = before;
}
