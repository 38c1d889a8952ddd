#include "api/Task.h"

#include "bind/binding.h"

namespace quarvel {

// A call that works in the background while the program goes on: each method with "Async" behind its name gives one. It
// begins with Run(task => …), and has ended when that function is called; TaskSuccess says whether it worked, the
// GetResult… members what came. It works once: a second Run gives the first result. Tasks work on Node's four threads,
// which files and names of hosts need, too: the environment variable UV_THREADPOOL_SIZE makes them more.
static constexpr Member members[] = {
    // True also when it has failed or was stopped.
    property<&ClsTask::get_Finished>("Finished"),
    // Has no effect.
    property<&ClsBase::get_HeartbeatMs, &ClsBase::put_HeartbeatMs>("HeartbeatMs"),
    // True until it works.
    property<&ClsTask::get_Inert>("Inert"),
    // True, set before Run, keeps all that the task tells of its progress, for ProgressInfoName and ProgressInfoValue.
    property<&ClsTask::get_KeepProgressLog, &ClsTask::put_KeepProgressLog>("KeepProgressLog"),
    // True while it works.
    property<&ClsTask::get_Live>("Live"),
    // From 0 to 100. The PercentDone function of the object is not called by tasks.
    property<&ClsTask::get_PercentDone>("PercentDone"),
    // How many entries ProgressInfoName has.
    property<&ClsTask::get_ProgressLogSize>("ProgressLogSize"),
    // What LastErrorText would say of the call, also when it worked.
    property<&ClsTask::get_ResultErrorText>("ResultErrorText"),
    // "bool", "int", "int64", "string", "bytes", "object" or "void": which GetResult… member has the result.
    property<&ClsTask::get_ResultType>("ResultType"),
    // "loaded" before it works, then "running", in the end "completed", or "aborted" after Cancel. "completed" says
    // that it has ended, not that it worked: see TaskSuccess. "empty": made by new Task(), which can do nothing.
    property<&ClsTask::get_Status>("Status"),
    // 1: empty. 2: loaded. 4: running. 6: aborted. 7: completed.
    property<&ClsTask::get_StatusInt>("StatusInt"),
    // Another number for each task.
    property<&ClsTask::get_TaskId>("TaskId"),
    // Whether the call worked, as LastMethodSuccess says it of others.
    property<&ClsTask::get_TaskSuccess>("TaskSuccess"),
    // For your own use.
    property<&ClsTask::get_UserData, &ClsTask::put_UserData>("UserData"),
    // Asks the task to stop, which takes a moment: the function given to Run is called then. False when it doesn't
    // work: one that still waits for a thread runs all the same.
    method<&ClsTask::Cancel>("Cancel"),
    method<&ClsTask::ClearProgressLog>("ClearProgressLog"),
    // The bytes, which the task keeps.
    method<&ClsTask::CopyResultBytes>("CopyResultBytes"),
    // For other results: whether there is one, and for numbers whether it is not 0.
    method<&ClsTask::GetResultBool>("GetResultBool"),
    // Hands the bytes out once: then the task has none. CopyResultBytes leaves them there.
    method<&ClsTask::GetResultBytes>("GetResultBytes"),
    // 0 when the result is no number.
    method<&ClsTask::GetResultInt>("GetResultInt"),
    // Null when the call failed, or gives no text. For objects: new Email().LoadTaskResult(task), and so for each
    // class.
    method<&ClsTask::GetResultString>("GetResultString"),
    // The first is 0. Null when there is none.
    method<&ClsTask::ProgressInfoName>("ProgressInfoName"),
    // What goes with ProgressInfoName.
    method<&ClsTask::ProgressInfoValue>("ProgressInfoValue"),
    // Later ones move up.
    method<&ClsTask::RemoveProgressInfo>("RemoveProgressInfo"),
    method<&ClsTask::SleepMs>("SleepMs"),
};

extern constinit const ClassBinding taskBinding = classBinding<ClsTask>("Task", members, runsAsTask);

}  // namespace quarvel
