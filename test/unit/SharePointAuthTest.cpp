#include "http/engine/SharePointAuth.h"

#include "HttpFixture.h"
#include "core/Logger.h"

using namespace quarvel;

namespace {

// The site and the login service in one. It gives a token for the right password, and a cookie for the token.
constexpr const char* site = R"js(
const server = http.createServer((request, response) => {
  let body = '';
  const { method, url, headers } = request, end = (status, text, more) => response.writeHead(status, more).end(text);
  request.on('data', (data) => (body += data)).on('end', () => {
    const call = `${method} ${url}`, knows = headers['x-idcrl_accepted'] === 't';
    if (call === 'GET /team/' || call === 'GET /trap/')
      return end(knows ? 401 : 200, '', { 'www-authenticate':
        `IDCRL Type="BPOSIDCRL", EndPoint="${url === '/trap/' ? '@evil.test' : '/_vti_bin/idcrl.svc/'}", RootDomain="x"` });
    if (call === 'POST /GetUserRealm.srf' && body === 'login=zoe%40test&handler=1') return end(200, '{"NameSpaceType":"Managed"}');
    if (call === 'POST /extSTS.srf' && headers['content-type'] === 'application/xml')
      return /<o:Username>zoe@test<.*<o:Password>p&lt;w<.*<a:Address>http:[^<]*\/team\/<.*NoProofKey/s.test(body)
        ? end(200, '<S:Envelope xmlns:S="s"><a><wsse:BinarySecurityToken xmlns:wsse="w">t=T0KEN&amp;p=</wsse:BinarySecurityToken></a></S:Envelope>')
        : end(500, '<fault/>');
    if (call === 'GET /team/_vti_bin/idcrl.svc/')
      return knows && headers.authorization === 'BPOSIDCRL t=T0KEN&p=' ? end(200, '', { 'set-cookie': 'SPOIDCRL=s3same; path=/' }) : end(403);
    end(200, `${url} ${headers.cookie} ${headers.authorization}`);
  });
}))js";

TEST_F(HttpFixture, SharePointSignInGivesACookie) {
    const NodeServer server(site);
    setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
    std::filesystem::create_directory(folder + "quarvel");
    write("quarvel/settings",
          "[CURRENT_USER/Software/quarvel/ServiceHosts]\nSharePointLogin = " + server.url("") + "\n");
    _qvLogger told;
    told.setVerbose(true);
    const auto signIn = [&](const std::string& path, TextView password) {
        return SharePointAuth().sharepointAuth(server.url(path), {"zoe@test", password}, client, options, settings,
                                               SocketParams(), told);
    };
    const auto said = [&] {
        StringBuffer text;
        told.LastErrorText(text);
        return std::string(text.view());
    };
    EXPECT_FALSE(signIn("/elsewhere", "p<w"));
    EXPECT_NE(said().find("Expected 401 response status code."), std::string::npos);
    EXPECT_FALSE(signIn("/trap/", "p<w"));
    EXPECT_FALSE(signIn("/team/", "wrong"));
    EXPECT_TRUE(signIn("/team/", "p<w")) << said();
    EXPECT_EQ(get(server.url("/files")), "200 /files SPOIDCRL=s3same undefined");
    for (auto secret : {"T0KEN", "p<w", "p&lt;w", "s3same"})
        EXPECT_EQ(said().find(secret), std::string::npos) << secret;
    unsetenv("XDG_CONFIG_HOME");
}

}  // namespace
