#include "api/Task.h"
#include "bind/binding.h"

namespace quarvel {

// Tasks that work one after the other: Append them, then Run(chain => …). Each keeps its own result.
static constexpr Member members[] = {
    // True also when a task has failed.
    property<&ClsTaskChain::get_Finished>("Finished"),
    // Has no effect.
    property<&ClsBase::get_HeartbeatMs, &ClsBase::put_HeartbeatMs>("HeartbeatMs"),
    // True until it works.
    property<&ClsTaskChain::get_Inert>("Inert"),
    // True while a task works.
    property<&ClsTaskChain::get_Live>("Live"),
    property<&ClsTaskChain::get_NumTasks>("NumTasks"),
    // "loaded" before Run, "running", "completed", or "aborted" when a failed task has ended the chain. It waits while
    // the chain works: StatusInt and Finished answer at once.
    property<&ClsTaskChain::get_Status>("Status"),
    // 1: empty. 2: loaded. 4: running. 6: aborted. 7: completed.
    property<&ClsTaskChain::get_StatusInt>("StatusInt"),
    // True, as at first, leaves out the tasks behind one that has failed.
    property<&ClsTaskChain::get_StopOnFailedTask, &ClsTaskChain::put_StopOnFailedTask>("StopOnFailedTask"),
    // A task can be in one chain only. After a run this makes the chain ready for another, in which all its tasks work
    // again.
    method<&ClsTaskChain::Append>("Append"),
    // Asks the task at work to stop. The next ones follow, unless StopOnFailedTask is true and the call counts as
    // failed.
    method<&ClsTaskChain::Cancel>("Cancel"),
    // The first is 0. Null when there is none.
    method<&ClsTaskChain::GetTask>("GetTask"),
    method<&ClsTaskChain::SleepMs>("SleepMs"),
};

extern constinit const ClassBinding taskChainBinding = classBinding<ClsTaskChain>("TaskChain", members, runsAsTask);

}  // namespace quarvel
