#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "TlsPair.h"
#include "core/Logger.h"
#include "net/conn/Socket2.h"
#include "net/transport/TlsDemands.h"
#include "pki/x509/TrustedRootList.h"

using namespace tls_pair;

namespace {

// Client and server on this machine, each in its thread, over a connection that the client opens.
struct TlsConnection : testing::Test {
    TlsConnection() {
        LogNull log;
        addTrustedRoot(loadChain("root")->getCertificate(0), log);
        EXPECT_TRUE(listener->listenOnPort(port, 5, {}, io, log));
    }
    // What the server does with the next caller.
    template <class Serve>
    std::thread serve(const char* certificate, bool tls, Serve serve) {
        listener->setServerCertChain(loadChain(certificate));
        return std::thread([=, this] {
            LogNull log;
            SocketParams io;
            if (const Ref<Socket2> served = listener->acceptNextConnectionHB(tls, {}, 5000, io, log)) serve(*served);
        });
    }
    bool connect(const char* host, bool tls) {
        log.ClearLog();
        return client->socket2Connect(host, port, tls, settings, 5000, io, log);
    }
    static std::string line(Socket2& connection) {
        LogNull log;
        SocketParams io;
        StringBuffer text;
        return connection.receiveUntilMatchSb(StringBuffer("\n"), text, 5000, io, log) ? std::string(text.view()) : "";
    }
    static bool say(Socket2& connection, TextView text) {
        LogNull log;
        return connection.sendFewBytes(text, 5000, SocketParams(), log);
    }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return std::string(text.view());
    }

    Ref<Socket2> listener = makeRef<Socket2>(), client = makeRef<Socket2>();
    ConnectionSettings settings;
    SocketParams io;
    _qvLogger log;
    int port = 0;
};

}  // namespace

TEST_F(TlsConnection, TrustsWhoeverIsNamedByAGoodCertificate) {
    struct Case {
        const char *certificate, *host, *sni;
        int reason;
    };
    const Case cases[] = {
        {"server", "localhost", "", noFailure},
        {"server-ec", "127.0.0.1", "", noFailure},
        {"server", "127.0.0.1", "www.example.test", noFailure},  // a wildcard
        {"server", "127.0.0.1", "a.b.example.test", noFailure},  // the address is named too
        {"wrong-name", "localhost", "", serverCertificateInvalid},
        {"wrong-name", "localhost", "elsewhere.test", noFailure},
        {"expired", "localhost", "", serverCertificateInvalid},
        {"unknown", "localhost", "", serverCertificateInvalid},
        {"stranger", "localhost", "", serverCertificateInvalid},
    };
    for (bool later : {false, true})
        for (const Case& each : cases) {
            std::thread server = serve(each.certificate, !later, [&](Socket2& served) {
                LogNull log;
                if (!later || served.convertToTls({}, {}, 5000, SocketParams(), log)) line(served);
            });
            settings.tls.sniHostname.setFromUtf8(each.sni);
            const bool success =
                connect(each.host, !later) && (!later || client->convertToTls({}, settings, 5000, io, log));
            EXPECT_EQ(success, each.reason == noFailure) << each.certificate << ' ' << each.host << '\n' << errors();
            EXPECT_EQ(io.found.connectFailReason, each.reason);
            EXPECT_EQ(client->isServerCertVerified(), success);
            EXPECT_EQ(client->isTls(), success);
            if (!success) {
                EXPECT_TRUE(errors().find("ConnectFailReason: Server certificate validation failed") !=
                            std::string::npos)
                    << errors();
            }
            client->sockCloseNoLog(Socket2::Closing::clean, 10);
            server.join();
        }
}

