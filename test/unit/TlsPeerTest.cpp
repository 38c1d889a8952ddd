#include <gtest/gtest.h>

#include <cstdio>

#include "TlsPair.h"
#include "net/transport/QuarvelSocket.h"
#include "net/transport/tls/TlsSessionInfo.h"

using namespace tls_pair;

namespace {

// `openssl s_server`, which ends by itself after so many connections.
class OpensslServer {
public:
    OpensslServer(const std::string& options, const char* certificate, int connections) {
        const std::string files = std::string(TEST_DATA) + "/certificates/";
        m_output = popen(("exec env -u LD_PRELOAD timeout 30 openssl s_server -www -accept 127.0.0.1:0 -naccept " +
                          std::to_string(connections) + " -cert " + files + certificate + ".pem -key " + files +
                          certificate + ".key -CAfile " + files + "root.pem " + options + " </dev/null 2>&1")
                             .c_str(),
                         "r");
        char line[200];
        while (port == 0 && m_output && std::fgets(line, sizeof line, m_output))
            std::sscanf(line, "ACCEPT 127.0.0.1:%d", &port);
    }
    ~OpensslServer() {
        while (m_output && std::fgetc(m_output) != EOF) {
        }
        if (m_output) pclose(m_output);
    }
    int port = 0;

private:
    std::FILE* m_output = nullptr;
};

struct Case {
    const char* name;
    const char* server;
    const char* version;
    const char* options = "";  // of our log
    int connections = 1;
    bool showsCertificate = false, renegotiates = false;
};

constexpr Case cases[] = {
    {"TLS 1.3", "-tls1_3", "TLS 1.3"},
    {"another group asked for", "-tls1_3 -groups P-384", "TLS 1.3"},
    {"a cookie asked back", "-tls1_3 -stateless", "TLS 1.3"},
    {"key share on P-256", "-tls1_3", "TLS 1.3", "Tls13KeyShareSecp256r1"},
    {"SHA-384", "-tls1_3 -ciphersuites TLS_AES_256_GCM_SHA384", "TLS 1.3"},
    {"certificate asked for, none shown", "-tls1_3 -verify 1", "TLS 1.3"},
    {"sessions", "-tls1_2 -no_ticket", "TLS 1.2", "", 2},
    {"sessions of TLS 1.0", "-tls1 -cipher ALL:@SECLEVEL=0", "TLS 1.0", "", 2},
    {"client certificate", "-Verify 1", "TLS 1.2", "", 1, true},
    {"client certificate in TLS 1.1", "-tls1_1 -Verify 1 -cipher ALL:@SECLEVEL=0", "TLS 1.1", "", 1, true},
    {"renegotiation", "-tls1_2 -client_renegotiation", "TLS 1.2", "", 1, false, true},
};

// One page from the server, over one connection.
void fetch(const Case& test, int port, TlsSessionInfo& session) {
    auto socket = makeRef<QuarvelSocket>();
    Side client(socket);
    client.io.session = &session;
    client.io.resumeSession = session.containsValidSessionInfo();
    client.log.setOptions(test.options);
    if (test.showsCertificate) client.settings.tls.clientChain = loadChain("client");
    ASSERT_TRUE(socket->connectSocket("127.0.0.1", port, client.settings, client.io, client.log));
    ASSERT_TRUE(client.tls.clientHandshake("localhost", client.settings, 5000, client.io, client.log))
        << client.log.text;
    StringBuffer version, suite;
    client.tls.getVersionAndSuiteNames(version, suite);
    EXPECT_STREQ(version.getString(), test.version);
    EXPECT_EQ(client.tls.wasSessionReused(), client.io.resumeSession);
    client.tls.saveSessionInfo(session);
    EXPECT_TRUE(!test.renegotiates || client.tls.initiateRenegotiate(client.settings, 5000, client.io, client.log))
        << client.log.text;

    DataBuffer request, page;
    request.appendStr("GET / HTTP/1.0\r\n\r\n");
    EXPECT_TRUE(client.tls.sendApplicationData(request.bytes(), 5000, client.io, client.log));
    while (!client.tls.isCloseNotifyReceived() &&
           client.tls.receiveApplicationData(page, 5000, client.io, client.log)) {
    }
    EXPECT_TRUE(page.containsSubstring("</HTML>")) << client.log.text;
    EXPECT_EQ(page.containsSubstring("Test Client"), test.showsCertificate);
}

}  // namespace

TEST(TlsPeer, OpensslAgrees) {
    for (const Case& test : cases)
        for (const char* certificate : {"server", "server-ec"}) {
            SCOPED_TRACE(std::string(test.name) + ", " + certificate);
            const OpensslServer server(test.server, certificate, test.connections);
            ASSERT_NE(server.port, 0);
            TlsSessionInfo session;
            for (int i = 0; i < test.connections; ++i) fetch(test, server.port, session);
        }
}
