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

// Gives its label, and then adds a mark to it, as a method does that finds something out.
class Labelled final : public ClsBase {
public:
    void keepSettings(KeptSettings& kept) const override { ClsBase::keepSettings(kept.keep(label)); }
    static void work(ClsBase& object, const Arguments&, Result& result, ProgressEvent*) {
        auto& label = static_cast<Labelled&>(object).label;
        const std::string before = label;
        label.change([](auto& own) { own += '!'; });
        result = {XString(before + " " + std::string(label)), true};
    }

    Setting<std::string> label;
};

}  // namespace

TEST(Task, WorksWithTheSettingsOfItsCall) {
    static constexpr Member member{"Work", Labelled::work, nullptr, nullptr, 0, plain, {Kind::text}};
    static constexpr ClassBinding binding{"Labelled", &classKey<Labelled>, nullptr, quiet, &member, 1};
    const auto object = makeRef<Labelled>();
    std::vector<Ref<ClsTask>> tasks;
    for (const char* label : {"a", "b", "c"}) {
        object->label = label;
        for (int i = 0; i < 2; ++i) tasks.push_back(makeRef<ClsTask>(object, binding, member, Arguments()));
    }
    object->label.learn([](auto& label) { label += '?'; });  // all tasks have it
    std::string results;
    for (size_t i : {3, 0, 1, 4, 2, 5}) {
        ASSERT_TRUE(tasks[i]->RunSynchronously());
        XString text;
        tasks[i]->GetResultString(text);
        results += text.view();
        results += ", ";
    }
    // What a task changes, those see that were made with the same settings, and the object does.
    EXPECT_EQ(results, "b? b?!, a? a?!, a?! a?!!, c? c?!, b?! b?!!, c?! c?!!, ");
    EXPECT_EQ(std::string(object->label), "c?!!!!!!");
}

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
