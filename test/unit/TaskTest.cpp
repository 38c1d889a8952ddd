#include <gtest/gtest.h>

#include <thread>

#include "api/Task.h"
#include "core/MethodFrame.h"

using namespace quarvel;

namespace {

class Shared final : public ClsBase {
public:
    void work(const char* method, bool success) {
        MethodFrame frame(*this, method, MethodFrame::waiting);
        put_LastMethodSuccess(frame.finish(success));
    }
};

// While the task's own method returns, another thread's ends on the same object.
void failBesideSuccess(ClsBase& object, const Arguments&, Result&, ProgressEvent*) {
    auto& shared = static_cast<Shared&>(object);
    shared.work("OfTheTask", false);
    std::thread([&] { shared.work("OfAnother", true); }).join();
}

}  // namespace

TEST(Task, TellsOfItsOwnMethodAlone) {
    static constexpr Member member{"Work", failBesideSuccess, nullptr, nullptr, 0, setsSuccessItself, {Kind::integer}};
    static constexpr ClassBinding binding{"Shared", &classKey<Shared>, nullptr, quiet, &member, 1};
    const auto task = makeRef<ClsTask>(makeRef<Shared>(), binding, member, Arguments());
    ASSERT_TRUE(task->RunSynchronously());
    XString text;
    task->get_ResultErrorText(text);
    EXPECT_TRUE(text.view().find("OfTheTask") != std::string_view::npos &&
                text.view().find("Failed.") != text.view().npos)
        << text.view();
    EXPECT_FALSE(task->get_TaskSuccess());
}
