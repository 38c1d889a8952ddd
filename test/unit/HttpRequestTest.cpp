#include <gtest/gtest.h>

#include "PythonJudge.h"
#include "TempFolder.h"
#include "http/engine/HttpBody.h"
#include "http/engine/HttpControl.h"
#include "http/engine/HttpRequestBuilder.h"
#include "http/engine/HttpRoute.h"
#include "net/transport/SocketParams.h"
#include "text/UrlObject.h"
#include "xml/api/Xml.h"

using namespace quarvel;

namespace {

// The whole request as it goes out; empty when it can't.
std::string written(const _qvHttpRequest& request, const HttpControl& options = {}, bool authOnly = false,
                    TextView uncommon = "", HttpRoute route = {"h.test", 80, false, false}) {
    LogNull log;
    log.setOptions(uncommon);
    RenderedRequest out;
    DataBuffer body;
    if (!request.generateRequestHeader(route, authOnly, {}, out, options, nullptr, log)) return "";
    if (!out.body.genRequestBody(body, {}, log)) return "";
    EXPECT_EQ(body.getSize(), out.body.size);
    return std::string(out.startLine.view()) + std::string(out.header.view()) + std::string(body.text());
}

_qvHttpRequest request(TextView verb, TextView path = "/", TextView type = "") {
    _qvHttpRequest made;
    made.setRequestVerb(verb);
    made.setPath(path);
    made.contentType.setString(type);
    return made;
}

TEST(HttpRequest, ParametersGoWhereTheyBelong) {
    const auto with = [](_qvHttpRequest made, TextView body = "") {
        made.addParam(" a b\r\n", "x y,~*");
        made.addParam("c&=+#\xC3\xBC", "");
        made.setBodyBytes({reinterpret_cast<const uint8_t*>(body.data()), body.size()});
        return made;
    };
    const std::string params = "ab=x%20y,~%2A&c%26%3D%2B%23%C3%BC=";
    EXPECT_EQ(written(with(request("GET", "/p"))), "GET /p?" + params + " HTTP/1.1\r\nHost: h.test\r\n\r\n");
    EXPECT_EQ(written(with(request("GET", "/p"), "body")),
              "GET /p?" + params + " HTTP/1.1\r\nHost: h.test\r\nContent-Length: 4\r\n\r\nbody");
    EXPECT_EQ(written(with(request("DELETE", "/p?q=1"))),
              "DELETE /p?q=1&" + params + " HTTP/1.1\r\nHost: h.test\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(written(with(request("POST"))), "POST / HTTP/1.1\r\nHost: h.test\r\nContent-Length: 34\r\n\r\n" + params);
    EXPECT_EQ(written(with(request("POST"), "body")),
              "POST /?" + params + " HTTP/1.1\r\nHost: h.test\r\nContent-Length: 4\r\n\r\nbody");
    EXPECT_EQ(
        written(with(request("POST", "/", "application/x-www-form-urlencoded")), {}, false, "SendQueryParamsInPath"),
        "POST /?" + params +
            " HTTP/1.1\r\nHost: h.test\r\nContent-Type: application/x-www-form-urlencoded\r\n"
            "Content-Length: 0\r\n\r\n");
    EXPECT_EQ(written(with(request("PUT", "/", "text/plain"))),
              "PUT / HTTP/1.1\r\nHost: h.test\r\nContent-Type: text/plain\r\nContent-Length: 6\r\n\r\nx y,~*");
    EXPECT_EQ(written(with(request("POST", "/", "application/namevalue"))),
              "POST / HTTP/1.1\r\nHost: h.test\r\nContent-Type: application/namevalue\r\nContent-Length: 18\r\n\r\n"
              "ab=x y,~*&c&=+#\xC3\xBC=");
    EXPECT_EQ(written(with(request("POST", "/", "x/y")), {}, true),
              "POST / HTTP/1.1\r\nHost: h.test\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(written(request("GET", "\\a\\b")), "GET /a/b HTTP/1.1\r\nHost: h.test\r\n\r\n");
}

TEST(HttpRequest, ReadsParametersOfAUrlAndWritesThemBack) {
    LogNull log;
    _qvHttpRequest made;
    made.addParam("old", "1");
    made.setFromUrl(" http://h/p?a=b+c%26&bare&empty=&a=2 ", true, log);
    EXPECT_EQ(made.data.items.size(), 4u);
    ASSERT_NE(made.getParam("A"), nullptr);
    EXPECT_EQ(made.getParam("A")->data.text(), "b c&");
    EXPECT_EQ(written(made), "GET /p?a=b%20c%26&bare&empty=&a=2 HTTP/1.1\r\nHost: h.test\r\n\r\n");
}

// What comes from outside adds no line.
TEST(HttpRequest, RefusesLineEnds) {
    auto made = request("GET", "/a b\r\nX: y?c d\r\nZ: 1");
    EXPECT_EQ(written(made), "GET /a%20b%0D%0AX:%20y?c%20d%0D%0AZ:%201 HTTP/1.1\r\nHost: h.test\r\n\r\n");
    EXPECT_EQ(written(request("GET / HTTP/1.1\r\nX: y\r\n\r\nGET")), "");
    made = request("GET");
    made.host.setString("h\r\nX: y");
    EXPECT_EQ(written(made), "");
    made = request("POST", "/", "text/plain\r\nX: y");
    made.addParam("a", "b");
    EXPECT_EQ(written(made), "");
    HttpControl options;
    options.authToken.setFromUtf8("t\r\nX: y");
    EXPECT_EQ(written(request("GET"), options), "");
    LogNull log;
    made = request("GET");
    made.setHeaderField("X", "1\r\nY: 2", false, log);
    EXPECT_EQ(written(made).find("\nY:"), std::string::npos);
}

TEST(HttpRequest, LinesStandInOrder) {
    LogNull log;
    auto made = request("POST", "/", "text/plain");
    made.sendCharset = true;
    for (auto [name, value] : {std::pair{"X-First", "1"},
                               {"Accept", "*/*"},
                               {"Transfer-Encoding", "chunked"},
                               {"Content-Length", "7"},
                               {"Connection", "close"},
                               {"user-agent", "me"}})
        made.setHeaderField(name, value, false, log);
    made.addParam("a", "\xE4\xB8\xAD\xC3\xBC");
    made.charset.setString("iso-8859-1");
    HttpControl options;
    options.login.setFromUtf8("joe");
    options.setPassword("pw", log);
    const std::string lines =
        "user-agent: me\r\nAccept: */*\r\nContent-Type: text/plain; charset=iso-8859-1\r\nContent-Length: 9\r\n"
        "Connection: close\r\nX-First: 1\r\n";
    EXPECT_EQ(written(made, options), "POST / HTTP/1.1\r\nHost: h.test\r\n" + lines + "\r\n&#x4E2D;\xFC");
    // Basic goes by itself over TLS only, and only to the host that the login is for.
    const HttpRoute secure("[2001:db8::1]:9", 8443, true, false);
    EXPECT_EQ(written(made, options, false, "", secure), "POST / HTTP/1.1\r\nHost: [2001:db8::1:9]:8443\r\n" + lines +
                                                             "Authorization: Basic am9lOnB3\r\n\r\n&#x4E2D;\xFC");
    options.loginHost.setString("other.test");
    options.authMethod.setString("basic");
    EXPECT_EQ(written(made, options).find("Authorization"), std::string::npos);
}

TEST(HttpRequest, AsksAProxyForTheWholeUrl) {
    LogNull log;
    ConnectionSettings settings;
    settings.httpProxy.hostname.setFromUtf8("proxy.test");
    settings.httpProxy.username.setFromUtf8("u");
    settings.httpProxy.password.setFromUtf8("p");
    settings.httpProxy.authMethod.setFromUtf8("Basic");
    settings.httpProxy.forPlainHttp = true;
    HttpRoute route("h.test", 8080, false, false);
    route.findProxy(settings, log);
    EXPECT_EQ(written(request("GET", "/x"), {}, false, "", route),
              "GET http://h.test:8080/x HTTP/1.1\r\nHost: h.test:8080\r\nProxy-Authorization: Basic dTpw\r\n\r\n");
    for (bool tls : {true, false}) {
        settings.httpProxy.authMethod.setFromUtf8(tls ? "" : "NTLM");
        HttpRoute tunnel("h.test", 80, tls, false);
        tunnel.findProxy(settings, log);
        EXPECT_TRUE(tunnel.tunnel);
        EXPECT_EQ(written(request("GET"), {}, false, "", tunnel), "GET / HTTP/1.1\r\nHost: h.test\r\n\r\n");
    }
}

TEST(HttpRequest, QuickRequestsAskForWhatChanged) {
    LogNull log;
    UrlObject url;
    url.urlObject_loadUrl("http://h.test/a+b%20c?d=e+f|g", log);
    HttpControl options;
    options.resumePoint = 5000000000;
    HttpRequestBuilder::Validators validators;
    validators.etag.setString("\"x\"");
    StringBuffer target, out;
    ASSERT_TRUE(HttpRequestBuilder::buildQuickRequest(HttpRoute(url), "GET", url, "Digest y", &validators, target, out,
                                                      options, nullptr, log));
    EXPECT_EQ(target.view(), "/a%2Bb%20c?d=e%2Bf%7Cg");
    EXPECT_EQ(out.view(),
              "GET /a%2Bb%20c?d=e%2Bf%7Cg HTTP/1.1\r\nHost: h.test\r\nAccept: */*\r\nAccept-Encoding: \r\n"
              "If-None-Match: \"x\"\r\nRange: bytes=5000000000-\r\nAuthorization: Digest y\r\n\r\n");
}

using HttpBodies = TempFolder;

// Python's mail package takes the body apart.
constexpr const char* readParts = R"py(
import sys, email, email.policy
data = open(sys.stdin.read(), 'rb').read()
message = email.message_from_bytes(data[data.index(b'\r\n') + 2:], policy=email.policy.HTTP)
for part in message.iter_parts():
    print(part['Content-Disposition'], part.get('Content-Type'), part.get('X-Own'), part.get('Content-Length'),
          part.get_payload(decode=True))
)py";

TEST_F(HttpBodies, PartsCanBeReadByOthers) {
    write("photo.JPG", "JPEG\r\n--data");
    auto made = request("POST", "/", "multipart/form-data");
    made.addParam("text", "\xC3\xBC");
    made.addFileForUpload("file\"\r\nX: y", XString("C:\\x/" + folder + "../" + folder.substr(5) + "photo.JPG"), "",
                          log);
    made.data.items.back().fileName.setFromUtf8(folder + "photo.JPG");
    made.addBytesForUpload("b", "noext", {}, "");
    EXPECT_TRUE(made.addSubHeader(2, "X-Own", "1", false, log));
    EXPECT_TRUE(made.addSubHeader(2, "Content-Length", "999", false, log));
    EXPECT_FALSE(made.addSubHeader(3, "X-Own", "1", false, log));
    write("request", written(made));
    EXPECT_EQ(askPython(readParts, folder + "request"),
              "form-data; name=\"text\" None None None b'\\xc3\\xbc'\n"
              "form-data; name=\"file%22%0D%0AX: y\"; filename=\"photo.JPG\" image/jpeg None None b'JPEG\\r\\n--data'\n"
              "form-data; name=\"b\"; filename=\"noext\" application/octet-stream 1 0 b''\n");

    // The parts use the boundary that the type names.
    made.contentType.setString("multipart/form-data; boundary=\"a b\"");
    made.boundary.setString("other");
    EXPECT_NE(written(made).find("--a b--\r\n"), std::string::npos);
    std::filesystem::remove(folder + "photo.JPG");
    EXPECT_EQ(written(made), "");
}

TEST_F(HttpBodies, FilesAreSentAsAnnounced) {
    write("f", "0123456789");
    auto made = request("PUT");
    made.data.bodyFile.setFromUtf8(folder + "f");
    for (auto [offset, count, sent] : {std::tuple{0, 0, "0123456789"}, {4, 0, "456789"}, {4, 3, "456"}, {8, 9, "89"}}) {
        made.data.fileOffset = uint64_t(offset);
        made.data.fileChunkSize = uint64_t(count);
        EXPECT_EQ(written(made), "PUT / HTTP/1.1\r\nHost: h.test\r\nContent-Length: " +
                                     std::to_string(std::string_view(sent).size()) + "\r\n\r\n" + sent);
    }
    made.data.fileOffset = 10;
    EXPECT_EQ(written(made), "");
    // An unreadable body is no empty one. What a file gains meanwhile is left out; one that shrinks fails.
    RenderedRequest out;
    made.data.fileOffset = made.data.fileChunkSize = 0;
    const HttpRoute route("h", 80, false, false);
    ASSERT_TRUE(made.generateRequestHeader(route, false, {}, out, {}, nullptr, log));
    write("f", "0123456789more");
    DataBuffer sent;
    EXPECT_TRUE(out.body.genRequestBody(sent, {}, log));
    EXPECT_EQ(sent.text(), "0123456789");
    write("f", "0");
    EXPECT_FALSE(out.body.genRequestBody(sent, {}, log));
    made.data.bodyFile.setFromUtf8(folder + "missing");
    EXPECT_EQ(written(made), "");
}

TEST_F(HttpBodies, AreBuiltWithDigestAndCompression) {
    UrlObject url;
    url.urlObject_loadUrl("http://h/p?q", log);
    _qvHttpRequest made;
    ASSERT_TRUE(made.buildTextRequest("PUT", url, XString("\xC3\xBC"), "iso-8859-1", "text/plain",
                                      {.md5 = true, .gzip = true}, log));
    StringBuffer field;
    EXPECT_TRUE(made.getHeaderField("Content-MD5", field));
    EXPECT_EQ(field.view(), "zw7s46I7aA9iZqIaq7pNMg==");
    EXPECT_TRUE(made.getHeaderField("Content-Encoding", field));
    EXPECT_TRUE(made.data.body.beginsWith("\x1F\x8B", 2));
    EXPECT_EQ(made.getPath().view(), "/p?q");

    auto xml = ClsXml::createNewCls();
    made.addParam("a", "\x01z");
    made.toXml(*xml, log);
    _qvHttpRequest copy;
    copy.loadFromXml(*xml, log);
    EXPECT_EQ(written(copy), written(made));
}

}  // namespace
