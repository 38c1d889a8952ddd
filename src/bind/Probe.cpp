#include "api/Probe.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsProbe::get_Alive>("Alive"),
    heartbeatMs,
    abortCurrent,
    property<&ClsProbe::get_Unsigned, &ClsProbe::put_Unsigned>("Unsigned"),
    method<&ClsProbe::CountOrFail>("CountOrFail", withAsync | succeedsUnlessNegative),
    method<&ClsProbe::EchoBytes>("EchoBytes", withAsync),
    method<&ClsProbe::EchoInt64>("EchoInt64", withAsync),
    method<&ClsProbe::EchoText>("EchoText", withAsync),
    method<&ClsProbe::Half>("Half"),
    method<&ClsProbe::IsNone>("IsNone"),
    method<&ClsProbe::IsWiped>("IsWiped"),
    method<&ClsProbe::Nothing>("Nothing"),
    method<&ClsProbe::Other>("Other", withAsync),
    method<&ClsProbe::TakeMemory>("TakeMemory"),
    method<&ClsProbe::Work>("Work", withAsync),
};

extern constinit const ClassBinding probeBinding =
    classBinding<ClsProbe>("Probe", members, withEvents | withTaskCaller | withTaskResult | forTests);

}  // namespace quarvel
