#include <gtest/gtest.h>
#include <pwd.h>

#include <thread>

#include "ScriptedSshPackets.h"
#include "SshServers.h"
#include "TempFolder.h"
#include "TlsPair.h"
#include "core/Logger.h"
#include "crypto/pk/KeyHolder.h"
#include "net/conn/Socket2.h"
#include "pki/x509/TrustedRootList.h"
#include "ssh/client/TunnelServer.h"
#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {
namespace {

std::string errorsOf(_qvLogger& log) {
    StringBuffer text;
    log.LastErrorText(text);
    return std::string(text.view());
}

// Connections through OpenSSH to a server that says everything back, and a dot at the end.
struct SshTunnelTest : TempFolder {
    std::unique_ptr<ServerProgram> sshd, echo;
    _qvPublicKey key;
    ConnectionSettings settings;
    SocketParams io;
    _qvLogger log;
    Ref<Socket2> first = makeRef<Socket2>();

    void start(const std::string& lines = "") {
        runProgram("ssh-keygen -q -m PEM -N '' -t rsa -b 2048 -f " + folder + "id");
        write("authorized_keys", read("id.pub"));
        ASSERT_TRUE(key.loadPem(read("id"), "", true, log));
        sshd = startSshd(folder, lines);
        echo = std::make_unique<ServerProgram>([](int port) -> std::vector<std::string> {
            return {"python3", "-c",
                    "import socketserver\n"
                    "class Echo(socketserver.BaseRequestHandler):\n"
                    "  def handle(self):\n"
                    "    while data := self.request.recv(65536): self.request.sendall(data)\n"
                    "    self.request.sendall(b'.')\n"
                    "class Server(socketserver.ThreadingTCPServer):\n"
                    "  daemon_threads = allow_reuse_address = True\n"
                    "  request_queue_size = 50\n"
                    "Server(('127.0.0.1', " +
                        std::to_string(port) + "), Echo).serve_forever()"};
        });
        ASSERT_TRUE(open(*first)) << errorsOf(log);
    }
    bool open(Socket2& connection) {
        log.ClearLog();
        return connection.sshTunnel(" 127.0.0.1 ", sshd->port, settings, io, log) &&
               connection.sshAuthenticatePk(::getpwuid(::getuid())->pw_name, key, io, log);
    }
    Ref<Socket2> another() {
        Ref<Socket2> connection = makeRef<Socket2>();
        connection->setSshTunnel(first->getSshTunnel());
        return connection;
    }
    // What the server says to so many bytes, when it has them all.
    static bool isMirrored(Socket2& connection, size_t size, LogBase& log) {
        const SocketParams sending, receiving;
        std::string text(size, 'x');
        for (size_t i = 0; i < size; ++i) text[i] = char(i * 31 >> 3);
        bool sent = false;
        std::thread sender([&] {
            LogNull quiet;
            size_t count;
            const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(text.data()), size);
            sent =
                connection.sendBytes2(bytes, 0, count, 20000, sending, quiet) && connection.top()->sendFinOnly(quiet);
        });
        DataBuffer got;
        while (connection.receiveBytes(65536, got, 20000, receiving, log)) {
        }
        sender.join();
        return sent && receiving.found.closed && !receiving.found.fatal && got.text() == text + '.';
    }
};

TEST_F(SshTunnelTest, CarriesConnectionsAsTcpDoes) {
    start();
    for (int round = 0; round < 2; ++round) {  // closing leaves the tunnel
        ASSERT_TRUE(first->socket2Connect("localhost", echo->port, false, settings, 20000, io, log)) << errorsOf(log);
        EXPECT_TRUE(first->isConnected(log));
        EXPECT_FALSE(first->waitReadable(pollOnce, io, log));
        EXPECT_TRUE(isMirrored(*first, round ? 0 : 3'000'000, log)) << errorsOf(log);
        EXPECT_FALSE(first->isConnected(log));
    }
    // Nobody listens there: the server says so.
    EXPECT_FALSE(first->socket2Connect("127.0.0.1", 1, false, settings, 20000, io, log));
    EXPECT_EQ(io.found.connectFailReason, connectRejected);

    const std::string files = std::string(TEST_DATA) + "/certificates/";
    const ServerProgram secure([&](int port) -> std::vector<std::string> {
        return {"openssl", "s_server",           "-www", "-accept",           "127.0.0.1:" + std::to_string(port),
                "-cert",   files + "server.pem", "-key", files + "server.key"};
    });
    addTrustedRoot(tls_pair::loadChain("root")->getCertificate(0), log);
    ASSERT_TRUE(first->socket2Connect("localhost", secure.port, true, settings, 20000, io, log)) << errorsOf(log);
    DataBuffer page;
    EXPECT_TRUE(first->sendFewBytes("GET / HTTP/1.0\r\n\r\n", 20000, io, log));
    while (first->receiveBytes(65536, page, 20000, io, log)) {
    }
    EXPECT_TRUE(page.containsSubstring("</HTML>")) << errorsOf(log);

    // Where the tunnel has ended nothing goes beside it.
    first->getSshTunnel()->packets().end(log);
    EXPECT_FALSE(first->socket2Connect("localhost", echo->port, false, settings, 20000, io, log));
    first->sshCloseTunnel(io, log);
    EXPECT_TRUE(first->socket2Connect("localhost", echo->port, false, settings, 20000, io, log)) << errorsOf(log);
}

