#include "net/transport/QuarvelSocket.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "core/Logger.h"
#include "net/names/HostnameResolve.h"
#include "net/transport/CarrierReading.h"
#include "net/transport/QuarvelFdSet.h"
#include "platform/Clock.h"

using namespace quarvel;

namespace {

std::span<const uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

class QuarvelSocketTest : public testing::Test {
protected:
    // Listens on a free port of this machine.
    int listen(QuarvelSocket& listener, int backlog = 5) {
        int port = 0;
        EXPECT_TRUE(listener.listenOnPort(port, backlog, settings, io, log)) << errors();
        return port;
    }
    void connectPair() {
        const int port = listen(listener);
        ASSERT_TRUE(client.connectSocket(settings.preferIpv6 ? "::1" : "localhost", port, settings, io, log));
        ASSERT_TRUE(listener.waitReadable(5000, io, log));
        ASSERT_TRUE(listener.acceptNextConnection(server, io, log));
    }
    std::string errors() {
        StringBuffer text;
        log.LastErrorText(text);
        return std::string(text.view());
    }
    static uint64_t msOf(const std::function<void()>& work) {
        const uint64_t start = platform::tickCount64();
        work();
        return platform::tickCount64() - start;
    }

    ConnectionSettings settings;
    SocketParams io;
    _qvLogger log;
    QuarvelSocket listener, client, server;
};

}  // namespace

TEST_F(QuarvelSocketTest, CarriesBytesBothWaysUntilOneCloses) {
    for (bool ipv6 : {false, true}) {
        settings.preferIpv6 = ipv6;
        connectPair();
        const std::string big(3'000'000, 'x');
        std::thread sender([&] {
            SocketParams sending;
            LogNull silent;
            size_t sent = 0;
            EXPECT_TRUE(server.send(bytesOf(big), sent, 5000, sending, silent));
            EXPECT_EQ(sent, big.size());
            EXPECT_TRUE(server.close(5000, false, sending, silent));
        });
        DataBuffer got;
        EXPECT_TRUE(receiveExact(client, big.size(), got, 5000, io, log));
        EXPECT_TRUE(got.text() == big);
        EXPECT_FALSE(client.receive(100, got, 5000, io, log));
        EXPECT_TRUE(io.found.closed && !io.found.timedOut);
        EXPECT_FALSE(client.isConnected(log));
        client.close(10, false, io, log);
        sender.join();
    }
}

TEST_F(QuarvelSocketTest, SaysWhyItCouldNotConnect) {
    QuarvelSocket full, waiting[4];
    const int fullPort = listen(full, 1), freePort = listen(listener);
    listener.terminateConnection(true, 0, io, log);
    settings.connectTimeoutMs = 200;
    for (auto& socket : waiting) socket.connectSocket("127.0.0.1", fullPort, settings, io, log);

    const auto resolver = std::exchange(systemResolver, [](const std::string& name, auto, auto&) {
        if (name == "slow.test") platform::sleepMs(400);
        return 11001;
    });
    const struct {
        const char* host;
        int port, reason;
        const char* text;
    } cases[] = {
        {" https:// ", 1, emptyHostname, "Cannot connect, hostname is zero length"},
        {"nowhere.test", 1, dnsLookupFailed, "WSAHOST_NOT_FOUND"},
        {"slow.test", 1, dnsTimeout, "Timeout in resolving domain name."},
        {"127.0.0.1", fullPort, connectTimedOut, "timeout waiting for connect to complete;"},
        {"http://127.0.0.1/", freePort, connectRejected, "WSAECONNREFUSED"},
    };
    for (const auto& c : cases) {
        log.ClearLog();
        const uint64_t ms = msOf([&] { EXPECT_FALSE(client.connectSocket(c.host, c.port, settings, io, log)); });
        EXPECT_EQ(io.found.connectFailReason, c.reason) << c.host;
        EXPECT_NE(errors().find(c.text), std::string::npos) << errors();
        EXPECT_LT(ms, 350u) << c.host;
    }
    log.requestAbort(true);
    for (const char* host : {"slow.test", "127.0.0.1"}) {
        EXPECT_FALSE(client.connectSocket(host, fullPort, settings, io, log));
        EXPECT_EQ(io.found.connectFailReason, connectAborted) << host;
    }
    systemResolver = resolver;
}

