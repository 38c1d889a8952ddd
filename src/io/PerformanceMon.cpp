#include "io/PerformanceMon.h"

#include <algorithm>

namespace quarvel {

void PerformanceMon::resetPerformanceMon() {
    m_pastMs = m_pastBytes = m_bytes = m_lastTotal = m_lastRate = 0;
    m_rate = 0;
    m_lastEvent = 0;
    m_start = ProgressMonitor::clock();
}

void PerformanceMon::beginPerformanceChunk() {
    m_bytes = 0;
    m_lastEvent = 0;
    m_start = ProgressMonitor::clock();
}

void PerformanceMon::updatePerformance32(uint64_t bytes, ProgressMonitor* monitor) {
    m_bytes += bytes;
    if (bytes) m_rate = rateAt(ProgressMonitor::clock());
    if (bytes && monitor) tell(false, monitor->getProgressEvent());
}

void PerformanceMon::endPerformanceChunk(ProgressMonitor* monitor) {
    if (!monitor) return;
    tell(true, monitor->getProgressEvent());
    const uint32_t now = ProgressMonitor::clock();
    m_pastMs += now - m_start;
    m_pastBytes += m_bytes;
    beginPerformanceChunk();
}

uint64_t PerformanceMon::rateAt(uint32_t now) const {
    return (m_pastBytes + m_bytes) * 1000 / std::max<uint64_t>(m_pastMs + (now - m_start), 1);
}

void PerformanceMon::tell(bool forced, ProgressEvent& listener) {
    constexpr uint32_t interval = 400;
    const uint32_t now = ProgressMonitor::clock();
    if (!forced && (now == m_start || (m_lastEvent && now - m_lastEvent < interval))) return;
    m_lastEvent = now;
    const uint64_t total = m_pastBytes + m_bytes, rate = rateAt(now);
    if (rate > UINT32_MAX || (total == m_lastTotal && rate == m_lastRate)) return;
    m_lastTotal = total;
    m_lastRate = rate;
    if (m_kind == send) {
        listener.SendByteCount(total, uint32_t(rate));
        listener.progressInfoInt64("SendByteCount", int64_t(total));
        listener.progressInfoInt64("SendBytesPerSec", int64_t(rate));
    } else {
        listener.RecvByteCount(total, uint32_t(rate));
        listener.progressInfoInt64("RcvByteCount", int64_t(total));
        listener.progressInfoInt64("RcvBytesPerSec", int64_t(rate));
    }
}

}  // namespace quarvel
