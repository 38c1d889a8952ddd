#include "api/Task.h"
#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsTaskChain::get_Finished>("Finished"),
    heartbeatMs,
    property<&ClsTaskChain::get_Inert>("Inert"),
    property<&ClsTaskChain::get_Live>("Live"),
    property<&ClsTaskChain::get_NumTasks>("NumTasks"),
    property<&ClsTaskChain::get_Status>("Status"),
    property<&ClsTaskChain::get_StatusInt>("StatusInt"),
    property<&ClsTaskChain::get_StopOnFailedTask, &ClsTaskChain::put_StopOnFailedTask>("StopOnFailedTask"),
    method<&ClsTaskChain::Append>("Append"),
    method<&ClsTaskChain::Cancel>("Cancel"),
    method<&ClsTaskChain::GetTask>("GetTask"),
    method<&ClsTaskChain::SleepMs>("SleepMs"),
};

extern constinit const ClassBinding taskChainBinding = classBinding<ClsTaskChain>("TaskChain", members, runsAsTask);

}  // namespace quarvel
