#include <gtest/gtest.h>

#include <thread>

#include "ServerProgram.h"
#include "TempFolder.h"
#include "core/Logger.h"
#include "net/conn/Socket2.h"
#include "net/transport/CarrierReading.h"
#include "net/transport/HttpProxyClient.h"
#include "net/transport/SocksClient.h"

using namespace quarvel;

namespace {

// A destination that answers "hello" and what it was told.
class ProxyTest : public TempFolder {
protected:
    void SetUp() override {
        TempFolder::SetUp();
        settings.connectTimeoutMs = 5000;
        ASSERT_TRUE(listener.listenOnPort(port, 20, settings, io, log));
        m_destination = std::thread([this] {
            LogNull quiet;
            SocketParams own;
            while (listener.waitReadable(0, own, quiet)) {
                QuarvelSocket caller;
                DataBuffer heard;
                if (!listener.acceptNextConnection(caller, own, quiet)) break;
                if (caller.receive(100, heard, 2000, own, quiet))
                    sendAll(caller, "hello " + std::string(heard.text()), 2000, own, quiet);
                caller.close(1000, false, own, quiet);
            }
        });
    }
    void TearDown() override {
        LogNull quiet;
        listener.terminateConnection(true, 0, SocketParams(), quiet);
        m_destination.join();
        TempFolder::TearDown();
    }

    bool reachesDestination() {
        DataBuffer heard;
        return sendAll(socket, "you", 2000, io, log) && receiveExact(socket, 9, heard, 2000, io, log) &&
               heard.text() == "hello you";
    }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return std::string(text.view());
    }
    void useHttpProxy(int proxyPort, const char* method, const char* user, const char* password) {
        auto& proxy = settings.httpProxy;
        proxy.hostname = "127.0.0.1";
        proxy.port = proxyPort;
        proxy.authMethod = method;
        proxy.username = user;
        proxy.password.setFromUtf8(password);
    }

    ConnectionSettings settings;
    SocketParams io;
    _qvLogger log;
    QuarvelSocket listener, socket;
    int port = 0;

private:
    std::thread m_destination;
};

// A proxy that says what a test wants, whatever it is told: one answer for each connection.
class ScriptedProxy {
public:
    explicit ScriptedProxy(std::vector<std::string> answers) {
        LogNull log;
        m_listener.listenOnPort(port, 5, {}, SocketParams(), log);
        m_thread = std::thread([this, answers] {
            LogNull quiet;
            SocketParams io;
            for (const std::string& answer : answers) {
                QuarvelSocket caller;
                DataBuffer heard;
                if (!m_listener.waitReadable(5000, io, quiet) || !m_listener.acceptNextConnection(caller, io, quiet))
                    return;
                caller.receive(1000, heard, 2000, io, quiet);
                sendAll(caller, answer, 2000, io, quiet);
                while (caller.receive(1000, heard, 2000, io, quiet)) {
                }
                requests.emplace_back(heard.text());
            }
        });
    }
    ~ScriptedProxy() { finish(); }
    void finish() {
        if (m_thread.joinable()) m_thread.join();
    }

    int port = 0;
    std::vector<std::string> requests;  // after finish

private:
    QuarvelSocket m_listener;
    std::thread m_thread;
};

}  // namespace

TEST_F(ProxyTest, SocksProxiesLeadToTheDestination) {
    ServerProgram open([](int at) {
        return std::vector<std::string>{"microsocks", "-i", "127.0.0.1", "-p", std::to_string(at)};
    });
    ServerProgram guarded([](int at) {
        return std::vector<std::string>{"microsocks", "-i",  "127.0.0.1", "-p",    std::to_string(at),
                                        "-u",         "zoe", "-P",        "s3cret"};
    });
    settings.socks.hostname = "127.0.0.1";
    settings.socks.port = open.port;
    for (const char* host : {"127.0.0.1", "localhost"}) {
        EXPECT_TRUE(socks5Connect(host, port, socket, settings, 2000, io, log)) << errors();
        EXPECT_TRUE(reachesDestination());
    }
    settings.socks.port = guarded.port;
    EXPECT_FALSE(socks5Connect("127.0.0.1", port, socket, settings, 2000, io, log));
    EXPECT_NE(errors().find("No acceptable SOCKS5 methods"), std::string::npos) << errors();
    EXPECT_NE(io.found.connectFailReason, noFailure);
    settings.socks.username = "zoe";
    settings.socks.password.setFromUtf8("wrong");
    EXPECT_FALSE(socks5Connect("127.0.0.1", port, socket, settings, 2000, io, log));
    settings.socks.password.setFromUtf8("s3cret");
    EXPECT_TRUE(socks5Connect("127.0.0.1", port, socket, settings, 2000, io, log)) << errors();
    EXPECT_TRUE(reachesDestination());
    EXPECT_EQ(errors().find("s3cret"), std::string::npos);

    settings.socks.password.setFromUtf8(std::string(256, 'x'));
    EXPECT_FALSE(socks5Connect("127.0.0.1", port, socket, settings, 2000, io, log));
    EXPECT_FALSE(socks5Connect("192.0.2", port, socket, settings, 2000, io, log));
}

