// Redirects, logins, cookies, the page cache and downloads of a client, against a server that echoes what it got.

#include <fstream>

#include "HttpFixture.h"
#include "core/ProgressMonitor.h"
#include "http/engine/HttpRequestModel.h"
#include "http/engine/HttpRoute.h"
#include "io/SysTime.h"

using namespace quarvel;

namespace {

constexpr const char* echo = R"js(
const page = Buffer.from('0123456789'.repeat(1000)), noise = require('crypto').randomBytes(40000).toString('hex');
let etag = '"1"', pages = 0;
const server = http.createServer((request, response) => {
  const parts = [];
  const [, what, how, where] = request.url.split('/');
  const end = (status, headers, text = '') => response.writeHead(status, headers).end(text);
  if (request.headers.expect === '100-continue') return end(417);
  if (what === 'refuse') {
    response.writeHead(413, { connection: 'close', 'content-length': 2 }).write('no');
    return setTimeout(() => request.socket.destroy(), 200);
  }
  request.on('data', (data) => parts.push(data)).on('end', () => {
    const { headers } = request, body = Buffer.concat(parts);
    const url = where && Buffer.from(where, 'base64url').toString();
    if (what === 'to') return end(+how, { location: url, 'set-cookie': `hop=${how}; Path=/` }, 'moved');
    if (what === 'gzip') return end(+how || 200, { 'content-encoding': 'gzip' }, how === 'cut'
      ? zlib.gzipSync(page).subarray(0, 40) : zlib.gzipSync(+how ? page + noise : page));
    if (what === 'page') {
      if (headers['if-none-match'] === etag) return end(304, { etag });
      return end(200, { etag, 'cache-control': how, vary: where || 'Accept-Encoding', expires: 'Thu, 02 Sep 2021 11:15:00 GMT' },
        `page ${++pages}`);
    }
    if (what === 'file') {
      const from = +(/bytes=(\d+)-/.exec(headers.range) || [])[1] || 0;
      if (how === 'missing') return end(404, {}, 'not here');
      if (how === 'norange' || !headers.range) return end(200, { 'content-length': page.length }, page);
      if (from >= page.length) return end(416, { 'content-range': `bytes */${page.length}` });
      const start = how === 'liar' ? 0 : from;
      return end(206, { 'content-range': `bytes ${start}-${page.length - 1}/${page.length}` }, page.subarray(start));
    }
    if (what === 'broken') {
      response.writeHead(200, { 'content-length': page.length }).write(page.subarray(0, 4000));
      return setTimeout(() => request.socket.destroy(), 50);
    }
    const shown = ['authorization', 'cookie', 'x', 'content-type'].filter((name) => name in headers)
      .map((name) => `${name}=${headers[name]}`);
    end(200, {}, [request.method, request.url, ...shown, body.length > 100 ? body.length : body].join(' ').trim());
  });
}).on('checkContinue', (request, response) => {
  if (request.url !== '/wanted') return response.writeHead(417).end('keep it');
  response.writeContinue();
  server.emit('request', Object.assign(request, { headers: { ...request.headers, expect: '' } }), response);
}))js";

class HttpRoadTest : public HttpFixture {
protected:
    HttpRoadTest() : server(echo) {}
    // A redirect with this status to an address.
    std::string to(int status, const std::string& url) {
        StringBuffer where;
        ContentCoding::encodeBase64Url(url.data(), url.size(), where);
        return server.url("/to/" + std::to_string(status) + "/" + std::string(where.view()));
    }
    std::string elsewhere(const std::string& path) { return "http://localhost:" + std::to_string(server.port) + path; }

    NodeServer server;
};