TEST_F(QuarvelSocketTest, EveryWaitEndsInTime) {
    connectPair();
    DataBuffer got;
    EXPECT_LT(msOf([&] { EXPECT_FALSE(client.receive(1, got, pollOnce, io, log)); }), 30u);
    EXPECT_TRUE(io.hasOnlyTimedOut());
    const uint64_t ms = msOf([&] { EXPECT_FALSE(client.receive(1, got, 150, io, log)); });
    EXPECT_TRUE(io.hasOnlyTimedOut() && ms >= 140 && ms < 400) << ms;

    // Profilers send signals without pause.
    const auto before = std::signal(SIGPROF, [](int) {});
    std::thread profiler([waiting = pthread_self()] {
        for (int i = 0; i < 80; ++i, platform::sleepMs(5)) pthread_kill(waiting, SIGPROF);
    });
    const uint64_t disturbed = msOf([&] { EXPECT_FALSE(client.receive(1, got, 150, io, log)); });
    EXPECT_TRUE(disturbed >= 140 && disturbed < 300) << disturbed;
    profiler.join();
    std::signal(SIGPROF, before);

    std::thread other([&] {
        platform::sleepMs(50);
        log.requestAbort(true);
    });
    EXPECT_LT(msOf([&] { EXPECT_FALSE(client.receive(1, got, 0, io, log)); }), 1000u);
    EXPECT_TRUE(io.found.aborted);
    other.join();
    log.requestAbort(false);

    // Closing wakes who waits, whatever number the system gives to others meanwhile.
    std::thread closer([&] {
        platform::sleepMs(50);
        LogNull silent;
        client.close(5000, false, SocketParams(), silent);
    });
    EXPECT_LT(msOf([&] { EXPECT_FALSE(client.receive(1, got, 0, io, log)); }), 1000u);
    EXPECT_TRUE(io.found.closed);
    closer.join();
}

TEST_F(QuarvelSocketTest, CountsWhatAFullLineTook) {
    connectPair();
    const std::string big(50'000'000, 'x');
    size_t sent = 0, later = 0;
    EXPECT_FALSE(client.send(bytesOf(big), sent, pollOnce, io, log));
    EXPECT_TRUE(io.found.sendWouldBlock && sent > 0 && sent < big.size());
    EXPECT_FALSE(client.send(bytesOf(big), later, 100, io, log));
    EXPECT_TRUE(io.hasOnlyTimedOut());
    sent += later;
    client.sendFinOnly(log);
    DataBuffer got;
    while (server.receive(1 << 20, got, 2000, io, log)) {
    }
    EXPECT_EQ(got.getSize(), sent);
}

TEST_F(QuarvelSocketTest, GivesTheAnswerThatAServerBreaksInWith) {
    struct Receiver : SocketDataReceiver {
        bool socketDataReceived(std::span<const uint8_t> bytes, const SocketParams&, LogBase&) override {
            got.append(bytes);
            return true;
        }
        DataBuffer got;
    } receiver;
    connectPair();
    std::thread refusing([&] {
        LogNull silent;
        SocketParams other;
        DataBuffer some;
        server.receive(1000, some, 1000, other, silent);
        sendAll(server, "413", 0, other, silent);
        server.terminateConnection(true, 0, other, silent);
    });
    io.receiver = &receiver;
    size_t sent = 0;
    EXPECT_FALSE(client.send(bytesOf(std::string(50'000'000, 'x')), sent, 5000, io, log));
    refusing.join();
    EXPECT_EQ(receiver.got.text(), "413") << errors();
    EXPECT_TRUE(io.hasNonTimeoutError());
}

