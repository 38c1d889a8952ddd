#include "api/Stream.h"

#include <gtest/gtest.h>

#include <thread>

using namespace quarvel;

namespace {

struct Start : ProgressEvent {
    void ProgressInfo(const char*, const char*) override { begun = true; }
    std::atomic<bool> begun{false};
};

}  // namespace

// A program that writes, a run in the middle, and a program that reads and asks, each on a thread of its own.
TEST(Stream, ServesSeveralThreads) {
    constexpr size_t rounds = 2000;
    auto first = makeRef<ClsStream>(), last = makeRef<ClsStream>();
    ASSERT_TRUE(first->SetSinkStream(*last));
    first->put_ReadTimeoutMs(0);
    Start start;
    std::thread runner([&] { EXPECT_TRUE(first->RunStream(&start)); });
    while (!start.begun) std::this_thread::yield();
    std::thread writer([&] {
        for (size_t i = 0; i < rounds; ++i) EXPECT_TRUE(first->WriteString("some text", nullptr));
        EXPECT_TRUE(first->WriteClose());
    });
    DataBuffer all;
    while (!last->get_EndOfStream()) {
        EXPECT_TRUE(last->ReadBytes(all, nullptr));
        last->get_DataAvailable();
        first->get_NumReceived();
    }
    writer.join();
    runner.join();
    EXPECT_EQ(all.getSize(), rounds * 9);
}

// Two runs in a row, the second of which the program drains itself, while it links, asks and changes settings.
TEST(Stream, IsReadWhileItRuns) {
    DataBuffer all, content;
    for (int i = 0; i < 300'000; ++i) content.appendUint32LE(uint32_t(i));
    auto first = makeRef<ClsStream>(), last = makeRef<ClsStream>();
    ASSERT_TRUE(first->SetSourceBytes(content) && first->SetSinkStream(*last));
    Start start;
    std::thread drained([&] { EXPECT_TRUE(last->RunStream(&start)); });
    while (!start.begun) std::this_thread::yield();
    std::thread runner([&] { EXPECT_TRUE(first->RunStream(nullptr)); });
    while (!last->get_EndOfStream()) {
        EXPECT_TRUE(last->ReadBytes(all, nullptr));
        last->put_DefaultChunkSize(10'000);
        last->get_Length();
        last->put_SinkFile(XString());
    }
    runner.join();
    drained.join();
    EXPECT_TRUE(all.equals(content));
}
