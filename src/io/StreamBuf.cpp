#include "io/StreamBuf.h"

#include <algorithm>
#include <chrono>

namespace quarvel {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr size_t fullSize = 4 << 20;
constexpr auto questionInterval = 20ms;

}  // namespace

bool _qvStreamBuf::appendBytes(const void* bytes, size_t count, const StopQuestion& isStopped) {
    if (!bytes || count == 0) return true;
    std::unique_lock lock(m_mutex);
    m_bytes.append(bytes, count);
    m_filled.notify_one();
    const auto patience = Clock::now() + 2s;
    while (m_throttle && unread() > fullSize && Clock::now() < patience) {
        m_drained.wait_for(lock, questionInterval);
        lock.unlock();
        if (isStopped()) return false;
        lock.lock();
    }
    return true;
}

// Bytes that were read are dropped once they are more than the others: each moves once at most.
void _qvStreamBuf::take(size_t max, DataBuffer& out) {
    const size_t count = max ? std::min(max, unread()) : unread();
    if (m_position == 0 && out.isEmpty() && count == m_bytes.getSize())
        out.takeDb(m_bytes);
    else
        out.append(m_bytes.getData() + m_position, count);
    m_position += count;
    if (m_position >= m_bytes.getSize()) {
        m_bytes.clear();
        m_position = 0;
    } else if (m_position > m_bytes.getSize() / 2) {
        m_bytes.removeHead(m_position);
        m_position = 0;
    }
    if (unread() <= fullSize) m_drained.notify_all();
}

_qvStreamBuf::Wait _qvStreamBuf::waitForStreamData(uint32_t timeoutMs, size_t max, DataBuffer& out,
                                                   const StopQuestion& isStopped) {
    std::unique_lock lock(m_mutex);
    if (m_readerWaits) return Wait::occupied;
    const auto until = Clock::now() + std::chrono::milliseconds(timeoutMs);
    while (!unread() && !m_closed) {
        const auto now = Clock::now();
        if (now >= until) return Wait::timedOut;
        m_readerWaits = true;
        m_filled.wait_until(lock, std::min(until, now + questionInterval));
        if (!unread() && !m_closed) {
            lock.unlock();
            const bool stopped = isStopped();
            lock.lock();
            if (stopped && !unread()) {
                m_readerWaits = false;
                return Wait::stopped;
            }
        }
        m_readerWaits = false;
    }
    if (!unread()) return Wait::end;
    take(max, out);
    return Wait::data;
}

void _qvStreamBuf::takeAll(DataBuffer& out) {
    std::lock_guard lock(m_mutex);
    take(0, out);
}

void _qvStreamBuf::markClosed() {
    std::lock_guard lock(m_mutex);
    m_closed = true;
    m_filled.notify_all();
}

bool _qvStreamBuf::isAtEnd() const {
    std::lock_guard lock(m_mutex);
    return m_closed && !unread();
}

bool _qvStreamBuf::hasUnread() const {
    std::lock_guard lock(m_mutex);
    return unread();
}

size_t _qvStreamBuf::getHeapSize() const {
    std::lock_guard lock(m_mutex);
    return m_bytes.getCapacity();
}

void _qvStreamBuf::setThrottle(bool throttle) {
    std::lock_guard lock(m_mutex);
    m_throttle = throttle;
}

}  // namespace quarvel
