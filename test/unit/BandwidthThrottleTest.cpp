/*
 * Tests the throttle against a simulated clock, so seconds of waiting cost no real time. The
 * fixture swaps the static clock and sleep functions for ones that read and advance now, and puts
 * the old ones back afterwards, as they are shared by all throttles.
 */
#include "net/transport/BandwidthThrottle.h"

#include <gtest/gtest.h>

#include "core/Logger.h"
#include "net/transport/SocketParams.h"

using namespace quarvel;

namespace {

// A global, because lambdas stored in plain function pointers can't capture anything.
uint64_t now;

class BandwidthThrottleTest : public testing::Test {
protected:
    void SetUp() override {
        now = 3;  // a machine that has just started
        m_clock = std::exchange(BandwidthThrottle::clock, [] { return now; });
        m_sleep = std::exchange(BandwidthThrottle::sleep, [](uint32_t ms) { now += ms; });
    }
    void TearDown() override {
        BandwidthThrottle::clock = m_clock;
        BandwidthThrottle::sleep = m_sleep;
    }

    BandwidthThrottle throttle;
    SocketParams io;
    _qvLogger log;

private:
    uint64_t (*m_clock)();
    void (*m_sleep)(uint32_t);
};

}  // namespace

TEST_F(BandwidthThrottleTest, KeepsTheRate) {
    for (uint32_t piece : {100u, 1000u, 16800u}) {
        BandwidthThrottle throttle;
        throttle.setLimit(10000);
        const uint64_t start = now;
        // 200,000 octets at 10,000 a second should take 20,000 ms, whatever the piece size.
        for (uint32_t sent = 0; sent < 200'000; sent += piece) throttle.throttle(piece, io, log);
        EXPECT_NEAR(double(now - start), 20'000, 2'500) << piece;
    }
}

TEST_F(BandwidthThrottleTest, WaitsNoLongerThanTenSecondsAndStopsForAnAbort) {
    throttle.setLimit(1000);
    EXPECT_FALSE(throttle.throttle(1'000'000, io, log));
    // The first piece passes at once; its cost falls on the next call. That would be 1,000
    // seconds, but is cut to 10: 3 + 10,000 = 10,003.
    EXPECT_EQ(now, 3u);
    EXPECT_FALSE(throttle.throttle(1'000'000, io, log));
    EXPECT_EQ(now, 10'003u);
    log.requestAbort(true);
    throttle.throttle(1000, io, log);
    // True reports the abort, and it has to come long before a full wait is over.
    EXPECT_TRUE(throttle.throttle(1000, io, log));
    EXPECT_LT(now, 10'100u);
}