TEST_F(ProxyTest, Socks4TellsTheAddress) {
    settings.socks.hostname = "127.0.0.1";
    settings.socks.username = "zoe";
    for (bool granted : {true, false}) {
        ScriptedProxy proxy({std::string(1, 0) + (granted ? '\x5A' : '\x5B') + std::string(6, 0) + "rest"});
        settings.socks.port = proxy.port;
        EXPECT_EQ(socks4Connect("localhost", 443, socket, settings, 2000, io, log), granted) << errors();
        DataBuffer rest;
        EXPECT_EQ(granted && socket.receive(100, rest, 1000, io, log) && rest.text() == "rest", granted);
        socket.terminateConnection(true, 0, io, log);
        proxy.finish();
        ASSERT_EQ(proxy.requests.size(), 1u);
        EXPECT_EQ(proxy.requests[0], std::string("\4\1\1\xBB\x7F\0\0\1zoe\0", 12));
    }
    EXPECT_NE(errors().find("resultCode: 91"), std::string::npos) << errors();
}

TEST_F(ProxyTest, TinyproxyTakesBasicLogins) {
    ServerProgram proxy([&](int at) {
        write("tinyproxy.conf", "Port " + std::to_string(at) + "\nListen 127.0.0.1\nTimeout 30\nMaxClients 10\n" +
                                    "BasicAuth zoe s3cret\n");
        return std::vector<std::string>{"tinyproxy", "-d", "-c", folder + "tinyproxy.conf"};
    });
    // Without a method the proxy's own demand decides.
    for (const char* method : {"Basic", ""}) {
        useHttpProxy(proxy.port, method, "zoe", "s3cret");
        EXPECT_TRUE(httpProxyConnect("127.0.0.1", port, false, socket, settings, 5000, io, log)) << errors();
        EXPECT_TRUE(reachesDestination());
    }
    useHttpProxy(proxy.port, "Basic", "zoe", "wrong");
    EXPECT_FALSE(httpProxyConnect("127.0.0.1", port, false, socket, settings, 5000, io, log));
    EXPECT_EQ(io.found.connectFailReason, proxyRefused);
    EXPECT_EQ(errors().find("s3cret"), std::string::npos);
    EXPECT_EQ(errors().find("em9l"), std::string::npos) << "the login in base64";
}

TEST_F(ProxyTest, SquidTakesNtlmAndBasicLogins) {
    for (const char* method : {"NTLM", "Basic"}) {
        const bool ntlm = method[0] == 'N';
        ServerProgram proxy([&](int at) {
            const std::string helper =
                ntlm ? "ntlm program /usr/lib/squid/ntlm_fake_auth" : "basic program /usr/lib/squid/basic_fake_auth";
            write("squid.conf", "http_port 127.0.0.1:" + std::to_string(at) + "\nauth_param " + helper +
                                    "\nauth_param " + (ntlm ? "ntlm" : "basic") +
                                    " children 2 startup=1\nacl known proxy_auth REQUIRED\nhttp_access allow known\n"
                                    "http_access deny all\ncache deny all\naccess_log none\ncache_log /dev/null\n"
                                    "pid_filename none\nshutdown_lifetime 0 seconds\ncoredump_dir /tmp\n"
                                    "visible_hostname test\n");
            return std::vector<std::string>{
                "squid", "-N", "-n", "quarvel" + std::to_string(at), "-f", folder + "squid.conf"};
        });
        for (const char* chosen : {method, ""}) {
            useHttpProxy(proxy.port, chosen, "zoe", "s3cret");
            settings.httpProxy.domain = "HOME";
            EXPECT_TRUE(httpProxyConnect("127.0.0.1", port, true, socket, settings, 5000, io, log)) << errors();
            EXPECT_TRUE(reachesDestination()) << method;
        }
    }
}

TEST_F(ProxyTest, ReadsAnswersToTheirEnd) {
    const struct {
        const char* answer;
        bool opens;
    } cases[] = {
        {"HTTP/1.0 204 Fine\nVia: x\n\nrest", true},
        {"HTTP/1.1 200\r\nContent-Length: 5\r\n\r\nrest", true},  // an answer that opens the tunnel has no body
        {"HTTP/1.1 403 200 No\r\n\r\nrest", false},
        {"SSH-2.0 200 \r\n\r\nrest", false},
    };
    for (const auto& c : cases) {
        ScriptedProxy proxy({c.answer});
        useHttpProxy(proxy.port, "", "", "");
        EXPECT_EQ(httpProxyConnect("::1", 80, false, socket, settings, 2000, io, log), c.opens) << c.answer;
        DataBuffer rest;
        EXPECT_EQ(c.opens && socket.receive(100, rest, 1000, io, log) && rest.text() == "rest", c.opens);
        socket.terminateConnection(true, 0, io, log);
        proxy.finish();
        EXPECT_EQ(proxy.requests[0].find("CONNECT [::1]:80 HTTP/1.1\r\n"), 0u);
    }
    EXPECT_FALSE(httpProxyConnect("a\r\nX-Evil: 1", 80, false, socket, settings, 2000, io, log));
}

// Only who speaks HTTP has a proxy that takes plain connections as they are.
TEST_F(ProxyTest, LetsEveryOtherProtocolThroughATunnel) {
    ScriptedProxy proxy({"HTTP/1.1 200 OK\r\n\r\n"});
    useHttpProxy(proxy.port, "", "", "");
    const auto connection = makeRef<Socket2>();
    EXPECT_TRUE(connection->socket2Connect("mail.test", 25, false, settings, 2000, io, log)) << errors();
    connection->sockCloseNoLog(Socket2::Closing::quick, 0);
    proxy.finish();
    EXPECT_EQ(proxy.requests[0].find("CONNECT mail.test:25 HTTP/1.1\r\n"), 0u);
}
