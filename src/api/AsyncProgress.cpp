#include "api/AsyncProgress.h"

namespace quarvel {

void AsyncProgressEvent::PercentDone(int percent, bool& abort) {
    m_lastPercent = percent;
    abort = abortRequested;
}

void AsyncProgressEvent::ProgressInfo(const char* name, const char* value) {
    if (!keepProgressLog) return;
    CritSecExitor lock(m_lock);
    m_entries.emplace_back(name, value);
}

void AsyncProgressEvent::clearProgressLog() {
    CritSecExitor lock(m_lock);
    m_entries.clear();
}

int AsyncProgressEvent::progressLogSize() const {
    CritSecExitor lock(m_lock);
    return int(m_entries.size());
}

bool AsyncProgressEvent::progressInfoName(int index, XString& out) const {
    CritSecExitor lock(m_lock);
    out.clear();
    return index >= 0 && size_t(index) < m_entries.size() && out.setFromUtf8(m_entries[size_t(index)].first);
}

bool AsyncProgressEvent::progressInfoValue(int index, XString& out) const {
    CritSecExitor lock(m_lock);
    out.clear();
    return index >= 0 && size_t(index) < m_entries.size() && out.setFromUtf8(m_entries[size_t(index)].second);
}

void AsyncProgressEvent::removeProgressInfo(int index) {
    CritSecExitor lock(m_lock);
    if (index >= 0 && size_t(index) < m_entries.size()) m_entries.erase(m_entries.begin() + index);
}

void AsyncProgressEvent::begin() {
    abortRequested = false;
    m_lastPercent = 0;
}

}  // namespace quarvel
