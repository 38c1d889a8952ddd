#include <thread>

#include "HttpFixture.h"
#include "compress/GzipStream.h"
#include "core/Logger.h"

using namespace quarvel;

namespace {

// Answers with the bytes that the path has in base64, in a manner that its first letter tells: at once, bytewise, and
// closing after it, or endless. Each connection counts its requests in the field that "#" stands for.
constexpr const char* echoAnswers = R"js(
const server = net.createServer((socket) => {
  let got = '', count = 0;
  socket.on('error', () => {}).on('data', async (data) => {
    got += data.toString('latin1');
    for (let end; (end = got.indexOf('\r\n\r\n')) >= 0;) {
      const [, manner, answer] = /^\S+ \/(\w)\/(\S*) /.exec(got);
      got = got.slice(end + 4);
      const text = Buffer.from(answer, 'base64url').toString('latin1').replace('#', ++count);
      if (manner === 'b') for (const c of text) {
        socket.write(c, 'latin1');
        await new Promise(setImmediate);
      }
      else socket.write(text, 'latin1');
      if (manner === 'c') socket.end();
      if (manner === 'e') (function more() { while (socket.write(text.repeat(1000))); socket.once('drain', more); })();
    }
  });
}))js";

using HttpTest = HttpFixture;

std::string answering(const NodeServer& server, char manner, TextView answer) {
    StringBuffer path;
    ContentCoding::encodeBase64Url(answer.data(), answer.size(), path);
    return server.url("/" + std::string(1, manner) + "/" + std::string(path.view()));
}

TEST_F(HttpTest, ReadsWhatServersSend) {
    NodeServer server(echoAnswers);
    const std::string ok = "HTTP/1.1 200 OK\r\n", chunked = ok + "Transfer-Encoding: chunked\r\n\r\n";
    const std::tuple<char, std::string, std::string> cases[] = {
        {'b', ok + "Content-Length: 5\r\n\r\nhello", "200 hello"},
        {'b', "HTTP/1.1 200 OK\nContent-Length: 5\n\nhello", "200 hello"},
        {'b', chunked + "5\r\nhello\r\n1a;x=y\r\nabcdefghijklmnopqrstuvwxyz\r\n0\r\nTrailer: x\r\n\r\n",
         "200 helloabcdefghijklmnopqrstuvwxyz"},
        {'a', ok + "Content-Length: 3\r\nTransfer-Encoding: gzip, chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n", "200 hello"},
        {'c', ok + "\r\nuntil closed", "200 until closed"},
        {'a', "HTTP/1.1 103 Early\r\nLink: x\r\n\r\nHTTP/1.1 100 Continue\r\n\r\n" + ok + "Content-Length: 1\r\n\r\n1",
         "200 1"},
        {'a', "HTTP/1.1 204 None\r\nContent-Length: 10\r\n\r\n", "204 "},
        {'a', "HTTP/1.1 404 Gone\r\n\r\n", "404 "},
        {'c', "HTTP/1.1 404 Gone\r\nConnection: close\r\n\r\ngone", "404 gone"},
        // Servers that lie about lengths, or break off
        {'c', ok + "Content-Length: 10\r\n\r\nhello", "failed 200 hello"},
        {'c', chunked + "5\r\nhello\r\n", "failed 200 hello"},
        {'c', chunked + "5\r\nhello\r\n\r\n", "failed 200 hello"},
        {'c', chunked + "5\r\nhelloworld\r\n0\r\n\r\n", "failed 200 hello"},
        {'c', chunked + "11111111111111111\r\nhello", "failed 200 "},
        {'c', ok + "Content-Length: 99999999999999999999\r\n\r\nhello", "failed 200 "},
        {'c', ok + "Content-Length: -5\r\n\r\nhello", "failed 200 "},
        {'c', ok + "Content-Length: 3\r\nContent-Length: 5\r\n\r\nhello", "failed 200 "},
        {'c', "HTTP/1.1 200", "failed 0 "},
        {'c', "hello\r\n\r\n", "failed 0 "},
        {'e', "HTTP/1.1 100 Continue\r\n\r\n", "failed 100 "},
        {'e', "HTTP/1.1 200 OK", "failed 0 "},
        {'e', "\r\n", "failed 0 "},
    };
    for (auto& [manner, answer, wanted] : cases) {
        EXPECT_EQ(get(answering(server, manner, answer)), wanted) << answer;
        // The next request is not touched by what this one left.
        EXPECT_EQ(get(answering(server, 'a', ok + "Content-Length: 2\r\n\r\nok")), "200 ok") << answer;
    }
}

