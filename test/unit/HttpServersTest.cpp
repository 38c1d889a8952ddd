// The client with the servers and proxies that people run.

#include <ctime>
#include <fstream>

#include "HttpFixture.h"
#include "Program.h"
#include "crypto/asn1/PemBlocks.h"
#include "pki/x509/TrustedRootList.h"

using namespace quarvel;

namespace {

// Runs the client against real nginx, Apache, Squid and Node processes on this machine. Each test
// writes the configuration into folder from a lambda that receives the port and returns the
// command line to start. The lambda therefore has to write its files before it returns.
class HttpServersTest : public HttpFixture {
protected:
    void SetUp() override {
        HttpFixture::SetUp();
        std::filesystem::permissions(folder, std::filesystem::perms(0755));  // servers work as somebody else
        // The page is 5003 bytes: long and repetitive enough to be worth compressing, with "end"
        // behind the 5000 x's so that a lost tail shows up in a comparison.
        write("page.txt", page = std::string(5000, 'x') + "end");
    }
    std::string url(int port, const std::string& path = "/page.txt") {
        return "http://127.0.0.1:" + std::to_string(port) + path;
    }

    std::string page;
};

TEST_F(HttpServersTest, NginxCompressesResumesAndConfirms) {
    const ServerProgram server([&](int port) {
        // The access log is the test's second witness: it records connection number, status and
        // Content-Encoding, which the last two checks read back. Pid and temporary paths point
        // into folder, so nginx needs no system directories of its own.
        write("nginx.conf", "daemon off; master_process off; pid " + folder +
                                "pid; error_log /dev/null;"
                                "events {} http { gzip on; gzip_types text/plain;"
                                "default_type text/plain; client_body_temp_path " +
                                folder + "b; proxy_temp_path " + folder + "p; fastcgi_temp_path " + folder +
                                "f; uwsgi_temp_path " + folder + "u; scgi_temp_path " + folder +
                                "s; log_format c '$connection $status $sent_http_content_encoding';"
                                "access_log " +
                                folder + "log c; server { listen 127.0.0.1:" + std::to_string(port) + "; root " +
                                folder + "; } }");
        return std::vector<std::string>{"nginx", "-p", folder, "-c", folder + "nginx.conf"};
    });
    options.cache->addRoot(folder + "cache");
    // A page stays fresh for a quarter of its age.
    std::filesystem::last_write_time(folder + "page.txt",
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(24));
    EXPECT_EQ(get(url(server.port)), "200 " + page);
    // Must be answered by the cache alone. The file was dated 24 hours back, so a quarter of its
    // age gives six hours of freshness, and the server's log shows no second 200.
    EXPECT_EQ(get(url(server.port)), "200 " + page);
    EXPECT_TRUE(result.fromCache);
    // Makes the cached entry stale. The next get has to ask the server again, which answers 304
    // without a body, and the page still comes out of the cache.
    ASSERT_TRUE(options.cache->updateCacheFileExpiration(url(server.port), 1, log));
    EXPECT_EQ(get(url(server.port)), "200 " + page);
    EXPECT_EQ(get(url(server.port, "/none")).substr(0, 4), "404 ");
    // The first 2000 bytes stand on disk already, so resuming has to fetch 5003 - 2000 = 3003
    // bytes and append them.
    write("part", page.substr(0, 2000));
    HttpClient::Downloaded out;
    EXPECT_TRUE(client.download(url(server.port), folder + "part", HttpClient::FileMode::resume, out, result, options,
                                settings, SocketParams(), log));
    EXPECT_EQ(out.bytesWritten, 3003);
    EXPECT_EQ(read("part"), page);
    // All on one connection
    EXPECT_EQ(runProgram("cut -d' ' -f1 " + folder + "log | sort -u | wc -l"), "1\n");
    // Five gets and downloads leave four lines, since the cached get sends nothing: the first get
    // is 200 gzip, the stale one 304, the missing page a compressed 404, and the resumed download
    // 206. The range comes without an encoding because its offset counts bytes of the plain page.
    EXPECT_EQ(runProgram("cut -d' ' -f2,3 " + folder + "log"), "200 gzip\n304 -\n404 gzip\n206 -\n");
}

TEST_F(HttpServersTest, ApacheTakesDigestAndBasicLogins) {
    const ServerProgram server([&](int port) {
        const std::string modules = "/usr/lib/apache2/modules/mod_";
        std::string conf = "ServerName test\nListen 127.0.0.1:" + std::to_string(port) + "\nPidFile " + folder +
                           "pid\nErrorLog /dev/null\nDocumentRoot " + folder + "\nDefaultRuntimeDir " + folder + "\n";
        for (auto name :
             {"mpm_event", "authn_core", "authn_file", "authz_core", "authz_user", "auth_basic", "auth_digest"})
            conf += "LoadModule " + std::string(name) + "_module " + modules + name + ".so\n";
        // Apache started by root needs another account for its workers. That account must be able
        // to read folder, which the permissions set in SetUp allow.
        if (geteuid() == 0) conf += "User www-data\nGroup www-data\n";
        // Both locations lead to the same folder and differ only in scheme and password file. The
        // comma inside the quoted realm "a, b" checks that the client doesn't split the challenge
        // there.
        for (auto kind : {"Digest", "Basic"})
            conf += std::string("Alias /") + kind + " " + folder + "\n<Location /" + kind + ">\nAuthType " + kind +
                    "\nAuthName \"a, b\"\nAuthUserFile " + folder + kind + "\nRequire valid-user\n</Location>\n";
        conf += "LoadModule alias_module " + modules + "alias.so\n";
        // Alias is known only after its module is loaded, and Apache reads the file from top to
        // bottom. The last LoadModule line is therefore cut off the end and put in front of
        // everything else.
        write("conf", conf.substr(conf.rfind("LoadModule alias")) + conf.substr(0, conf.rfind("LoadModule alias")));
        // A digest file holds user:realm:MD5(user:realm:password), so the realm must match
        // AuthName exactly. The user name has a letter outside ASCII and the password a colon,
        // which tests the encoding and the joining of the fields.
        write("Digest", "zo\xC3\xAB:a, b:" + runProgram("printf 'zo\xC3\xAB:a, b:s3:cret' | md5sum | cut -c1-32"));
        write("Basic", "zo\xC3\xAB:" + runProgram("openssl passwd -apr1 s3:cret"));
        return std::vector<std::string>{"apache2", "-X", "-f", folder + "conf"};
    });
    // A Digest response covers the request target, so the query with its plus, its escape and its
    // bare bar must enter the hash just as it goes over the wire.
    const std::string digest = url(server.port, "/Digest/page.txt?a=b+c&d=%C3%BC|"),
                      basic = url(server.port, "/Basic/page.txt");
    EXPECT_EQ(get(digest).substr(0, 4), "401 ");
    options.login.setFromUtf8("zo\xC3\xAB");
    options.setPassword("s3:cret", log);
    EXPECT_EQ(get(digest), "200 " + page);
    // Repeated because a Digest response is tied to a nonce of the server: a login that works once
    // could still fail on the next request.
    EXPECT_EQ(get(digest), "200 " + page);
    _qvHttpRequest request;
    // The method is part of the hash too, so a response computed for GET would not do for this
    // POST.
    EXPECT_EQ(post(digest, request), "200 " + page);
    // Basic shows the password: over a plain connection it goes only where the application wants it.
    EXPECT_EQ(get(basic).substr(0, 4), "401 ");
    options.authMethod.setString("basic");
    EXPECT_EQ(get(basic), "200 " + page);
    // Goes back to the default choice of method, so that the wrong password is tried with Digest.
    // It has to end in the server's 401, not in endless attempts.
    options.authMethod.clear();
    options.setPassword("wrong", log);
    EXPECT_EQ(get(digest).substr(0, 4), "401 ");
}

}  // namespace
TEST_F(HttpServersTest, SquidAsksForLogins) {
    // The answer is the path and a 1 if the request carried a Via field. Squid adds that field to
    // requests it forwards but can't add it inside a tunnel, so the digit tells which way the
    // request took.
    const NodeServer server("const server = http.createServer((q, r) => r.end(`${q.url} ${q.headers.via ? 1 : 0}`))");
    for (bool ntlm : {false, true}) {
        const ServerProgram proxy([&](int port) {
            const std::string scheme = ntlm ? "ntlm" : "basic";
            // Squid's fake helpers accept the login they are given, so this tests the exchange of
            // fields and not the password check. The first matching http_access rule decides,
            // hence "allow known" stands before "deny all".
            write("squid.conf", "http_port 127.0.0.1:" + std::to_string(port) + "\nauth_param " + scheme +
                                    " program /usr/lib/squid/" + scheme + "_fake_auth\nauth_param " + scheme +
                                    " children 2 startup=1\nacl known proxy_auth REQUIRED\nhttp_access allow known\n"
                                    "http_access deny all\ncache deny all\naccess_log none\ncache_log /dev/null\n"
                                    "pid_filename none\nshutdown_lifetime 0 seconds\ncoredump_dir /tmp\n"
                                    "visible_hostname test\n");
            return std::vector<std::string>{
                "squid", "-N", "-n", "http" + std::to_string(port), "-f", folder + "squid.conf"};
        });
        settings.httpProxy.hostname.setFromUtf8("127.0.0.1");
        settings.httpProxy.port = proxy.port;
        // The settings outlive each round of the loop. The login of the basic round is taken out
        // here, because the 407 below is meant for a request without a user name.
        settings.httpProxy.authMethod.clear();
        settings.httpProxy.username.clear();
        EXPECT_EQ(get(server.url("/a")).substr(0, 4), "407 ");
        settings.httpProxy.username.setFromUtf8("zoe");
        settings.httpProxy.password.setFromUtf8("s3cret");
        // The first request learns what the proxy wants. NTLM needs a tunnel, which adds no field.
        EXPECT_EQ(get(server.url("/a")), ntlm ? "200 /a 0" : "200 /a 1");
        _qvHttpRequest request;
        EXPECT_EQ(post(server.url("/b"), request), ntlm ? "200 /b 0" : "200 /b 1");
    }
}

