#include "http/engine/EventHistorian.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "core/Logger.h"

using namespace quarvel;

TEST(EventHistorian, StandsBetweenARequestAndItsListener) {
    struct Listener : ProgressEvent {
        void PercentDone(int percent, bool& abort) override { abort = percent > 50; }
        void HttpRedirect(const char*, const char* to, bool& abort) override { abort = *to == 'x'; }
        void HttpSendEnd(bool) override { throw std::runtime_error("mine"); }
    } listener;
    EventHistorian historian;
    historian.recording = true;
    bool stop = true;
    for (const auto& [heard, percent, expected] :
         {std::tuple<ProgressEvent*, int, bool>{&listener, 51, true}, {&listener, 50, false}, {nullptr, 99, false}}) {
        historian.begin(heard);
        historian.PercentDone(percent, stop);
        EXPECT_EQ(stop, expected);
        EXPECT_EQ(historian.lastPercentDone(), uint32_t(percent));
    }
    historian.AbortCheck(stop = true);
    EXPECT_FALSE(stop);
    historian.begin(&listener);
    historian.HttpRedirect("a", "x", stop);
    EXPECT_TRUE(stop);
    historian.HttpSendEnd(true);
    historian.RecvByteCount(5'000'000'000, 7);
    using Events = std::vector<std::pair<std::string, std::string>>;
    EXPECT_EQ(historian.history().events(), Events({{"RecvByteCount", "5000000000"}, {"RecvBytesPerSec", "7"}}));

    _clsBgTask task;
    _qvLogger log;
    EXPECT_TRUE(task.checkBgTaskNotRunning(log));
    task.running = true;
    EXPECT_FALSE(task.checkBgTaskNotRunning(log));
}