// STARTTLS: the first bytes of TLS, or of an impostor, may come with the answer that agrees to it.
TEST_F(TlsConnection, GoesToTlsAndBackOnOneConnection) {
    std::thread server = serve("server", false, [&](Socket2& served) {
        LogNull log;
        SocketParams io;
        EXPECT_EQ(line(served), "plain\n");
        ASSERT_TRUE(say(served, "go\n") && served.convertToTls({}, {}, 5000, io, log));
        EXPECT_EQ(line(served), "secret\n");
        // TLS over TLS: each layer is a connection for the next.
        ASSERT_TRUE(say(served, "once more\n") && served.convertToTls({}, {}, 5000, io, log));
        EXPECT_EQ(line(served), "doubly secret\n");
        ASSERT_TRUE(say(served, "back\n") && served.convertFromTls(5000, io, log));
        ASSERT_TRUE(served.isTls() && served.convertFromTls(5000, io, log));
        EXPECT_EQ(line(served), "plain again\n");
        line(served);  // until the client closes
    });
    ASSERT_TRUE(connect("localhost", false));
    EXPECT_TRUE(say(*client, "plain\n"));
    EXPECT_EQ(line(*client), "go\n");
    ASSERT_TRUE(client->convertToTls({}, settings, 5000, io, log)) << errors();
    EXPECT_TRUE(say(*client, "secret\n"));
    EXPECT_EQ(line(*client), "once more\n");
    ASSERT_TRUE(client->convertToTls({}, settings, 5000, io, log)) << errors();
    EXPECT_TRUE(say(*client, "doubly secret\n"));
    EXPECT_EQ(line(*client), "back\n");
    ASSERT_TRUE(client->convertFromTls(5000, io, log) && client->convertFromTls(5000, io, log)) << errors();
    EXPECT_FALSE(client->isTls());
    EXPECT_TRUE(say(*client, "plain again\n"));
    EXPECT_FALSE(client->convertFromTls(5000, io, log));
    EXPECT_TRUE(client->isConnected(log));
    client->sockCloseNoLog(Socket2::Closing::clean, 10);
    server.join();
}

TEST_F(TlsConnection, ARequirementIsCheckedAndStandsInForTheHost) {
    struct Case {
        const char *name, *value;
        bool met;
    };
    for (const Case& each :
         {Case{"SAN", "elsewhere.test", true}, Case{"SAN", "Elsewhere.test", false},
          Case{"SAN", "*.elsewhere.test", true}, Case{"SubjectCN", "nobody", false}, Case{"IssuerCN", "*", false}}) {
        std::thread server = serve("wrong-name", true, [&](Socket2& served) { line(served); });
        settings.tls.requiredName.setFromUtf8(each.name);
        settings.tls.requiredValue.setFromUtf8(each.value);
        EXPECT_EQ(connect("localhost", true), each.met) << each.name << each.value << errors();
        client->sockCloseNoLog(Socket2::Closing::clean, 10);
        server.join();
    }
    EXPECT_EQ(io.found.connectFailReason, serverCertificateInvalid);  // whoever issued it has not named the server
}

// What came for TLS itself is no data; what a record held back is.
TEST_F(TlsConnection, KnowsWhatCanBeRead) {
    std::atomic<bool> speak{false};
    std::thread server = serve("server", true, [&](Socket2& served) {
        while (!speak) std::this_thread::yield();
        EXPECT_TRUE(say(served, "0123456789"));
        line(served);
    });
    ASSERT_TRUE(connect("localhost", true)) << errors();
    EXPECT_FALSE(client->waitReadable(50, io, log));
    EXPECT_TRUE(io.hasOnlyTimedOut());
    speak = true;
    EXPECT_TRUE(client->waitReadable(5000, io, log));
    DataBuffer out;
    EXPECT_TRUE(client->receiveBytes(4, out, 5000, io, log));
    EXPECT_TRUE(client->holdsReceived(io, log) && client->waitReadable(pollOnce, io, log));
    EXPECT_TRUE(client->receiveBytes(100, out, 5000, io, log));
    EXPECT_EQ(out.text(), "0123456789");
    EXPECT_FALSE(client->waitReadable(pollOnce, io, log));
    client->sockCloseNoLog(Socket2::Closing::clean, 10);
    server.join();
}

// Also where the next one lies in the memory of the last one: a connection with his login would serve somebody else.
TEST(TlsDemands, AreOthersWithEachClientCertificate) {
    ConnectionSettings::Tls tls;
    std::set<std::string> all{tlsDemands(tls)};
    for (int i = 0; i < 3; ++i) {
        tls.clientChain = nullptr;
        tls.clientChain = makeRef<SharedCertChain>(std::vector<Ref<Certificate>>());
        all.insert(tlsDemands(tls));
    }
    EXPECT_EQ(all.size(), 4u);
}
