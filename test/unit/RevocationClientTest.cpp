// What Http tells those whose addresses stand in certificates, and brings back from them.

#include "HttpFixture.h"
#include "compress/GzipStream.h"
#include "http/api/Http.h"
#include "pki/cms/RevocationClient.h"

using namespace quarvel;

namespace {

TEST_F(HttpFixture, AsksForRevocationsWithoutSecrets) {
    const NodeServer server(R"js(const server = http.createServer((request, response) => {
      const parts = [request.method, request.headers['content-type'] || '', / HTTP|s3cret|joe/.test(request.rawHeaders.join(' ')), ''];
      request.on('data', (data) => parts.push(data)).on('end', () =>
        response.writeHead(request.url === '/' ? 200 : 404, { 'Content-Type': 'application/gzip', 'Set-Cookie': 'id=s3cret' })
          .end(zlib.gzipSync(parts.join(' ').trim())));
    }))js");
    const Ref<ClsHttp> object = ClsHttp::createNewCls();
    object->put_Login(XString("joe"));
    object->put_AuthToken(XString("s3cret"));
    object->put_CookieDir(XString("memory"));
    object->SetRequestHeader(XString("X-Key"), XString("s3cret"));
    const Ref<RevocationClient> client = object->revocationClient();

    // As it is served, compressed or not
    const auto packed = [](const DataBuffer& body) {
        LogNull quiet;
        DataBuffer text;
        EXPECT_TRUE(unGzipDbToDb(body, text, nullptr, quiet));
        return std::string(text.text());
    };
    DataBuffer request, out;
    request.appendStr("question");
    for (int i = 0; i < 2; ++i) {  // the first answer's cookie stays away, too
        ASSERT_TRUE(client->askResponder(server.url(), request, out, {}, log));
        EXPECT_EQ(packed(out), "POST application/ocsp-request false  question");
        ASSERT_TRUE(client->fetchCrl(server.url(), out, {}, log));
        EXPECT_EQ(packed(out), "GET  false");
    }
    EXPECT_TRUE(client->askResponder(server.url("/none"), request, out, {}, log));  // an error may have a reply, too
    EXPECT_FALSE(client->fetchCrl(server.url("/none"), out, {}, log));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_FALSE(client->fetchCrl("ldap://127.0.0.1/cn=ca", out, {}, log));
}

}  // namespace
