#include "core/ProgressMonitor.h"

#include <gtest/gtest.h>

#include "core/LogBase.h"

using namespace quarvel;

namespace {

uint32_t now;

// Writes down what it is told, and answers as the test wishes.
class Listener : public ProgressEvent {
public:
    void PercentDone(int percent, bool& abort) override {
        percents.push_back(percent);
        abort = stop;
    }
    void AbortCheck(bool& abort) override {
        ++heartbeats;
        abort = stop;
    }

    std::vector<int> percents;
    int heartbeats = 0;
    bool stop = false;
};

class ProgressMonitorTest : public testing::Test {
protected:
    void SetUp() override {
        now = 5000;
        m_clock = std::exchange(ProgressMonitor::clock, [] { return now; });
    }
    void TearDown() override { ProgressMonitor::clock = m_clock; }

    Listener listener;
    LogNull log;

private:
    uint32_t (*m_clock)();
};

}  // namespace

TEST_F(ProgressMonitorTest, TellsEachPercentageOnce) {
    struct {
        uint32_t scale;
        int64_t total, step;
        std::vector<int> percents;
    } cases[] = {
        {100, 10'000'000, 2'000'000, {20, 40, 60, 80, 100}},
        {5, 4, 1, {25, 50, 75, 100}},
        {250'000, 4, 2, {50'000, 100'000}},
        {10, 1000, 1, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
        {100, int64_t(1) << 62, int64_t(1) << 61, {50, 100}},
        {100, 0, 1, {}},
        {100, 3, -1, {}},
    };
    for (auto& c : cases) {
        listener.percents.clear();
        ProgressMonitor monitor(&listener, 0, c.scale, c.total);
        for (int i = 0; i < 1000; ++i) EXPECT_FALSE(monitor.consumeProgress(c.step, log));
        EXPECT_EQ(listener.percents, c.percents);
    }
}

TEST_F(ProgressMonitorTest, KeepsTheLastPercentageForTheEnd) {
    ProgressMonitor monitor(&listener, 0, 100, 4);
    monitor.holdFinalPercent = true;
    monitor.setAmountConsumed(2, log);
    monitor.consumeProgress(2, log);
    EXPECT_EQ(listener.percents, std::vector<int>({50}));
    monitor.consumeRemaining(log);
    EXPECT_EQ(listener.percents, std::vector<int>({50, 100}));
}

TEST_F(ProgressMonitorTest, AsksAtEachHeartbeat) {
    ProgressMonitor monitor(&listener, 100, 100, 0);
    now += 100;
    monitor.consumeProgress(1, log);  // more than the interval has to pass here
    EXPECT_EQ(listener.heartbeats, 0);
    now += 1;
    monitor.consumeProgress(1, log);
    EXPECT_EQ(listener.heartbeats, 1);
    now += 99;
    monitor.abortCheck(log);
    EXPECT_EQ(listener.heartbeats, 1);
    now = 3;  // the clock has come round
    monitor.abortCheck(log);
    EXPECT_EQ(listener.heartbeats, 2);
}

TEST_F(ProgressMonitorTest, AnAbortSeenStaysSeen) {
    listener.stop = true;
    ProgressMonitor monitor(&listener, 100, 100, 100);
    EXPECT_TRUE(monitor.abortCheck(log));  // the first question is asked at once
    listener.stop = false;
    now += 1000;
    EXPECT_TRUE(monitor.abortCheck(log));
    EXPECT_TRUE(monitor.consumeProgress(1, log));
    monitor.progressReset(100);
    EXPECT_FALSE(monitor.abortCheck(log));

    log.requestAbort(true);  // AbortCurrent is taken once
    EXPECT_TRUE(monitor.abortCheck(log));
    EXPECT_FALSE(log.abortRequested());
    EXPECT_TRUE(monitor.isAborted(log));
}

TEST_F(ProgressMonitorTest, StopsWhenThePeerHasFallenSilent) {
    ProgressMonitor monitor(&listener, 0, 100, 0);
    constexpr uint32_t longMs = 5000, shortMs = 1500;
    monitor.noteSilence(longMs);
    EXPECT_FALSE(monitor.abortCheck(log));  // nobody minds
    monitor.requestAbortWhenSilent();
    EXPECT_TRUE(monitor.abortCheck(log));
    monitor.clearAbort();
    monitor.requestAbortWhenSilent();
    for (int i = 0; i < 3; ++i) {
        monitor.noteSilence(shortMs);
        EXPECT_FALSE(monitor.abortCheck(log));
        monitor.consumeProgressNoAbort(1, log);
    }
    monitor.mayBeSilent = true;
    monitor.noteSilence(longMs);
    EXPECT_FALSE(monitor.abortCheck(log));
}

TEST_F(ProgressMonitorTest, StopsForWhoeverAsksFromOutside) {
    ProgressMonitor monitor(&listener, 0, 100, 0);
    monitor.requestAbort();
    EXPECT_TRUE(monitor.abortCheck(log));
    monitor.clearAbort();
    EXPECT_FALSE(monitor.abortCheck(log));
    listener.abortRequested = true;  // a task that was cancelled
    monitor.clearAbort();
    EXPECT_TRUE(monitor.abortCheck(log));
    listener.abortRequested = false;
    EXPECT_TRUE(monitor.abortCheck(log));
}