TEST_F(HttpTest, KeepsItsMemory) {
    NodeServer server(echoAnswers);
    options.maxResponseSize = 1000;
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    EXPECT_EQ(get(answering(server, 'a', ok + "Content-Length: 1001\r\n\r\n")), "failed 200 ");
    EXPECT_EQ(get(answering(server, 'a', ok + "Transfer-Encoding: chunked\r\n\r\n3e9\r\n")), "failed 200 ");
    EXPECT_EQ(get(answering(server, 'e', ok + "\r\n")).substr(0, 11), "failed 200 ");
    EXPECT_LE(body.getSize(), 1000u);
    EXPECT_EQ(get(answering(server, 'c', ok + "\r\n" + std::string(1000, 'x'))).size(), 1004u);
    EXPECT_EQ(get(answering(server, 'c', ok + "\r\n" + std::string(1001, 'x'))).substr(0, 11), "failed 200 ");

    // Without a limit of the application's
    options.maxResponseSize = 0;
    options.mostInMemory = 1000;
    options.maxUrlLen = 10000;
    const std::string thousand = "3e8\r\n" + std::string(1000, 'x') + "\r\n",
                      chunked = "Transfer-Encoding: chunked\r\n";
    EXPECT_EQ(get(answering(server, 'a', ok + chunked + "\r\n" + thousand + "0\r\n\r\n")).size(), 1004u);
    EXPECT_EQ(get(answering(server, 'a', ok + chunked + "\r\n" + thousand + thousand)).substr(0, 11), "failed 200 ");
    EXPECT_LE(body.getSize(), 1000u);
    EXPECT_EQ(get(answering(server, 'e', ok + "\r\n")).substr(0, 11), "failed 200 ");
    DataBuffer zeros, packed;
    zeros.appendCharN(0, 100'000);
    ASSERT_TRUE(gzipDbToDb(zeros, packed, 9, nullptr, log));
    const std::string bomb = ok + "Content-Encoding: gzip\r\nConnection: close\r\n\r\n" + std::string(packed.text());
    EXPECT_EQ(get(answering(server, 'c', bomb)).substr(0, 11), "failed 200 ");
    EXPECT_LE(body.getSize(), 1000u);
}

TEST_F(HttpTest, ShowsNoCookiesOfAnswersThatBreakOff) {
    NodeServer server(echoAnswers);
    StringBuffer text;
    _qvLogger shown;
    SocketParams io;
    EXPECT_FALSE(client.quickRequest("GET", answering(server, 'c', "HTTP/1.1 200 OK\r\nSet-Cookie: id=s3cret\r\nX: y"),
                                     body, result, options, settings, io, shown));
    shown.LastErrorText(text);
    EXPECT_TRUE(text.contains("X: y") && text.contains("Set-Cookie")) << text.view();
    EXPECT_FALSE(text.contains("s3cret"));
}

TEST_F(HttpTest, KeepsConnectionsOpen) {
    NodeServer server(echoAnswers);
    const std::string counted = "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n";
    const auto next = [&](const std::string& more = "", char manner = 'a') {
        return get(answering(server, manner, counted + more + "\r\n#"));
    };
    EXPECT_EQ(next(), "200 1");
    EXPECT_EQ(next(), "200 2");
    EXPECT_EQ(get(answering(server, 'a', "HTTP/1.1 304 Same\r\nContent-Length: 7\r\n\r\n"), "HEAD"), "304 ");
    EXPECT_EQ(next("Connection: x, Close\r\n"), "200 4");
    EXPECT_EQ(next(), "200 1");
    // Closed by the server meanwhile: the next request goes out on a new one.
    EXPECT_EQ(next("", 'c'), "200 2");
    EXPECT_EQ(next(), "200 1");
    client.disconnectAll(nullptr, log);
    EXPECT_EQ(next(), "200 1");
    // Bytes that nobody asked for belong to no request.
    EXPECT_EQ(get(answering(server, 'a', counted + "\r\n2HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil")), "200 2");
    EXPECT_EQ(next(), "200 1");
    // Another login needs another connection only where the first has logged the connection in.
    options.login.setFromUtf8("joe");
    EXPECT_EQ(next(), "200 2");
}

TEST_F(HttpTest, ServesSeveralThreadsAtOnce) {
    const NodeServer server(
        "const server = http.createServer((request, response) => request.on('data', (data) => response.write(data))"
        ".on('end', () => response.end(request.url)))");
    client.setMaxConnections(3);  // fewer than ask at once
    std::atomic<int> wrong{0};
    const auto ask = [&](int thread) {
        LogNull quiet;
        for (int i = 0; i < 50; ++i) {
            const std::string path = "/" + std::to_string(thread) + "/" + std::to_string(i), posted = "posted" + path;
            SocketParams io;
            HttpResult own;
            DataBuffer answer;
            _qvHttpRequest request;
            request.setRequestVerb("POST");
            request.setPath(path);
            request.setBodyBytes({reinterpret_cast<const uint8_t*>(posted.data()), posted.size()});
            if (!client.quickRequest("GET", server.url(path), answer, own, options, settings, io, quiet) ||
                answer.text() != path)
                ++wrong;
            if (!client.fullRequest({StringBuffer("127.0.0.1"), server.port}, request, answer, own, options, settings,
                                    io, quiet) ||
                answer.text() != posted + path)
                ++wrong;
            if (i % 10 == thread) client.disconnectAll(nullptr, quiet);
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back(ask, i);
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

}  // namespace
