#include "net/transport/Turn.h"

#include <algorithm>
#include <chrono>

#include "core/MethodFrame.h"

namespace quarvel {

Turn::Turn(TurnLine& line, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    const std::thread::id self = std::this_thread::get_id();
    std::unique_lock lock(line.m_lock);
    if (line.m_closing && line.m_closing->m_who == self)
        line.m_closing = nullptr;
    else if (line.m_closing)
        line.m_closing->stop(io.monitor());
    if (line.m_owner == std::thread::id()) {
        line.m_owner = self;
        line.m_monitor = io.monitor();
    } else if (line.m_owner != self && !line.await(lock, timeoutMs, io, log)) {
        return;
    }
    ++line.m_depth;
    m_line = &line;
}

// Gives the turn to the next in line, so that nobody who comes just now gets in before.
Turn::~Turn() {
    if (!m_line) return;
    std::lock_guard lock(m_line->m_lock);
    if (--m_line->m_depth) return;
    m_line->m_owner = {};
    if (m_line->m_monitor && m_line->m_monitor->endedInSilence()) m_line->endThoseBehind();
    m_line->m_monitor = nullptr;
    if (m_line->m_waiting.empty()) return;
    TurnLine::Place& next = *m_line->m_waiting.front();
    m_line->m_waiting.erase(m_line->m_waiting.begin());
    m_line->m_owner = next.who;
    m_line->m_monitor = next.monitor;
    next.called.notify_one();
}

TurnLine::Closing::Closing(TurnLine& line, Stop stopOne) : m_line(line), m_stop(stopOne) {
    if (MethodOutcome::isTask()) return;
    std::lock_guard lock(line.m_lock);
    if (line.m_owner == m_who) return;
    line.m_closing = this;
    if (line.m_owner != std::thread::id()) stop(line.m_monitor);
    for (const Place* place : line.m_waiting) stop(place->monitor);
}

TurnLine::Closing::~Closing() {
    std::lock_guard lock(m_line.m_lock);
    if (m_line.m_closing == this) m_line.m_closing = nullptr;
}

void TurnLine::Closing::stop(ProgressMonitor* monitor) {
    m_hasStopped = true;
    if (monitor) (monitor->*m_stop)();
}

// They would wait for the same peer.
void TurnLine::endThoseBehind() {
    for (Place* place : m_waiting)
        if (place->monitor && place->monitor->endsWhenSilent()) place->monitor->requestAbort();
}

bool TurnLine::await(std::unique_lock<std::mutex>& lock, uint32_t timeoutMs, const SocketParams& io, LogBase& log) {
    constexpr uint32_t step = 50;  // between two questions whether to abort
    const uint32_t limit = timeoutMs == pollOnce ? 0 : timeoutMs == 0 ? UINT32_MAX : timeoutMs;
    Place place{std::this_thread::get_id(), io.monitor(), {}};
    const auto isCalled = [&] { return m_owner == place.who; };
    const auto leave = [&](bool& finding, const char* why) {
        std::erase(m_waiting, &place);
        lock.unlock();
        io.initFlags();
        finding = true;
        return fail(log, why);
    };
    m_waiting.push_back(&place);
    for (const uint32_t start = ProgressMonitor::clock();;) {
        const uint32_t waited = ProgressMonitor::clock() - start;
        if (waited >= limit) return leave(io.found.timedOut, "Another thread uses this connection.");
        if (place.called.wait_for(lock, std::chrono::milliseconds(std::min(step, limit - waited)), isCalled))
            return true;
        lock.unlock();  // the application takes its time
        const bool isAborted = io.queryAbort(log);
        lock.lock();
        if (isCalled()) return true;
        if (isAborted) return leave(io.found.aborted, "Aborted while another thread used this connection.");
    }
}

}  // namespace quarvel
