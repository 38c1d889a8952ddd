#include <gtest/gtest.h>

#include <thread>

#include "ScriptedSshPackets.h"

namespace quarvel {
namespace {

// Counts the messages of each channel, which is their first byte.
struct Channels final : SshPackets::Receiver {
    std::atomic<int> received[256] = {};
    Verdict messageReceived(SshPackets::Bytes payload, LogBase&) override {
        ++received[payload[0]];
        return payload[0] == 255 ? Verdict::broken : Verdict::taken;
    }
};

struct SshPacketsTest : testing::Test {
    Ref<ScriptedSshPackets> packets = makeRef<ScriptedSshPackets>();
    Channels channels;
    LogNull log;
    SshPacketsTest() { packets->setReceiver(&channels); }

    bool awaitChannel(int channel, int count, uint32_t timeoutMs, const SocketParams& io = SocketParams()) {
        LogNull ownLog;
        return packets->await([=, this] { return channels.received[channel] >= count; }, timeoutMs, io, ownLog);
    }
};

TEST_F(SshPacketsTest, oneThreadReadsForAll) {
    constexpr int threads = 10, rounds = 300;
    std::vector<std::thread> all;
    std::atomic<int> done = 0;
    packets->answer = [&](std::string_view message) { packets->arrives(message); };
    for (int channel = 1; channel <= threads; ++channel)
        all.emplace_back([&, channel] {
            LogNull ownLog;
            SocketParams io;
            const uint8_t message[] = {uint8_t(channel)};
            for (int round = 1; round <= rounds; ++round)
                if (!packets->send("ping", message, 20000, io, ownLog) || !awaitChannel(channel, round, 20000)) return;
            ++done;
        });
    for (auto& thread : all) thread.join();
    EXPECT_EQ(done, threads);
}

TEST_F(SshPacketsTest, whoLeavesPassesTheReadingOn) {
    std::thread first([&] { EXPECT_TRUE(awaitChannel(1, 1, 20000)); });
    std::thread second([&] { EXPECT_TRUE(awaitChannel(2, 1, 20000)); });
    packets->arrives("\1");
    first.join();
    packets->arrives("\2");
    second.join();
    SocketParams io;
    EXPECT_FALSE(awaitChannel(3, 1, pollOnce, io));
    EXPECT_TRUE(io.found.timedOut);
}

TEST_F(SshPacketsTest, theEndWakesEverybodyAfterWhatHadArrived) {
    std::thread waiting([&] {
        SocketParams io;
        EXPECT_FALSE(awaitChannel(2, 1, 0, io));
        EXPECT_TRUE(io.found.closed);
    });
    packets->arrives("\1");
    packets->disconnects(11, "bye");
    EXPECT_TRUE(awaitChannel(1, 1, 20000));
    waiting.join();
    uint32_t code;
    StringBuffer reason;
    EXPECT_TRUE(packets->getDisconnect(code, reason));
    EXPECT_EQ(code, 11u);
    EXPECT_STREQ(reason.getString(), "bye");
    EXPECT_FALSE(packets->post("ping", {}, log));
}

// A server that reads nothing holds up who sends, and nobody else.
TEST_F(SshPacketsTest, aStuckSenderStopsNobody) {
    packets->takes = false;
    const uint8_t message[] = {1};
    std::atomic<bool> isSent = false;
    std::thread sender([&] {
        LogNull ownLog;
        SocketParams io;
        EXPECT_TRUE(packets->send("data", message, 20000, io, ownLog));
        isSent = true;
    });
    packets->arrives("\5");
    EXPECT_TRUE(awaitChannel(5, 1, 20000));
    EXPECT_TRUE(packets->post("answer", message, log));
    EXPECT_FALSE(isSent);
    packets->takesAgain();
    sender.join();
}

// One who waits for many things at once sees the network himself, or is woken by who reads it.
TEST_F(SshPacketsTest, servesThoseWhoPoll) {
    const auto poll = [&](int channel, uint32_t timeoutMs) {
        LogNull ownLog;
        const SocketParams io;
        QuarvelFdSet set;
        for (const uint32_t start = ProgressMonitor::clock();;) {
            if (awaitChannel(channel, 1, pollOnce)) return true;
            const uint32_t waited = ProgressMonitor::clock() - start;
            if (waited >= timeoutMs) return false;
            set.clearSets();
            packets->addWaits(set, 1, [=, this] { return channels.received[channel] > 0; });
            if (!set.fdSetSelect(timeoutMs - waited, io, ownLog)) return false;
        }
    };
    EXPECT_FALSE(poll(1, 20));
    packets->arrives("\1");
    EXPECT_TRUE(poll(1, 20000));

    std::thread reader([&] { EXPECT_TRUE(awaitChannel(2, 1, 20000)); });
    std::thread poller([&] { EXPECT_TRUE(poll(3, 20000)); });
    packets->arrives("\2");  // the reader leaves, or both see it
    reader.join();
    packets->arrives("\3");
    poller.join();
}

}  // namespace
}  // namespace quarvel
