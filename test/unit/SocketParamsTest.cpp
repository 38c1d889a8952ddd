#include "net/transport/SocketParams.h"

#include <gtest/gtest.h>

#include <thread>

#include "ScriptedCarrier.h"
#include "core/Logger.h"

using namespace quarvel;

TEST(SocketParams, ANewOperationForgetsTheLastOneButNotTheCall) {
    SocketParams io;
    io.found.timedOut = io.found.aborted = io.found.closeNotify = io.found.throughProxy = true;
    io.found.connectFailReason = connectRejected;
    EXPECT_FALSE(io.hasOnlyTimedOut());
    io.initFlags();
    EXPECT_FALSE(io.hasAnyError());
    EXPECT_EQ(io.found.connectFailReason, noFailure);
    EXPECT_TRUE(io.found.closeNotify && io.found.throughProxy);
}

TEST(SocketParams, AnAbortIsSeenUntilItIsTaken) {
    _qvLogger log;
    SocketParams io;
    log.requestAbort(true);
    EXPECT_TRUE(io.queryAbort(log) && io.queryAbort(log));
    EXPECT_FALSE(io.found.aborted);
    EXPECT_TRUE(io.checkAborted(log));
    EXPECT_TRUE(io.found.aborted);
}

TEST(SocketParams, TheLogNamesWhatHappened) {
    _qvLogger log;
    SocketParams io;
    io.logTimeouts = false;
    io.found.timedOut = io.found.fatal = io.found.aborted = true;
    io.logSocketResults("step", log);
    StringBuffer text;
    log.LastErrorText(text);
    const auto aborted = text.view().find("step: Socket operation aborted by application.");
    const auto fatal = text.view().find("step: Socket fatal error.");
    EXPECT_TRUE(aborted < fatal && fatal != std::string_view::npos) << text.view();
    EXPECT_EQ(text.view().find("timeout"), std::string_view::npos);
}

// The line on which the protocols are tested has to be one.
TEST(ScriptedCarrier, TwoAreALineBetweenThreads) {
    auto a = makeRef<ScriptedCarrier>(), b = makeRef<ScriptedCarrier>();
    ScriptedCarrier::join(*a, *b);
    std::thread peer([&] {
        LogNull log;
        SocketParams io;
        DataBuffer got;
        size_t sent = 0;
        while (got.getSize() < 5 && b->receive(2, got, 0, io, log)) {
        }
        b->send(got.bytes(), sent, 0, io, log);
        b->close(0, false, io, log);
    });
    LogNull log;
    SocketParams io;
    size_t sent = 0;
    DataBuffer got;
    EXPECT_TRUE(a->send(DataBuffer(std::span(reinterpret_cast<const uint8_t*>("hello"), 5)).bytes(), sent, 0, io, log));
    while (a->receive(100, got, 0, io, log)) {
    }
    peer.join();
    EXPECT_EQ(got.text(), "hello");
    EXPECT_TRUE(io.found.closed);
    EXPECT_FALSE(a->isConnected(log));
}
