#pragma once

#include <utility>

#include "core/ProgressMonitor.h"

namespace quarvel {

// Keeps what is sent and received in a scope out of the percentages: what is said to proxies, headers, and the half of
// a request that they are not to follow.
class AccountingPause {
public:
    explicit AccountingPause(ProgressMonitor* monitor, bool pause = true)
        : m_monitor(pause ? monitor : nullptr),
          m_before(m_monitor && std::exchange(m_monitor->accountingSuspended, true)) {}
    ~AccountingPause() {
        if (m_monitor) m_monitor->accountingSuspended = m_before;
    }
    AccountingPause(const AccountingPause&) = delete;
    AccountingPause& operator=(const AccountingPause&) = delete;

private:
    ProgressMonitor* const m_monitor;
    const bool m_before;
};

}  // namespace quarvel
