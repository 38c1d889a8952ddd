#include "api/Log.h"

#include "bind/binding.h"

namespace quarvel {

// A log of your own, written as those of all objects are. LastErrorText has it, LastErrorXml and LastErrorHtml, too.
static constexpr Member members[] = {
    // Begins anew. initialTag is the name of the whole.
    method<&ClsLog::Clear>("Clear"),
    // All that follows stands under this tag, up to LeaveContext.
    method<&ClsLog::EnterContext>("EnterContext"),
    method<&ClsLog::LeaveContext>("LeaveContext"),
    method<&ClsLog::LogData>("LogData"),
    method<&ClsLog::LogDataBase64>("LogDataBase64"),
    method<&ClsLog::LogDataHex>("LogDataHex"),
    // Only so many bytes of the message, with "..." behind them.
    method<&ClsLog::LogDataMax>("LogDataMax"),
    // The time of now: in UTC with gmt, else on the clock here.
    method<&ClsLog::LogDateTime>("LogDateTime"),
    method<&ClsLog::LogError>("LogError"),
    method<&ClsLog::LogInfo>("LogInfo"),
    method<&ClsLog::LogInt>("LogInt"),
    method<&ClsLog::LogInt64>("LogInt64"),
    // The time of now on the clock here, with milliseconds.
    method<&ClsLog::LogTimestamp>("LogTimestamp"),
};

extern constinit const ClassBinding logBinding = classBinding<ClsLog>("Log", members);

}  // namespace quarvel
