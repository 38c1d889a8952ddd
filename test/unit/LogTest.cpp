/*
 * Checks what the logs tell after a call, first through an object whose methods open a MethodFrame
 * and then on the logger classes directly. Thing writes through its frame, and text() and xml()
 * read back what the last method left. One test lets a worker thread replace the JSON data while
 * the main thread reads it. The last test builds nested contexts by hand and compares the lines
 * without their timestamps.
 */
#include <gtest/gtest.h>

#include <thread>

#include "core/LineLog.h"
#include "core/MethodFrame.h"
#include "core/PtrArray.h"
#include "json/api/JsonObject.h"

using namespace quarvel;

namespace {

class Thing final : public ClsBase {
public:
    bool Work(bool good) {
        MethodFrame frame(*this, "Work");
        // The tag comes out as a_tag, since it also has to serve as an XML element name. The value
        // stays as it is in the text and goes into a CDATA section in the XML.
        frame.log().LogData("a tag", "1 < 2");
        { LogContextExitor quiet(frame.log(), "leavesNoTrace"); }
        {
            LogContextExitor inner(frame.log(), "inner");
            frame.log().LogError("No.");
        }
        return frame.finish(good);
    }
    bool Ask(int number) {
        MethodFrame frame(*this, "Ask", MethodFrame::waiting);
        for (int i = 0; i < 20; ++i) frame.log().updateLastJsonInt("value" + std::to_string(i), number);
        return frame.finish(true);
    }
    bool Throw() {
        MethodFrame frame(*this, "Throw");
        // This leaves without frame.finish(), so the "Failed." that the test looks for has to come
        // from the frame's destruction during unwinding.
        throw std::bad_alloc();
    }
    std::string text() {
        XString out;
        get_LastErrorText(out);
        return out.getUtf8();
    }
    std::string xml() {
        XString out;
        get_LastErrorXml(out);
        return out.getUtf8();
    }
};

}  // namespace

TEST(Log, TellsWhatTheLastMethodDid) {
    auto thing = makeRef<Thing>();
    EXPECT_EQ(thing->text(), "QuarvelLog:\r\n--QuarvelLog\r\n");
    thing->Work(true);
    EXPECT_FALSE(thing->Work(false));
    std::string text = thing->text();
    EXPECT_EQ(text.find("QuarvelLog:\r\n  Work:\r\n    DllDate: "), 0u);
    EXPECT_NE(text.find("    a_tag: 1 < 2\r\n    inner:\r\n      No.\r\n    --inner\r\n    Failed.\r\n  "
                        "--Work\r\n--QuarvelLog\r\n"),
              std::string::npos);
    EXPECT_EQ(text.find("leavesNoTrace"), std::string::npos);
    EXPECT_NE(thing->xml().find("<a_tag><![CDATA[1 < 2]]></a_tag>"), std::string::npos);
}

TEST(Log, AdvisesWhoCleanedUpTooEarly) {
    _qvLogger log;
    StringBuffer text;
    for (const bool wasCleanedUp : {false, true}) {
        log.logCleanupAdvice(wasCleanedUp);
        log.LastErrorText(text);
        EXPECT_EQ(text.contains("after calling cleanupMemory."), wasCleanedUp);
    }
}

TEST(Log, AnExceptionEndsTheMethodAsAFailure) {
    auto thing = makeRef<Thing>();
    EXPECT_THROW(thing->Throw(), std::bad_alloc);
    EXPECT_NE(thing->text().find("Failed.\r\n  --Throw"), std::string::npos);
}

// A method that waited hands its log over without the object's lock.
TEST(Log, TellsOfAMethodThatEndsMeanwhile) {
    auto thing = makeRef<Thing>();
    // The first call runs before the worker starts, so the reading loop finds 20 members from its
    // first look. Without it an empty result could count as torn.
    thing->Ask(0);
    std::atomic<bool> done{false};
    std::thread worker([&] {
        for (int i = 0; i < 20000; ++i) thing->Ask(i);
        done = true;
    });
    int torn = 0;
    while (!done) {
        auto data = thing->LastJsonData();
        // Ask writes the same number under value0 to value19. A differing first and last member,
        // or another count, means that two calls were mixed.
        torn += data->get_Size() != 20 || data->IntAt(0) != data->IntAt(19);
    }
    worker.join();
    EXPECT_EQ(torn, 0);
}

TEST(LineLog, WritesContextsOnlyWhenSomethingIsInside) {
    QuarvelLog log;
    // Logged before setKeep(true), so this line is missing from the five that are expected below.
    log.LogInfo("nobody listens");
    log.setKeep(true);
    log.EnterContext("quiet");
    log.LeaveContext();
    log.EnterContext("outer");
    log.EnterContext("inner");
    log.LogData("tag", "value");
    log.LeaveContext();
    log.LogError("message");
    log.LeaveContext();
    log.LogInfo("end");
    StringBuffer text;
    log.appendText(text);
    ExtPtrArraySb lines;
    text.splitOnSubstr("\r\n", lines);
    const char* expected[] = {" outer: ", "     inner: ", "         tag: value", "     message", " end"};
    ASSERT_EQ(lines.getSize(), 5);
    constexpr size_t timestamp = 24;  // 2026-03-05T06:07:08+0100
    for (int i = 0; i < 5; ++i) EXPECT_STREQ(lines.stringAt(i) + timestamp, expected[i]);
    log.clearLog("  ");
    text.clear();
    log.appendText(text);
    EXPECT_TRUE(text.isEmpty());
}
