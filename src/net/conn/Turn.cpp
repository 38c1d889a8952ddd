#include "net/conn/Turn.h"

#include "platform/Clock.h"

namespace quarvel {

Turn::Turn(const QuarvelCritSec& side, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr uint32_t step = 10;
    const uint32_t start = ProgressMonitor::clock();
    while (!side.tryEnterCriticalSection()) {
        if (timeoutMs && (timeoutMs == pollOnce || ProgressMonitor::clock() - start >= timeoutMs)) {
            io.initFlags();
            io.setTimedOut();
            log.LogError("Another thread uses this connection.");
            return;
        }
        if (io.queryAbort(log)) {
            io.initFlags();
            io.found.aborted = true;
            log.LogError("Aborted while another thread used this connection.");
            return;
        }
        platform::sleepMs(step);
    }
    m_side = &side;
}

}  // namespace quarvel
