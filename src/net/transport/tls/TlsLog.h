#pragma once

#include "core/GlobalSettings.h"
#include "core/LogBase.h"

namespace quarvel {

// Lines for those who look into a handshake: they are written while Global.VerboseTls is on.
inline bool verboseTls() { return globalSettings().verboseTls; }
inline void logTls(LogBase& log, TextView line) {
    if (verboseTls()) log.LogInfo(line);
}
inline void logTls(LogBase& log, TextView tag, TextView value) {
    if (verboseTls()) log.LogData(tag, value);
}
inline void logTls(LogBase& log, TextView tag, int64_t value) {
    if (verboseTls()) log.LogDataLong(tag, value);
}

}  // namespace quarvel
