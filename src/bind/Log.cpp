#include "api/Log.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    method<&ClsLog::Clear>("Clear"),
    method<&ClsLog::EnterContext>("EnterContext"),
    method<&ClsLog::LeaveContext>("LeaveContext"),
    method<&ClsLog::LogData>("LogData"),
    method<&ClsLog::LogDataBase64>("LogDataBase64"),
    method<&ClsLog::LogDataHex>("LogDataHex"),
    method<&ClsLog::LogDataMax>("LogDataMax"),
    method<&ClsLog::LogDateTime>("LogDateTime"),
    method<&ClsLog::LogError>("LogError"),
    method<&ClsLog::LogInfo>("LogInfo"),
    method<&ClsLog::LogInt>("LogInt"),
    method<&ClsLog::LogInt64>("LogInt64"),
    method<&ClsLog::LogTimestamp>("LogTimestamp"),
};

extern constinit const ClassBinding logBinding = classBinding<ClsLog>("Log", members);

}  // namespace quarvel