TEST_F(HttpRoadTest, FollowsRedirectsAsTheirStatusSays) {
    const auto sent = [&](int status, const char* redirectVerb) {
        _qvHttpRequest request;
        request.setRequestVerb("POST");
        request.contentType.setString("text/x");
        request.setBodyBytes({reinterpret_cast<const uint8_t*>("body"), 4});
        options.redirectVerb.setString(redirectVerb);
        const std::string answer = post(to(status, "/next?a=b+c"), request);
        EXPECT_EQ(request.getRequestVerb().view(), "POST");
        return answer;
    };
    const std::string again = "200 POST /next?a=b+c content-type=text/x body", asked = "200 GET /next?a=b+c";
    EXPECT_EQ(sent(301, "GET"), again);
    EXPECT_EQ(sent(302, ""), again);
    EXPECT_EQ(sent(302, "GET"), asked);
    EXPECT_EQ(sent(303, ""), asked);
    EXPECT_EQ(sent(307, "GET"), again);
    EXPECT_TRUE(result.wasRedirected);
    EXPECT_EQ(result.finalRedirectUrl.view(), server.url("/next?a=b+c"));

    EXPECT_EQ(get(to(302, "/next"), "HEAD"), "302 ");
    EXPECT_EQ(result.finalRedirectUrl.view(), server.url("/next"));
    options.followRedirects = false;
    EXPECT_EQ(get(to(302, "/next")), "302 moved");
    options.followRedirects = true;
    EXPECT_EQ(get(to(302, "ftp://127.0.0.1/x")), "failed 302 moved");
    EXPECT_TRUE(result.redirectFailed);
    // A circle ends with the redirect's own answer.
    EXPECT_EQ(get(server.url("/to/302/")), "failed 302 moved");
    EXPECT_EQ(get(server.url("/to/302/Lw")), "200 GET /");
    StringBuffer here;
    ContentCoding::encodeBase64Url("?", 1, here);
    EXPECT_EQ(get(server.url("/to/302/" + std::string(here.view()))), "failed 302 moved");
    // What a search sends with its question goes on with it.
    _qvHttpRequest search;
    search.setBodyBytes({reinterpret_cast<const uint8_t*>("body"), 4});
    for (int status : {301, 302, 307}) EXPECT_EQ(post(to(status, "/next?a=b"), search), "200 GET /next?a=b body");
}

TEST_F(HttpRoadTest, CredentialsStayWithTheirHost) {
    options.authMethod.setString("basic");
    options.login.setFromUtf8("joe");
    options.setPassword("pw", log);
    const std::string basic = "authorization=Basic am9lOnB3";
    EXPECT_EQ(get(to(302, "/x")), "200 GET /x " + basic);
    EXPECT_EQ(get(to(302, elsewhere("/x"))), "200 GET /x");
    EXPECT_EQ(get(to(302, elsewhere("/").insert(7, "ann:pw2@"))), "200 GET /");
    // The object's own stay for its next request.
    EXPECT_EQ(get(server.url("/x")), "200 GET /x " + basic);

    options.login.clear();
    options.authToken.setFromUtf8("token");
    options.defaultHeaders.replaceMimeFieldUtf8("Cookie", "mine=1", log);
    EXPECT_EQ(get(to(302, "/x")), "200 GET /x authorization=Bearer token cookie=mine=1");
    EXPECT_EQ(get(to(302, elsewhere("/x"))), "200 GET /x");
    _qvHttpRequest request;
    request.setHeaderField("Authorization", "own", false, log);
    EXPECT_EQ(post(to(302, "/x"), request), "200 GET /x authorization=own");
    EXPECT_EQ(post(to(302, elsewhere("/x")), request), "200 GET /x");

    // Another port may be another user's.
    const auto stays = [](const char* from, const char* to) {
        const auto routeTo = [](const char* address) {
            UrlObject url;
            LogNull quiet;
            url.urlObject_loadUrl(address, quiet);
            return HttpRoute(url);
        };
        return routeTo(from).staysWithServer(routeTo(to));
    };
    EXPECT_TRUE(stays("http://a.test/", "https://A.test/"));
    EXPECT_TRUE(stays("https://a.test:8443/", "https://a.test:8443/b"));
    EXPECT_FALSE(stays("https://a.test/", "http://a.test/"));
    EXPECT_FALSE(stays("http://a.test:8080/", "http://a.test:8081/"));
    EXPECT_FALSE(stays("http://a.test:8080/", "https://a.test/"));

    // Those of a URL stay in force for its host.
    options.authToken.clear();
    options.defaultHeaders.removeMimeField("Cookie", true);
    UrlObject url;
    url.urlObject_loadUrl(server.url("/").insert(7, "ann:p%40+@"), log);
    options.takeCredentials(url, log);
    EXPECT_EQ(get(server.url("/x")), "200 GET /x authorization=Basic YW5uOnBAKw==");
    EXPECT_EQ(get(elsewhere("/x")), "200 GET /x");
    EXPECT_EQ(get(elsewhere("/x").insert(7, "eve:@")), "200 GET /x authorization=Basic ZXZlOg==");
}

