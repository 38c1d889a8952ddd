/*
 * Checks that a wait without a signal times out, that another thread's signal ends one, and that
 * unused signals are kept only up to a limit.
 */
#include "platform/Semaphore.h"

#include <gtest/gtest.h>

#include <thread>

using namespace quarvel;

TEST(Semaphore, WakesWhoWaitsAndCountsFewSignals) {
    platform::Semaphore signal;
    EXPECT_FALSE(signal.waitForGreenLight(1));
    std::thread other([&] { signal.giveGreenLight(); });
    EXPECT_TRUE(signal.waitForGreenLight(60000));
    other.join();
    // Nobody waits here, so of these twenty only nine remain to be taken.
    for (int i = 0; i < 20; ++i) signal.giveGreenLight();
    int taken = 0;
    while (signal.waitForGreenLight(0)) ++taken;
    EXPECT_EQ(taken, 9);
}
