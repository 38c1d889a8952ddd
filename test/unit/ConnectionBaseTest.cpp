#include "net/transport/api/ConnectionBase.h"

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "TestCertificate.h"
#include "net/transport/SocketParams.h"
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
    StringBuffer host;
    int port = 0;
    SocketParams io;
    client->settings().httpProxy.getHttpProxy(false, host, port, io, log);
    EXPECT_EQ(host.view(), "");
    client->put_UseIEProxy(true);
    client->settings().httpProxy.getHttpProxy(true, host, port, io, log);
    EXPECT_EQ(host.view(), "secure.test");
    client->settings().httpProxy.getHttpProxy(false, host, port, io, log);
    unsetenv("XDG_CONFIG_HOME");
    EXPECT_EQ(host.view(), "plain.test");
    EXPECT_EQ(port, 3128);
    client->takeFindings(io);
    EXPECT_EQ(textOf(&_clsTcp::get_HttpProxyHostname), "plain.test");
    EXPECT_EQ(client->get_HttpProxyPort(), 3128);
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