TEST_F(HttpRoadTest, CookiesOfARedirectGoWithTheNextRequest) {
    options.cookieDir.setString("memory");
    EXPECT_EQ(get(to(302, "/x")), "200 GET /x cookie=hop=302");
    EXPECT_EQ(get(server.url("/y")), "200 GET /y cookie=hop=302");
    EXPECT_EQ(get(elsewhere("/y")), "200 GET /y");
}

TEST_F(HttpRoadTest, AsksBeforeItSendsABody) {
    _qvHttpRequest request;
    request.setRequestVerb("PUT");
    request.setHeaderField("Expect", "100-continue", false, log);
    request.setBodyBytes({reinterpret_cast<const uint8_t*>("body"), 4});
    EXPECT_EQ(post(server.url("/unwanted"), request), "417 keep it");
    EXPECT_EQ(post(server.url("/wanted"), request), "200 PUT /wanted body");
}

// One that refuses what it has just asked for may say both in one breath, and close.
TEST_F(HttpFixture, HearsARefusalBehindTheQuestion) {
    const NodeServer refusing(R"js(const server = http.createServer().on('checkContinue', (request, response) => {
      response.writeContinue();
      response.writeHead(413, { connection: 'close' }).end('no');
    }))js");
    _qvHttpRequest request;
    request.setRequestVerb("PUT");
    request.setHeaderField("Expect", "100-continue", false, log);
    const std::string much(10 << 20, 'x');
    request.setBodyBytes({reinterpret_cast<const uint8_t*>(much.data()), much.size()});
    for (int i = 0; i < 20; ++i) EXPECT_EQ(post(refusing.url(), request), "413 no");
}

// A server that refuses a long body says so before it has all, and closes.
TEST_F(HttpRoadTest, HearsARefusalWhileItSends) {
    { std::ofstream(folder + "long") << std::string(50 << 20, 'x'); }
    _qvHttpRequest request;
    request.setRequestVerb("PUT");
    request.data.bodyFile.setFromUtf8(folder + "long");
    EXPECT_EQ(post(server.url("/refuse"), request), "413 no");
    EXPECT_EQ(post(server.url("/take"), request), "200 PUT /take 52428800");
}

TEST_F(HttpRoadTest, InflatesBodies) {
    EXPECT_EQ(get(server.url("/gzip/")).size(), 10004u);
    EXPECT_EQ(get(server.url("/gzip/cut")).substr(0, 7), "failed ");
    HttpClient::Downloaded out;
    const auto download = [&](const std::string& path, const std::string& file) {
        return client.download(server.url(path), folder + file, HttpClient::FileMode::create, out, result, options,
                               settings, SocketParams(), log);
    };
    EXPECT_TRUE(download("/gzip/", "plain"));
    EXPECT_EQ(out.bytesWritten, 10000);
    EXPECT_EQ(read("plain").size(), 10000u);
    EXPECT_TRUE(download("/gzip/", "page.tar.GZ"));
    EXPECT_EQ(read("page.tar.GZ").substr(0, 2), "\x1F\x8B");
    EXPECT_FALSE(download("/gzip/cut", "cut"));
    EXPECT_TRUE(download("/gzip/404", "none"));
    EXPECT_EQ(out.errorBody.getSize(), 8192u);
    EXPECT_TRUE(out.errorBody.beginsWith("0123456789", 10));
}

