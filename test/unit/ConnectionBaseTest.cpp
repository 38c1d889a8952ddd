#include "net/transport/api/ConnectionBase.h"

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "TestCertificate.h"
#include "pki/api/Cert.h"

using namespace quarvel;

namespace {

class Client final : public _clsTls {
public:
    void closeAllConnections() override { ++closed; }
    int closed = 0;
};

class ConnectionBase : public TempFolder {
protected:
    std::string textOf(void (_clsTcp::*get)(XString&) const) {
        XString text;
        ((*client).*get)(text);
        return std::string(text.view());
    }

    Ref<Client> client = makeRef<Client>();
};

}  // namespace

TEST_F(ConnectionBase, KeepsWhatItIsGiven) {
    client->put_HttpProxyHostname("HTTP://10.1.2.3:8080/");
    EXPECT_EQ(textOf(&_clsTcp::get_HttpProxyHostname), "10.1.2.3:8080");
    client->put_ClientIpAddress(" http://192.0.2.1/ ");
    EXPECT_EQ(textOf(&_clsTcp::get_ClientIpAddress), "192.0.2.1");
    for (const auto& [given, kept] : {std::pair{6, 0}, {4, 4}, {5, 5}, {-1, 0}}) {
        client->put_SocksVersion(given);
        EXPECT_EQ(client->get_SocksVersion(), kept);
    }
    client->put_ConnectTimeoutMs(1500);
    EXPECT_EQ(client->get_ConnectTimeout(), 1);
    client->put_ConnectTimeout(INT32_MAX);
    EXPECT_GT(client->get_ConnectTimeoutMs(), 0);

    EXPECT_EQ(client->get_SoRcvBuf(), 4194304);
    EXPECT_FALSE(client->settings().receiveBufferSet);
    client->put_SoRcvBuf(65536);
    EXPECT_TRUE(client->settings().receiveBufferSet);
    client->put_SoRcvBuf(0);
    EXPECT_FALSE(client->settings().receiveBufferSet);
    EXPECT_TRUE(client->settings().tls.requireCertVerify);

    client->put_SslAllowedCiphers("RSA2048, RSA512,secureRenegotiate");
    EXPECT_EQ(client->settings().tls.minRsaBits, 512u);
    EXPECT_TRUE(client->settings().tls.secureRenegotiation);
    client->put_SslAllowedCiphers("aes256-cbc");
    EXPECT_EQ(client->settings().tls.minRsaBits, 512u);
}

TEST_F(ConnectionBase, UsesTheSystemsProxyWhenAsked) {
    std::filesystem::create_directories(folder + "quarvel");
    write("quarvel/settings",
          "[CURRENT_USER/Software/Microsoft/Windows/CurrentVersion/Internet Settings]\n"
          "ProxyServer = http=plain.test:3128;https=secure.test\nProxyEnable = 1\n");
    setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
    const auto onWayTo = [&](const char* host, bool tls) {
        ConnectionSettings::HttpProxy ofSystem;
        const ConnectionSettings settings = client->settings();
        const auto& proxy = settings.httpProxy.onWayTo(host, tls, ofSystem, log);
        return std::string(proxy.username.getUtf8Sb().view()) + "@" + proxy.hostname.getUtf8() + ":" +
               std::to_string(proxy.port);
    };
    EXPECT_EQ(onWayTo("a.test", false), "@:80");
    client->put_UseIEProxy(true);
    EXPECT_EQ(onWayTo("a.test", true), "@secure.test:80");
    EXPECT_EQ(onWayTo("a.test", false), "@plain.test:3128");

    // Where nobody has written such a file, the environment says it.
    write("quarvel/settings", "");
    setenv("http_proxy", "http://me%40here:secret@first.test:8080/", 1);
    setenv("HTTPS_PROXY", "second.test:8081", 1);
    setenv("no_proxy", "inside.test, 10.0.0.0/8,[::1]", 1);
    EXPECT_EQ(onWayTo("a.test", false), "me@here@first.test:8080");
    EXPECT_EQ(onWayTo("a.test", true), "@second.test:8081");
    for (const char* host : {"inside.test", "www.INSIDE.test.", "10.1.2.3", "::1"})
        EXPECT_EQ(onWayTo(host, false), "@:80") << host;
    for (const char* host : {"notinside.test", "11.1.2.3", "::2"}) EXPECT_NE(onWayTo(host, false), "@:80") << host;
    for (const char* name : {"XDG_CONFIG_HOME", "http_proxy", "HTTPS_PROXY", "no_proxy"}) unsetenv(name);
    EXPECT_EQ(textOf(&_clsTcp::get_HttpProxyHostname), "");
}

TEST_F(ConnectionBase, PresentsACertificateWithItsAuthorities) {
    const DataBuffer root = TestCertificate{.subject = "CN=root", .key = "root", .isCa = true}.der();
    StringBuffer pem;
    Certificate::createFromDer(TestCertificate{}.der().bytes(), log)->toPem(pem);
    Certificate::createFromDer(root.bytes(), log)->toPem(pem);
    EXPECT_TRUE(client->SetSslClientCertPem(XString(pem), ""));
    ASSERT_TRUE(client->settings().tls.clientChain);
    EXPECT_EQ(client->settings().tls.clientChain->getNumCerts(), 2);
    EXPECT_EQ(client->closed, 1);
    const Ref<ClsCert> certificate =
        ClsCert::createFromCert(client->settings().tls.clientChain->getCertificate(0), log);
    EXPECT_TRUE(client->SetSslClientCert(*certificate));
    EXPECT_EQ(client->settings().tls.clientChain->getNumCerts(), 2);
    EXPECT_FALSE(client->SetSslClientCert(*ClsCert::createNewCls()));
    client->put_UncommonOptions("TlsNoClientRootCert");
    EXPECT_TRUE(client->SetSslClientCertPem(XString(pem), ""));
    EXPECT_EQ(client->settings().tls.clientChain->getNumCerts(), 1);
    EXPECT_FALSE(client->SetSslClientCertPem(XString(folder + "missing.pem"), ""));
    EXPECT_FALSE(client->settings().tls.clientChain);
}
