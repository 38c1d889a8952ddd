#include "core/ProgressMonitor.h"

#include <algorithm>

#include "core/ClsBase.h"
#include "platform/Clock.h"

namespace quarvel {

namespace {

uint32_t validScale(uint32_t scale) { return scale < 10 ? 100 : std::min(scale, 100000u); }

}  // namespace

uint32_t (*ProgressMonitor::clock)() = platform::tickCount;

ProgressMonitor::ProgressMonitor(const ClsBase& object, ProgressEvent* listener, int64_t total)
    : ProgressMonitor(listener, uint32_t(object.get_HeartbeatMs()), uint32_t(object.get_PercentDoneScale()), total) {}

ProgressMonitor::ProgressMonitor(ProgressEvent* listener, uint32_t heartbeatMs, uint32_t percentDoneScale,
                                 int64_t total)
    : m_listener(listener ? listener : &m_nobody),
      m_heartbeatMs(heartbeatMs),
      m_scale(validScale(percentDoneScale)),
      m_total(std::max<int64_t>(total, 0)),
      m_lastEventTick(clock()) {}

void ProgressMonitor::progressReset(int64_t total) {
    m_total = std::max<int64_t>(total, 0);
    m_consumed = 0;
    m_lastPercent = 0;
    m_aborted = false;
}

uint32_t ProgressMonitor::percentOf(int64_t consumed) const {
    if (m_total <= 0) return m_scale;
    int64_t total = m_total;
    while (total > 1000000) {
        total /= 10;
        consumed /= 10;
    }
    return uint32_t(m_scale * consumed / total);
}

// Tells the listener of a percentage that rose. False: it did not rise.
bool ProgressMonitor::reportRise(uint32_t before, uint32_t after) {
    if (after <= before || after <= m_lastPercent) return false;
    m_lastEventTick = clock();
    if (holdFinalPercent && after == m_scale) return true;
    m_lastPercent = after;
    bool abort = false;
    m_listener->PercentDone(int(after), abort);
    m_aborted |= abort;
    return true;
}

bool ProgressMonitor::consumeProgress(int64_t amount, LogBase&) {
    m_silentMs = 0;
    if (!accountingSuspended && m_total > 0) {
        uint32_t before = percentOf(m_consumed);
        m_consumed += std::clamp<int64_t>(amount, 0, m_total - m_consumed);
        if (reportRise(before, percentOf(m_consumed))) return m_aborted;
    }
    uint32_t now = clock();
    if (!heartbeatSuspended && m_heartbeatMs && now - m_lastEventTick > m_heartbeatMs) {
        m_lastHeartbeatTick = m_lastEventTick = now;
        bool abort = false;
        m_listener->AbortCheck(abort);
        m_aborted |= abort;
    }
    return m_aborted;
}

bool ProgressMonitor::consumeProgressForced(int64_t amount, LogBase& log) {
    bool suspended = std::exchange(accountingSuspended, false);
    bool stop = consumeProgress(amount, log);
    accountingSuspended = suspended;
    return stop;
}

void ProgressMonitor::consumeProgressNoAbort(int64_t amount, LogBase& log) {
    m_silentMs = 0;
    if (accountingSuspended || amount < 0) return;
    bool suspended = std::exchange(heartbeatSuspended, true);
    consumeProgress(amount, log);
    heartbeatSuspended = suspended;
}

void ProgressMonitor::consumeRemaining(LogBase& log) {
    if (getRemaining() > 0) consumeProgressNoAbort(getRemaining(), log);
    if (!holdFinalPercent) return;
    m_lastEventTick = clock();
    bool ignored = false;
    m_listener->PercentDone(int(m_scale), ignored);
}

bool ProgressMonitor::setAmountConsumed(int64_t amount, LogBase&) {
    uint32_t before = percentOf(m_consumed);
    m_consumed = std::clamp<int64_t>(amount, 0, m_total);
    reportRise(before, percentOf(m_consumed));
    return m_aborted;
}

bool ProgressMonitor::isAborted(LogBase& log) {
    if (log.takeAbortRequest()) m_aborted = true;
    return m_aborted;
}

void ProgressMonitor::clearAbort() {
    m_nobody.abortRequested = m_endsWhenSilent = false;
    m_aborted = false;
    m_silentMs = 0;
}

bool ProgressMonitor::abortCheck(LogBase& log) {
    if (isAborted(log)) return true;
    if (endedInSilence()) return m_aborted = true;
    if (m_listener->abortRequested || m_nobody.abortRequested) return m_aborted = true;
    if (m_heartbeatMs == 0) return false;
    uint32_t now = clock();
    if (m_lastHeartbeatTick && now - m_lastHeartbeatTick < m_heartbeatMs) return false;
    m_lastHeartbeatTick = m_lastEventTick = now;
    bool abort = false;
    m_listener->AbortCheck(abort);
    return m_aborted = abort;
}

void ProgressMonitor::progressInfo(const char* name, const char* value) {
    if (name && value) m_listener->ProgressInfo(name, value);
}

void ProgressMonitor::progressInfoInt(const char* name, int64_t value) {
    if (name) m_listener->progressInfoInt64(name, value);
}

void ProgressMonitor::reservedEvent6(const char* text) {
    if (text) m_listener->ReservedEvent6(text);
}

}  // namespace quarvel
