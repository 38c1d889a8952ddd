#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "text/UrlObject.h"

using namespace quarvel;

namespace {

std::string shown(TextView text) {
    UrlObject url;
    LogNull log;
    if (!url.urlObject_loadUrl(text, log)) return "no host";
    std::string out = url.tls ? "tls " : "";
    if (!url.login.isEmpty()) out += std::string(url.login.view()) + ":" + std::string(url.password.view()) + " ";
    out += url.ipv6 ? "[" + std::string(url.host.view()) + "]" : std::string(url.host.view());
    out += ":" + std::to_string(url.port) + " " + std::string(url.path.view());
    if (!url.query.isEmpty()) out += " ?" + std::string(url.query.view());
    if (!url.fragment.isEmpty()) out += " #" + std::string(url.fragment.view());
    return out;
}

std::string joined(TextView base, TextView link) {
    StringBuffer out;
    QuarvelUrl::joinUrl(base, link, out);
    return std::string(out.view());
}

TEST(Url, IsTakenApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"http://Example.COM:8080", "example.com:8080 /"},
        {"example.com", "example.com:80 /"},
        {" https://h/a b?c=d e#f ", "tls h:443 /a%20b ?c=d%20e #f"},
        {"wss://h/x", "h:443 /x"},
        {"ftp://h", "h:80 /"},
        {"http://joe:s:e@c@ret@h/p", "joe:s:e@c@ret h:80 /p"},
        {"http://joe@h/p", "h:80 /p"},
        {"http://joe:pw@h", "joe:pw h:80 /"},
        {"http://h?mail=a@b.c/d", "h:80 / ?mail=a@b.c/d"},
        {"http://h/p?mail=a@b.c", "h:80 /p ?mail=a@b.c"},
        {"http://example.com#top", "example.com:80 / #top"},
        {"http://[FE80::1]:81/x", "[fe80::1]:81 /x"},
        {"http://[::1%25eth0]", "[::1]:80 /"},
        {"http://h/p?a=1#x&b=2", "h:80 /p ?a=1#x&b=2"},
        {"http://h/#/route?a=1", "h:80 / #/route?a=1"},
        {"http://x:81/", "x:81 /"},
        {"http://h\xC3\x84.de/", "h\xC3\x84.de:80 /"},
        {"httpsecure.com/", "httpsecure.com:80 /"},
        {"http://a.com\\b/x", "a.com:80 /b/x"},
        {"http://a.com\\@b.com/x", "no host"},
        {"http://joe:p\\w@h/x", "no host"},
        {"http://b.com&.a.com/", "b.com&.a.com:80 /"},
        {"http://b.com%2F.a.com/", "b.com%2f.a.com:80 /"},
        {"http://a.com /x", "a.com:80 /x"},
        {"c:/file", "no host"},
        {"c:\\file", "no host"},
        {"http:///p", "no host"},
        {"", "no host"},
    };
    for (auto [url, parts] : cases) EXPECT_EQ(shown(url), parts) << url;
}

TEST(Url, TextKeepsNoCredentials) {
    UrlObject url;
    LogNull log;
    for (auto text : {"https://joe:p@ss@h/x?y@z", "https://token@h/x?y@z", "joe:pw@h/x?y@z"}) {
        ASSERT_TRUE(url.urlObject_loadUrl(text, log));
        EXPECT_TRUE(url.url.endsWith("h/x?y@z")) << url.url.view();
        EXPECT_EQ(url.url.countCharOccurrences('@'), 1u) << url.url.view();
    }
}

TEST(Url, LogsShowNoSecrets) {
    EXPECT_EQ(QuarvelUrl::forLog("https://joe:pw@h/p?a=1&X-Amz-Signature=abc&b=2&sig=x%3D"),
              "https://h/p?a=1&X-Amz-Signature=***&b=2&sig=***");
    EXPECT_EQ(QuarvelUrl::forLog("http://DOMAIN\\joe:pw@h/p"), "http://h/p");
    EXPECT_EQ(QuarvelUrl::forLog("h/p?key=1&Token=2&code=3&keys=4"), "h/p?key=***&Token=***&code=***&keys=4");
    EXPECT_EQ(QuarvelUrl::forLog("GET /?code=3 HTTP/1.1\r\n"), "GET /?code=*** HTTP/1.1\r\n");
    EXPECT_EQ(QuarvelUrl::forLog("h/sig=1?sigma=2"), "h/sig=1?sigma=2");
}

