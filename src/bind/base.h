#pragma once

#include "bind/binding.h"

// Members of ClsBase for the tables of the classes that show them.

namespace quarvel {

// True stops the method that is at work; it is false again when that has ended.
inline constexpr Member abortCurrent = property<&ClsBase::get_AbortCurrent, &ClsBase::put_AbortCurrent>("AbortCurrent");
// Milliseconds after which AbortCheck is asked again. 0, as at first: never.
inline constexpr Member heartbeatMs = property<&ClsBase::get_HeartbeatMs, &ClsBase::put_HeartbeatMs>("HeartbeatMs");
// The number that PercentDone hears in the end: 100, or 1000 for finer steps.
inline constexpr Member percentDoneScale =
    property<&ClsBase::get_PercentDoneScale, &ClsBase::put_PercentDoneScale>("PercentDoneScale");
// Stops the whole program for so long.
inline constexpr Member sleepMs = method<&ClsBase::SleepMs>("SleepMs");
// Names of rare options, separated by commas: docs/options.md has them.
inline constexpr Member uncommonOptions =
    property<&ClsBase::get_UncommonOptions, &ClsBase::put_UncommonOptions>("UncommonOptions");

}  // namespace quarvel