TEST_F(HttpRoadTest, DownloadsAndGoesOn) {
    using Mode = HttpClient::FileMode;
    std::string page;
    for (int i = 0; i < 1000; ++i) page += "0123456789";
    const auto download = [&](const std::string& path, Mode mode) {
        HttpClient::Downloaded out;
        const bool success =
            client.download(server.url(path), folder + "f", mode, out, result, options, settings, SocketParams(), log);
        return std::string(success ? "" : "failed ") + std::to_string(result.status()) + " " +
               std::to_string(out.bytesWritten) + (out.wasWhole ? " whole" : "");
    };
    // What is there stays until a good answer has begun.
    write("f", "old");
    EXPECT_EQ(download("/file/missing", Mode::create), "404 0");
    EXPECT_EQ(read("f"), "old");
    EXPECT_EQ(download("/file/missing", Mode::append), "404 0");
    EXPECT_EQ(read("f"), "old");
    EXPECT_EQ(download("/file/", Mode::append), "200 10000");
    EXPECT_EQ(read("f"), "old" + page);

    EXPECT_EQ(download("/broken/", Mode::create), "failed 200 4000");
    EXPECT_EQ(download("/file/liar", Mode::resume), "failed 206 0");
    EXPECT_EQ(read("f").size(), 4000u);
    EXPECT_EQ(download("/file/", Mode::resume), "206 6000");
    EXPECT_EQ(read("f"), page);
    EXPECT_EQ(download("/file/", Mode::resume), "416 0 whole");
    EXPECT_EQ(read("f"), page);
    write("f", "01234");
    EXPECT_EQ(download("/file/norange", Mode::resume), "200 10000");
    EXPECT_EQ(read("f"), page);
    write("f", page + "more");
    EXPECT_EQ(download("/file/", Mode::resume), "416 0");
    std::filesystem::remove(folder + "f");
    EXPECT_EQ(download("/file/missing", Mode::resume), "404 0");
    EXPECT_FALSE(std::filesystem::exists(folder + "f"));
}

TEST_F(HttpRoadTest, CachesPagesAndAsksWhetherTheyChanged) {
    options.cache->addRoot(folder);
    EXPECT_EQ(get(server.url("/page/no-store")), "200 page 1");
    EXPECT_EQ(get(server.url("/page/x,%20No-Cache")), "200 page 2");
    EXPECT_EQ(get(server.url("/page/public")), "200 page 3");
    EXPECT_FALSE(result.fromCache);
    EXPECT_EQ(get(server.url("/page/public")), "200 page 3");  // expired, and confirmed
    EXPECT_TRUE(result.fromCache);
    ASSERT_TRUE(options.cache->updateCacheFileExpiration(server.url("/page/public"), 80000, log));
    client.disconnectAll(nullptr, log);
    EXPECT_EQ(get(server.url("/page/public")), "200 page 3");
    EXPECT_TRUE(result.fromCache);
    options.cacheControl.fetchFromCache = false;
    EXPECT_EQ(get(server.url("/page/public")), "200 page 4");
    EXPECT_FALSE(result.fromCache);
}

TEST_F(HttpRoadTest, GivesNobodyThePagesOfOthers) {
    options.cache->addRoot(folder);
    const auto ask = [&](const std::string& page, const char* login = "", const char* token = "") {
        options.login.setFromUtf8(login);
        options.authToken.setFromUtf8(token);
        return get(server.url("/page/" + page));
    };
    EXPECT_EQ(ask("a", "", "token"), "200 page 1");
    EXPECT_EQ(ask("a", "joe"), "200 page 2");
    EXPECT_EQ(ask("a"), "200 page 3");
    EXPECT_EQ(ask("a"), "200 page 3");
    EXPECT_EQ(ask("a", "", "token"), "200 page 4");
    EXPECT_EQ(ask("private"), "200 page 5");
    EXPECT_EQ(ask("private"), "200 page 6");
    EXPECT_EQ(ask("a/Cookie"), "200 page 7");
    EXPECT_EQ(ask("a/Cookie"), "200 page 8");

    // Who asks stands in cookies, too, and in fields that this module knows nothing of.
    int page = 8;
    const std::string first = "200 page 3";
    for (const char* name : {"Cookie", "X-Api-Key"}) {
        options.defaultHeaders.replaceMimeFieldUtf8(name, "joe", log);
        EXPECT_EQ(ask("a"), "200 page " + std::to_string(++page)) << name;
        EXPECT_EQ(ask("b"), "200 page " + std::to_string(++page)) << name;
        options.defaultHeaders.removeMimeField(name, true);
        EXPECT_EQ(ask("a"), first);
    }
    options.setMimicIE(true);
    EXPECT_EQ(ask("a"), first);
    EXPECT_EQ(ask("b"), "200 page 13");
    options.cookieDir.setString("memory");
    EXPECT_EQ(ask("a"), first);
    get(to(302, server.url("/")));  // leaves a cookie
    EXPECT_EQ(ask("a"), "200 page 14");
    options.allowCookieResponseCaching = true;
    EXPECT_EQ(ask("a"), first);
}