// RFC 3986, 5.4
TEST(Url, LinksAreResolved) {
    const std::pair<const char*, const char*> cases[] = {
        {"g:h", "g:h"},
        {"g", "http://a/b/c/g"},
        {"./g", "http://a/b/c/g"},
        {"g/", "http://a/b/c/g/"},
        {"/g", "http://a/g"},
        {"//g", "http://g"},
        {"?y", "http://a/b/c/d;p?y"},
        {"g?y", "http://a/b/c/g?y"},
        {"#s", "http://a/b/c/d;p?q#s"},
        {"g#s", "http://a/b/c/g#s"},
        {"g?y#s", "http://a/b/c/g?y#s"},
        {";x", "http://a/b/c/;x"},
        {"", "http://a/b/c/d;p?q"},
        {".", "http://a/b/c/"},
        {"./", "http://a/b/c/"},
        {"..", "http://a/b/"},
        {"../g", "http://a/b/g"},
        {"../..", "http://a/"},
        {"../../../g", "http://a/g"},
        {"/./g", "http://a/g"},
        {"/../g", "http://a/g"},
        {"g.", "http://a/b/c/g."},
        {"..g", "http://a/b/c/..g"},
        {"./g/.", "http://a/b/c/g/"},
        {"g/./h", "http://a/b/c/g/h"},
        {"g/../h", "http://a/b/c/h"},
        {"g?y/../x", "http://a/b/c/g?y/../x"},
        {"g#s/../x", "http://a/b/c/g#s/../x"},
        {"g//h", "http://a/b/c/g//h"},
    };
    for (auto [link, url] : cases) EXPECT_EQ(joined("http://a/b/c/d;p?q", link), url) << link;
    EXPECT_EQ(joined("https://joe:pw@H:444", "x"), "https://h:444/x");
    EXPECT_EQ(joined("https://[::1]:443/a", "//other/../x"), "https://other/x");
    EXPECT_EQ(joined("", "x"), "x");
}

TEST(Url, SpellingsOfAPageBecomeOne) {
    StringBuffer out;
    ASSERT_TRUE(QuarvelUrl::normalizeUrl("HTTPS://joe:pw@Example.com:443/a/../b/./c?x=/../y#z", out));
    EXPECT_EQ(out.view(), "https://example.com/b/c?x=/../y");
    for (auto text : {"http://h/p#a#b", "http://h/p#a"}) {
        ASSERT_TRUE(QuarvelUrl::normalizeUrl(text, out));
        EXPECT_EQ(out.view(), "http://h/p");
    }
    ASSERT_TRUE(QuarvelUrl::oauthBaseUrl("HTTP://Example.com:8080/r?q=1#f", out));
    EXPECT_EQ(out.view(), "http://example.com:8080/r");
    EXPECT_FALSE(QuarvelUrl::oauthBaseUrl("ftp://example.com/", out));
}

TEST(Url, BaseDomains) {
    const std::pair<const char*, const char*> cases[] = {
        {"localhost", "localhost"},
        {"example.com", "example.com"},
        {"www.example.com", "example.com"},
        {"joe.blogspot.com", "joe.blogspot.com"},
        {"www.joe.blogspot.com", "blogspot.com"},
        {"www.example.co.uk", "example.co.uk"},
        {"www.example.de", "example.de"},
        {"www.ci.springfield.il.us", "ci.springfield.il.us"},
        {"www.shop.example.us", "example.us"},
        {"www.shop.bj.cn", "shop.bj.cn"},
        {"www.health.gov.au", "health.gov.au"},
        {"a.192.com?x", "192.com"},
        {"10.0.0.1", "10.0.0.1"},
    };
    for (auto [host, base] : cases) {
        StringBuffer out;
        QuarvelUrl::getBaseDomain(host, out);
        EXPECT_EQ(out.view(), base) << host;
    }
}

}  // namespace
