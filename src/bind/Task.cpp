#include "api/Task.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsTask::get_Finished>("Finished"),
    heartbeatMs,
    property<&ClsTask::get_Inert>("Inert"),
    property<&ClsTask::get_KeepProgressLog, &ClsTask::put_KeepProgressLog>("KeepProgressLog"),
    property<&ClsTask::get_Live>("Live"),
    property<&ClsTask::get_PercentDone>("PercentDone"),
    property<&ClsTask::get_ProgressLogSize>("ProgressLogSize"),
    property<&ClsTask::get_ResultErrorText>("ResultErrorText"),
    property<&ClsTask::get_ResultType>("ResultType"),
    property<&ClsTask::get_Status>("Status"),
    property<&ClsTask::get_StatusInt>("StatusInt"),
    property<&ClsTask::get_TaskId>("TaskId"),
    property<&ClsTask::get_TaskSuccess>("TaskSuccess"),
    property<&ClsTask::get_UserData, &ClsTask::put_UserData>("UserData"),
    method<&ClsTask::Cancel>("Cancel"),
    method<&ClsTask::ClearProgressLog>("ClearProgressLog"),
    method<&ClsTask::CopyResultBytes>("CopyResultBytes"),
    method<&ClsTask::GetResultBool>("GetResultBool"),
    method<&ClsTask::GetResultBytes>("GetResultBytes"),
    method<&ClsTask::GetResultInt>("GetResultInt"),
    method<&ClsTask::GetResultString>("GetResultString"),
    method<&ClsTask::ProgressInfoName>("ProgressInfoName"),
    method<&ClsTask::ProgressInfoValue>("ProgressInfoValue"),
    method<&ClsTask::RemoveProgressInfo>("RemoveProgressInfo"),
    method<&ClsTask::SleepMs>("SleepMs"),
};

extern constinit const ClassBinding taskBinding = classBinding<ClsTask>("Task", members, runsAsTask);

}  // namespace quarvel
