#pragma once

#include <cstdint>
#include <mutex>
#include <utility>

namespace quarvel {

// The re-entrant lock that shared objects carry. A thread that holds it may take it again.
class QuarvelCritSec {
public:
    QuarvelCritSec() = default;
    QuarvelCritSec(const QuarvelCritSec&) = delete;
    QuarvelCritSec& operator=(const QuarvelCritSec&) = delete;

    void enterCriticalSection() const { m_mutex.lock(); }
    void leaveCriticalSection() const { m_mutex.unlock(); }
    bool tryEnterCriticalSection() const { return m_mutex.try_lock(); }

private:
    mutable std::recursive_mutex m_mutex;
};

// Holds a lock for a scope. A null lock is none.
class CritSecExitor {
public:
    explicit CritSecExitor(const QuarvelCritSec& lock) : CritSecExitor(&lock) {}
    explicit CritSecExitor(const QuarvelCritSec* lock) : m_lock(lock) {
        if (m_lock) m_lock->enterCriticalSection();
    }
    ~CritSecExitor() {
        if (m_lock) m_lock->leaveCriticalSection();
    }
    CritSecExitor(const CritSecExitor&) = delete;
    CritSecExitor& operator=(const CritSecExitor&) = delete;

private:
    const QuarvelCritSec* m_lock;
};

// Holds the locks of two objects, taken in the order of their addresses, so that two threads
// that name them the other way round never wait for each other. Both may be the same object.
class CritSecPairExitor {
public:
    CritSecPairExitor(const QuarvelCritSec& a, const QuarvelCritSec& b)
        : m_first(isBefore(a, b) ? a : b), m_second(isBefore(a, b) ? b : a) {}

private:
    static bool isBefore(const QuarvelCritSec& a, const QuarvelCritSec& b) { return uintptr_t(&a) < uintptr_t(&b); }

    CritSecExitor m_first;
    CritSecExitor m_second;
};

}  // namespace quarvel