TEST_F(HttpServersTest, TlsServersAreCheckedDirectlyAndThroughAProxy) {
    const std::string certificates = TEST_DATA "/certificates/";
    const NodeServer server(
        "const fs = require('fs'), server = require('https').createServer({ cert: fs.readFileSync('" + certificates +
        "server-ec.pem'), key: fs.readFileSync('" + certificates + "server-ec.key') }, (q, r) => r.end(q.url))");
    // This variable hides the url() of the fixture. It uses the name localhost instead of the
    // address, so the proxy below has to resolve it by itself.
    const std::string url = "https://localhost:" + std::to_string(server.port) + "/a";
    // Starts with a fresh certificate store, so that the first get has no root to build on.
    settings.certs = makeRef<SystemCerts>();
    EXPECT_TRUE(get(url).starts_with("failed "));  // nobody vouches for it
    LogNull quiet;
    DataBuffer root;
    ASSERT_TRUE(root.loadFileUtf8(certificates + "root.pem", quiet));
    PemCoder pem(root.text());
    ASSERT_TRUE(pem.next(quiet));
    // Neither settings nor its certificate store changes here, so the success of the next get
    // shows that the client also consults the list of trusted roots.
    addTrustedRoot(Certificate::createFromDer(pem.der.bytes(), quiet), quiet);
    EXPECT_EQ(get(url), "200 /a");

    const ServerProgram proxy([&](int port) {
        // Of the two addresses that Debian has for localhost, Squid knows the last one alone.
        write("hosts", "127.0.0.1 localhost\n");
        // "allow all" also lets CONNECT through to the random port of the Node server, and no
        // auth_param means no login.
        write("squid.conf",
              "http_port 127.0.0.1:" + std::to_string(port) + "\nhosts_file " + folder +
                  "hosts\nhttp_access allow all\ncache deny all\naccess_log none\ncache_log /dev/null\n"
                  "pid_filename none\nshutdown_lifetime 0 seconds\ncoredump_dir /tmp\nvisible_hostname test\n");
        return std::vector<std::string>{"squid", "-N", "-n", "tls" + std::to_string(port), "-f", folder + "squid.conf"};
    });
    settings.httpProxy.hostname.setFromUtf8("127.0.0.1");
    settings.httpProxy.port = proxy.port;
    // Through the proxy, TLS still runs between the client and Node, so the certificate is checked
    // against the added root as before.
    EXPECT_EQ(get(url), "200 /a");
}
