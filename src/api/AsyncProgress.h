#pragma once

#include <deque>
#include <string>

#include "core/Lock.h"
#include "core/ProgressEvent.h"
#include "core/XString.h"

namespace quarvel {

// Listens to a task's method: keeps the last percentage and, when asked to, every named value, and hands the
// wish to stop to the method. It is read while the method runs.
class AsyncProgressEvent final : public ProgressEvent {
public:
    bool wantsPercentages() const override { return true; }
    void PercentDone(int percent, bool& abort) override;
    void AbortCheck(bool& abort) override { abort = abortRequested; }
    void ProgressInfo(const char* name, const char* value) override;

    int lastPercent() const { return m_lastPercent; }
    void clearProgressLog();
    int progressLogSize() const;
    bool progressInfoName(int index, XString& out) const;
    bool progressInfoValue(int index, XString& out) const;
    void removeProgressInfo(int index);
    // Forgets the wish to stop and the percentage: a new run begins.
    void begin();

    std::atomic<bool> keepProgressLog{false};

private:
    using Entry = std::pair<std::string, std::string>;

    QuarvelCritSec m_lock;
    std::deque<Entry> m_entries;  // programs take them from the front
    std::atomic<int> m_lastPercent{0};
};

}  // namespace quarvel
