#include "http/engine/CookieStore.h"

#include "Program.h"
#include "TempFolder.h"
#include "header/MimeHeader.h"

using namespace quarvel;

namespace {

class Cookies : public TempFolder {
protected:
    // What a host's answer sets is stored, as by a request.
    void answer(TextView host, std::vector<std::string> lines) {
        MimeHeader header;
        for (auto& line : lines) header.appendMimeField("Set-Cookie", line, log);
        std::vector<_qvCookie> cookies;
        getCookies(header, host, cookies, log);
        EXPECT_TRUE(CookieMgr::saveCookies(dir, memory.get(), host, cookies, nullptr, log));
    }
    std::string sent(TextView host, TextView path = "/", bool tls = false) {
        auto jar = CookieMgr::loadCookieJar(dir, memory.get(), host, path, log);
        StringBuffer out;
        if (jar) jar->getCookieHeaderValue(host, tls, path, out);
        return std::string(out.view());
    }

    std::string dir = "memory";
    Ref<MemoryCookies> memory = makeRef<MemoryCookies>();
};

TEST_F(Cookies, GoBackWhereTheyBelong) {
    answer("www.shop.test",
           {"a=1; Path=/x; Domain=\"Shop.TEST\"; Secure; HttpOnly; Unknown=2", "b=2; domain=.shop.test", "c=3; Path=x",
            "evil=1; Domain=other.test", "evil=2; Domain=op.test", "d"});
    const std::tuple<const char*, const char*, bool, const char*> cases[] = {
        {"www.shop.test", "/x/y", true, "a=1; b=2; c=3; d="},
        {"www.shop.test", "/x/y", false, "b=2; c=3; d="},
        {"www.shop.test", "/x?y", true, "a=1; b=2; c=3; d="},
        {"www.shop.test", "/xy", true, "b=2; c=3; d="},
        {"WWW.shop.test", "/z", true, "b=2; c=3; d="},
        {"shop.test", "/x", true, "a=1; b=2"},
        {"notshop.test", "/x", true, ""},
        {"other.test", "/", true, ""},
    };
    for (auto [host, path, tls, wanted] : cases) EXPECT_EQ(sent(host, path, tls), wanted) << host << path;
    answer("10.0.0.1", {"a=1; Domain=0.0.1", "b=2"});
    EXPECT_EQ(sent("10.0.0.1"), "b=2");
    EXPECT_EQ(sent("20.0.0.1"), "");
    answer("::1", {"six=1"});
    EXPECT_EQ(sent("::1"), "six=1");
    answer("www.h.test", {"a=1", "a=2; Domain=h.test; Path=/"});
    EXPECT_EQ(sent("www.h.test"), "a=1");
    memory->clear();
    EXPECT_EQ(sent("shop.test", "/x", true), "");
}

// One answer with thousands is written once, and its site keeps some hundreds.
TEST_F(Cookies, HaveAnEnd) {
    dir = folder;
    std::vector<std::string> lines;
    for (int i = 0; i < 8000; ++i) lines.push_back("n" + std::to_string(i) + "=" + std::to_string(i));
    answer("h.test", lines);
    const std::string all = sent("h.test");
    EXPECT_EQ(std::count(all.begin(), all.end(), '='), 300);
    EXPECT_NE(all.find("n7999=7999"), all.npos);
    EXPECT_EQ(all.find("n7699="), all.npos);
}

TEST_F(Cookies, EndInTime) {
    answer("h.test", {"a=1", "b=2; Expires=Wed, 09 Jun 2100 10:18:14 GMT", "c=3; expires=Wed, 09-Jun-2021 10:18:14 GMT",
                      "d=4; Expires=soon", "e=5; Max-Age=0", "f=6; Max-Age=60; Expires=Wed, 09 Jun 2021 10:18:14 GMT"});
    EXPECT_EQ(sent("h.test"), "a=1; b=2; d=4; f=6");
    answer("h.test", {"a=9; Expires=Thu, 01 Jan 1970 00:00:00 GMT", "b=8", "f=; Max-Age=-1"});
    EXPECT_EQ(sent("h.test"), "b=8; d=4");
    answer("h.test", {"b=7; Path=/; Domain=.h.test", "b=6; Path=/x", "d=; Path=/; Max-Age=0"});
    EXPECT_EQ(sent("h.test"), "b=7");
    EXPECT_EQ(sent("h.test", "/x"), "b=6");
}

TEST_F(Cookies, AreFilesThatOthersCanRead) {
    dir = folder;
    answer("www.shop.test", {"*[x]|%=1 & 2", "9!a:b=\"q\"; Path=/p,q", "__X__=<v>"});
    EXPECT_EQ(sent("www.shop.test", "/p,q"), "9!a:b=\"q\"; *[x]|%=1 & 2; __X__=<v>");
    EXPECT_EQ(sent("www.shop.test", "/p"), "*[x]|%=1 & 2; __X__=<v>");
    const std::string path = folder + "shop_test.xml";
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(
        runProgram("xmllint --xpath 'string(/cookies/cookie[1]/__ASTERISK____LBRACK__x__RBRACK____VERTBAR____PCT__)' " +
                   path),
        "1 & 2\n");
    std::filesystem::permissions(path, std::filesystem::perms(0644));
    answer("shop.test", {"n=1"});
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
}

}  // namespace
