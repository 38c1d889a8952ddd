#pragma once

#include <atomic>
#include <cstdint>

#include "core/ProgressMonitor.h"

namespace quarvel {

// Measures how fast one direction of a connection or an output runs, and tells the listener of the call: at the
// first bytes, then at most every 400 ms, when the numbers changed. The rate is that of the whole measurement, without
// the pauses between chunks.
class PerformanceMon {
public:
    enum Kind { neither = 0, send = 1, receive = 2 };
    explicit PerformanceMon(Kind kind = neither) : m_kind(kind) { resetPerformanceMon(); }

    void resetPerformanceMon();
    void beginPerformanceChunk();
    void updatePerformance32(uint64_t bytes, ProgressMonitor* monitor);
    void endPerformanceChunk(ProgressMonitor* monitor);
    // Bytes per second when the last ones passed. For any thread.
    uint64_t getRate() const { return m_rate; }

private:
    void tell(bool forced, ProgressEvent& listener);
    uint64_t rateAt(uint32_t now) const;

    Kind m_kind;
    uint64_t m_pastMs = 0, m_pastBytes = 0;  // of the finished chunks
    uint32_t m_start = 0;
    uint64_t m_bytes = 0;
    uint32_t m_lastEvent = 0;  // 0: none in this chunk
    uint64_t m_lastTotal = 0, m_lastRate = 0;
    std::atomic<uint64_t> m_rate{0};
};

}  // namespace quarvel
