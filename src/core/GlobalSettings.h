#pragma once

#include <atomic>

#include "core/Lock.h"
#include "core/StringBuffer.h"

namespace quarvel {

// What the class Global sets for the whole process. A new value holds for operations that start afterwards.
struct GlobalSettings {
    std::atomic<uint32_t> dnsTimeToLive{0};  // in milliseconds; 0: forever
    std::atomic<bool> enableDnsCaching{false};
    std::atomic<int> defaultNtlmVersion{2};
    std::atomic<bool> defaultUtf8{false};
    std::atomic<int> maxThreads{100};
    std::atomic<bool> preferIpv6{false};  // of new objects that connect
    std::atomic<bool> usePkcsConstructedEncoding{false};
    std::atomic<bool> verboseTls{false};

    QuarvelCritSec threadPoolLogLock;
    StringBuffer threadPoolLogPath;  // under its lock
};

GlobalSettings& globalSettings();

}  // namespace quarvel