TEST_F(HttpRoadTest, TellsHowFarItIs) {
    class Listener : public ProgressEvent {
    public:
        void PercentDone(int percent, bool& stop) override { (last = percent, stop = percent >= stopAt); }
        void HttpRedirect(const char*, const char*, bool& stop) override { stop = stopsRedirects; }
        void HttpReceiveEnd(bool success) override { ended += success ? '+' : '-'; }
        int last = 0, stopAt = 1000;
        bool stopsRedirects = false;
        std::string ended;
    } listener;
    const auto fetch = [&](const std::string& url) {
        ProgressMonitor monitor(&listener, 0, 100, 0);
        return client.quickRequest("GET", url, body, result, options, settings, SocketParams(&monitor), log);
    };
    EXPECT_TRUE(fetch(server.url("/file/")));
    EXPECT_EQ(listener.last, 100);
    listener.stopsRedirects = true;
    EXPECT_FALSE(fetch(to(302, "/x")));
    EXPECT_EQ(listener.ended, "++");
    listener.stopAt = 10;
    EXPECT_FALSE(fetch(server.url("/file/")));
}

// Each connection logs in by itself: hello, challenge, proof. The body goes with the proof alone.
constexpr const char* ntlm = R"js(
const challenge = Buffer.alloc(48);
challenge.write('NTLMSSP');
challenge[8] = 2;
challenge.writeUInt32LE(0x00088201, 20);
challenge.write('12345678', 24);
const server = http.createServer((request, response) => {
  const { socket, headers } = request, message = Buffer.from((headers.authorization || '').slice(5), 'base64');
  let size = 0;
  request.on('data', (data) => (size += data.length)).on('end', () => {
    const kind = message[8] || 0;
    socket.sizes = `${socket.sizes || ''}${kind}:${size} `;
    if (kind === 3) socket.user = message.toString('utf16le').match(/joe|ann/)[0];
    if (socket.user) return response.writeHead(200).end(`${socket.user} ${socket.sizes}`.trim());
    response.writeHead(401, { 'www-authenticate': kind === 1 ? `NTLM ${challenge.toString('base64')}` : ['Negotiate', 'NTLM'] }).end();
  });
}))js";

TEST_F(HttpFixture, NtlmLogsAConnectionIn) {
    const NodeServer server(ntlm);
    options.login.setFromUtf8("joe");
    EXPECT_EQ(get(server.url()), "401 ");
    options.setPassword("pw", log);
    _qvHttpRequest request;
    request.setRequestVerb("POST");
    request.setBodyBytes({reinterpret_cast<const uint8_t*>("body"), 4});
    client.disconnectAll(nullptr, log);
    EXPECT_EQ(post(server.url(), request), "200 joe 0:4 1:0 3:4");
    EXPECT_EQ(get(server.url()), "200 joe 0:4 1:0 3:4 0:0");
    // Another user never works on joe's connection.
    options.login.setFromUtf8("ann");
    EXPECT_EQ(get(server.url()), "200 ann 0:0 1:0 3:0");
    options.login.clear();
    EXPECT_EQ(get(server.url()), "401 ");
}

}  // namespace