TEST_F(SshTunnelTest, TenShareOneWhileKeysAreRenewed) {
    start("RekeyLimit 1M");
    std::vector<std::thread> threads;
    std::atomic<int> mirrored{0};
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([&] {
            _qvLogger own;
            const SocketParams connecting;
            const Ref<Socket2> connection = another();
            if (connection->socket2Connect("localhost", echo->port, false, settings, 20000, connecting, own) &&
                isMirrored(*connection, 2'000'000, own))
                ++mirrored;
            else
                ADD_FAILURE() << errorsOf(own);
        });
    SshTransport& transport = *first->getSshTunnel()->transport();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(transport.reKey(io, log)) << errorsOf(log);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(mirrored, 10);
}

TEST_F(SshTunnelTest, APortServesManyWhileOthersLookAndEndThem) {
    start("RekeyLimit 1M");
    const auto tunnel = makeRef<TunnelServer>();
    tunnel->settings.change([&](TunnelServer::Settings& all) {
        all.destHostname = "localhost";
        all.destPort = echo->port;
    });
    tunnel->serve(first->getSshTunnel(), log);
    int port = 0;
    ASSERT_TRUE(tunnel->listen(port, settings, io, log)) << errorsOf(log);
    std::atomic<int> mirrored{0};
    std::atomic<bool> isOver{false};
    std::thread onlooker([&] {
        LogNull quiet;
        for (StringBuffer xml; !isOver; xml.clear()) tunnel->appendStateXml(xml, quiet);
    });
    const auto connect = [&](Socket2& client) {
        LogNull quiet;
        return client.socket2Connect("127.0.0.1", port, false, settings, 20000, SocketParams(), quiet);
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            _qvLogger own;
            const auto client = makeRef<Socket2>();
            if (connect(*client) && isMirrored(*client, 2'000'000, own)) ++mirrored;
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(mirrored, 8);

    // Who is cut off sees that it was not the end.
    for (int i = 0; i < 20; ++i) {
        const auto client = makeRef<Socket2>();
        DataBuffer got;
        ASSERT_TRUE(connect(*client) && client->sendFewBytes("x", 20000, io, log) &&
                    client->receiveBytes(1, got, 20000, io, log));
        tunnel->disconnectClients(log);
        EXPECT_FALSE(client->receiveBytes(1, got, 20000, io, log));
        EXPECT_TRUE(io.found.fatal && !io.found.timedOut);
    }
    EXPECT_TRUE(tunnel->stopListening(log));
    EXPECT_FALSE(connect(*makeRef<Socket2>()));
    isOver = true;
    onlooker.join();
    tunnel->letGo();
}

TEST_F(SshTunnelTest, LeadsToAnotherServer) {
    start();
    const auto further = startSshd(folder);
    const Ref<SshTransport> transport = makeRef<SshTransport>();
    ASSERT_TRUE(transport->sshConnectAndSetup(
        [&](const SocketParams& way, LogBase& wayLog) -> Ref<Carrier> {
            return SshCarrier::connect(first->getSshTunnel(), "127.0.0.1", further->port, 20000, way, wayLog);
        },
        io, log))
        << errorsOf(log);
    const Ref<SshConnection> beyond = makeRef<SshConnection>(transport);
    ASSERT_TRUE(SshLogin(*beyond, io, log).sshAuthenticatePk(::getpwuid(::getuid())->pw_name, key)) << errorsOf(log);
    const Ref<Socket2> connection = makeRef<Socket2>();
    connection->setSshTunnel(beyond);
    ASSERT_TRUE(connection->socket2Connect("localhost", echo->port, false, settings, 20000, io, log)) << errorsOf(log);
    EXPECT_TRUE(isMirrored(*connection, 1'000'000, log)) << errorsOf(log);
}

// The sender is the only one who could take what the server says back.
TEST_F(SshTunnelTest, TakesAnAnswerWhileItSends) {
    struct Receiver : SocketDataReceiver {
        bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams&, LogBase&) override {
            count += bytes.size();
            return true;
        }
        size_t count = 0;
    } receiver;
    start();
    ASSERT_TRUE(first->socket2Connect("localhost", echo->port, false, settings, 20000, io, log));
    io.receiver = &receiver;
    size_t sent;
    const std::vector<uint8_t> bytes(30'000'000, 'x');
    EXPECT_TRUE(first->sendBytes2(bytes, 0, sent, 20000, io, log)) << errorsOf(log);
    io.receiver = nullptr;
    DataBuffer rest;
    first->top()->sendFinOnly(log);
    while (first->receiveBytes(1 << 20, rest, 20000, io, log)) {
    }
    EXPECT_EQ(receiver.count + rest.getSize(), bytes.size() + 1);
    EXPECT_GT(receiver.count, 1000000u);
}

// A server that never answers
TEST(SshTunnel, ClosingEndsAConnect) {
    const auto server = makeRef<ScriptedSshPackets>();
    const Ref<Socket2> connection = makeRef<Socket2>();
    connection->setSshTunnel(makeRef<SshConnection>(Ref<SshPackets>(server)));
    std::atomic<bool> hasAsked{false};
    server->answer = [&](std::string_view) { hasAsked = true; };
    std::thread closer([&] {
        while (!hasAsked) std::this_thread::yield();
        connection->sockCloseNoLog(Socket2::Closing::clean, 10);
    });
    LogNull log;
    const SocketParams io;
    ConnectionSettings settings;
    settings.connectTimeoutMs = 0;
    EXPECT_FALSE(connection->socket2Connect("localhost", 1, false, settings, 0, io, log));
    EXPECT_EQ(io.found.connectFailReason, connectAborted);
    closer.join();
}

}  // namespace
}  // namespace quarvel
