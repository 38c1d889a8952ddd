#pragma once

#include "net/transport/SocketParams.h"

namespace quarvel {

// A carrier counts all bytes as progress. Where only those of files count, who moves them counts, and holds one of
// these meanwhile.
class UncountedBytes {
public:
    explicit UncountedBytes(const SocketParams& io)
        : m_monitor(io.monitor()), m_before(m_monitor && m_monitor->accountingSuspended) {
        if (m_monitor) m_monitor->accountingSuspended = true;
    }
    ~UncountedBytes() {
        if (m_monitor) m_monitor->accountingSuspended = m_before;
    }
    UncountedBytes(const UncountedBytes&) = delete;
    UncountedBytes& operator=(const UncountedBytes&) = delete;

private:
    ProgressMonitor* const m_monitor;
    const bool m_before;
};

}  // namespace quarvel
