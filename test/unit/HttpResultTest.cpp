#include "http/engine/HttpResult.h"

#include <gtest/gtest.h>

#include "core/LogBase.h"
#include "http/engine/HttpAnswerText.h"

using namespace quarvel;

namespace {

HttpResult answered(TextView header) {
    LogNull log;
    HttpResult result;
    EXPECT_TRUE(result.response.loadResponseHeader(header, log)) << header.view();
    return result;
}

TEST(HttpResult, ReadsStatusLines) {
    const std::tuple<const char*, int, const char*> lines[] = {
        {"HTTP/1.1 200 OK\r\n\r\n", 200, "OK"},
        {"HTTP/1.1 404  Not  Found \r\nA: b\r\n\r\n", 404, "Not  Found"},
        {"HTTP/1.0 301\r\nA: b\r\n\r\n", 301, ""},
        {"HTTP/1.1 200 OK\nA: b\n\n", 200, "OK"},
    };
    for (auto [text, code, reason] : lines) {
        auto result = answered(text);
        EXPECT_EQ(result.status(), code);
        EXPECT_EQ(result.response.statusText.view(), reason);
        EXPECT_EQ(result.response.hasField("a"), std::string_view(text).find("A: b") != std::string_view::npos);
    }
    LogNull log;
    for (auto text : {"", "200 OK\r\n\r\n", "HTTP/1.1\r\n\r\n", "HTTP/1.1 OK\r\n\r\n"})
        EXPECT_FALSE(HttpResponseHeader().loadResponseHeader(text, log)) << text;
}

TEST(HttpResult, ReadsLengthsAndLists) {
    for (auto [text, length] : {std::pair{"5000000000 ", 5000000000u},
                                {"12abc", 12u},
                                {"x", UINT64_MAX},
                                {"99999999999999999999999", UINT64_MAX}}) {
        auto result = answered("HTTP/1.1 200 OK\r\ncontent-LENGTH: " + std::string(text) + "\r\n\r\n");
        EXPECT_TRUE(result.response.hasContentLength);
        EXPECT_EQ(result.response.contentLength, length) << text;
    }
    EXPECT_TRUE(answered("HTTP/1.1 200 OK\r\nConnection: Keep-Alive , CLOSE\r\n\r\n").isConnectionClose());
    EXPECT_FALSE(answered("HTTP/1.1 200 OK\r\nConnection: closed\r\n\r\n").isConnectionClose());
}

TEST(HttpResult, ChoosesTheProxysMethod) {
    const std::pair<const char*, const char*> cases[] = {
        {"Proxy-Authenticate: Basic realm=\"x\"\r\n", "Basic realm=\"x\""},
        {"Proxy-Authenticate: Negotiate\r\nProxy-Authenticate: NTLM\r\n", "NTLM"},
        {"Proxy-Authenticate: Negotiate\r\nProxy-Authenticate: Basic realm=\"x\"\r\n", "Basic"},
        {"Proxy-Authenticate: Negotiate\r\n", "Negotiate"},
    };
    for (auto [lines, method] : cases) {
        StringBuffer out;
        EXPECT_TRUE(answered("HTTP/1.1 407 No\r\n" + std::string(lines) + "\r\n").response.getProxyAuthMethod(out));
        EXPECT_EQ(out.view(), method);
    }
}

TEST(HttpResult, ResolvesRedirects) {
    LogNull log;
    const std::pair<const char*, const char*> cases[] = {
        {"/b c?d", "https://h.test:8443/b%20c?d"},
        {"//x.test/y", "https://x.test/y"},
        {"http://x.test", "http://x.test"},
        {"next", "https://h.test:8443/a/next"},
        {"PageNotFound.html", ""},
        {"", ""},
    };
    for (auto [location, url] : cases) {
        StringBuffer given, resolved;
        auto result = answered("HTTP/1.1 302 Found\r\nLocation: " + std::string(location) + "\r\n\r\n");
        EXPECT_EQ(result.getRedirectUrl("https://h.test:8443/a/b?c", given, resolved, log), *url != 0);
        EXPECT_EQ(resolved.view(), url);
    }
}

TEST(HttpResult, BodiesBecomeText) {
    LogNull log;
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"text/html; charset=ISO-8859-1", "\xFC", "\xC3\xBC"},
        {"application/json; charset=iso-8859-1", "\xFC", "\xC3\xBC"},
        {"application/json", "\xC3\xBC", "\xC3\xBC"},
        {"text/plain", "\xC3\xBC", "\xC3\xBC"},
        {"text/plain", "\x80", "\xE2\x82\xAC"},
        {"text/plain; charset=nonsense", "\xFC", "\xC3\xBC"},
        {"text/plain; charset=utf-16le", std::string("a\0b\0", 4), "ab"},
        {"text/html", "<meta charset=\"iso-8859-2\">\xB1", "<meta charset=\"iso-8859-2\">\xC4\x85"},
        {"", "<!DOCTYPE html><meta charset=\"iso-8859-2\">\xB1",
         "<!DOCTYPE html><meta charset=\"iso-8859-2\">\xC4\x85"},
        {"text/xml", "<?xml version=\"1.0\" encoding=\"koi8-r\"?>\xC1",
         "<?xml version=\"1.0\" encoding=\"koi8-r\"?>\xD0\xB0"},
        {"image/png", std::string("\xFC\0x", 3), "\xFC x"},
    };
    for (auto& [type, bytes, text] : cases) {
        auto result =
            answered("HTTP/1.1 200 OK\r\n" + (*type ? "Content-Type: " + std::string(type) : "X: y") + "\r\n\r\n");
        DataBuffer body;
        StringBuffer out;
        body.appendStr(bytes);
        convertResponseBodyToUtf8(result.response, body, out, log);
        EXPECT_EQ(out.view(), text) << type;
    }
}

}  // namespace
