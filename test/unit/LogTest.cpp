#include <gtest/gtest.h>

#include "core/MethodFrame.h"

using namespace quarvel;

namespace {

class Thing final : public ClsBase {
public:
    bool Work(bool good) {
        MethodFrame frame(*this, "Work");
        frame.log().LogData("a tag", "1 < 2");
        { LogContextExitor quiet(frame.log(), "leavesNoTrace"); }
        {
            LogContextExitor inner(frame.log(), "inner");
            frame.log().LogError("No.");
        }
        return frame.finish(good);
    }
    bool Throw() {
        MethodFrame frame(*this, "Throw");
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

TEST(Log, AnExceptionEndsTheMethodAsAFailure) {
    auto thing = makeRef<Thing>();
    EXPECT_THROW(thing->Throw(), std::bad_alloc);
    EXPECT_NE(thing->text().find("Failed.\r\n  --Throw"), std::string::npos);
}
