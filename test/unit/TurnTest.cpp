#include "net/transport/Turn.h"

#include <gtest/gtest.h>

#include <future>
#include <list>

using namespace quarvel;

namespace {

// Tells when its call stands in line: who waits asks whether to stop.
struct InLine : ProgressEvent {
    std::promise<void> arrived;
    bool stop = false;
    void AbortCheck(bool& abort) override {
        if (!stop && !std::exchange(m_told, true)) arrived.set_value();
        abort = stop;
    }

private:
    bool m_told = false;
};

}  // namespace

TEST(Turn, ServesInTheOrderOfArrival) {
    TurnLine line;
    LogNull log;
    std::string served;
    std::vector<std::thread> threads;
    std::list<InLine> listeners;
    {
        const Turn first(line, 0, SocketParams(), log);
        const Turn again(line, pollOnce, SocketParams(), log);
        EXPECT_TRUE(first && again);
        for (char name : std::string("abcd")) {
            InLine& listener = listeners.emplace_back();
            threads.emplace_back([&, name] {
                LogNull quiet;
                ProgressMonitor monitor(&listener, 1, 100, 0);
                const Turn turn(line, 0, SocketParams(&monitor), quiet);
                served += name;
            });
            listener.arrived.get_future().wait();
        }
    }
    // Who comes back at once finds the others before him.
    const Turn last(line, 0, SocketParams(), log);
    EXPECT_EQ(served, "abcd");
    for (std::thread& each : threads) each.join();
}

TEST(Turn, EndsAWaitByTheTimeOutAndByTheApplication) {
    TurnLine line;
    LogNull log;
    const Turn taken(line, 0, SocketParams(), log);
    std::thread([&] {
        SocketParams io;
        EXPECT_FALSE(Turn(line, pollOnce, io, log));
        EXPECT_TRUE(io.hasOnlyTimedOut());
        EXPECT_FALSE(Turn(line, 20, io, log));
        EXPECT_TRUE(io.hasOnlyTimedOut());
        InLine listener;
        listener.stop = true;
        ProgressMonitor monitor(&listener, 1, 100, 0);
        SocketParams stopped(&monitor);
        EXPECT_FALSE(Turn(line, 0, stopped, log));
        EXPECT_TRUE(stopped.found.aborted);
    }).join();
    EXPECT_TRUE(Turn(line, pollOnce, SocketParams(), log));
}

TEST(Turn, StopsForWhoClosesAlsoThoseWhoComeBeforeHim) {
    TurnLine line;
    LogNull log;
    const TurnLine::Closing closing(line);
    EXPECT_FALSE(closing.hasStopped());
    const auto isStopped = [&] {
        LogNull quiet;
        ProgressMonitor monitor(nullptr, 0, 100, 0);
        const Turn turn(line, 0, SocketParams(&monitor), quiet);
        return monitor.abortCheck(quiet);
    };
    EXPECT_TRUE(std::async(isStopped).get());
    EXPECT_TRUE(closing.hasStopped());
    EXPECT_TRUE(Turn(line, 0, SocketParams(), log));
    EXPECT_FALSE(std::async(isStopped).get());
}