// "nc -N" sends its question, ends its side and waits for the answer.
// A peer may send all, and leave without reading our last words.
TEST_F(QuarvelSocketTest, ReadsWhatCameBeforeASendFailed) {
    connectPair();
    const std::string text(50'000, 'x');
    size_t sent = 0;
    EXPECT_TRUE(client.send(bytesOf("unread"), sent, 5000, io, log));
    EXPECT_TRUE(server.waitReadable(5000, io, log));
    EXPECT_TRUE(server.send(bytesOf(text), sent, 5000, io, log));
    server.close(0, true, io, log);
    for (int i = 0; i < 1000 && client.send(bytesOf("last words"), sent, 5000, io, log); ++i) platform::sleepMs(1);
    EXPECT_TRUE(io.found.fatal);
    DataBuffer got;
    EXPECT_TRUE(receiveExact(client, text.size(), got, 5000, io, log)) << got.getSize();
    EXPECT_FALSE(client.receive(1, got, 5000, io, log));
}

TEST_F(QuarvelSocketTest, AnswersAPeerThatHasEndedItsSide) {
    connectPair();
    const std::string big(20'000'000, 'x');
    std::thread sender([&] {
        SocketParams sending;
        LogNull silent;
        size_t sent = 0;
        EXPECT_TRUE(server.send(bytesOf(big), sent, 5000, sending, silent));
        server.close(5000, false, sending, silent);
    });
    EXPECT_TRUE(client.sendFinOnly(log));
    DataBuffer none, got;
    EXPECT_FALSE(server.receive(1, none, 5000, io, log));
    EXPECT_TRUE(io.found.closed && server.canSend(log));
    while (client.receive(1 << 20, got, 5000, io, log)) {
    }
    sender.join();
    EXPECT_EQ(got.getSize(), big.size());
    EXPECT_FALSE(server.isConnected(log) || server.canSend(log));
}

TEST_F(QuarvelSocketTest, TriesEveryAddressOfAName) {
    const auto resolver = std::exchange(systemResolver, [](const std::string&, auto, auto& out) {
        for (uint8_t last : {3, 2, 1}) out.addresses.emplace_back().bytes = {127, 0, 0, last};
        return 0;
    });
    settings.clientIpAddress.setFromUtf8("127.0.0.2");
    const int port = listen(listener);
    settings.clientIpAddress.clear();
    StringBuffer peer;
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(client.connectSocket("three.test", port, settings, io, log)) << errors();
        client.getPeerText(peer);
        EXPECT_EQ(peer.view(), "127.0.0.2");
        EXPECT_EQ(io.found.connectFailReason, noFailure);
    }
    listener.terminateConnection(true, 0, io, log);
    EXPECT_FALSE(client.connectSocket("three.test", port, settings, io, log));
    EXPECT_EQ(io.found.connectFailReason, connectRejected);
    EXPECT_FALSE(client.connectSocket("127.0.0.1", port + 65536, settings, io, log));
    EXPECT_EQ(io.found.connectFailReason, noSocket);
    systemResolver = resolver;

    settings.preferIpv6 = true;
    const int own = listen(listener);
    settings.preferIpv6 = false;
    EXPECT_TRUE(client.connectSocket("localhost", own, settings, io, log)) << errors();
    EXPECT_EQ(io.found.connectFailReason, noFailure);
    listener.terminateConnection(true, 0, io, log);
    settings.clientIpAddress.setFromUtf8("127.0.0.1");
    log.ClearLog();
    EXPECT_FALSE(client.connectSocket("localhost", own, settings, io, log));
    EXPECT_EQ(io.found.connectFailReason, connectRejected);
    EXPECT_EQ(errors().find("IPv6"), std::string::npos) << errors();
}

TEST_F(QuarvelSocketTest, ResetsWhenAsked) {
    connectPair();
    log.setOptions("AbortiveClose");
    client.close(100, true, io, log);
    DataBuffer got;
    EXPECT_FALSE(server.receive(1, got, 1000, io, log));
    EXPECT_EQ(io.found.errorClass, SocketErrorClass::reset) << errors();
}

TEST_F(QuarvelSocketTest, ListensWhereNobodyDoes) {
    int port = listen(listener);
    QuarvelSocket second;
    settings.connectTimeoutMs = 100;
    EXPECT_FALSE(second.listenOnPort(port, 1, settings, io, log));
    EXPECT_NE(errors().find("WSAEADDRINUSE"), std::string::npos) << errors();
    int found = 0;
    EXPECT_FALSE(second.bindAndListenPortRange(port, port, 1, found, settings, log));
    EXPECT_NE(errors().find("Failed to find usable port in range"), std::string::npos);
    EXPECT_TRUE(second.bindAndListenPortRange(port, port + 20, 1, found, settings, log));
    EXPECT_NE(found, port);

    // The port of a connection that this side closed first is free again at once.
    ASSERT_TRUE(client.connectSocket("127.0.0.1", port, settings, io, log));
    ASSERT_TRUE(listener.acceptNextConnection(server, io, log));
    server.terminateConnection(true, 0, io, log);
    client.terminateConnection(true, 0, io, log);
    listener.terminateConnection(true, 0, io, log);
    EXPECT_TRUE(listener.listenOnPort(port, 1, settings, io, log)) << errors();
}

TEST_F(QuarvelSocketTest, SelectsTheReadyOnesInOrder) {
    const int port = listen(listener, 200);
    std::vector<std::unique_ptr<QuarvelSocket>> clients;
    QuarvelFdSet set;
    for (int i = 0; i < 100; ++i) {
        clients.push_back(std::make_unique<QuarvelSocket>());
        ASSERT_TRUE(clients.back()->connectSocket("127.0.0.1", port, settings, io, log));
        QuarvelSocket accepted;
        ASSERT_TRUE(listener.acceptNextConnection(accepted, io, log));
        if (i == 7 || i == 90) sendAll(accepted, "x", 0, io, log);
        if (i != 7 && i != 90) clients.back()->terminateConnection(true, 0, io, log);
        set.addSocketWithId(*clients.back(), i);
    }
    EXPECT_FALSE(set.addSocketWithId(*clients[0], 0));
    EXPECT_TRUE(set.fdSetSelect(1000, io, log));
    ASSERT_EQ(set.getCount(), 2u);
    EXPECT_EQ(set.getIdAt(0), 7);
    EXPECT_EQ(set.getIdAt(1), 90);
    QuarvelFdSet idle;
    idle.addSocketWithId(listener, 1);
    EXPECT_TRUE(idle.fdSetSelect(100, io, log));
    EXPECT_EQ(idle.getCount(), 0u);
}
